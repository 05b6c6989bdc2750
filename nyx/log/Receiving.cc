// The receiving half: records of the peer are applied through the entity's own mutators.
#include "nyx/FromPeer.h"
#include "nyx/Text.h"
#include "nyx/log/AttrLog.h"
#include "nyx/log/ToldArguments.h"

namespace Nyx {

using NboAttrLog::In;
using NboAttrLog::Marker;

namespace {

// The key of what a collection holds by one of its own attributes.
void readKey(NyxAttr const& collection, void const* element, Value& key) {
  void* object = const_cast<void*>(element);
  if (collection.refersToEntities()) object = entityAt(element).get();
  if (object) key = collection.type.attribute(collection.keyAttribute)->field(object);
}

// The key in a record that is refused for something else. None where that cannot be read.
std::optional<Value> keyOfRefused(NyxAttr const& attribute, In in) {
  std::optional<Value> key;
  auto const read = [&](NyxType const& type, bool isKey) {
    Value item(type);
    try {
      type.operations.read(type, item.get(), in);
      if (!isKey) return;
      checkKey(type, item.get());
      key.emplace(item);
    } catch (RangeException const&) {
    }
  };
  try {
    if (attribute.kind == AttrKind::values)
      attribute.type.eachAttribute([&](NyxAttr const& field) {
        if (field.isStored()) read(field.type, std::string_view(field.name) == attribute.keyAttribute);
      });
    else if (attribute.isCollection() && attribute.kind != AttrKind::references)
      read(*attribute.keyType, true);
  } catch (AttrLogRecordException const&) {  // it ends too early
  }
  return key;
}

}  // namespace

// While it lives, the next change of that attribute or element is the one that the peer has told, so it is
// not sent back.
class StreamAdapter::Applying {
 public:
  Applying(StreamAdapter& adapter, std::size_t index, void const* key)
      : adapter_(adapter), change_(adapter.entity_) {
    adapter.applied_ = {index, key};
    adapter.flags_ |= reactorActive;
  }
  ~Applying() {
    adapter_.flags_ &= ~reactorActive;
    adapter_.applied_ = {};
  }

 private:
  StreamAdapter& adapter_;
  ReactorErrors::Change const change_;
};

// The same for a single value or reference. Most records are of these, and without the flag they are applied
// an eighth faster.
class StreamAdapter::Echo {
 public:
  Echo(StreamAdapter& adapter, AttributeId id) : adapter_(adapter), change_(adapter.entity_) {
    adapter.echo_ = id;
  }
  ~Echo() { adapter_.echo_ = 0; }

