// The sending half: what is written at once, what is marked, and the passes over what was marked.
#include <iterator>

#include "nyx/log/AttrLog.h"

namespace Nyx {

using NboAttrLog::Marker;

// A text may begin at once while the log has room for so many bytes; a map's key and more fit in them.
constexpr std::size_t kBlock = 49152;

// ---- Changes

StreamAdapter::StreamAdapter(Entity& entity, AttrLog& log, U64 entityId)
    : entity_(&entity), log_(&log), entityId_(entityId), attributes_(StreamedAttrs::of(*entity.fwkType())) {
  nyxWatch(entity);
}

inline bool StreamAdapter::isApplied(std::size_t index, void const* key) const {
  return index == applied_.index && (!key || attribute(index).keyType->operations.equal(key, applied_.key));
}

void StreamAdapter::nyxOnChange(AttributeId id, void const* key) {
  if (id == echo_) {  // the peer has told it
    echo_ = 0;
    if (flowOut_ || links_) received(attributes_.index(id), nullptr);
    return;
  }
  std::size_t const index = attributes_.index(id);
  if (index == StreamedAttrs::kNone || !isOn_) return;
  NyxAttr const& a = attribute(index);
  if ((key || a.kind == AttrKind::child) && a.refersToEntities()) entity_->nyxAccessed();
  if ((flags_ & special) != sendEnable) return handleSpecially(index, key);
  if (key) named(index, key);
  write(index, key);
}

// A change that is not sent, or not just so.
void StreamAdapter::handleSpecially(std::size_t index, void const* key) {
  if ((flags_ & reactorActive) && isApplied(index, key)) return received(index, key);  // the peer has told it
  if (key) named(index, key);
  if ((flags_ & reactorActive) && applied_.index == StreamedAttrs::kNone) {
    // An application has set the flag, so that one change stays here.
    flags_ &= ~reactorActive;
    dropText(index, key);
  } else if (!isSilent()) {
    write(index, key);
  } else {
    dropText(index, key);
    if ((flags_ & silencing) == (readOnly | sendEnable))
      throwInternalException(entity_->fullName().str() + " is read-only: " + attribute(index).name);
  }
}

void StreamAdapter::doNotification(AttributeId id, void const* key) {
  bool const isRemoval = S32(id) < 0;
  std::size_t const index = attributes_.index(isRemoval ? -id : id);
  if (index == StreamedAttrs::kNone || attribute(index).is(AttrTraits::argument)) return;
  if (attribute(index).isCollection() ? !key : isRemoval) return;
  tell(attribute(index).id, key);
}

void StreamAdapter::tell(AttributeId id, void const* key) {
  try {
    nyxOnChange(id, key);
  } catch (AttrLogRecordException const&) {
    tellUnsent(id);
  }
}

void StreamAdapter::onNotificationException(AttributeId id) {
  try {
    throw;
  } catch (HalfApplied const& error) {
    log_->fail(error);
  } catch (std::bad_alloc const&) {  // to note that all of the entity goes takes no memory
    flowOut_.wholeIs(attributes_.all());
    wantPass();
  } catch (...) {
    tellUnsent(id);
  }
}

void StreamAdapter::tellUnsent(AttributeId id) {
  Ptr<AttrLog> const log(log_);  // who is told may hang up
  if (log && log->options().onUnsent) log->options().onUnsent(*entity_, id);
}

// ---- Records

inline bool StreamAdapter::mayWrite() const {
  constexpr U32 kLater = deferred | alwaysDefer;
  return isPassing() || (log_->hasRoomAtOnce() && (flags_ & kLater) != kLater);
}

// Texts go at once in both modes, but never two at a time.
bool StreamAdapter::mayWriteText() const {
  if (isPassing()) return true;
  bool const isBusy = flowOut_ && (flowOut_->text || flowOut_->abort || !(flags_ & deferred));
  return !isBusy && log_->hasRoomAtOnce() && log_->roomLeft() >= kBlock;
}

// Sends an attribute or element as it is now, or leaves it for later.
void StreamAdapter::write(std::size_t index, void const* key) {
  Outcome outcome = Outcome::sent;
  try {
    outcome = put(index, key);
    // The peer leaves what it has there, or, where it alone decides, gives that back.
    if (outcome == Outcome::waits) putMarker(index, Marker::keep, key);
  } catch (AttrLogRecordException const&) {  // it would never go out
    if (flowOut_) unmark(index, key);
    if (!isPassing()) throw;
    flowOut_->lost.push_back(attribute(index).id);
  } catch (std::bad_alloc const&) {
    if (isPassing()) throw;  // it stays marked, and run() ends
    outcome = Outcome::full;
  }
  if (outcome == Outcome::full)
    mark(index, key);
  else if (flowOut_ && (!key || !flowOut_->changed.empty()))
    unmark(index, key);
}

inline StreamAdapter::Outcome StreamAdapter::put(std::size_t index, void const* key) {
  StreamedAttrs::Streamed const& streamed = attributes_[index];
  if (!streamed.isPlain) return putOther(index, key);
  if (!mayWrite()) return Outcome::full;
  putPlain(streamed);
  return Outcome::sent;
}

StreamAdapter::Outcome StreamAdapter::putOther(std::size_t index, void const* key) {
  NyxAttr const& a = attribute(index);
  if (isUnderWay(index, key)) {
    if (flowOut_->keepsText)
      flowOut_->text->isOld = true;
    else
      dropText(index, key);
    return Outcome::full;
  }
  // Nothing was told of what has waited, so the peer may still have an old child there.
  if (links_ && a.refersToEntities() && forgetReferences(index, key)) mark(index, key);
  if (a.ownsEntities()) return putChild(index, key);
  if (a.isCollection()) return putElement(index, key);
  void const* const value = a.field(entity_);
  if (a.kind == AttrKind::value) return putText(index, nullptr, *static_cast<String8 const*>(value));
  if (!mayWrite()) return Outcome::full;
  entity_->nyxAccessed();
  std::optional<U64> const id = referTo(entityAt(value).get(), index, nullptr);
  if (!id) return Outcome::waits;
  NboAttrLog::Out& out = begin(a.id);
  out.put(*id);
  out.end();
  return Outcome::sent;
}

// Begins a record about the entity.
inline NboAttrLog::Out& StreamAdapter::begin(AttributeId id, U32 length, U32 kind) {
  NboAttrLog::Out& out = log_->out();
  out.nextHeaderIs({entityId_, id, !length, length, kind});
  return out;
}

// Writes a single value as its type does.
inline void StreamAdapter::putPlain(StreamedAttrs::Streamed const& streamed) {
  NyxAttr const& a = streamed.attribute;
  entity_->nyxAccessed();
  NboAttrLog::Out& out = begin(a.id, streamed.changeLength);
  a.type.operations.write(a.type, a.field(entity_), out);
  out.end();
}

StreamAdapter::Outcome StreamAdapter::putElement(std::size_t index, void const* key) {
  NyxAttr const& a = attribute(index);
  void const* value = collection(a).find(key);
  if (attributes_[index].isText) {
    constexpr std::size_t kLongestKey = kBlock - 34;
    if (static_cast<String8 const*>(key)->size() > kLongestKey)
      throw AttrLogRecordException("a key is too long");
    if (value) return putText(index, key, *static_cast<String8 const*>(value));
    if (!mayWriteText()) return Outcome::full;
  } else if (!mayWrite()) {
    return Outcome::full;
  }
  if (a.refersToEntities() && value) {
    auto const id = referTo(entityAt(value).get(), index, key);
    if (!id) return Outcome::waits;
    if (!*id) value = nullptr;  // what it refers to has left its tree
  }
  if (!value && a.kind != AttrKind::array) {
    putRemoval(index, key);
    return Outcome::sent;
  }
  NboAttrLog::Out& out =
      begin(a.id, value ? attributes_[index].changeLength : attributes_[index].removalLength);
  if (!attributes_[index].hasOwnKeys) a.keyType->operations.write(*a.keyType, key, out);
  if (value)
    a.type.operations.write(a.type, value, out);
  else
    a.type.operations.write(a.type, Value(a.type).get(), out);
  out.end();
  return Outcome::sent;
}

void StreamAdapter::putRemoval(std::size_t index, void const* key) {
  NyxAttr const& a = attribute(index);
  if (a.isCollection()) {
    a.keyType->operations.write(*a.keyType, key, begin(-a.id, attributes_[index].removalLength));
  } else {
    log_->out().nextHeaderIs({.entityId = entityId_, .attributeId = -a.id, .isOpen = false});
  }
  log_->out().end();
}

// A marker with a key is about that element.
void StreamAdapter::putMarker(std::size_t index, Marker marker, void const* key) {
  NyxAttr const& a = attribute(index);
  NboAttrLog::Out& out = begin(a.id, 0, U32(marker));
  if (key) a.keyType->operations.write(*a.keyType, key, out);
  out.end();
}

// ---- Children

Entity* StreamAdapter::child(NyxAttr const& a, void const* key) const {
  void const* const held = a.isCollection() ? collection(a).find(key) : a.field(entity_);
  return held ? entityAt(held).get() : nullptr;
}

StreamAdapter::Outcome StreamAdapter::putChild(std::size_t index, void const* key) {
  if (!mayWrite()) return Outcome::full;
  Entity* const child = this->child(attribute(index), key);
  if (takeRemoval(index, key, child)) {
    putRemoval(index, key);
    if (child) log_->lose(*child);  // it may be the same one, if no other could be made
  }
  if (!child) return Outcome::sent;
  StreamAdapter& adapter = log_->adapterOf(*child);
  bool const isNew = !adapter.isOn_;
  // A child that the peer has keeps its arguments there, whatever has become of what they refer to.
  if (!referToArguments(adapter, index, key) && isNew) return Outcome::waits;

  // A new child may have been filled before it is told of, or the peer may have an old one in its place. One
  // that the peer has gets its state where its attribute goes whole: while it was mute there, the peer may
  // have changed or even deleted it without a word. An authority gives it back in any case.
  bool const isAuthority = log_->options().isAuthority && !isCopy_;
  bool const goesWhole = flowOut_ && flowOut_->goesWhole(index);
  bool const isWhole = isNew ? isMarked(index, key) || syncMode_ == synchronizing || !child->isJustMade()
                             : isAuthority || (goesWhole && !isCopy_);
  if (isNew) {
    if (key) named(index, key);
    if (!isCopy_) log_->claim(adapter);
    adapter.tellOwnReferrers();
  }
  begin(attribute(index).id, 0, NboAttrLog::kChildCreation);
  adapter.putEntity(attributes_[index].creation);
  if (isNew) {
    adapter.isCopy_ = isCopy_;
    log_->bind(adapter, (flags_ & inherited) | adapter.flags_);
    hasOthersBelow_ = true;
  } else {
    adapter.flagsIs((adapter.flags_ & ~inherited) | (flags_ & inherited));
    if (isAuthority && goesWhole) adapter.tellReferrers();  // they may have lost it there
  }
  if (isWhole) adapter.doThis();
  if (log_->turns_.isTellingNeeded()) log_->turns_.needNew(adapter);
  return Outcome::sent;
}

// Whether the peer has to remove first what it may have in the place of a child. What was owed is not so any
// more then.
bool StreamAdapter::takeRemoval(std::size_t index, void const* key, Entity const* child) {
  if (takeOwed(index, key) || !child) return true;
  if (log_->adapter(*child)) return false;
  // The peer leaves a present boxed child as it is.
  bool const isKept = attribute(index).is(AttrTraits::boxed) && attributes_[index].creation.size() > 1;
  if (isKept && !child->isJustMade()) return true;
  return flowOut_ &&
         ((isKept && flowOut_->goesWhole(index)) || flowOut_->owed.contains(ItemAt{index, nullptr}));
}

// Ends a record that tells of the entity: with what the peer needs to make it, and its id.
void StreamAdapter::putEntity(std::vector<Parameter> const& creation) {
  NboAttrLog::Out& out = log_->out();
  for (auto const& [name, type, attribute] : creation) {
    if (!attribute) {
      out.put(entity_->name());
      continue;
    }
    entity_->nyxAccessed();
    type.operations.write(type, attribute->field(entity_), out);
  }
  out.put(entityId_);
  out.end();
}

void StreamAdapter::doSerializeOrphan() {
  if (!isOn_ || entity_->parent()) return;
  if (referToArguments(*this, kCreation, nullptr)) putRoot();  // else that follows
  if (isRoot_) doThis();
}

// The names of the type and of those that it derives from let an older peer make what it knows of the entity.
void StreamAdapter::putRoot() {
  std::vector<std::string> names;
  for (NyxType const* t = entity_->fwkType(); t != &Entity::nyxType; t = t->base)
    names.push_back(t->fullName());

  NboAttrLog::Out& out = log_->out();
  out.nextHeaderIs({.entityId = 1, .attributeId = NboAttrLog::kWholeEntity});
  out.put(U8(names.size()));
  for (std::string const& name : names) out.put(String8(name));
  putEntity(attributes_.creation());
}

// ---- Texts

StreamAdapter::Outcome StreamAdapter::putText(std::size_t index, void const* key, String8 const& text) {
  if (!mayWriteText()) return Outcome::full;
  if (!key) entity_->nyxAccessed();
  FlowOut::TextUnderWay all{index, {}, text};
  if (key) all.key = *static_cast<String8 const*>(key);
  // Nothing is begun without the memory to go on.
  if (text.size() + (key ? all.key->size() : 0) > log_->options().maxMessageSize / 2) flowOut_.make();
  if (putPiece(all)) return Outcome::sent;
  flowOut_.make().text = std::move(all);
  return isPassing() && log_->turns_.mayGoOn() && continueText() ? Outcome::sent : Outcome::full;
}

// Whether it was the last one.
bool StreamAdapter::putPiece(FlowOut::TextUnderWay& text) {
  std::size_t const overhead = NboAttrLog::kFrameSize + 1;
  NboAttrLog::Out& out = begin(attribute(text.index).id);
  std::size_t keySize = 0;
  if (text.key) {
    out.put(*text.key);
    keySize = 4 + text.key->size();
  }
  std::size_t const most = log_->options().maxMessageSize;
  std::size_t const least = 1 + most / 32;  // behind a key that fills the message
  std::size_t const limit = std::max(most, overhead + keySize + least) - overhead - keySize;
  std::string_view const piece = std::string_view(text.text).substr(text.position, limit);
  bool const isLast = text.position + piece.size() == text.text.size();
  out.put(isLast);
  out.putBytes(piece);
  out.end();
  text.position += piece.size();
  return isLast;
}

bool StreamAdapter::continueText() {
  while (!putPiece(*flowOut_->text))
    if (!log_->turns_.mayGoOn()) return false;
  FlowOut::TextUnderWay const done = *std::exchange(flowOut_->text, std::nullopt);
  flowOut_->keepsText = false;
  if (!done.isOld) unmark(done.index, done.key ? &*done.key : nullptr);
  return true;
}

bool StreamAdapter::isUnderWay(std::size_t index, void const* key) const {
  if (!hasTextUnderWay() || flowOut_->text->index != index) return false;
  auto const& underWay = flowOut_->text->key;
  return !underWay || *underWay == *static_cast<String8 const*>(key);
}

// A change of the text under way: the peer drops its part, and the next pass sends the new text. That one
// goes to its end whatever changes, or the peer might never get any.
void StreamAdapter::dropText(std::size_t index, void const* key) {
  if (!isUnderWay(index, key)) return;
  flowOut_->text.reset();
  flowOut_->abort = index;
  flowOut_->keepsText = true;
  // Others take their turn before it begins again, since it may change all the time.
  if (!flowOut_->changes && flowOut_->from == attribute(index).id) ++flowOut_->from;
}

// ---- Marks

void StreamAdapter::wantPass() {
  bool const isWanted = !isEmpty();
  if (!flowOut_ || isWanted || isSilent()) return;
  log_->turns_.want(*this);
}

void StreamAdapter::flagsIs(U32 flags) {
  flags_ = (flags & ~flowOutRunning) | (flags_ & flowOutRunning);
  wantPass();
  if (isRoot_) log_->turns_.wantWhole(*this);  // it may have been silent
}

void StreamAdapter::mark(std::size_t index, void const* key) {
  NyxAttr const& a = attribute(index);
  FlowOut& flow = flowOut_.make();
  if (!a.isCollection() && !a.ownsEntities())
    flow.unsent.set(index);
  else if (!flow.unsent[index])  // else it goes with the whole attribute
    flow.changed.emplace(index, a, key);
  if (a.ownsEntities() && !child(a, key)) flow.owed.emplace(index, a, key);
  wantPass();

  // What comes and goes under ever new keys must not fill the memory while the peer reads nothing. But a
  // whole collection takes out what the peer has put there since, so in its trees there is no limit.
  std::size_t const most = log_->options().maxMessageSize / NboAttrLog::kFrameSize;  // removals in a message
  std::size_t const marks = flow.changed.size() + flow.owed.size();
  if (key && !isCopy_ && marks > most + collection(a).count() && !collection(a).find(key)) markWhole(index);
}

// A collection goes as a whole, in place of single elements. One that is on its way goes once more.
void StreamAdapter::markWhole(std::size_t index) {
  FlowOut& flow = flowOut_.make();
  flow.unsent.set(index);
  auto const [first, last] = itemsOf(flow.changed, index);
  flow.changed.erase(first, last);
  if (auto const [owed, end] = itemsOf(flow.owed, index); owed != end)
    flow.owed.erase(std::next(flow.owed.emplace(index).first), end);
  wantPass();
}

void StreamAdapter::unmark(std::size_t index, void const* key) {
  if (!key) flowOut_->unsent.reset(index);
  if (auto const found = flowOut_->changed.find(ItemAt{index, key}); found != flowOut_->changed.end())
    flowOut_->changed.erase(found);
}

bool StreamAdapter::isMarked(std::size_t index, void const* key) const {
  return flowOut_ && (flowOut_->goesWhole(index) || flowOut_->changed.contains(ItemAt{index, key}));
}

bool StreamAdapter::takeOwed(std::size_t index, void const* key) {
  if (!flowOut_) return false;
  auto const found = flowOut_->owed.find(ItemAt{index, key});
  if (found == flowOut_->owed.end()) return false;
  flowOut_->owed.erase(found);
  return true;
}

// The peer removes this child before it is told of the one that takes its place.
void StreamAdapter::makeWay() {
  StreamAdapter* const owner = isOn_ ? log_->adapter(*entity_->parent()) : nullptr;
  if (!owner) return;
  std::size_t const index = owner->attributes_.index(entity_->parentAttrId());
  void const* const key = entity_->keyInParent();
  owner->mark(index, key);
  owner->flowOut_->owed.emplace(index, owner->attribute(index), key);
}

void StreamAdapter::doThis() {
  if (!isOn_) return;
  freeResyncState();  // the peer may have lost what it has got of that
  flowOut_.wholeIs(attributes_.state());
  wantPass();
}

// What is marked already goes out in a pass.
void StreamAdapter::nyxInstantiateSerialize() {
  if (!isOn_) return;
  Ptr<StreamAdapter> const kept(this);  // who hears of what cannot be sent may let go of both
  Ptr<Entity> const entity(entity_);
  bool const isNew = !flowOut_;
  for (std::size_t index = 0; index < attributes_.size(); ++index) {
    NyxAttr const& a = attribute(index);
    if (a.kind == AttrKind::child) tell(a.id, nullptr);
    if (a.kind != AttrKind::children || !isNew) continue;
    std::optional<Value> key;
    for (auto at = collection(a).first(); at; at = collection(a).behind(key->get()))
      tell(a.id, key.emplace(*a.keyType, at.key).get());
  }
}

void StreamAdapter::freeResyncState() {
  if (!flowOut_) return;
  flowOut_->beginWalkAgain();
  if (flowOut_->text) flowOut_->abort = std::exchange(flowOut_->text, std::nullopt)->index;
}

// ---- Passes

AttributeId StreamAdapter::handleAttrFlowOut(AttributeId from) {
  if (isSilent() || !flowOut_) return 0;
  Ptr<StreamAdapter> const kept(this);  // who hears of what cannot be sent may hang up
  log_->turns_.beginPass();
  flags_ |= flowOutRunning;
  std::size_t next = 0;
  try {
    next = pass(flowOut_.make(), attributes_.firstFrom(from));
  } catch (...) {
    flags_ &= ~flowOutRunning;
    flowOut_->beginWalkAgain();  // it has counted the element that did not go out
    throw;
  }
  flags_ &= ~flowOutRunning;
  for (AttributeId id : std::exchange(flowOut_->lost, {})) tellUnsent(id);
  return next < attributes_.size() ? attribute(next).id : 0;
}

// Sends what is under way, and then what is marked from an attribute on. Returns the one to go on at.
std::size_t StreamAdapter::pass(FlowOut& flow, std::size_t index) {
  if (flow.abort) {
    putMarker(*flow.abort, Marker::abort);
    flow.abort.reset();
  }
  if (flow.text && !(continueText() && log_->turns_.mayGoOn())) return index;
  if (flow.walk) {
    std::size_t const walked = flow.walk->index;
    bool const mayGoOn = walk(flow, walked);
    // A collection that has to go once more does so behind the others.
    if (!flow.walk && flow.unsent[walked] && index == walked) ++index;
    if (!mayGoOn) return index;
  }
  for (; index < attributes_.size(); ++index) {
    if (passAttribute(flow, index)) continue;
    bool const isUnderWay = flow.text || flow.walk || (flow.changes && flow.changes->last.index == index);
    return isUnderWay ? index : index + 1;
  }
  return index;
}

// Sends what an attribute has to send. False when the pass has to stop.
inline bool StreamAdapter::passAttribute(FlowOut& flow, std::size_t index) {
  if (attributes_[index].isPlain) {
    if (!flow.unsent[index]) return true;
    putPlain(attributes_[index]);
    flow.unsent.reset(index);
    return log_->turns_.mayGoOn();
  }
  NyxAttr const& a = attribute(index);
  if (a.isCollection()) return walk(flow, index) && passChanged(flow, index);
  if (!isMarked(index, nullptr)) return true;
  if (a.kind == AttrKind::child) entity_->nyxAccessed();
  write(index, nullptr);
  return log_->turns_.mayGoOn();
}

// Sends the elements that have changed, from the one on that the last pass has stopped behind.
bool StreamAdapter::passChanged(FlowOut& flow, std::size_t index) {
  Items const& changed = flow.changed;
  auto stopped = std::exchange(flow.changes, std::nullopt);
  if (stopped && stopped->last.index != index) stopped.reset();
  std::optional<Item> last;
  if (stopped) last.emplace(stopped->last);
  auto const next = [&] {
    auto const at = last ? changed.upper_bound(*last) : changed.lower_bound(ItemAt{index, nullptr});
    bool const isOver =
        at == changed.end() || at->index != index || (stopped && ItemLess()(stopped->end, *at));
    return isOver ? nullptr : &*at;
  };
  while (Item const* const item = next()) {
    last.emplace(*item);
    entity_->nyxAccessed();
    write(index, last->keyAddress());
    if (log_->turns_.mayGoOn()) continue;
    if (next())
      flow.changes.emplace(
          FlowOut::Changes{*last, stopped ? stopped->end : *std::prev(itemsOf(changed, index).second)});
    return false;
  }
  return true;
}

// Sends a whole collection, or what is left of it. Elements that come all the time behind those that have
// gone do not keep it from ending.
bool StreamAdapter::walk(FlowOut& flow, std::size_t index) {
  if (!flow.walk) {
    if (!flow.unsent[index]) return true;
    putMarker(index, Marker::begin);
    flow.unsent.reset(index);
    flow.walk.emplace(FlowOut::Walk{index});
    flow.begun.set(index);
  }
  NyxAttr const& a = attribute(index);
  Collection const& all = collection(a);
  FlowOut::Walk& way = *flow.walk;
  std::optional<Value>& last = way.last;
  void const* const behindEnd = way.end ? all.behind(way.end->get()).key : nullptr;
  auto const next = [&] {
    auto const element = last ? all.behind(last->get()) : all.first();
    return element.key == behindEnd ? nullptr : element.key;
  };
  while (void const* const key = next()) {
    last.emplace(*a.keyType, key);
    write(index, last->get());
    ++way.count;
    if (log_->turns_.mayGoOn() || !(flow.text || next())) continue;
    if (!way.end && way.count >= all.count()) way.end = std::make_unique<Value>(*a.keyType, all.last().key);
    return false;
  }
  putMarker(index, Marker::end);
  flow.walk.reset();
  flow.begun.reset(index);
  return log_->turns_.mayGoOn();
}

// ---- Leaving the log

// Also called when the entity has lost its parent: it is not in the peer's tree any more, and neither is what
// it owns.
void StreamAdapter::onParent() {
  if (!entity_->parent()) log_->detach(*entity_);
}

void StreamAdapter::onZeroReferences() { log_->release(*this); }

// The entity or the log has ended. Whoever still holds the adapter finds neither.
void StreamAdapter::end() {
  isOn_ = isRoot_ = false;
  entityId_ = 0;
  exit();
  flowOut_.reset();
  links_.reset();
  rootRecord_.reset();
  notifierIs(nullptr);
  log_ = nullptr;
}

}  // namespace Nyx
