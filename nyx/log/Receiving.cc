// The receiving half: records of the peer are applied through the entity's own mutators.
#include "nyx/log/AttrLog.h"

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

}  // namespace

// While it lives, the next change of that attribute or element is the one that the peer has told, so it is
// not sent back.
class StreamAdapter::Applying {
 public:
  Applying(StreamAdapter& adapter, std::size_t place, void const* key) : flags_(adapter.flags_) {
    adapter.applied_ = {place, key};
    again();
  }
  ~Applying() { flags_ &= ~reactorActive; }
  void again() { flags_ |= reactorActive; }

 private:
  U32& flags_;
};

// While it lives, a child is created again by a received record: constructor arguments that change are not
// sent back.
class StreamAdapter::CreatingAgain {
 public:
  CreatingAgain(Ptr<StreamAdapter> child, NyxAttr const& owner, Values& values, U64 id)
      : child_(std::move(child)) {
    if (child_) child_->prepareArguments(owner, values, id);
  }
  ~CreatingAgain() {
    if (!child_) return;
    child_->flags_ &= ~createdAgain;
    child_->expected_.reset();
  }
  // Whether the child that has been there is known to the peer under another id.
  bool hasOtherId(U64 id) const { return child_ && child_->entityId_ != id; }

 private:
  Ptr<StreamAdapter> child_;
};

// A number that is no enumerator is used all the same: the peer may be newer.
void StreamAdapter::read(NyxType const& type, void* value, In& in) {
  if (type.kind != TypeKind::enumeration) return type.operations.read(type, value, in);
  U32 const number = in.next<U32>();
  if (number >= type.enumerators.size()) log_->unknownEnumsInc();
  std::memcpy(value, &number, sizeof number);
}

void StreamAdapter::refuse() const {
  if (flags_ & reactorActive) throwInternalException("entity reactor is already active");
  throwInternalException("write-update from readonly proxy: " + entity_->fullName().str() +
                         " peerName: " + log_->peerName().str());
}

void StreamAdapter::handleAttrDeserialization(AttributeId id, In& in) {
  if (flags_ & (reactorActive | readOnlyProxy)) refuse();
  if (id == NboAttrLog::kSyncMode) return applySyncMode(in.next<U32>());
  char const* argumentsEnd = nullptr;
  if (id == NboAttrLog::kEnvelope || id == -NboAttrLog::kEnvelope) id = openEnvelope(id, in, argumentsEnd);

  bool const isRemoval = S32(id) < 0;
  std::size_t const place = attributes_.place(isRemoval ? -id : id);
  if (place == StreamedAttrs::kNone) return;  // of a newer peer
  StreamedAttrs::Streamed const& streamed = attributes_[place];
  if (isRemoval)
    applyRemoval(place, in, argumentsEnd);
  else if (streamed.isText)
    applyText(place, in);
  else if (streamed.isSingle)
    applyValue(place, in);
  else if (streamed.attribute.ownsEntities())
    applyChild(place, in, argumentsEnd);
  else
    applyElement(place, in);
}

// An envelope offers the ids of several attributes; the first child attribute that the type has counts. What
// follows the arguments of the child's constructor up to `argumentsEnd` is passed over.
AttributeId StreamAdapter::openEnvelope(AttributeId id, In& in, char const*& argumentsEnd) {
  char const* const start = in.position();
  std::size_t const size = in.left();
  auto const place = [&](U16 offset) {
    if (offset > size) throw AttrLogRecordException("an envelope with a wrong length");
    return start + offset;
  };
  char const* const idsEnd = place(in.next<U16>());
  if (U16 const argumentsSize = in.next<U16>()) argumentsEnd = place(argumentsSize);
  while (in.position() < idsEnd) {
    AttributeId const candidate = in.next<U32>();
    std::size_t const known = attributes_.place(S32(candidate) < 0 ? -candidate : candidate);
    if (known == StreamedAttrs::kNone || !attribute(known).ownsEntities()) continue;
    id = candidate;
    break;
  }
  in.skipTo(idsEnd);
  if (S32(id) > 0) in.next<U32>();
  return id;
}

// Lets a mutator do what the peer has told.
void StreamAdapter::apply(Call mutator, void const* const* arguments, std::size_t place, void const* key) {
  Applying const applying(*this, place, key);
  mutator(entity_, arguments, nullptr);
  if (flags_ & reactorActive) received(place, key);  // it was so already, and nobody has been told
}

