#include "nyx/log/AttrLog.h"

#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>

namespace Nyx {

using namespace NboAttrLog;

AttrLog::AttrLog(Ptr<Dir> arrivals, Options options)
    : options_(std::move(options)), arrivals_(std::move(arrivals)), out_(new Out(this)) {}

AttrLog::~AttrLog() {
  if (peer_) peer_->peer_ = nullptr;
  for (Root const& root : roots_)
    if (root.coming) release(*root.coming);
  while (!adapters_.empty()) release(*Ptr<StreamAdapter>(adapters_.begin()->second));
  out_->log_ = nullptr;
}

// ---- Entities on the log

StreamAdapter* AttrLog::adapter(Entity const& entity) const {
  StreamAdapter* const adapter = entity.nyxStreamAdapter(*this);
  return adapter && adapter->entityId_ ? adapter : nullptr;
}

Entity* AttrLog::entity(U64 id) const {
  auto const found = adapters_.find(id);
  return found == adapters_.end() ? nullptr : found->second->entity();
}

std::optional<U64> AttrLog::reference(Entity const* entity) const {
  if (!entity) return 0;
  if (StreamAdapter const* const adapter = this->adapter(*entity)) return adapter->entityId_;
  if (entity->hasLeftTree()) return 0;
  return std::nullopt;
}

bool AttrLog::knowsArguments(Entity const& entity) const {
  bool known = true;
  entity.fwkType()->eachArgument([&](NyxAttr const& a) {
    if (a.refersToEntities())
      known &= reference(entityAt(a.field(const_cast<Entity*>(&entity))).get()).has_value();
  });
  return known;
}

StreamAdapter& AttrLog::attach(Entity& entity, U32 flags, U64 id) {
  Ptr<StreamAdapter> adapter = entity.nyxStreamAdapter(*this);
  if (!adapter) adapter = new StreamAdapter(entity, *this, flags, id);
  if (adapter->entityId_ != id) {
    adapters_.erase(adapter->entityId_);
    adapter->entityId_ = id;
    adapter->flowIn_.reset();
  }
  adapters_[id] = adapter;
  ++idsGiven_;
  adapter->flags_ = flags;
  adapter->wantPass();
  return *adapter;
}

void AttrLog::detach(Entity& entity) {
  if (Ptr<StreamAdapter> adapter = entity.nyxStreamAdapter(*this)) {
    if (adapter->isRoot_) leave(*adapter);
    release(*adapter);
  }
  entity.eachChild([&](Ptr<Entity> const& child) {
    entity.nyxAccessed();
    if (child) detach(*child);
  });
}

void AttrLog::release(StreamAdapter& adapter) {
  adapters_.erase(std::exchange(adapter.entityId_, 0));
  adapter.log_ = nullptr;
  adapter.flags_ = 0;
  adapter.notifierIs(nullptr);
}

// ---- Roots

void AttrLog::join(Ptr<Entity> const& root) {
  if (root->parent()) throwRangeException(root->fullName().str() + " has a parent, which it comes with");
  if (root->nyxStreamAdapter(*this)) return;
  root->hasLeftTreeIs(false);
  Ptr<StreamAdapter> adapter = new StreamAdapter(*root, *this, 0, 0);
  adapter->isRoot_ = true;
  roots_.push_back({adapter});
}

void AttrLog::leave(Ptr<Entity> const& root) {
  StreamAdapter const* const adapter = root->nyxStreamAdapter(*this);
  if (adapter && adapter->isRoot_) detach(*root);
}

void AttrLog::leave(StreamAdapter& root) {
  if (root.entityId_) {
    roots_.push_back({nullptr, root.entityId_});
  } else {
    std::erase_if(roots_, [&](Root const& r) { return r.coming == &root; });
    waitingRoots_ = 0;
  }
}

// Tells the peer of the next root. One that waits for an entity id lets the others pass.
bool AttrLog::sendRoot() {
  if (waitingRoots_ == roots_.size()) return false;
  auto const next = roots_.begin() + waitingRoots_;
  Root const root = *next;
  if (root.coming && !knowsArguments(*root.coming->entity())) {
    ++waitingRoots_;
    return true;
  }
  roots_.erase(next);
  if (root.coming) {
    attach(*root.coming->entity(), rootFlags() | root.coming->flags(), newEntityId());
    root.coming->doSerializeOrphan();
  } else {
    out_->nextHeaderIs({.entityId = 1, .attributeId = -kWholeEntity});
    out_->put(root.goneId);
    out_->end();
  }
  return true;
}

U32 AttrLog::rootFlags() const {
  U32 flags = StreamAdapter::sendEnable;
  if (options_.isDeferred) flags |= StreamAdapter::deferred;
  if (options_.alwaysDefer) flags |= StreamAdapter::alwaysDefer;
  return flags;
}

// The names of the type and of those that it derives from let an older peer make what it knows of the entity.
void StreamAdapter::doSerializeOrphan() {
  Out& out = log_->out();
  NyxType const& type = *entity_->fwkType();
  std::vector<std::string> names;
  for (NyxType const* t = &type; t != &Entity::nyxType; t = t->base) names.push_back(t->fullName());

  out.nextHeaderIs({.entityId = 1, .attributeId = kWholeEntity});
  out.put(U8(names.size()));
  for (std::string const& name : names) out.put(String8(name));
  if (type.isNamed) out.put(entity_->name());
  type.eachArgument([&](NyxAttr const& a) {
    entity_->nyxAccessed();
    a.type.operations.write(a.type, a.field(entity_), out);
  });
  out.put(entityId_);
  out.end();
  doThis();
}

// ---- Passes

bool AttrLog::mayGoOn() {
  if (recordsSeen_ != out_->count()) {
    recordsSeen_ = out_->count();
    isStopped_ = !continueFlowOut();
  }
  return !isStopped_;
}

void AttrLog::wantPass(StreamAdapter& adapter) {
  if (!std::exchange(adapter.flowOut_->isWanted, true)) wanted_.push_back(&adapter);
}

// Gives the first in a queue its pass.
bool AttrLog::runPass(std::deque<Ptr<StreamAdapter>>& queue) {
  if (queue.empty()) return false;
  Ptr<StreamAdapter> const adapter = queue.front();
  queue.pop_front();
  if (!adapter->flowOut_) return true;
  FlowOut& flow = *adapter->flowOut_;
  flow.isWanted = false;
  if (adapter->isSilent()) return true;  // it asks again when it may speak

  isStopped_ = false;
  recordsSeen_ = out_->count();
  AttributeId const from = flow.from, next = adapter->handleAttrFlowOut(from);
  flow.from = isStopped_ ? next : 0;
  if (!flow.hasDirtyAttributes()) {
    adapter->flowOut_.reset();
  } else if (isStopped_ || from != 0) {
    wantPass(*adapter);
  } else {  // all that is left waits for an entity id
    if (!std::exchange(adapter->isWaiting_, true)) waiting_.push_back(adapter);
    if (flow.holdsEndMarker()) last_.push_back(adapter);
  }
  return true;
}

// What waits for an entity id may go out once an entity has got one, or has left its tree.
bool AttrLog::wakeWaiting() {
  U32 const events = idsGiven_ + Entity::leftTreeCount();
  if (std::exchange(eventsSeen_, events) == events) return false;
  waitingRoots_ = 0;
  for (Ptr<StreamAdapter> const& adapter : std::exchange(waiting_, {})) {
    adapter->isWaiting_ = false;
    adapter->wantPass();
  }
  return !roots_.empty() || !wanted_.empty();
}

// When nothing else is left, those that hold an end marker back for an entity that nobody seems to join write
// it.
bool AttrLog::endTransfer() {
  isLast_ = true;
  bool const hasRun = runPass(last_);
  isLast_ = false;
  return hasRun;
}

bool AttrLog::run() {
  if (std::exchange(isRunning_, true)) return false;
  struct Running {
    Ptr<AttrLog> log;  // a reactor may hang up
    ~Running() { log->isRunning_ = false; }
  } const running{this};

  bool hasMoved = applyAll();
  while (hasRoom() && (sendRoot() || runPass(wanted_) || wakeWaiting() || endTransfer())) hasMoved = true;
  return hasMoved;
}

// ---- Receiving

ByteQueue& AttrLog::input() { return peer_ ? peer_->out_->records() : in_; }

// A reactor may write to the log that is being read here, or let go of the peer, so nothing of a record is
// looked at once it is applied.
bool AttrLog::applyAll() {
  for (bool hasApplied = false;; hasApplied = true) {
    ByteQueue const& from = input();
    bool const hasHungUp = references() == 1;  // nobody but run() holds the log
    if (from.size() < 4 || isBroken_ || hasHungUp) return hasApplied;
    std::size_t const size = load<U32>(from.data());
    isBroken_ = size > kLongestRecord;
    if (isBroken_ || from.size() - 4 < size) return hasApplied;
    AttrLog const* const peer = peer_;
    try {
      apply({from.data() + 4, size});
    } catch (std::exception const& error) {
      if (options_.onRefused) options_.onRefused(error);
    } catch (...) {  // of a reactor's
      if (options_.onRefused) options_.onRefused(InternalException("an unknown exception"));
    }
    if (peer_ == peer) input().take(4 + size);
  }
}

void AttrLog::apply(std::string_view record) {
  constexpr std::size_t kBody = MsgHeader::kSize + 1;
  if (record.size() <= kBody || U8(record[kBody - 1]) != kStart || U8(record.back()) != kEnd)
    throw AttrLogRecordException("a record without its tokens");
  MsgHeader const header = MsgHeader::read(record.data());
  U64 const entityId = fromPeer(header.entityId);
  In in(record.data() + kBody, &record.back(), this);

  if (entityId < 2) return applyRoot(header, in);
  if (!current_ || current_->entityId_ != entityId) {  // changes come in runs
    auto const found = adapters_.find(entityId);
    if (found == adapters_.end()) return;  // the entity has gone while the record was under way
    current_ = found->second;
  }
  if (header.kind >= U32(Marker::begin) && header.kind <= U32(Marker::end))
    current_->handleAttrTransaction(header.attributeId, Marker(header.kind));
  else
    current_->handleAttrDeserialization(header.attributeId, in);
}

void AttrLog::applyRoot(MsgHeader const& header, In& in) {
  if (header.entityId == 1 && header.attributeId == -kWholeEntity) return endRoot(in.nextEntityId());
  if (header.entityId != 1 || header.attributeId != kWholeEntity)
    throw AttrLogRecordException("an unknown record of the connection");
  if (!arrivals_) throw AttrLogRecordException("no directory for what the peer joins");
  NyxType const* type = nullptr;
  for (U8 names = in.next<U8>(); names--;) {
    String8 const name = in.next<String8>();
    if (!type) type = NyxType::type(name);
  }
  if (!type || type->kind != TypeKind::entity || !type->make)
    throw AttrLogRecordException("an entity of an unknown type");
  arrive(*type, in);
}

void AttrLog::endRoot(U64 id) {
  auto const found = adapters_.find(id);
  if (found == adapters_.end()) return;
  Ptr<Entity> const entity = found->second->entity();
  if (entity->parent() || found->second->isRoot_) throw AttrLogRecordException("no root has gone");
  entity->hasLeftTreeIs(true);
  arrivals_->entityDel(entity);
}

Ptr<Entity> NyxType::newEntity(In& in) const {
  Values arguments;
  auto const read = [&](NyxType const& type) { type.operations.read(type, arguments.add(type).get(), in); };
  if (isNamed) read(typeOf<Name>());
  eachArgument([&](NyxAttr const& a) { read(a.type); });
  Ptr<Entity> entity;
  make(arguments, &entity);
  return entity;
}

// What an earlier connection has left of an entity goes on as the new one when its constant arguments are the
// same; the changeable ones are set.
static bool goesOn(Entity& old, Entity& entity) {
  bool isSame = true;
  old.fwkType()->eachArgument([&](NyxAttr const& a) {
    isSame &= a.is(changeable) || a.type.operations.equal(a.field(&old), a.field(&entity));
  });
  if (!isSame) return false;
  old.fwkType()->eachArgument([&](NyxAttr const& a) {
    void const* const value = a.field(&entity);
    if (a.is(changeable)) a.set(&old, &value, nullptr);
  });
  return true;
}

void AttrLog::arrive(NyxType const& type, In& in) {
  Ptr<Entity> const entity = type.newEntity(in);
  if (in.left() > sizeof(U64)) in.nextBytes(in.left() - sizeof(U64));  // arguments that only the peer knows
  U64 const id = in.nextIdFor(nullptr);

  Ptr<Entity> replaced;
  for (Ptr<Entity> const& other : arrivals_->entities()) {
    // What another connection has brought is no leftover.
    bool const isInUse = other->nyxStreamAdapter(*this) || other->nyxNboAttrLogSaForMsgChannel(nullptr);
    if (other->fwkType() != &type || isInUse || other->name() != entity->name()) continue;
    Ptr<Entity> const old = other;
    if (goesOn(*old, *entity)) {
      attach(*old, rootFlags(), id);
      return;
    }
    if (!replaced) replaced = old;
  }
  if (replaced) {
    replaced->hasLeftTreeIs(true);
    arrivals_->entityDel(replaced);
  }
  attach(*entity, rootFlags(), id);
  arrivals_->entityIs(entity);
}

// ---- Transport

void AttrLog::connect(Ptr<AttrLog> const& a, Ptr<AttrLog> const& b) {
  a->peer_ = b.get();
  b->peer_ = a.get();
}

void AttrLog::received(std::string_view bytes) {
  if (bytes.empty() || isBroken_) return;
  in_.makeRoom(bytes.size());
  std::copy(bytes.begin(), bytes.end(), in_.end());  // there may be none
  in_.add(bytes.size());
}

// A peer that has closed its socket does not end this process with a signal.
static ssize_t write(int descriptor, std::string_view bytes) {
  ssize_t const put = ::send(descriptor, bytes.data(), bytes.size(), MSG_NOSIGNAL);
  return put < 0 && errno == ENOTSOCK ? ::write(descriptor, bytes.data(), bytes.size()) : put;
}

bool AttrLog::pump(int in, int out) {
  constexpr std::size_t kChunk = 64 * 1024;
  auto const isOpen = [](ssize_t moved) {
    return moved > 0 || (moved < 0 && (errno == EAGAIN || errno == EINTR));
  };
  for (int chunks = 0; chunks < 16; ++chunks) {
    in_.makeRoom(kChunk);
    ssize_t const got = ::read(in, in_.end(), kChunk);
    if (got > 0) in_.add(got);
    run();
    while (hasOutput()) {
      ssize_t const put = write(out, output());
      if (!isOpen(put)) return false;
      if (put < 0) break;
      sent(put);
      run();
    }
    if (got < ssize_t(kChunk)) return isOpen(got) && !isBroken_;
  }
  return !isBroken_;
}

}  // namespace Nyx
