#include "nyx/reflection/GenericIf.h"

#include <map>

#include "nyx/Tables.h"

namespace Nyx {

// ---- Errors

void GenericIf::throwConstException(std::string const& text) { throw ConstException(text); }
void GenericIf::throwTypeException(std::string const& name) {
  throw TypeException(name + ": missing or of another type");
}
void GenericIf::throwBadIndexAttrException(std::string const& name) {
  throw BadIndexAttrException(name + " takes no index");
}
void GenericIf::throwOpNotSupportedException(std::string const& name, AttributeOp::OpId op) {
  throw OpNotSupportedException(name + " does not support operation " + std::to_string(op));
}
void GenericIf::throwUnknownAttrException(std::string const& name) {
  throw UnknownAttrException("unknown attribute: " + name);
}
void GenericIf::throwUnknownArgException(std::string const& name) {
  throw UnknownArgException(name + ": too many arguments");
}

// ---- Names and ids

constexpr AttributeId kFwkKey = 0;           // another name of the attribute that an entity is keyed by
constexpr AttributeId kEnumeratorValue = 1;  // the one attribute of a view of an enumeration, `value`

AttributeId GenericIf::attributeId(String8 const& name) const {
  if (type_.kind == TypeKind::enumeration && name == "value") return kEnumeratorValue;
  if (NyxAttr const* attribute = type_.attribute(name)) return attribute->id;
  if (name == "fwkKey" && type_.fwkKey()) return kFwkKey;
  throwUnknownAttrException(name.str());
}

String8 GenericIf::attributeString(AttributeId id) const {
  if (type_.kind == TypeKind::enumeration && id == kEnumeratorValue) return "value";
  if (id == kFwkKey && type_.fwkKey()) return "fwkKey";
  NyxAttr const* attribute = type_.attribute(id);
  return attribute ? attribute->name : "unknown";
}

NyxAttr const& GenericIf::attribute(AttributeId id) const {
  if (!object()) throwTypeException(std::string(type_.shortName()));
  NyxAttr const* attribute = id == kFwkKey ? type_.fwkKey() : type_.attribute(id);
  if (!attribute) throwUnknownAttrException(std::string(type_.shortName()));
  return *attribute;
}

// ---- Values

GenericIfValue::GenericIfValue(NyxType const& type, void const* value, bool isConst)
    : GenericIf(type, isConst), value_(value ? Value(type, value) : Value(type)) {}

void* GenericIfValue::voidPtrIs(NyxType const* wanted) const {
  if (wanted != type()) throwTypeException(std::string(type()->shortName()));
  return object();
}

String8 GenericIfValue::strRep() const {
  std::string text;
  type()->operations.print(*type(), object(), text);
  return text;
}

Ptr<GenericIf> GenericIfValue::clone() const { return type()->genericIf(object(), isConst()); }

// An enumerator answers every operation with itself.
Ptr<GenericIf> GenericIfValue::attributeOp(AttributeOp const& op, Ptr<GenericIf const> const& index,
                                           Ptr<GenericIf> const& argument) {
  if (type()->kind == TypeKind::enumeration) {
    if (op.id != kEnumeratorValue) throwUnknownAttrException(std::string(type()->shortName()));
    return type()->genericIf(object(), false);
  }
  if (op.id == 0 && op.op == AttributeOp::compare) {
    if (!index) throwTypeException("nyxOpArg");
    return new ValueView<bool>(type()->operations.equal(object(), index->voidPtrIs(type())), isConst());
  }
  return GenericIf::attributeOp(op, index, argument);
}

static void printList(NyxType const&, void const* value, std::string& to) {
  to += '[';
  char const* separator = "";
  for (Ptr<GenericIf const> const& view : *static_cast<GenericIf::List const*>(value)) {
    to += separator + (view ? view->strRep().str() : "None");
    separator = ", ";
  }
  to += ']';
}
static constexpr Operations kListOperations =
    operationsOf<GenericIf::List>({.print = printList, .parse = nullptr, .write = nullptr, .read = nullptr});
constinit NyxType const GenericIf::List::nyxType{.kind = TypeKind::builtin,
                                                 .nameSpace = "Nyx",
                                                 .longName = "GenericIf::List",
                                                 .operations = kListOperations};

// ---- Counted objects and entities

void* GenericIfPtrInterface::voidPtrIs(NyxType const* wanted) const {
  if (!type()->isA(*wanted)) throwTypeException(std::string(type()->shortName()));
  return object();
}

String8 GenericIfPtrInterface::strRep() const { return object_ ? type()->fullName() : "None"; }

String8 GenericIfEntity::strRep() const { return obj() ? obj()->fullName() : "None"; }

Ptr<GenericIf> GenericIfPtrInterface::clone() const { return type()->genericIf_(object_.get(), isConst()); }

// ---- Being told of changes

// What the client of a view wants to hear later.
struct GenericIfEntity::HeldBack {
  enum : AttributeId { nothing = 0, several = AttributeId(-1), everything = AttributeId(-2) };
  AttributeId attribute = nothing;
  std::map<AttributeId, Ptr<GenericIf const>> keys;  // of changed collections; null for more than one
};

// Watches the entity on behalf of its view.
class GenericIfEntity::Listener : public Entity::NotifieeConst {
 public:
  explicit Listener(GenericIfEntity* view) : view(view) {
    isWeakReferenceIs(true);
    isRegisteredNotifieeIs(true);
    notifierIs(Ptr<PtrInterface const>(view->obj()));
  }