 private:
  StreamAdapter& adapter_;
  ReactorErrors::Change const change_;
};

// A number that is no enumerator is used all the same: the peer may be newer.
void StreamAdapter::read(NyxType const& type, void* value, In& in) {
  if (type.kind != TypeKind::enumeration) return type.operations.read(type, value, in);
  U32 const number = in.next<U32>();
  if (number >= type.enumerators.size()) ++log_->unknownEnums_;
  std::memcpy(value, &number, sizeof number);
}

void StreamAdapter::refuse() const {
  if (flags_ & reactorActive || echo_) throwInternalException("entity reactor is already active");
  throwInternalException("write-update from readonly proxy: " + entity_->fullName().str() +
                         " peerName: " + log_->options().peerName.str());
}

void StreamAdapter::apply(AttributeId& id, U32 kind, In& in) {
  if (log_->options().isAuthority && !isCopy_) return answer(id, kind, in);
  switch (Marker const marker = Marker(kind)) {
    case Marker::begin:
    case Marker::abort:
    case Marker::end:
      return handleAttrTransaction(id, marker);
    case Marker::keep:
      checkWritable();
      if (std::size_t const index = attributes_.index(id); index != StreamedAttrs::kNone) keep(index, in);
      return;
    default:
      return applyChange(id, in);
  }
}

// A record about that attribute is malformed. The peer may send any number of them, and have given very long
// names or made a deep tree.
void StreamAdapter::refuse(AttributeId id, AttrLogRecordException const& error) const {
  constexpr std::size_t kMostOfWay = 200;
  String8 const attribute = entity_->attributeString(S32(id) < 0 ? -id : id);
  throw AttrLogRecordException(entity_->fwkType()->fullName() + "::" + attribute.str() + " of " +
                               entity_->fullName(kMostOfWay).str() + ": " + error.what());
}

void StreamAdapter::handleAttrDeserialization(AttributeId id, In& in) {
  if (!isOn_) return;
  Ptr<StreamAdapter> const kept(this);  // a reactor may hang up
  Ptr<AttrLog> const log(log_);
  applyChange(id, in);
}

void StreamAdapter::applyChange(AttributeId& id, In& in) {
  checkWritable();
  std::size_t const plain = attributes_.index(id);  // of most records
  if (plain != StreamedAttrs::kNone && attributes_[plain].isPlain) return applyValue(plain, in);

  if (id == NboAttrLog::kSyncMode) return applySyncMode(in.next<U32>());
  char const* const argumentsEnd = openEnvelope(id, in);
  bool const isRemoval = S32(id) < 0;
  std::size_t const index = attributes_.index(isRemoval ? -id : id);
  if (index == StreamedAttrs::kNone) return;  // of a newer peer
  NyxAttr const& a = attribute(index);
  if (isRemoval)
    applyRemoval(index, in, argumentsEnd);
  else if (attributes_[index].isText)
    applyText(index, in);
  else if (a.kind == AttrKind::reference)
    applyValue(index, in);
  else if (a.ownsEntities())
    applyChild(index, in, argumentsEnd);
  else
    applyElement(index, in);
}

// An envelope offers the ids of several attributes; the first child attribute that the type has counts.
// Returns where the arguments of the child's constructor end, if that is told: what is unknown here up to
// there is passed over.
char const* StreamAdapter::openEnvelope(AttributeId& id, In& in) {
  if (id != NboAttrLog::kEnvelope && id != -NboAttrLog::kEnvelope) return nullptr;
  char const* const start = in.position();
  std::size_t const size = in.left();
  auto const index = [&](U16 offset) {
    if (offset > size) throw AttrLogRecordException("an envelope with a wrong length");
    return start + offset;
  };
  char const* const idsEnd = index(in.next<U16>());
  U16 const argumentsSize = in.next<U16>();
  char const* const argumentsEnd = argumentsSize ? index(argumentsSize) : nullptr;
  while (in.position() < idsEnd) {
    AttributeId const candidate = in.next<U32>();
    std::size_t const known = attributes_.index(S32(candidate) < 0 ? -candidate : candidate);
    if (known == StreamedAttrs::kNone || !attribute(known).ownsEntities()) continue;
    id = candidate;
    break;
  }
  in.skipTo(idsEnd);
  if (S32(id) > 0) in.next<U32>();
  return argumentsEnd;
}

// Lets a mutator do what the peer has told.
void StreamAdapter::change(Call mutator, void const* const* arguments, std::size_t index, void const* key) {
  Applying const applying(*this, index, key);
  mutator(entity_, arguments, nullptr);
  if (flags_ & reactorActive) received(index, key);  // it was so already, and nobody has been told
}

// Notes what the entity has got from the peer. That is newer than what waits here. What reactors make of it
// is newer still, so this comes before they hear.
void StreamAdapter::received(std::size_t index, void const* key) try {
  flags_ &= ~reactorActive;
  if (attribute(index).ownsEntities()) bindChild(attribute(index), key);
  if (key) named(index, key);
  forgetReferences(index, key);
  if (!flowOut_) return;
  dropText(index, key);
  takeOwed(index, key);
  unmark(index, key);
} catch (std::bad_alloc const&) {
  throw HalfApplied();
}

// The end of a running transfer leaves the element, if it is there.
void StreamAdapter::named(std::size_t index, void const* key) {
  if (!isRunning(index)) return;
  Items& named = flowIn_->named;
  auto const found = named.find(ItemAt{index, key});
  bool const isThere = collection(attribute(index)).find(key);
  if (isThere && found == named.end())
    named.emplace(index, attribute(index), key);
  else if (!isThere && found != named.end())
    named.erase(found);
}

// ---- Values

inline void StreamAdapter::applyValue(std::size_t index, In& in) {
  NyxAttr const& a = attribute(index);
  Echo const echo(*this, a.id);
  if (a.type.kind != TypeKind::enumeration) {
    a.type.operations.readAndSet(a.type, in, a.set, entity_);
  } else {
    U32 number;
    read(a.type, &number, in);
    void const* const argument = &number;
    a.set(entity_, &argument, nullptr);
  }
  if (echo_ && (flowOut_ || links_)) received(index, nullptr);  // it was so already
}

void StreamAdapter::applyText(std::size_t index, In& in) {
  NyxAttr const& a = attribute(index);
  std::optional<String8> key;
  if (a.isCollection()) key = in.next<String8>();
  if (key) named(index, &*key);

  std::string* part = nullptr;
  if (flowIn_)
    if (auto const found = flowIn_->texts.find(index);
        found != flowIn_->texts.end() && found->second.key == key)
      part = &found->second.text;
  if (part && !in.left()) return;  // nothing has been added
  bool const isLast = !in.left() || in.next<bool>();
  std::string_view const piece(in.position(), in.left());
  if (!isLast) {
    if (part)
      *part += piece;
    else
      flowIn().texts.insert_or_assign(index, FlowIn::PartialText{key, std::string(piece)});
    return;
  }
  String8 const whole = part ? String8(part->append(piece)) : String8(piece);
  if (part) flowIn_->texts.erase(index);
  settleFlowIn();
  void const* const arguments[] = {key ? &*key : &whole, &whole};
  change(a.set, arguments, index, key ? &*key : nullptr);
}

// ---- Elements of collections

// The key that a record begins with, if the attribute has keys. No removal names an unknown enumerator.
std::optional<Value> StreamAdapter::nextKey(std::size_t index, bool isRemoval, In& in) {
  NyxAttr const& a = attribute(index);
  std::optional<Value> key;
  if (!a.isCollection()) return key;
  void* const told = key.emplace(*a.keyType).get();
  if (isRemoval)
    a.keyType->operations.read(*a.keyType, told, in);
  else
    read(*a.keyType, told, in);
  checkKey(*a.keyType, told);
  return key;
}

void StreamAdapter::applyElement(std::size_t index, In& in) {
  NyxAttr const& a = attribute(index);
  bool const hasOwnKey = attributes_[index].hasOwnKeys;
  Value key(*a.keyType), value(a.type);
  if (!hasOwnKey) {
    read(*a.keyType, key.get(), in);
    checkKey(*a.keyType, key.get());
    named(index, key.get());  // though its value may be refused
  }
  In again = in;
  try {
    read(a.type, value.get(), in);
  } catch (RangeException const&) {
    if (a.kind == AttrKind::values)
      if (auto const refused = keyOfRefused(a, again)) named(index, refused->get());
    throw;
  }
  if (hasOwnKey) readKey(a, value.get(), key);
  void const* const arguments[] = {hasOwnKey ? value.get() : key.get(), value.get()};
  if (a.refersToEntities()) entity_->nyxAccessed();
  change(a.set, arguments, index, key.get());
}

void StreamAdapter::applyRemoval(std::size_t index, In& in, char const* argumentsEnd) {
  NyxAttr const& a = attribute(index);
  if (!a.remove || a.kind == AttrKind::array) return;  // no removals are told of these
  std::optional<Value> const key = nextKey(index, true, in);
  if (argumentsEnd) in.skipTo(argumentsEnd);
  remove(index, key ? key->get() : nullptr);
}

void StreamAdapter::remove(std::size_t index, void const* key) {
  change(attribute(index).remove, &key, index, key);
}

// ---- Children

// A child that is refused for something else than its key is there all the same.
ToldArguments StreamAdapter::toldOfChild(std::size_t index, In& in) {
  In again = in;
  try {
    return {attributes_[index].creation, [&](NyxType const& type, void* value) { read(type, value, in); }};
  } catch (RangeException const&) {
    keep(index, again);
    throw;
  }
}

// Puts what this end has already of the child that is told of into its place, from elsewhere or from off the
// log. False for a new one.
bool StreamAdapter::bringBack(std::size_t index, void const* key, ToldArguments& told) {
  NyxAttr const& a = attribute(index);
  StreamAdapter* const known = log_->known(childId_);
  if (known && known->entity_ == child(a, key)) {
    if (known->complete(told)) change(a.tell, &key, index, key);
    return true;
  }
  Ptr<Entity> const copy = log_->returning(childId_, a.type, told);
  if (!copy) return false;
  log_->takeFromOwner(*copy);
  if (child(a, key)) remove(index, key);
  if (child(a, key)) return true;  // a reactor has made one
  Returning const returning(*copy);
  change(a.set, told, index, key);
  return true;
}

void StreamAdapter::applyChild(std::size_t index, In& in, char const* argumentsEnd) {
  Ptr<Entity> const kept(entity_);
  NyxAttr const& a = attribute(index);
  ToldArguments told = toldOfChild(index, in);
  if (argumentsEnd) in.skipTo(argumentsEnd);
  void const* const key = a.isCollection() ? told.first() : nullptr;
  if (key) checkKey(*a.keyType, key);
  if (key) entity_->nyxAccessed();
  childId_ = argumentsEnd ? in.nextEntityId() : in.lastEntityId();
  bool const isOwn = !isCopy_ && !(childId_ & 1);
  if (isOwn && !log_->known(childId_)) return;  // it has gone here, and the peer is about to hear of that
  // The child had gone here, and with it what referred to it. The peer does not know that yet.
  bool const wasLost = isMarked(index, key) && !log_->known(childId_);
  bool const isNew = !bringBack(index, key, told);
  if (!isOn_) return;
  // Whoever has heard of a child that came back may have removed it.
  Ptr<Entity> const present = child(a, key);
  if (present ? prepare(*present, index, key, told, isNew) : isNew) change(a.set, told, index, key);
  // Nobody has been told of one that goes on, but it has been looked at all the same.
  if (present && present->parent()) entity_->nyxAccessed(key ? 1 : 2);
  if (wasLost && isOn_) mark(index, key);  // an authority tells all of it again
}

// Makes the child that stands in its place the one that is told of, with the arguments told now. Else it
// goes, but for a single one with other arguments, which the mutator replaces, and a boxed one that the peer
// knows, which it keeps. False when a reactor has removed it for its new arguments.
bool StreamAdapter::prepare(Entity& child, std::size_t index, void const* key, ToldArguments& told,
                            bool isNew) {
  NyxAttr const& a = attribute(index);
  StreamAdapter const* const known = child.nyxStreamAdapter(*log_);
  bool const isKnown = known && known->isOn_;
  // What this end has made there, but not told yet, is told by its state.
  bool const isUntold = !isKnown && isMarked(index, key);
  // A child that came under another id has been replaced by one that looks the same: a single one, or while
  // its owner was off the log.
  bool const isReplaced = isNew && known && (isKnown ? !key : known->isCopy_);
  bool const fits = told.takeOver(child);
  if (!fits || isReplaced) {
    if (fits && !key) entity_->nyxChanged();  // as for a single one that its mutator finds there
    if (fits || (key && (isReplaced || !isKnown || !a.is(AttrTraits::boxed)))) remove(index, key);
    return true;
  }
  received(index, key);  // reactors may answer to its arguments already
  if (Ptr<StreamAdapter> const adapter = log_->adapter(child)) {
    if (isUntold) adapter->doThis();
    adapter->applyArguments(told);
  }
  told.takeChangeable(child);
  return child.parent() == entity_;
}

void StreamAdapter::bindChild(NyxAttr const& owner, void const* key) {
  Entity* const child = isOn_ ? this->child(owner, key) : nullptr;
  if (!child) return;
  log_->bindTold(*child, childId_, flags_ & inherited, isCopy_);
  hasOthersBelow_ = true;
}

// The constructor arguments that may change, of an entity that is there.
void StreamAdapter::applyArguments(ToldArguments const& told) {
  told.eachChangeable([this](NyxAttr const& a, void const* value) {
    if (!a.type.operations.equal(a.field(entity_), value))
      change(a.set, &value, attributes_.index(a.id), nullptr);
  });
}

// Other peers hear too of what has changed among the arguments of a copy.
bool StreamAdapter::complete(ToldArguments& told) {
  Ptr<Entity> const kept(entity_);  // what a reference lets go of may end, and somebody hear of that
  if (!told.complete(*entity_)) return false;
  entity_->eachStreamAdapter([this](NotifieeConst& reactor) {
    if (&reactor != this) static_cast<StreamAdapter&>(reactor).tellAgain();
  });
  return true;
}

// The copy that a record means by an id which is not that of what stands in its place. Null for a new id.
// What has left the log comes back, if it is still there.
Ptr<Entity> AttrLog::returning(U64 id, NyxType const& type, ToldArguments& told) {
  StreamAdapter* const adapter = known(id);
  bool const fits =
      adapter && !adapter->isRoot_ && adapter->entity_->fwkType() == &type && told.fitCopy(*adapter->entity_);
  // This end gives nothing away, but something that it has made in a tree of the peer may have ended here.
  bool const isOfPeer = adapter ? adapter->isCopy_ : id > 1 && (id & 1 || id <= lastId_);
  // What stands in the place of a boxed child may have been there before it, and have other arguments.
  NyxAttr const* const place = adapter ? adapter->entity_->parentAttr() : nullptr;
  bool const isStandIn = place && place->is(AttrTraits::boxed);
  if (!isOfPeer || (adapter && adapter->isOn_ && !fits && !isStandIn))
    throw AttrLogRecordException("a new entity with the id of another");
  if (fits) {
    adapter->checkWritable();
    Entity const* const owner = adapter->entity_->parent();
    if (StreamAdapter const* const of = owner ? this->adapter(*owner) : nullptr) of->checkWritable();
    Ptr<Entity> const copy = adapter->entity_;
    adapter->complete(told);
    return copy;
  }
  if (adapter) release(*adapter);
  return {};
}

// Takes a copy from where its owner still holds it. The peer knows that.
void AttrLog::takeFromOwner(Entity& copy) {
  Ptr<Entity> const owner = copy.parent();  // a reactor may let go of it
  if (!owner) return;
  NyxAttr const& a = *copy.parentAttr();
  std::optional<Value> key;
  if (a.isCollection()) key.emplace(*a.keyType, copy.keyInParent());
  void const* const address = key ? key->get() : nullptr;
  ReactorErrors::Change const change(owner.get());
  if (StreamAdapter* const adapter = this->adapter(*owner))
    adapter->remove(adapter->attributes_.index(a.id), address);
  else
    a.remove(owner.get(), &address, nullptr);
}

// ---- Transfers of whole collections

void StreamAdapter::handleAttrTransaction(AttributeId id, Marker marker) {
  if (!isOn_) return;
  Ptr<StreamAdapter> const kept(this);  // whatever reactors do
  checkWritable();
  std::size_t const index = attributes_.index(id);
  if (index == StreamedAttrs::kNone) return;
  NyxAttr const& a = attribute(index);
  bool const endsText = marker == Marker::abort || (marker == Marker::end && !a.isCollection());
  bool const hadText = endsText && flowIn_ && flowIn_->texts.erase(index);
  settleFlowIn();
  if (hadText || (!a.isCollection() && !a.ownsEntities())) return;
  countAccesses(index);
  if (marker == Marker::abort) return;
  Ptr<Entity> const entity(entity_);
  if (marker == Marker::begin)
    beginTransfer(index);
  else if (a.isCollection())
    endTransfer(index);
}

// What the peer does not name before the end goes then. Children are mute until they are named. A peer may
// begin as often as it likes: after the first time only those that it has named since are muted again.
void StreamAdapter::beginTransfer(std::size_t index) {
  NyxAttr const& a = attribute(index);
  auto const mute = [this](Entity* child) {
    if (StreamAdapter* const adapter = child ? log_->adapter(*child) : nullptr) adapter->flags_ |= muted;
  };
  if (!a.isCollection()) return mute(child(a, nullptr));
  Collection const& all = collection(a);
  bool const mutesChildren = attributes_[index].mutesChildren;
  if (mutesChildren && isRunning(index)) {
    auto const [first, last] = itemsOf(flowIn_->named, index);
    for (auto at = first; at != last; ++at) mute(child(a, at->keyAddress()));
  } else if (mutesChildren) {
    for (auto at = all.first(); at; at = all.behind(at.key)) mute(entityAt(at.value).get());
  }
  if (flowIn_) forgetTransfer(index);
  if (all.count()) flowIn().transfers.set(index);
}

// What the entity owned before the peer has told of it goes with the end of the first transfer.
void StreamAdapter::openFirstTransfers() {
  for (std::size_t const index : attributes_.mutedCollections())
    if (collection(attribute(index)).count()) flowIn().transfers.set(index);
}

void StreamAdapter::forgetTransfer(std::size_t index) {
  flowIn_->transfers.reset(index);
  auto const [first, last] = itemsOf(flowIn_->named, index);
  flowIn_->named.erase(first, last);
  settleFlowIn();
}

// Deletes what the transfer has not brought. A reactor may put things back: each key is deleted once.
void StreamAdapter::endTransfer(std::size_t index) {
  NyxAttr const& a = attribute(index);
  auto const isMissing = [&](Collection::Element const& element) {
    ItemAt const item{index, element.key};
    if (flowIn_->named.contains(item)) return false;
    if (attributes_[index].mutesChildren && !log_->adapter(*entityAt(element.value)))
      return !isMarked(index, element.key);  // else it is new here
    bool const isEmptySlot =
        a.kind == AttrKind::array && a.type.operations.equal(element.value, Value(a.type).get());
    return !isEmptySlot;
  };
  if (!isRunning(index)) return;
  std::vector<Value> missing;
  Collection const& all = collection(a);
  for (auto at = all.first(); at; at = all.behind(at.key))
    if (isMissing(at)) missing.emplace_back(*a.keyType, at.key);
  forgetTransfer(index);
  if (!missing.empty()) countAccesses(index);  // another look at what is left
  for (Value const& key : missing)
    if (isOn_ && all.find(key.get())) remove(index, key.get());
}

void StreamAdapter::countAccesses(std::size_t index) {
  NyxAttr const& a = attribute(index);
  entity_->nyxAccessed(a.isCollection() || child(a, nullptr) ? 2 : 1);
}

// An element is there, though it cannot be told now: the running transfer leaves it.
void StreamAdapter::keep(std::size_t index, In& in) {
  std::optional<Value> const key = nextKey(index, false, in);
  void const* const address = key ? key->get() : nullptr;
  if (address) named(index, address);
  Entity* const child = attributes_[index].mutesChildren ? this->child(attribute(index), address) : nullptr;
  if (StreamAdapter* const adapter = child ? log_->adapter(*child) : nullptr)
    adapter->flagsIs(adapter->flags_ & ~muted);
}

// For an entity of the peer: a transfer of all that it holds begins or ends.
void StreamAdapter::applySyncMode(U32 mode) {
  if (mode > synchronizing) throwRangeException("SyncMode");
  if (!isOfPeer() && !isCopy_) return;
  for (std::size_t index = 0; index < attributes_.size() && isOn_; ++index) {
    NyxAttr const& a = attribute(index);
    if ((a.isCollection() && a.kind != AttrKind::array) || a.ownsEntities())
      handleAttrTransaction(a.id, mode == synchronizing ? Marker::begin : Marker::end);
  }
  if (!isOn_) return;
  syncMode_ = SyncMode(mode);  // not before, since a tree that is half done is not whole
  Ptr<Dir> const arrivals = mode == synchronized ? log_->arrivals_ : nullptr;
  ReactorErrors::Change const change(arrivals.get());
  if (arrivals && arrivals->has(*entity_)) arrivals->nyxTell(0, &Dir::NotifieeConst::onWhole, entity_);
}

// ---- Answering

// This end alone decides about the entity. The peer gets what it has written about back as it is here, also
// when the record is refused.
void StreamAdapter::answer(AttributeId& id, U32 kind, In& in) {
  char const* const argumentsEnd = openEnvelope(id, in);
  bool const isRemoval = S32(id) < 0;
  std::size_t const index = attributes_.index(isRemoval ? -id : id);
  Marker const marker = Marker(kind);
  if (index == StreamedAttrs::kNone || marker == Marker::begin || marker == Marker::abort) return;
  if (marker == Marker::end) return answerItem(index, nullptr);
  bool const isKeyAlone = isRemoval || marker == Marker::keep;
  In const record = in;
  try {
    std::optional<Value> const key = isKeyAlone ? nextKey(index, isRemoval, in) : judge(index, in);
    if (argumentsEnd) in.skipTo(argumentsEnd);
    answerItem(index, key ? key->get() : nullptr);
  } catch (...) {
    std::optional<Value> const key = isKeyAlone ? std::nullopt : keyOfRefused(attribute(index), record);
    answerItem(index, key ? key->get() : nullptr);
    throw;
  }
}

// Reads what others would apply, and returns its key. An error in it is how a peer of another version is
// noticed.
std::optional<Value> StreamAdapter::judge(std::size_t index, In& in) {
  NyxAttr const& a = attribute(index);
  if (attributes_[index].hasOwnKeys) {
    Value element(a.type);
    read(a.type, element.get(), in);
    void const* const told = element.get();
    if (a.refersToEntities() && !entityAt(told)) a.set(entity_, &told, nullptr);  // which refuses it
    std::optional<Value> key(std::in_place, *a.keyType);
    readKey(a, told, *key);
    return key;
  }
  std::optional<Value> key = nextKey(index, false, in);
  std::vector<Parameter> const& creation = attributes_[index].creation;
  for (std::size_t i = a.isCollection(); i < creation.size(); ++i)
    read(creation[i].type, Value(creation[i].type).get(), in);
  if (!a.ownsEntities() && !attributes_[index].isText) read(a.type, Value(a.type).get(), in);
  return key;
}

// Tells the peer what is here, of a collection without a key all. What the peer had of a child may have gone
// with all below it, so it is told of that anew.
void StreamAdapter::answerItem(std::size_t index, void const* key) {
  NyxAttr const& a = attribute(index);
  if (a.isCollection() && !key) return markWhole(index);
  Entity* const child = a.ownsEntities() ? this->child(a, key) : nullptr;
  mark(index, key);
  if (child) log_->lose(*child);
  // The peer leaves a present boxed child as it is, and keeps its own one while this end's has to wait.
  if (a.is(AttrTraits::boxed) || (child && !referToArguments(log_->adapterOf(*child), index, key)))
    flowOut_.make().owed.emplace(index, a, key);
}

}  // namespace Nyx
