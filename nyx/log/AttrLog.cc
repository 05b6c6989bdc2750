/*
 * Holds one end of a connection: which entities are on the log, under which ids, and what happens
 * to each received record. An entity gets on it by join() at this end or by a record that the peer
 * sends, and both ways meet in its StreamAdapter, which adapters_ finds by id. detach(), lose()
 * and release() take entities off again through takeOff(), which differ in whether the peer or the
 * log is to forget them. advance() is the motor behind run(): it marks references to be told
 * again, applies what has come, then sends by turns while there is room. What the peer has brought
 * is shared with Arrivals, which may call giveUp() from the log of a later connection.
 */
#include "nyx/log/AttrLog.h"

#include <algorithm>
#include <random>

#include "nyx/FromPeer.h"
#include "nyx/log/Arrivals.h"
#include "nyx/log/ToldArguments.h"

namespace Nyx {

using namespace NboAttrLog;

AttrLog::AttrLog(Ptr<Dir> arrivals, Options options)
    : options_(std::move(options)), arrivals_(std::move(arrivals)), out_(new Out(this)) {
  // Comes after the members are set, since Arrivals reads the peer's name from the options and
  // keeps a pointer to this log. An older log under that name gives up within this call.
  if (arrivals_) Arrivals::in(*arrivals_).connect(*this);
}

AttrLog::~AttrLog() {
  for (auto const& [id, adapter] : adapters_) adapter->end();
  // Others may hold the Out longer than the log lives, so it must not lead back here.
  out_->log_ = nullptr;
  if (arrivals_) Arrivals::in(*arrivals_).disconnect(*this);
}

// The flag is set before the owner is told, so a callback that asks isBroken() already gets true.
void AttrLog::fail(std::exception const& error) {
  isBroken_ = true;
  refuse(error);
}

// Called by Arrivals::connect(), after the new log has taken the entry of this name. So
// disconnect() finds another log there and leaves that entry alone. Only copies go off the log;
// what this end has joined keeps its state until the log ends.
void AttrLog::giveUp() {
  isBroken_ = true;
  for (auto const& [id, adapter] : adapters_)
    if (adapter->isCopy_) takeOff(*adapter);
  Arrivals::in(*arrivals_).disconnect(*this);
}

// ---- Entities on the log

AttrLog::IdHash::IdHash() {
  static U64 const ofProcess = [] {  // a random number may take longer than all else that makes a log
    std::random_device random;
    // The lowest bit is set because an odd factor maps different ids to different products modulo
    // 2^64. An even one would lose bits of the id before the shift takes the upper half.
    return U64(random()) << 32 | random() | 1;
  }();
  secret = ofProcess;
}

// Makes a root wait for its turn; nothing is written here. A root that is a copy of the peer's is
// claimed first, which gives it an id of this end.
void AttrLog::join(ValidPtr<Entity> const& root) {
  if (root->parent()) throwRangeException(root->fullName().str() + " has a parent, which it comes with");
  if (!root->nyxHasAttrLogInterface())
    throwRangeException(root->fwkType()->fullName() + " is a type that no log can mirror");
  StreamAdapter& adapter = adapterOf(*root);
  if (adapter.isAttached()) return;
  turns_.wantRoot(adapter);
  // idOf() takes an entity that has left its tree for null. A root that comes back must lose that
  // mark, or references to it would go out as 0 instead of waiting.
  root->hasLeftTreeIs(false);
  claim(adapter);
  adapter.isRoot_ = true;
}

// Does nothing for a child, for a copy that the peer has brought, or for a root that has left
// already, since none of them has isRoot_ set. joinAllOf() relies on that.
void AttrLog::leave(ValidPtr<Entity> const& root) {
  StreamAdapter const* const adapter = root->nyxStreamAdapter(*this);
  if (adapter && adapter->isRoot_) detach(*root);
}

// The last one becomes whole last, so a call that comes too early mostly looks at no other.
void AttrLog::joinAllOf(ValidPtr<AttrLog> const& other) {
  std::vector<Ptr<Entity>> latestFirst;
  Ring<Arrival>& brought = other->brought_;
  for (Arrival* tree = brought.last(); tree; tree = brought.before(*tree)) {
    if (!other->isWhole(*tree->entity)) return;
    // Only trees that are not on this log are collected, so the undoing below takes back no join
    // of an earlier call.
    if (!tree->entity->nyxNboAttrLogSa(out_)) latestFirst.push_back(tree->entity);
  }
  try {
    // The list was filled from the latest to the earliest, so going through it backwards joins the
    // trees in the order of the ring.
    std::for_each(latestFirst.rbegin(), latestFirst.rend(), [this](Ptr<Entity> const& tree) { join(tree); });
  } catch (...) {
    for (Ptr<Entity> const& tree : latestFirst) leave(tree);
    throw;
  }
}

// An adapter outlives its entity's time on the log, so having one is not enough: isOn_ decides.
StreamAdapter* AttrLog::adapter(Entity const& entity) const {
  StreamAdapter* const adapter = entity.nyxStreamAdapter(*this);
  return adapter && adapter->isOn_ ? adapter : nullptr;
}

Entity* AttrLog::entity(U64 id) const {
  StreamAdapter const* const adapter = known(id);
  return adapter && adapter->isOn_ ? adapter->entity_ : nullptr;
}

std::vector<Entity*> AttrLog::entities() const {
  std::vector<Entity*> all;
  for (auto const& [id, adapter] : adapters_)
    if (adapter->isOn_) all.push_back(adapter->entity_);
  // The table is unordered, so sorting by id gives a stable order. The adapters looked up here
  // cannot be null, since only entities with isOn_ were collected.
  std::sort(all.begin(), all.end(),
            [this](Entity* a, Entity* b) { return adapter(*a)->entityId_ < adapter(*b)->entityId_; });
  return all;
}

bool AttrLog::isWhole(Entity const& root) const {
  StreamAdapter const* const adapter = this->adapter(root);
  return adapter && adapter->syncMode_ == StreamAdapter::synchronized;
}

std::optional<U64> AttrLog::idOf(Entity const* entity) const {
  if (!entity) return 0;
  if (StreamAdapter const* const adapter = this->adapter(*entity)) return adapter->entityId_;
  if (entity->hasLeftTree()) return 0;
  return std::nullopt;
}

StreamAdapter& AttrLog::adapterOf(Entity const& entity) {
  StreamAdapter* const adapter = entity.nyxStreamAdapter(*this);
  // The ids of this end go 2, 4, 6 and so on. 0 is left for null and 1 for records of the
  // connection itself, which apply() tells apart by the id being below 2.
  return adapter ? *adapter : newAdapter(entity, lastId_ += 2);
}

StreamAdapter& AttrLog::newAdapter(Entity const& entity, U64 id) {
  // The peer may use an id for another entity than before. The old entry has to go first, since
  // emplace() would otherwise keep it and the new adapter would be in no table.
  if (StreamAdapter* const other = known(id)) release(*other);
  Ptr<StreamAdapter> const adapter = new StreamAdapter(const_cast<Entity&>(entity), *this, id);
  adapters_.emplace(id, adapter);
  return *adapter;
}

// Marks the owners up to the root, so that a later detach() of one of them goes down as far as
// this entity.
StreamAdapter& AttrLog::awaited(Entity const& entity) {
  for (Entity const* owner = entity.parent(); owner; owner = owner->parent())
    adapterOf(*owner).hasOthersBelow_ = true;
  return adapterOf(entity);
}

void AttrLog::claim(StreamAdapter& adapter) {
  if (!adapter.isCopy_) return;
  U64 const id = lastId_ += 2;
  // Inserted before the adapter is touched: when memory runs out here, it is still a copy under
  // its old id. With lastId_ at 4, a copy under id 85 becomes 6.
  claimed_.insert(id);
  renumber(adapter, id);
  adapter.flowIn_.reset();
  adapter.isCopy_ = false;
  if (arrivals_) Arrivals::in(*arrivals_).forget(*adapter.entity_);
}

// The id must differ from the one that the adapter has, or it would release itself. Both callers
// see to that: claim() takes a fresh one and bindTold() compares first.
void AttrLog::renumber(StreamAdapter& adapter, U64 id) {
  if (StreamAdapter* const other = known(id)) release(*other);
  auto entry = adapters_.extract(std::exchange(adapter.entityId_, id));
  entry.key() = id;
  adapters_.insert(std::move(entry));                   // takes no memory
  if (adapter.flowIn_) adapter.flowIn_->texts.clear();  // the peer begins them anew
  adapter.settleFlowIn();
  adapter.tellReferrers();
}

U32 AttrLog::rootFlags() const {
  U32 flags = 0;
  if (options_.isDeferred) flags |= StreamAdapter::deferred;
  if (options_.alwaysDefer) flags |= StreamAdapter::alwaysDefer;
  return flags;
}

void AttrLog::bind(StreamAdapter& adapter, U32 flags) {
  adapter.flags_ = flags | StreamAdapter::sendEnable;
  adapter.isOn_ = true;
  adapter.wantPass();
}

// An entity without an adapter gets one under the told id, one under another id is renumbered, and
// one that has the id already just goes on.
StreamAdapter& AttrLog::bindTold(Entity& entity, U64 id, U32 flags, bool isCopy) {
  StreamAdapter* adapter = entity.nyxStreamAdapter(*this);
  if (!adapter)
    adapter = &newAdapter(entity, id);
  else if (adapter->entityId_ != id)
    renumber(*adapter, id);
  adapter->isCopy_ = isCopy;
  adapter->tellWaiting();
  // Has to be asked before bind(), which sets isOn_: an entity that is already on the log does not
  // begin its first transfers again.
  if (!adapter->isOn_) adapter->openFirstTransfers();
  bind(*adapter, flags);
  return *adapter;
}

// The peer may let entities come and go as often as it likes, so what is off already is not looked at again.
void AttrLog::detach(Entity& entity) {
  StreamAdapter* const adapter = entity.nyxStreamAdapter(*this);
  if (!adapter) return;
  takeOff(*adapter);
  // Cleared as it is read, so another detach() of the same entity stops here until something below
  // it is awaited again.
  if (!std::exchange(adapter->hasOthersBelow_, false)) return;
  entity.eachChild([&](Ptr<Entity> const& child) {
    entity.nyxAccessed();
    if (child) detach(*child);
  });
}

// What is off the log has nothing below it there, so saying so again and again costs nothing.
void AttrLog::lose(Entity& entity) {
  StreamAdapter* const adapter = this->adapter(entity);
  if (!adapter) return;
  adapter->freeResyncState();  // perhaps the peer has a part of a text
  // takeOff() drops flowOut_, and with it the note that a text has to be aborted. It is saved here
  // and put back, since the peer may still hold the part that it has got.
  std::optional<std::size_t> const abort = adapter->flowOut_ ? adapter->flowOut_->abort : std::nullopt;
  takeOff(*adapter);
  if (abort) adapter->flowOut_.make().abort = abort;
  adapter->tellReferrers();
  entity.eachChild([this](Ptr<Entity> const& child) {
    if (child) lose(*child);
  });
}

// Leaves entityId_ and the entry in adapters_ alone. The end of a root must be asked for first,
// while isOn_ and isRoot_ still say that the peer knows it as one.
void AttrLog::takeOff(StreamAdapter& adapter) {
  if (adapter.isOn_ && adapter.isRoot_) turns_.wantEnd(adapter);
  adapter.rootRecord_.reset();
  adapter.isOn_ = adapter.isRoot_ = adapter.isNew_ = false;
  adapter.flags_ = 0;
  adapter.exit();
  adapter.syncMode_ = StreamAdapter::unsynchronized;
  adapter.flowOut_.reset();
  adapter.flowIn_.reset();
  adapter.forgetReferences();
  adapter.tellWaiting();
}

void AttrLog::release(StreamAdapter& adapter) {
  // Erasing the entry may drop the last other reference, and end() is called on the adapter after
  // that.
  Ptr<StreamAdapter> const kept(&adapter);
  detach(*adapter.entity_);
  adapter.tellReferrers();
  adapters_.erase(adapter.entityId_);
  adapter.end();
}

// ---- Moving on

bool AttrLog::run() {
  Ptr<AttrLog> const kept(this);  // a reactor may hang up
  return advance();
}

bool AttrLog::advance() {
  // A reactor that calls run() from within a pass gets false at once, and the outer pass goes on
  // with the work. Running clears the flag also when something throws.
  if (std::exchange(isRunning_, true)) return false;
  struct Running {
    AttrLog& log;
    ~Running() { log.isRunning_ = false; }
  } const running{*this};
  ReactorErrors const errors(letOut_);

  if (!untold_.isEmpty()) markUntold();
  if (!claimed_.empty()) markClaimed();
  bool hasMoved = applyAll();
  while (!isOver() && isBehind() && hasRoom() && turns_.sendNext()) hasMoved = true;
  // Errors of reactors wait until here, so they stop neither the records behind them nor the
  // sending. The exchange empties the slot, and the next call starts without an old error.
  if (letOut_) std::rethrow_exception(std::exchange(letOut_, nullptr));
  return hasMoved;
}

// ---- Receiving

// A reactor may write to the log that is being read here, so nothing of a record is looked at once it is
// applied.
bool AttrLog::applyAll() {
  // With both ends in one process the records are read straight from what the other end has
  // written, without a copy into in_.
  ByteQueue& from = peer_ ? peer_->records() : in_;
  bool hasApplied = false;
  while (from.size() >= 4 && !isOver()) {
    std::size_t const size = load<U32>(from.data());
    // The size does not count its own four bytes. The lower bound lets apply() look at the header
    // and both tokens unchecked. Beyond either bound no start of a next record can be found, so
    // the connection ends.
    if (size < kFrameSize - 4 || size > kLongestRecord) {
      fail(AttrLogRecordException("a stream that is not of records"));
      break;
    }
    if (from.size() - 4 < size) break;
    hasApplied = true;
    try {
      apply({from.data() + 4, size});
    } catch (std::bad_alloc const& error) {  // half of it may have been done
      fail(error);
    } catch (std::exception const& error) {
      // The size of the record is known, so the log can step over a bad one and go on with the
      // next.
      refuse(error);
    } catch (...) {
      refuse(InternalException("an unknown exception"));
    }
    // Taken only now, since apply() reads from these very bytes. A record of size 20 takes 24 with
    // its length.
    from.take(4 + size);
  }
  return hasApplied;
}

void AttrLog::refuse(std::exception const& error) {
  try {
    if (options_.onRefused) options_.onRefused(error);
  } catch (...) {
    if (!letOut_) letOut_ = std::current_exception();
  }
}

// Each record comes by here, and its handler keeps the compiler from inlining this by itself.
[[gnu::always_inline]] inline void AttrLog::apply(std::string_view record) {
  constexpr std::size_t kBody = MsgHeader::kSize + 1;
  if (U8(record[kBody - 1]) != kStart || U8(record.back()) != kEnd)
    throw AttrLogRecordException("a record without its tokens");
  MsgHeader const header = MsgHeader::read(record.data());
  // The reader gets what lies between the two tokens, so a malformed value cannot run on into the
  // end token.
  In in(record.data() + kBody, &record.back(), this);

  if (header.entityId < 2) return applyRoot(header.entityId, header.attributeId, in);
  U64 const entityId = fromPeer(header.entityId);
  if (!current_ || current_->entityId_ != entityId) {  // changes come in runs
    StreamAdapter* const adapter = known(entityId);
    if (!adapter) return;  // the entity has gone while the record was under way
    current_ = adapter;
  }
  if (!current_->isOn_) return;
  AttributeId attribute = header.attributeId;
  try {
    // Only malformed records are handed to the adapter to refuse. Other exceptions go on to
    // applyAll(), which ends the connection for lack of memory and refuses the record otherwise.
    current_->apply(attribute, header.kind, in);
  } catch (AttrLogRecordException const& error) {
    current_->refuse(attribute, error);
  }
}

void AttrLog::applyRoot(U64 entityId, AttributeId id, In& in) {
  ReactorErrors::Change const change(arrivals_.get());
  if (entityId == 1 && id == -kWholeEntity) return endRoot(in.nextEntityId());
  if (entityId != 1 || id != kWholeEntity)
    throw AttrLogRecordException("an unknown record of the connection");
  NyxType const* type = nullptr;
  std::string names;
  // The peer names several types, and the first that is known here is taken. The rest must still
  // be read, since the arguments follow them in the record.
  for (U8 count = in.next<U8>(); count--;) {
    String8 const name = in.next<String8>();
    if (!type) type = NyxType::type(name);
    names += ' ' + name.str();
  }
  if (!type || type->kind != TypeKind::entity || !type->make)
    throw AttrLogRecordException("an entity of an unknown type:" + names);
  try {
    arrive(*type, in);
  } catch (AttrLogRecordException const& error) {
    throw AttrLogRecordException(type->fullName() + ": " + error.what());
  }
}

// An entity that is there already goes on: the same one, which comes back, or what an earlier connection has
// left of it.
void AttrLog::arrive(NyxType const& type, In& in) {
  ToldArguments told(StreamedAttrs::of(type).creation(),
                     [&](NyxType const& t, void* value) { t.operations.read(t, value, in); });
  U64 const id = in.lastEntityId();
  // What this end has joined may get other references among its arguments.
  StreamAdapter* const own = known(id);
  if (own && !own->isCopy_ && own->entity_->fwkType() == &type && told.fitCopy(*own->entity_)) {
    // An authority does not take the told arguments: it answers with its own state.
    if (options_.isAuthority) return own->tellAgain();
    own->checkWritable();
    own->complete(told);
    return;
  }

  if (!arrivals_) throw AttrLogRecordException("no directory for what the peer joins");
  Arrivals& arrivals = Arrivals::in(*arrivals_);
  // First comes what this log knows under the id, then what an earlier connection has left, and
  // only then is a new entity made.
  Ptr<Entity> copy = returning(id, type, told);
  if (!copy) copy = arrivals.leftFor(*this, type, told);
  if (!copy) type.make(told, &copy);
  takeFromOwner(*copy);

  copy->hasLeftTreeIs(false);
  bindTold(*copy, id, rootFlags(), true).applyArguments(told);
  // The directory hears of the copy last, when it is bound and has its arguments, so reactors
  // there find it ready.
  arrivals.enter(copy, *this, told);
}

void AttrLog::endRoot(U64 id) {
  StreamAdapter const* const adapter = known(id);
  if (!adapter || !adapter->isOn_) return;
  // The peer may end only what it has brought itself: neither a child nor a root that this end has
  // joined.
  if (adapter->entity_->parent() || adapter->isRoot_) throw AttrLogRecordException("no root has gone");
  Arrivals::in(*arrivals_).remove(adapter->entity_);
}

}  // namespace Nyx
