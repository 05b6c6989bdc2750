// Attribute logs mirror entities between two processes. An AttrLog is one end of a connection: what is joined
// to it appears in a directory of the other end, and every change follows.
//
// The library has no threads and no loop. A change only writes into the log; everything else happens inside
// run() and pump(), which the owner calls from its own event loop.
#pragma once

#include <deque>
#include <functional>

#include "nyx/Dir.h"
#include "nyx/log/StreamAdapter.h"

namespace Nyx {

class AttrLog : public PtrInterface {
 public:
  struct Options {
    std::size_t capacity = 256 * 1024;       // bytes that may wait on their way; one record may exceed it
    std::size_t maxMessageSize = 32 * 1024;  // a text that is longer goes in pieces
    bool isDeferred = false;                 // during a pass write on without asking for room
    bool alwaysDefer = false;                // in deferred mode leave every change to run()
    Name peerName{};                         // for messages
    // Told of each received record that was not applied.
    std::function<void(std::exception const&)> onRefused{};
    // Told of a change that will not reach the peer: it is too long, or the entity is read-only here.
    std::function<void(Entity const&, AttributeId)> onUnsent{};
  };

  // What the peer joins arrives in the directory; without one it is refused.
  explicit AttrLog(Ptr<Dir> arrivals = {}) : AttrLog(std::move(arrivals), Options()) {}
  AttrLog(Ptr<Dir> arrivals, Options options);

  // Mirrors an entity without a parent, with everything below it. What refers to an entity outside its own
  // tree reaches the peer once that entity is joined too.
  void join(Ptr<Entity> const& root);
  // The copy leaves the peer's directory.
  void leave(Ptr<Entity> const& root);

  // ---- Two ends in one process

  static void connect(Ptr<AttrLog> const& a, Ptr<AttrLog> const& b);
  // Applies what has come and sends what waits. False when there was nothing to do.
  bool run();

  // ---- Two processes

  // Reads, run()s and writes over a non-blocking socket or pipe pair. False when the connection has ended.
  // Call it again when there is more to read, and while hasOutput() as soon as the descriptor takes more.
  bool pump(int descriptor) { return pump(descriptor, descriptor); }
  bool pump(int in, int out);
  bool hasOutput() const { return out_->records().size(); }

  // ---- Any other transport

  void received(std::string_view bytes);  // run() applies them
  std::string_view output() const { return {out_->records().data(), out_->records().size()}; }
  void sent(std::size_t bytes) { out_->records().take(bytes); }

  // The peer has sent something that cannot be divided into records. Nothing more is applied.
  bool isBroken() const { return isBroken_; }
  U32 unknownEnums() const { return unknownEnums_; }  // received numbers that are no enumerators

  // ---- For stream adapters

  NboAttrLog::Out& out() { return *out_; }
  StreamAdapter* adapter(Entity const& entity) const;  // null when the entity is not on this log
  // The entity's id for a reference to it. Without one, an entity that has left its tree counts as null (0),
  // and any other is waited for (none).
  std::optional<U64> reference(Entity const* entity) const;
  Entity* entity(U64 id) const;
  U64 newEntityId() { return lastId_ += 2; }
  // Gives an entity its adapter under that id, or a new id to the one that it has.
  StreamAdapter& attach(Entity& entity, U32 flags, U64 id);
  // Takes an entity and all that it owns off the log.
  void detach(Entity& entity);
  // Whether every reference among the arguments of the entity's constructor can be written.
  bool knowsArguments(Entity const& entity) const;

  bool hasRoom() const { return out_->records().size() + options_.maxMessageSize <= options_.capacity; }
  // Whether a pass may go on: asked after each record.
  virtual bool continueFlowOut() { return hasRoom(); }
  bool mayGoOn();  // the same answer until another record has been written
  std::size_t roomLeft() const { return options_.capacity - std::min(options_.capacity, output().size()); }
  Options const& options() const { return options_; }
  Name const& peerName() const { return options_.peerName; }
  void wantPass(StreamAdapter& adapter);
  // Nothing but what waits for an entity id is left to send.
  bool isLast() const { return isLast_; }
  void unknownEnumsInc() { ++unknownEnums_; }

 protected:
  ~AttrLog() override;

 private:
  // A root that is on its way onto the log, or off it.
  struct Root {
    Ptr<StreamAdapter> coming;  // without an id until the peer has been told
    U64 goneId = 0;
  };

  void leave(StreamAdapter& root);
  void release(StreamAdapter& adapter);
  bool sendRoot();
  U32 rootFlags() const;

  ByteQueue& input();
  bool applyAll();
  void apply(std::string_view record);
  void applyRoot(NboAttrLog::MsgHeader const& header, NboAttrLog::In& in);
  void arrive(NyxType const& type, NboAttrLog::In& in);
  void endRoot(U64 id);

  bool runPass(std::deque<Ptr<StreamAdapter>>& queue);
  bool wakeWaiting();
  bool endTransfer();

  Options options_;
  Ptr<Dir> arrivals_;
  Ptr<NboAttrLog::Out> out_;
  ByteQueue in_;
  AttrLog* peer_ = nullptr;  // in the same process

  std::unordered_map<U64, Ptr<StreamAdapter>> adapters_;
  Ptr<StreamAdapter> current_;  // the last record is for it
  // Ids of this end are even, those of the peer odd; a record carries them as its sender sees them.
  U64 lastId_ = 0;
  std::deque<Root> roots_;
  std::size_t waitingRoots_ = 0;  // so many at the front wait for an entity id
  // Adapters that have something left to send.
  std::deque<Ptr<StreamAdapter>> wanted_;   // each gets a pass
  std::deque<Ptr<StreamAdapter>> waiting_;  // for an entity id
  std::deque<Ptr<StreamAdapter>> last_;     // those of them that hold an end marker back
  U32 idsGiven_ = 0;
  U32 eventsSeen_ = 0;
  U32 unknownEnums_ = 0;
  U64 recordsSeen_ = 0;
  bool isStopped_ = false;
  bool isLast_ = false;
  bool isRunning_ = false;
  bool isBroken_ = false;
};

}  // namespace Nyx
