// The sending half: what is written at once, what is marked, and the passes over what was marked.
#include "nyx/log/AttrLog.h"
#include "nyx/log/StreamAdapter.h"

namespace Nyx {

using NboAttrLog::Marker;

// A text may begin at once while the log has room for so many bytes; a map's key and more fit in them.
constexpr std::size_t kBlock = 49152;

static bool hasMoreArguments(NyxAttr const& owner) {
  int count = 0;
  eachCreatorArgument(owner, [&](CreatorArgument const&) { ++count; });
  return count > 1;
}

bool erase(Keys& keys, void const* key) {
  auto const found = keys.find(key);
  if (found == keys.end()) return false;
  keys.erase(found);
  return true;
}

bool FlowOut::holdsEndMarker() const {
  for (auto& [place, transfer] : transfers)
    if (transfer.stage == Transfer::through) return true;
  return false;
}

// ---- Changes

StreamAdapter* Entity::nyxStreamAdapter(AttrLog const& log) const {
  for (NotifieeConst* r = firstReactor_; r && r->isStreamAdapter(); r = r->next_)
    if (auto* const adapter = static_cast<StreamAdapter*>(r); adapter->log() == &log) return adapter;
  return nullptr;
}

Ptr<StreamAdapter> Entity::nyxNboAttrLogSa(Ptr<NboAttrLog::Out const> const& out) {
  return out && out->log() ? nyxStreamAdapter(*out->log()) : nullptr;
}

Ptr<StreamAdapter const> Entity::nyxNboAttrLogSa(Ptr<NboAttrLog::Out const> const& out) const {
  return const_cast<Entity*>(this)->nyxNboAttrLogSa(out);
}

Ptr<StreamAdapter> Entity::nyxNboAttrLogSaForMsgChannel(Ptr<StreamAdapter> const& adapter) const {
  for (NotifieeConst* r = firstReactor_; r && r->isStreamAdapter(); r = r->next_)
    if (auto* const other = static_cast<StreamAdapter*>(r); other != adapter.get() && other->isOfPeer())
      return other;
  return nullptr;
}

ValidPtr<StreamAdapter> Entity::nyxNboAttrLogSaIs(U32 flags, unsigned, Ptr<NboAttrLog::Out> const& out,
                                                  PtrInterface*) {
  if (!out || !out->log()) throwNullPtr();
  if (!nyxNboAttrLogSa(out)) out->log()->join(this);
  Ptr<StreamAdapter> const adapter = nyxNboAttrLogSa(out);
  adapter->notificationFlagsIs(flags);
  return adapter;
}

Ptr<StreamAdapter> Entity::nyxNboAttrLogSaDel(Ptr<NboAttrLog::Out const> const& out) {
  Ptr<StreamAdapter> const adapter = nyxNboAttrLogSa(out);
  if (adapter) out->log()->detach(*this);
  return adapter;
}

StreamAdapter::StreamAdapter(Entity& entity, AttrLog& log, U32 flags, U64 entityId)
    : entity_(&entity),
      log_(&log),
      entityId_(entityId),
      flags_(flags),
      attributes_(StreamedAttrs::of(*entity.fwkType())) {
  isWeakReferenceIs(true);
  notifierIs(&entity);
  isRegisteredNotifieeIs(true);
}

void StreamAdapter::nyxOnChange(AttributeId id, void const* key) {
  std::size_t const place = attributes_.place(id);
  if (place == StreamedAttrs::kNone) return;
  if (!attributes_[place].isSingle && attribute(place).refersToEntities()) entity_->nyxAccessed();
  if ((flags_ & special) != sendEnable)
    handleSpecially(place, key);
  else
    write(place, key);
}

void StreamAdapter::throwReadOnly(NyxAttr const& a) const {
  throwInternalException(entity_->fullName().str() + " is read-only: " + a.name);
}

bool StreamAdapter::isApplied(std::size_t place, void const* key) const {
  return place == applied_.place && (!key || attribute(place).keyType->operations.equal(key, applied_.key));
}

// A change that is not sent, or not just so.
void StreamAdapter::handleSpecially(std::size_t place, void const* key) {
  if ((flags_ & reactorActive) && isApplied(place, key)) {  // the change has come from the peer
    flags_ &= ~reactorActive;
    if (!attributes_[place].isSingle && attribute(place).ownsEntities()) bindChild(attribute(place), key);
    if (flowIn_ || flowOut_) received(place, key);
  } else if ((flags_ & createdAgain) && expected_[place]) {
    expected_.reset(place);
  } else if (isSilent()) {
    dropText(place, key);
  } else if (flags_ & readOnly) {
    throwReadOnly(attribute(place));
  } else {
    write(place, key);
  }
}

void StreamAdapter::doNotification(AttributeId id, void const* key) {
  bool const isRemoval = S32(id) < 0;
  std::size_t const place = attributes_.place(isRemoval ? -id : id);
  if (place == StreamedAttrs::kNone || attribute(place).is(argument)) return;
  if (!isRemoval || attribute(place).isCollection()) nyxOnChange(attribute(place).id, key);
}

// ---- Records

bool StreamAdapter::mayWrite() const {
  if (flags_ & deferred) return isPassing() || (log_->hasRoom() && !(flags_ & alwaysDefer));
  return log_->hasRoom();
}

void StreamAdapter::onNotificationException(AttributeId id) {
  if (log_ && log_->options().onUnsent) log_->options().onUnsent(*entity_, id);
}

StreamAdapter::Outcome StreamAdapter::write(std::size_t place, void const* key) {
  Outcome outcome = Outcome::sent;
  try {
    outcome = flowOut_ && dropText(place, key)  ? Outcome::full
              : attributes_[place].isSingle     ? writeValue(place)
              : attribute(place).ownsEntities() ? writeChild(place, key)
                                                : writeElement(place, key);
  } catch (AttrLogRecordException const&) {  // it would never go out
    onNotificationException(attribute(place).id);
  }
  if (outcome != Outcome::sent)
    mark(place, key, outcome);
  else if (flowOut_)
    unmark(place, key);
  return outcome;
}

inline void StreamAdapter::header(AttributeId id, U32 length, U32 kind) {
  log_->out().nextHeaderIs({entityId_, id, !length, length, kind});
}

StreamAdapter::Outcome StreamAdapter::writeValue(std::size_t place) {
  NyxAttr const& a = attribute(place);
  void const* const value = a.field(entity_);
  if (attributes_[place].isText) return writeText(place, nullptr, *static_cast<String8 const*>(value));
  if (!mayWrite()) return Outcome::full;
  entity_->nyxAccessed();
  if (a.kind == AttrKind::reference && !log_->reference(entityAt(value).get())) return Outcome::waits;
  header(a.id, attributes_[place].changeLength);
  a.type.operations.write(a.type, value, log_->out());
  log_->out().end();
  return Outcome::sent;
}

StreamAdapter::Outcome StreamAdapter::writeElement(std::size_t place, void const* key) {
  NyxAttr const& a = attribute(place);
  NboAttrLog::Out& out = log_->out();
  void const* value = collection(a).find(key);
  if (attributes_[place].isText) {
    constexpr std::size_t kLongestKey = kBlock - 34;
    if (static_cast<String8 const*>(key)->size() > kLongestKey)
      throw AttrLogRecordException("a key is too long");
    if (value) return writeText(place, key, *static_cast<String8 const*>(value));
  }
  if (!mayWrite()) return Outcome::full;
  if (a.refersToEntities() && value) {
    auto const id = log_->reference(entityAt(value).get());
    if (!id) return Outcome::waits;
    if (!*id) value = nullptr;  // what it refers to has left its tree
  }
  if (!value && a.kind != AttrKind::array) {
    putRemoval(place, key);
    return Outcome::sent;
  }
  header(a.id, value ? attributes_[place].changeLength : attributes_[place].removalLength);
  if (a.kind != AttrKind::values && a.kind != AttrKind::references)
    a.keyType->operations.write(*a.keyType, key, out);
  if (value)
    a.type.operations.write(a.type, value, out);
  else
    a.type.operations.write(a.type, Value(a.type).get(), out);
  out.end();
  return Outcome::sent;
}

void StreamAdapter::putRemoval(std::size_t place, void const* key) {
  NyxAttr const& a = attribute(place);
  if (a.isCollection()) {
    header(-a.id, attributes_[place].removalLength);
    a.keyType->operations.write(*a.keyType, key, log_->out());
  } else {
    log_->out().nextHeaderIs({.entityId = entityId_, .attributeId = -a.id, .isOpen = false});
  }
  log_->out().end();
}

// ---- Children

Entity* StreamAdapter::child(NyxAttr const& a, void const* key) const {
  void const* const held = a.isCollection() ? collection(a).find(key) : a.field(entity_);
  return held ? entityAt(held).get() : nullptr;
}

StreamAdapter::Outcome StreamAdapter::writeChild(std::size_t place, void const* key) {
  NyxAttr const& a = attribute(place);
  if (!mayWrite()) return Outcome::full;
  Entity* const child = this->child(a, key);
  if (!child || takeOwed(place, key)) putRemoval(place, key);
  if (!child) return Outcome::sent;
  StreamAdapter* adapter = log_->adapter(*child);
  // A child that the peer has keeps its arguments there, whatever has become of what they refer to.
  if (!adapter && !log_->knowsArguments(*child)) return Outcome::waits;

  bool const isSynced = this->isSynced(place);
  if (!adapter) {
    // The peer leaves a present wrapped element as it is, so one of an earlier log has to go first.
    if (a.is(boxed) && !isSynced && hasMoreArguments(a)) putRemoval(place, key);
    adapter = &log_->attach(*child, flags_ & inherited, log_->newEntityId());
  }
  putCreation(a, *child, adapter->entityId());
  // The peer may fill an old child with what is told here.
  if (!isSynced || isDirty(place, key) || syncMode_ == synchronizing) adapter->doThis();
  return Outcome::sent;
}

void NyxType::childAttrLogIs(NyxAttr const& attribute, Ptr<PtrInterface> const& child,
                             Ptr<NboAttrLog::Out> const& out) const {
  auto* const entity = dynamic_cast<Entity*>(child.get());
  Entity* const parent = entity ? entity->parent() : nullptr;
  if (!parent || !parent->fwkType()->isA(*this) || entity->parentAttr() != &attribute) return;
  NyxAttr const* const key =
      attribute.isCollection() ? attribute.type.attribute(attribute.keyAttribute) : nullptr;
  if (Ptr<StreamAdapter> const adapter = parent->nyxNboAttrLogSa(out))
    adapter->doNotification(attribute.id, key ? key->field(entity) : nullptr);
}

void StreamAdapter::putCreation(NyxAttr const& owner, Entity& child, U64 childId) {
  NboAttrLog::Out& out = log_->out();
  header(owner.id, 0, NboAttrLog::kChildCreation);
  eachCreatorArgument(owner, [&](CreatorArgument const& argument) {
    if (!argument.attribute) return out.put(child.name());
    child.nyxAccessed();
    argument.type.operations.write(argument.type, argument.attribute->field(&child), out);
  });
  out.put(childId);
  out.end();
}

// ---- Texts

StreamAdapter::Outcome StreamAdapter::writeText(std::size_t place, void const* key, String8 const& text) {
  FlowOut::TextUnderWay all{place, {}, text};
  if (key) all.key = *static_cast<String8 const*>(key);
  if (!isPassing()) {
    bool const isBusy = flowOut_ && (flowOut_->text || flowOut_->aborts.any() || !(flags_ & deferred));
    if (isBusy || log_->roomLeft() < kBlock) return Outcome::full;
  }
  if (!key) entity_->nyxAccessed();
  if (putPiece(all)) return Outcome::sent;
  flowOut().text = std::move(all);
  return isPassing() && log_->mayGoOn() && continueText() ? Outcome::sent : Outcome::full;
}

// Whether it was the last one.
bool StreamAdapter::putPiece(FlowOut::TextUnderWay& text) {
  NboAttrLog::Out& out = log_->out();
  std::size_t const overhead = NboAttrLog::kFrameSize + 1;
  header(attribute(text.place).id);
  std::size_t keySize = 0;
  if (text.key) {
    out.put(*text.key);
    keySize = 4 + text.key->size();
  }
  std::size_t const most = log_->options().maxMessageSize;
  std::size_t const least = 1 + most / 32;  // behind a key that fills the message
  std::size_t const limit = std::max(most, overhead + keySize + least) - overhead - keySize;
  std::string_view const piece = std::string_view(text.text).substr(text.position, limit);
  text.position += piece.size();
  bool const isLast = text.position == text.text.size();
  out.put(isLast);
  out.putBytes(piece);
  out.end();
  return isLast;
}

bool StreamAdapter::continueText() {
  while (!putPiece(*flowOut_->text))
    if (!log_->mayGoOn()) return false;
  FlowOut::TextUnderWay const done = *std::exchange(flowOut_->text, std::nullopt);
  unmark(done.place, done.key ? &*done.key : nullptr);
  return true;
}

// A change of the text under way: the peer drops its part, and the next pass sends the new text.
bool StreamAdapter::dropText(std::size_t place, void const* key) {
  if (!flowOut_ || !flowOut_->text || flowOut_->text->place != place) return false;
  if (auto const& underWay = flowOut_->text->key; underWay && *underWay != *static_cast<String8 const*>(key))
    return false;
  flowOut_->text.reset();
  flowOut_->aborts.set(place);
  return true;
}

// ---- Marks

FlowOut& StreamAdapter::flowOut() {
  if (!flowOut_) flowOut_ = std::make_unique<FlowOut>();
  return *flowOut_;
}

void StreamAdapter::wantPass() {
  if (flowOut_ && !isSilent()) log_->wantPass(*this);
}

FlowOut::Transfer* StreamAdapter::transfer(std::size_t place) const {
  if (!flowOut_) return nullptr;
  auto const found = flowOut_->transfers.find(place);
  return found == flowOut_->transfers.end() ? nullptr : &found->second;
}

FlowOut::Transfer& StreamAdapter::newTransfer(std::size_t place) {
  auto [at, isNew] = flowOut().transfers.try_emplace(place);
  if (isNew && flowOut_->marked[place]) at->second.stage = Transfer::unsent;
  return at->second;
}

void StreamAdapter::settle(std::size_t place) {
  Transfer const& t = *transfer(place);
  flowOut_->marked[place] = t.isPending();
  if (!t.isPending() && t.owed.empty()) flowOut_->transfers.erase(place);
}

bool StreamAdapter::isSynced(std::size_t place) const {
  if (!flowOut_ || !attribute(place).isCollection()) return true;
  Transfer const* const t = transfer(place);
  return t ? t->stage == Transfer::synced : !flowOut_->marked[place];
}

bool StreamAdapter::isDirty(std::size_t place, void const* key) const {
  if (!flowOut_) return false;
  if (!key) return flowOut_->marked[place];
  Transfer const* const t = transfer(place);
  return t && t->dirty.find(key) != t->dirty.end();
}

void StreamAdapter::mark(std::size_t place, void const* key, Outcome why) {
  NyxAttr const& a = attribute(place);
  bool const owesRemoval = a.ownsEntities() && why == Outcome::full && !child(a, key);
  if (!a.isCollection()) {
    flowOut().marked.set(place);
    if (owesRemoval) flowOut_->owed.set(place);
  } else {
    Transfer& t = newTransfer(place);
    if (a.kind != AttrKind::array)
      t.dirty.emplace(*a.keyType, key);
    else if (t.stage == Transfer::synced)
      t.stage = Transfer::unsent;
    else if (t.bookmark && !a.keyType->operations.less(t.bookmark->get(), key))
      *t.bookmark = key, t.isBehind = false;
    if (owesRemoval) t.owed.emplace(*a.keyType, key);
    settle(place);
  }
  if (!isPassing()) wantPass();
}

void StreamAdapter::unmark(std::size_t place, void const* key) {
  if (!attribute(place).isCollection()) {
    flowOut_->marked.reset(place);
  } else if (Transfer* const t = transfer(place)) {
    erase(t->dirty, key);
    erase(t->waiting, key);
    settle(place);
  }
}

bool StreamAdapter::takeOwed(std::size_t place, void const* key) {
  if (!flowOut_) return false;
  if (key) {
    Transfer* const t = transfer(place);
    return t && erase(t->owed, key);
  }
  bool const isOwed = flowOut_->owed[place];
  flowOut_->owed.reset(place);
  return isOwed;
}

void StreamAdapter::doThis() {
  for (std::size_t place = 0; place < attributes_.size(); ++place) {
    if (attribute(place).is(argument)) continue;  // its value travels with the creation
    flowOut().marked.set(place);
    if (Transfer* const t = transfer(place)) t->stage = Transfer::unsent;
  }
  wantPass();
}

// What is marked already goes out in a pass.
void StreamAdapter::nyxInstantiateSerialize() {
  bool const isNew = !flowOut_;
  for (std::size_t place = 0; place < attributes_.size(); ++place) {
    NyxAttr const& a = attribute(place);
    if (a.kind == AttrKind::child) nyxOnChange(a.id, nullptr);
    if (a.kind != AttrKind::children || !isNew) continue;
    std::optional<Value> key;
    for (auto at = collection(a).first(); at; at = collection(a).behind(key->get()))
      nyxOnChange(a.id, key.emplace(*a.keyType, at.key).get());
  }
}

void StreamAdapter::freeResyncState() {
  if (!flowOut_) return;
  for (auto& [place, t] : flowOut_->transfers)
    if (t.stage == Transfer::underWay) t.stage = Transfer::unsent;
  if (flowOut_->text) {
    flowOut_->aborts.set(flowOut_->text->place);
    flowOut_->text.reset();
  }
}

// ---- Passes

AttributeId StreamAdapter::handleAttrFlowOut(AttributeId from) {
  if (isSilent() || !flowOut_) return 0;
  flags_ |= flowOutRunning;
  struct Passing {
    U32& flags;
    ~Passing() { flags &= ~flowOutRunning; }
  } const passing{flags_};

  for (std::size_t place = 0; flowOut_->aborts.any(); ++place) {
    if (!flowOut_->aborts[place]) continue;
    putMarker(place, Marker::abort);
    flowOut_->aborts.reset(place);
  }
  if (flowOut_->text) {
    AttributeId const id = attribute(flowOut_->text->place).id;
    if (!continueText()) return id;
    if (!log_->mayGoOn()) return from;
  }
  AttributeId unfinished = 0;
  for (std::size_t place = attributes_.firstFrom(from); place < attributes_.size(); ++place) {
    if (!flowOut_->marked[place]) continue;
    if (attribute(place).kind == AttrKind::child) entity_->nyxAccessed();
    if (attribute(place).isCollection())
      passCollection(place);
    else
      write(place, nullptr);
    if (flowOut_->marked[place] && !unfinished) unfinished = attribute(place).id;
    if (!log_->mayGoOn())
      return unfinished ? unfinished : place + 1 < attributes_.size() ? attribute(place + 1).id : 0;
  }
  return unfinished;
}

void StreamAdapter::passCollection(std::size_t place) {
  if (Transfer& t = newTransfer(place); t.stage == Transfer::unsent) {
    putMarker(place, Marker::begin);
    t.stage = Transfer::underWay;
    t.bookmark.reset();
    t.waiting.clear();
  }
  if (!walk(place)) return;
  endTransfer(place);
  if (!log_->mayGoOn()) return;
  std::optional<Value> key;
  while (Transfer* const t = transfer(place)) {
    auto const next = key ? t->dirty.upper_bound(*key) : t->dirty.begin();
    if (next == t->dirty.end()) break;
    key.emplace(*next);
    entity_->nyxAccessed();
    write(place, key->get());
    if (!log_->mayGoOn()) return;
  }
  endTransfer(place);
}

// Sends the elements from the bookmark on. False when the pass has to stop on the way.
bool StreamAdapter::walk(std::size_t place) {
  Transfer& t = *transfer(place);
  if (t.stage != Transfer::underWay) return true;
  NyxAttr const& a = attribute(place);
  auto next = [&] {
    Collection const& all = collection(a);
    return !t.bookmark  ? all.first()
           : t.isBehind ? all.behind(t.bookmark->get())
                        : all.from(t.bookmark->get());
  };
  while (auto const element = next()) {
    t.bookmark.emplace(*a.keyType, element.key);
    void const* const key = t.bookmark->get();
    Outcome const outcome = write(place, key);
    // A text that has begun counts as gone out, and holds the end marker back until it has.
    bool const hasBegun = flowOut_->text && flowOut_->text->place == place;
    if (outcome == Outcome::waits || hasBegun) t.waiting.emplace(*a.keyType, key);
    t.isBehind = outcome != Outcome::full || hasBegun;
    if (!log_->mayGoOn() && next()) return false;
  }
  t.stage = Transfer::through;
  return true;
}

// The peer drops what has not come. So the marker waits for what is still to come, unless that may never be.
void StreamAdapter::endTransfer(std::size_t place) {
  Transfer* const t = transfer(place);
  if (!t || t->stage != Transfer::through || !(t->waiting.empty() || log_->isLast())) return;
  putMarker(place, Marker::end);
  t->stage = Transfer::synced;
  settle(place);
}

void StreamAdapter::putMarker(std::size_t place, Marker marker) {
  header(attribute(place).id, 0, U32(marker));
  log_->out().end();
}

// ---- Leaving the log

// Also called when the entity has lost its parent: it is not in the peer's tree any more, and neither is what
// it owns.
void StreamAdapter::onParent() {
  if (!entity_->parent()) log_->detach(*entity_);
}

void StreamAdapter::onZeroReferences() { log_->detach(*entity_); }

}  // namespace Nyx