// The peer's word is the newer one. What reactors make of it is newer still, so this comes before they hear.
void StreamAdapter::received(std::size_t place, void const* key) {
  if (flowIn_)
    if (auto const at = flowIn_->marked.find(place); at != flowIn_->marked.end() && key)
      erase(at->second, key);
  if (!flowOut_) return;
  dropText(place, key);
  unmark(place, key);
}

// ---- Values

void StreamAdapter::applyValue(std::size_t place, In& in) {
  NyxAttr const& a = attribute(place);
  Value value(a.type);
  read(a.type, value.get(), in);
  void const* const argument = value.get();
  apply(a.set, &argument, place, nullptr);
}

void StreamAdapter::applyText(std::size_t place, In& in) {
  NyxAttr const& a = attribute(place);
  std::optional<String8> key;
  if (a.isCollection()) key = in.next<String8>();
  bool const isLast = !in.left() || in.next<bool>();
  std::string_view const piece(in.position(), in.left());

  auto const hasPart = [&] {
    return flowIn_ && flowIn_->texts.contains(place) && flowIn_->texts[place].key == key;
  };
  if (!isLast) {
    if (!flowIn_) flowIn_ = std::make_unique<FlowIn>();
    if (!hasPart()) flowIn_->texts[place] = {key, {}};
    flowIn_->texts[place].text += piece;
    return;
  }
  String8 whole = piece;
  if (hasPart()) {
    whole = flowIn_->texts[place].text.append(piece);
    flowIn_->texts.erase(place);
  }
  void const* const arguments[] = {key ? &*key : &whole, &whole};
  apply(a.set, arguments, place, key ? &*key : nullptr);
}

// ---- Elements of collections

void StreamAdapter::applyElement(std::size_t place, In& in) {
  NyxAttr const& a = attribute(place);
  bool const hasOwnKey = a.kind == AttrKind::values || a.kind == AttrKind::references;
  Value key(*a.keyType), value(a.type);
  if (!hasOwnKey) read(*a.keyType, key.get(), in);
  read(a.type, value.get(), in);
  if (hasOwnKey) readKey(a, value.get(), key);
  void const* const arguments[] = {hasOwnKey ? value.get() : key.get(), value.get()};
  if (a.refersToEntities()) entity_->nyxAccessed();
  apply(a.set, arguments, place, key.get());
}

void StreamAdapter::applyRemoval(std::size_t place, In& in, char const* argumentsEnd) {
  NyxAttr const& a = attribute(place);
  if (a.kind == AttrKind::array || (!a.isCollection() && a.kind != AttrKind::child))
    return;  // have no removals
  std::optional<Value> key;
  if (a.isCollection()) a.keyType->operations.read(*a.keyType, key.emplace(*a.keyType).get(), in);
  if (argumentsEnd) in.skipTo(argumentsEnd);
  remove(place, key ? key->get() : nullptr);
}

void StreamAdapter::remove(std::size_t place, void const* key) {
  apply(attribute(place).remove, &key, place, key);
}

// ---- Children

void StreamAdapter::applyChild(std::size_t place, In& in, char const* argumentsEnd) {
  Ptr<Entity> const kept(entity_);
  NyxAttr const& a = attribute(place);
  Values arguments;
  eachCreatorArgument(a, [&](CreatorArgument const& argument) {
    read(argument.type, arguments.add(argument.type).get(), in);
  });
  if (argumentsEnd) in.skipTo(argumentsEnd);
  void const* const key = a.isCollection() ? arguments[0].get() : nullptr;
  Entity* const present = child(a, key);
  if (key) entity_->nyxAccessed();
  childId_ = in.nextIdFor(present);
  CreatingAgain const again(present ? log_->adapter(*present) : nullptr, a, arguments, childId_);
  Applying applying(*this, place, key);
  auto const create = [&] {
    applying.again();
    a.set(entity_, arguments, nullptr);
  };
  try {
    create();
  } catch (NameInUseException const&) {  // the present child has other arguments
    a.remove(entity_, &key, nullptr);
    create();
  }
  if (flags_ & reactorActive) {  // the present child was kept, so nobody has been told
    if (!key) entity_->nyxAccessed();
    // A single child under another id has been replaced by one that looks the same.
    if (!key && again.hasOtherId(childId_)) {
      a.remove(entity_, &key, nullptr);
      create();
    } else {
      nyxOnChange(a.id, key);
    }
  }
}

