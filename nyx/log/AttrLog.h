// Attribute logs mirror entities between two processes. An AttrLog is one end of a connection: what is joined
// to it appears in a directory of the other end, and every change follows.
//
// The library has no threads and no loop. A change only writes into the log; everything else happens inside
// run() and pump(), which the owner calls from its own event loop.
#pragma once

#include <exception>
#include <functional>
#include <set>
#include <unordered_map>

#include "nyx/Dir.h"
#include "nyx/log/Turns.h"

namespace Nyx {

struct Arrival;

class AttrLog : public PtrInterface {
 public:
  struct Options {
    std::size_t capacity = 256 * 1024;       // bytes that may wait on their way; one record may exceed it
    std::size_t maxMessageSize = 32 * 1024;  // a text that is longer goes in pieces
    bool isDeferred = false;                 // begin a text though others have still to go
    bool alwaysDefer = false;                // in deferred mode leave every change but texts to run()
    // Who the other end is, also in messages. A peer that connects again finds the copies that it has left in
    // the directory, so peers that share one need names. With a name it finds them at once; else not before
    // its old connection has ended here.
    Name peerName{};
    // What the peer writes about entities that this end has joined is not applied. It gets their own state
    // back.
    bool isAuthority = false;
    // Told of each received record that is refused: it is malformed, of an unknown type, or about what the
    // peer may not change, or it holds a value out of bounds, a reference to an entity of another type, or
    // anything else that a mutator does not take. An authority judges the values and references that it
    // answers in the same way. Passed over without a word is what a newer peer tells of attributes that are
    // unknown here, and what is about entities that have gone. Unknown enumerators are counted, and refused
    // only within a value, a removal or the arguments of a root. A record that the memory does not suffice
    // for may be half applied: it ends the connection, and the next one mends that.
    std::function<void(std::exception const&)> onRefused{};
    // Told of a change that will not reach the peer: it is too long, or the entity is read-only here. For a
    // root that cannot arrive at all the id is 0.
    std::function<void(Entity const&, AttributeId)> onUnsent{};
  };

  // What the peer joins arrives in the directory; without one it is refused.
  explicit AttrLog(Ptr<Dir> arrivals = {}) : AttrLog(std::move(arrivals), Options()) {}
  AttrLog(Ptr<Dir> arrivals, Options options);

  // Mirrors an entity without a parent, with everything below it, as long as it lives. What refers to an
  // entity outside its own tree reaches the peer once that entity is joined too.
  void join(ValidPtr<Entity> const& root);
  // The copy leaves the peer's directory. It is the same one that comes back when the root is joined again,
  // if anybody there has kept it.
  void leave(ValidPtr<Entity> const& root);
  // For a relay, after each pump() of the other log: joins what the peer has joined there, all together, as
  // soon as all of it is whole. So one tree that the peer has muted holds back all others. When it throws it
  // has joined nothing, and the next call goes on. When one of the connections ends, end both.
  void joinAllOf(ValidPtr<AttrLog> const& other);

  // ---- Two ends in one process

  // For new logs: what an end knows of one peer fits no other. What an end has said before it goes arrives.
  static void connect(ValidPtr<AttrLog> const& a, ValidPtr<AttrLog> const& b);
  // Applies what has come and sends what waits. False when there was nothing to do. In the end it throws the
  // first error that reactors or Options::onRefused have let out. It may also throw std::bad_alloc; the next
  // call goes on.
  bool run();

  // ---- Two processes

  // Reads, run()s and writes over a stream socket or a non-blocking pipe pair. False once the connection has
  // ended, whatever the descriptor. If the peer has closed it, earlier calls have applied all that it had
  // said. Call it again when it has thrown, when there is more to read, and while hasOutput() as soon as the
  // descriptor takes more.
  bool pump(int descriptor) { return pump(descriptor, descriptor); }
  bool pump(int in, int out);
  bool hasOutput() const { return !isBroken_ && (output().size() || isBehind()); }

  // ---- Any other transport

  void received(std::string_view bytes);  // run() applies them
  std::string_view output() const { return {out_->records().data(), out_->records().size()}; }
  void sent(std::size_t bytes);  // of the output, which they leave. More than it has is a range error.

  // ---- What is on the log

  bool hasRoom() const {
    std::size_t const waiting = output().size();
    return !waiting || waiting + options_.maxMessageSize <= options_.capacity;
  }
  Name peerName() const { return options_.peerName; }
  // The connection is over: pump() has said so, or the peer has sent something that cannot be divided into
  // records or that the memory does not suffice for, or has connected again under its name. Nothing more is
  // applied or sent, so the next connection takes a new log.
  bool isBroken() const { return isBroken_; }
  U32 unknownEnums() const { return unknownEnums_; }  // received numbers that are no enumerators

  NboAttrLog::Out& out() const { return *out_; }
  // Null while the peer does not know the entity.
  StreamAdapter* adapter(Entity const& entity) const;
  Entity* entity(U64 id) const;
  // Whether the copy of a root has got all that the peer held there when it joined the root. Only what refers
  // to entities that were not on the log by then may be missing or still as it was before. For a root of this
  // end: whether the peer has been told so.
  bool isWhole(Entity const& root) const;
  std::vector<Entity*> entities() const;