  GenericIfEntity* view;  // null once it has gone
  HeldBack heldBack;

 private:
  void nyxOnChange(AttributeId id, void const* key) override {
    Ptr<GenericIfEntity> const client = view;
    NyxAttr const* attribute = client ? client->type()->attribute(id) : nullptr;
    if (!attribute) return;  // the view shows the entity as one of its base types
    Ptr<GenericIf const> const keyView = key ? attribute->keyType->genericIf(key, true) : nullptr;
    if (client->isDeferred(id))
      holdBack(id, keyView);
    else
      client->tell(id, keyView);
  }
  void onNotificationException(AttributeId id) override {
    if (Ptr<GenericIfEntity> const client = view) client->onNotificationException(id);
  }

  void holdBack(AttributeId id, Ptr<GenericIf const> const& key) {
    AttributeId& attribute = heldBack.attribute;
    attribute = attribute == HeldBack::nothing || attribute == id ? id : HeldBack::several;
    if (!key) return;
    auto const [held, isFirst] = heldBack.keys.emplace(id, key);
    if (!isFirst) held->second = nullptr;
  }
};

GenericIfEntity::GenericIfEntity(NyxType const& type, Ptr<Entity> const& entity, bool isConst)
    : GenericIfPtrInterface(type, entity, isConst) {}
GenericIfEntity::~GenericIfEntity() = default;

void GenericIfEntity::handleZeroRef() {
  if (listener_) listener_->view = nullptr;
  GenericIfPtrInterface::handleZeroRef();
}

void GenericIfEntity::hasNotificationActiveIs(bool active) {
  if (!listener_ && active && obj()) listener_ = new Listener(this);
  if (listener_) listener_->hasNotificationActiveIs(active);
}

void GenericIfEntity::tell(AttributeId id, Ptr<GenericIf const> const& key) {
  if (key)
    onAttribute(id, key);
  else
    onAttribute(id);
}

void GenericIfEntity::tell(HeldBack const& heldBack) {
  Ptr<GenericIfEntity> const self = this;
  bool const tellsAll = heldBack.attribute == HeldBack::everything;
  type()->eachAttribute([&](NyxAttr const& a) {
    if (!a.notifies()) return;
    auto const keys = heldBack.keys.find(a.id);
    bool const hasChanged = a.isCollection()
                                ? keys != heldBack.keys.end()
                                : heldBack.attribute == a.id || heldBack.attribute == HeldBack::several;
    if (!hasChanged && !tellsAll) return;
    try {
      tell(a.id, hasChanged && a.isCollection() ? keys->second : nullptr);
    } catch (...) {
      onNotificationException(a.id);
    }
  });
}

void GenericIfEntity::handleNotification() {
  if (listener_) tell(std::exchange(listener_->heldBack, {}));
}

void GenericIfEntity::replay() {
  if (listener_) listener_->heldBack = {};
  tell(HeldBack{.attribute = HeldBack::everything, .keys = {}});
}

// ---- Views from type objects

Ptr<GenericIf> NyxType::genericIf(void const* value, bool isConst) const {
  if (isObject()) GenericIf::throwTypeException(std::string(shortName()));
  return new GenericIfValue(*this, value, isConst);
}

Ptr<GenericIf> NyxType::genericIf_(PtrInterface* object, bool isConst) const {
  if (kind != TypeKind::entity) return new GenericIfPtrInterface(*this, object, isConst);
  bool const isEntity = object && object->fwkType()->kind == TypeKind::entity;
  return new GenericIfEntity(*this, isEntity ? static_cast<Entity*>(object) : nullptr, isConst);
}

Ptr<GenericIf> NyxType::genericIf(PtrInterface* object, bool isConst) {
  return object ? object->fwkType()->genericIf_(object, isConst) : nullptr;
}

Ptr<GenericIf> NyxType::genericIf(PtrInterface const* object) {
  return genericIf(const_cast<PtrInterface*>(object), true);
}

Ptr<GenericIf> NyxType::genericIf(char const* text, bool isConst) const {
  return genericIf(String8(text), isConst);
}

Ptr<GenericIf> NyxType::genericIf(String8 const& text, bool isConst) const {
  Value value(*this);
  parseWhole(*this, value.get(), text);
  if (!isObject()) return genericIf(value.get(), isConst);
  return genericIf_(entityAt(value.get()).get(), isConst);
}

}  // namespace Nyx