void StreamAdapter::prepareArguments(NyxAttr const& owner, Values& values, U64 id) {
  flags_ |= createdAgain;
  std::size_t next = 0;
  eachCreatorArgument(owner, [&](CreatorArgument const& argument) {
    Value& received = values[next++];
    if (!argument.attribute) return;
    void const* const current = argument.attribute->field(entity_);
    // What a reference of this same entity led to has left its tree, which is no reason for another entity.
    if (argument.attribute->refersToEntities() && id == entityId_ && !entityAt(received.get()))
      received = current;
    if (argument.attribute->is(changeable) && !argument.type.operations.equal(current, received.get()))
      expected_.set(attributes_.place(argument.attribute->id));
  });
}

void StreamAdapter::bindChild(NyxAttr const& owner, void const* key) {
  if (Entity* const child = log_ ? this->child(owner, key) : nullptr)
    log_->attach(*child, flags_ & inherited, childId_);
}

// ---- Transfers of whole collections

void StreamAdapter::handleAttrTransaction(AttributeId id, Marker marker) {
  if (flags_ & (reactorActive | readOnlyProxy)) refuse();
  std::size_t const place = attributes_.place(id);
  if (place == StreamedAttrs::kNone) return;
  NyxAttr const& a = attribute(place);
  if (flowIn_ && (marker == Marker::abort || (marker == Marker::end && !a.isCollection())))
    flowIn_->texts.erase(place);
  if (marker == Marker::abort || !(a.isCollection() || a.ownsEntities())) return;
  Ptr<Entity> const kept(entity_);  // whatever reactors do
  if (marker == Marker::begin)
    markElements(place);
  else if (a.isCollection())
    sweepElements(place);
}

// Children that are nodes of their own are marked by muting their adapters, until the peer names them again.
static bool hasAdapters(NyxAttr const& a) { return a.ownsEntities() && !a.is(boxed); }

void StreamAdapter::markElements(std::size_t place) {
  NyxAttr const& a = attribute(place);
  auto const mute = [this](Entity* child) {
    if (StreamAdapter* const adapter = child ? log_->adapter(*child) : nullptr) adapter->flags_ |= muted;
  };
  entity_->nyxAccessed(a.isCollection() || child(a, nullptr) ? 2 : 1);
  if (!a.isCollection()) return mute(child(a, nullptr));
  Collection const& all = collection(a);
  if (!flowIn_) flowIn_ = std::make_unique<FlowIn>();
  Keys& marked = flowIn_->marked[place];
  marked.clear();
  for (auto at = all.first(); at; at = all.behind(at.key)) {
    if (hasAdapters(a))
      mute(entityAt(at.value).get());
    else if (a.kind != AttrKind::array || !a.type.operations.equal(at.value, Value(a.type).get()))
      marked.emplace(*a.keyType, at.key);
  }
}

// Deletes what the transfer has not brought. A reactor may put things back: each key is deleted once.
void StreamAdapter::sweepElements(std::size_t place) {
  NyxAttr const& a = attribute(place);
  Collection const& all = collection(a);
  entity_->nyxAccessed(2);
  Keys left;
  if (hasAdapters(a)) {
    for (auto at = all.first(); at; at = all.behind(at.key)) {
      StreamAdapter const* const adapter = log_->adapter(*entityAt(at.value));
      if (!adapter || adapter->flags_ & muted) left.emplace(*a.keyType, at.key);
    }
  } else if (flowIn_) {
    left.swap(flowIn_->marked[place]);
    flowIn_->marked.erase(place);
  }
  for (Value const& key : left)
    if (log_ && all.find(key.get())) remove(place, key.get());
}

// For an entity of the peer: a transfer of all that it holds begins or ends.
void StreamAdapter::applySyncMode(U32 mode) {
  if (mode > synchronizing) throwRangeException("SyncMode");
  if (!isOfPeer()) return;
  syncMode_ = SyncMode(mode);
  for (std::size_t place = 0; place < attributes_.size() && log_; ++place) {
    NyxAttr const& a = attribute(place);
    if ((a.isCollection() && a.kind != AttrKind::array) || a.ownsEntities())
      handleAttrTransaction(a.id, mode == synchronizing ? Marker::begin : Marker::end);
  }
}

}  // namespace Nyx