 protected:
  ~AttrLog() override;
  // Whether a pass may go on: asked after each record. A full log ends it in any case. An entity is half sent
  // then, so this may neither change it nor take it off the log.
  virtual bool continueFlowOut() { return true; }

 private:
  friend class Arrivals;
  friend class Entity;
  friend class StreamAdapter;
  friend class Turns;
  friend class NboAttrLog::In;
  friend class NboAttrLog::Out;

  // ---- Entities and their ids

  // The peer chooses half of the ids, and must not foresee which of them share a place in a table.
  struct IdHash {
    IdHash();
    std::size_t operator()(U64 id) const noexcept { return std::size_t(id * secret >> 32); }
    U64 secret;
  };

  // An entity keeps its adapter, and with it its id, until it ends: when it comes back to the log, the peer's
  // references to its copy lead to it again.
  StreamAdapter& adapterOf(Entity const& entity);
  StreamAdapter& newAdapter(Entity const& entity, U64 id);
  // The adapter of an entity that the log has to hear of: when it gets on the log, or leaves its tree, alone
  // or with what owns it.
  StreamAdapter& awaited(Entity const& entity);
  // The entity's id for a reference to it. Without one, an entity that has left its tree counts as null (0),
  // and any other is waited for (none).
  std::optional<U64> idOf(Entity const* entity) const;
  // Also when its entity is not on the log any more.
  StreamAdapter* known(U64 id) const {
    auto const found = adapters_.find(id);
    return found == adapters_.end() ? nullptr : found->second.get();
  }
  Entity* knownEntity(U64 id) const {
    StreamAdapter const* const adapter = known(id);
    return adapter ? adapter->entity_ : nullptr;
  }
  void renumber(StreamAdapter& adapter, U64 id);
  // A copy of what the peer has told of becomes an entity of this end. What refers to it is told again by the
  // next run(), which looks for all of them at once.
  void claim(StreamAdapter& adapter);

  // The peer knows the entity from now on. It has been told before, since that may fail.
  void bind(StreamAdapter& adapter, U32 flags);
  // The same for what the peer has told of under that id.
  StreamAdapter& bindTold(Entity& entity, U64 id, U32 flags, bool isCopy);

  // An entity leaves the log with all that it owns, since it has left its tree or the tree the log. Of a root
  // the peer is told so.
  void detach(Entity& entity);
  // The peer may have lost an entity with all that it owns. It is told of them anew, and of what refers to
  // them.
  void lose(Entity& entity);
  // What both do with each one. It keeps its id for when it comes back.
  void takeOff(StreamAdapter& adapter);
  // The entity has ended, or the peer uses its id for another one: the log forgets both.
  void release(StreamAdapter& adapter);
  // The peer has connected again, on another log: it is not heard on this one any more.
  void giveUp();
  // The connection ends, and its owner is told why.
  void fail(std::exception const& error);

  // References that the peer has to be told of again are marked as soon as there is memory for it.
  void untell(Ring<StreamAdapter::Reference>& references);
  void markUntold();
  void markClaimed();

  // ---- Sending

  U32 rootFlags() const;
  // For a change that goes at once. It leaves room for a message to what waits for its turn.
  bool hasRoomAtOnce() const {
    return output().size() + 2 * options_.maxMessageSize <= options_.capacity || (!isBehind() && hasRoom());
  }
  std::size_t roomLeft() const { return options_.capacity - std::min(options_.capacity, output().size()); }
  Options const& options() const { return options_; }

  // ---- Moving on, while run() or pump() holds the log

  // run() has something to write.
  bool isBehind() const { return !turns_.isEmpty() || !untold_.isEmpty() || !claimed_.empty(); }
  bool advance();
  bool flush(int descriptor);
  bool isOver() const { return isBroken_ || references() == 1; }  // or everybody else has hung up

  // ---- Receiving, which runs reactors

  bool applyAll();
  void apply(std::string_view record);
  void refuse(std::exception const& error);
  void applyRoot(U64 entityId, AttributeId id, NboAttrLog::In& in);
  void arrive(NyxType const& type, NboAttrLog::In& in);
  Ptr<Entity> returning(U64 id, NyxType const& type, ToldArguments& told);
  void takeFromOwner(Entity& copy);
  void endRoot(U64 id);

  Options options_;
  Ptr<Dir> arrivals_;
  Ptr<NboAttrLog::Out> out_;
  ByteQueue in_;
  Ptr<NboAttrLog::Out> peer_;  // what one in the same process writes, also when it has ended

  Ring<Arrival> brought_;  // the roots that the peer has joined
  // By the ids of their entities.
  std::unordered_map<U64, Ptr<StreamAdapter>, IdHash> adapters_;
  Ptr<StreamAdapter> current_;  // the last record is for it
  // Ids of this end are even, those of the peer odd; a record carries them as its sender sees them.
  U64 lastId_ = 0;
  Ring<StreamAdapter::Reference> untold_;  // references that have still to be marked
  std::set<U64> claimed_;                  // ids of entities: so have all that lead to them
  Turns turns_{*this};
  std::exception_ptr letOut_;  // the first error that reactors or onRefused have let out
  U32 unknownEnums_ = 0;
  bool isRunning_ = false;
  bool isBroken_ = false;
};

}  // namespace Nyx
