/*
 * Answers questions about values and entities of a type known only at run time, by looking
 * everything up in the tables of its NyxType. A name becomes an id, the id becomes an attribute,
 * and an operation on it either is answered here or goes on to GenericIf::operate(). Type objects
 * make the views, from a pointer, an object or a text, and an object that is not of the wanted
 * type becomes a view of nothing rather than an error. An entity's change arrives in nyxOnChange()
 * and is told at once, or is kept in heldBack_ until handleNotification() or replay() empties it.
 */
#include "nyx/reflection/GenericIf.h"

#include <map>

#include "nyx/Dir.h"
#include "nyx/Tables.h"

namespace Nyx {

// ---- Errors

void GenericIf::throwConstException(std::string const& text) { throw ConstException(text); }
void GenericIf::throwTypeException(std::string const& name) {
  throw TypeException(name + ": missing or of another type");
}
// A U8 given for the attribute preTap of type U16 reads "preTap: U16 expected, U8 given"; with a
// null view the end is "nothing given".
void GenericIf::throwTypeException(std::string const& name, std::string_view expected,
                                   GenericIf const* given) {
  throw TypeException(name + ": " + std::string(expected) + " expected, " +
                      std::string(given ? given->type()->shortName() : "nothing") + " given");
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

static std::string memberOf(NyxType const& type, std::string const& name) {
  return std::string(type.shortName()) + "::" + name;
}

// The table is asked before the alias, so a type with an attribute of its own called fwkKey gets
// that one's id. Without a key attribute the alias is as unknown as any other name.
AttributeId GenericIf::attributeId(String8 const& name) const {
  if (type_.kind == TypeKind::enumeration && name == "value") return kEnumeratorValue;
  if (NyxAttr const* attribute = type_.attribute(name)) return attribute->id;
  if (name == "fwkKey" && type_.fwkKey()) return kFwkKey;
  throwUnknownAttrException(memberOf(type_, name.str()));
}

// The way back from attributeId(), except that it does not throw. Id 0 is answered with the alias
// and not with the key attribute's own name.
String8 GenericIf::attributeString(AttributeId id) const {
  if (type_.kind == TypeKind::enumeration && id == kEnumeratorValue) return "value";
  if (id == kFwkKey && type_.fwkKey()) return "fwkKey";
  NyxAttr const* attribute = type_.attribute(id);
  return attribute ? attribute->name : "unknown";
}

// voidPtrIs() comes here only when the two type objects differ. Values are refused even if one
// type derives from the other, so only counted objects and entities pass for a base. A null base
// is refused as well.
void GenericIf::checkBase(NyxType const* base, char const* purpose) const {
  if (!base || !type_.isObject() || !type_.isA(*base))
    throwTypeException(purpose, base ? base->shortName() : "a type", this);
}

void* GenericIf::validObject() const {
  void* const shown = object();
  if (!shown) throwTypeException(std::string(type_.shortName()));
  return shown;
}

// Id 0 leads to the key attribute itself, so whatever works on the result treats both ids alike.
// The error can only give the number, as in "DedoduvConfig::999".
NyxAttr const& GenericIf::attribute(AttributeId id) const {
  NyxAttr const* attribute = id == kFwkKey ? type_.fwkKey() : type_.attribute(id);
  if (!attribute) throwUnknownAttrException(memberOf(type_, std::to_string(id)));
  return *attribute;
}

// ---- Values

String8 GenericIfValue::strRep() const { return printed(*type(), object()); }

// An enumerator answers every operation with itself.
Ptr<GenericIf> GenericIfValue::operate(AttributeOp const& op, Ptr<GenericIf const> const& index,
                                       Ptr<GenericIf> const& argument, bool isConst) const {
  // This comes before all other checks: index, argument, operation and constness are not looked
  // at. The answer is a new view that may be changed, even when this one is const.
  if (type()->kind == TypeKind::enumeration) {
    if (op.id != kEnumeratorValue) throwUnknownAttrException(memberOf(*type(), std::to_string(op.id)));
    return type()->genericIf(object(), false);
  }
  // Comparing belongs to the value as a whole and hence to id 0. It changes nothing, so a const
  // view answers too. The same operation on another id goes on to the base class.
  if (op.id == 0 && op.op == AttributeOp::compare) {
    if (!index) throwTypeException("nyxOpArg", type()->shortName(), nullptr);
    // The type must be exactly this one, because equal() reads both objects as values of it.
    void const* const other = index->voidPtrIs(type(), "nyxOpArg");
    return new ValueView<bool>(type()->operations.equal(object(), other), isConst);
  }
  return GenericIf::operate(op, index, argument, isConst);
}

// A null view stands for no entity and is printed as None, which parseArgument() reads back as
// null.
static void printList(NyxType const&, void const* value, std::string& to) {
  to += '[';
  char const* separator = "";
  for (Ptr<GenericIf const> const& view : *static_cast<GenericIf::List const*>(value)) {
    to += separator + (view ? view->strRep().str() : "None");
    separator = ", ";
  }
  to += ']';
}

// The texts of most types look alike, so what is read is a truth, a whole number or a text.
static Ptr<GenericIf const> parseArgument(TextReader& from) {
  from.skipBlanks();
  if (from.accept("None")) return nullptr;
  if (from.accept("True")) return new ValueView<bool>(true);
  if (from.accept("False")) return new ValueView<bool>(false);
  if (from.startsWith('\'') || from.startsWith('"')) return new ValueView<String>(from.quoted());
  // The width is lost in the text: a U8 printed as 3 comes back as a view of an S64.
  return new ValueView<S64>(from.integer<S64>());
}

static void parseList(NyxType const&, void* value, TextReader& from) {
  // The elements are gathered on the side, so a text that turns out to be malformed halfway leaves
  // the list at value as it was.
  GenericIf::List parsed;
  from.need(" [");
  // The closing bracket is looked for before each element, which makes "[]" an empty list. From
  // the second element on, a comma has to come first.
  for (from.skipBlanks(); !from.accept("]"); from.skipBlanks()) {
    if (!parsed.empty()) from.need(", ");
    parsed.push_back(parseArgument(from));
  }
  *static_cast<GenericIf::List*>(value) = parsed;
}

// No log has lists of arguments.
static constexpr Forms kList{.print = printList, .parse = parseList, .write = nullptr, .read = nullptr};
static constexpr Operations kListOperations = operationsOf<GenericIf::List, kList>();
// Being constant-initialized, the type object is complete before any dynamic initialization runs,
// so static objects elsewhere may use it.
constinit NyxType const GenericIf::List::nyxType{.kind = TypeKind::builtin,
                                                 .nameSpace = "Nyx",
                                                 .longName = "GenericIf::List",
                                                 .operations = kListOperations,
                                                 .view = newView<List>};

namespace Modules {
static constexpr NyxType const* kTypes[] = {&GenericIf::List::nyxType};
// A const object at namespace scope has internal linkage unless it was declared extern before;
// this line makes it visible to other translation units.
extern Module const GenericAccess;
constinit Module const GenericAccess{"Nyx", kTypes, {}};
}  // namespace Modules

// ---- Counted objects and entities

// An object of another type is none.
static PtrInterface* asOneOf(NyxType const& type, PtrInterface* object) {
  return object && object->fwkType()->isA(type) ? object : nullptr;
}

// The object is already in place when the base is told of it, so the base's notifierIs() is called
// directly. Without hears, the view shows the object but is not registered for its changes.
GenericIfPtrInterface::GenericIfPtrInterface(NyxType const& type, Ptr<PtrInterface> const& object,
                                             bool isConst, bool hears)
    : GenericIf(type, isConst), object_(asOneOf(type, object.get())) {
  if (!hears) return;
  isRegisteredNotifieeIs(true);
  GenericIf::notifierIs(object_);
}

void GenericIfPtrInterface::notifierIs(Ptr<PtrInterface const> const& object) {
  // What was shown may end with this function, and whoever hears of that let go of the view.
  auto const old = std::exchange(object_, asOneOf(*type(), const_cast<PtrInterface*>(object.get())));
  GenericIf::notifierIs(object_);
}

String8 GenericIfPtrInterface::strRep() const { return object_ ? type()->fullName() : "None"; }

String8 GenericIfEntity::strRep() const { return obj() ? obj()->fullName() : "None"; }

// ---- Being told of changes

// What the client of a view wants to hear later.
struct GenericIfEntity::HeldBack {
  // These marks share the range of the real ids, so no attribute may have one of them as its id.
  enum : AttributeId { nothing = 0, several = AttributeId(-1), everything = AttributeId(-2) };
  AttributeId attribute = nothing;
  std::map<AttributeId, Ptr<GenericIf const>> keys;  // of changed collections; null for more than one
};

GenericIfEntity::GenericIfEntity(NyxType const& type, Ptr<Entity> const& entity, bool isConst, bool hears)
    : GenericIfPtrInterface(type, entity, isConst, hears) {}
// Defined here because destroying the unique_ptr needs the complete HeldBack, which the header
// only declares.
GenericIfEntity::~GenericIfEntity() = default;

void GenericIfEntity::notifierIs(Ptr<PtrInterface const> const& entity) {
  // This must come before the base call, after which obj() is already the new entity. Setting the
  // same entity again keeps what is held back.
  if (entity != obj()) heldBack_ = nullptr;
  GenericIfPtrInterface::notifierIs(entity);
}

void GenericIfEntity::nyxOnChange(AttributeId id, void const* key) {
  NyxAttr const* attribute = type()->attribute(id);
  if (!attribute) return;  // the view shows the entity as one of its base types
  // The view holds its own copy of the key, so it can be kept for later after the caller's key is
  // gone.
  Ptr<GenericIf const> const keyView = key ? attribute->keyType->genericIf(key, isConst()) : nullptr;
  if (isDeferred(id))
    holdBack(id, keyView);
  else
    tell(id, keyView);
}

void GenericIfEntity::holdBack(AttributeId id, Ptr<GenericIf const> const& key) {
  if (!heldBack_) heldBack_ = std::make_unique<HeldBack>();
  AttributeId& attribute = heldBack_->attribute;
  // Changes of 5, 5 and 7 make this 5, 5 and then several, where it stays.
  attribute = attribute == HeldBack::nothing || attribute == id ? id : HeldBack::several;
  if (!key) return;
  // The first key of a collection is kept. A second change empties the entry, also when it
  // concerns the same key.
  auto const [held, isFirst] = heldBack_->keys.emplace(id, key);
  if (!isFirst) held->second = nullptr;
}

void GenericIfEntity::tell(AttributeId id, Ptr<GenericIf const> const& key) {
  if (key)
    onAttribute(id, key);
  else
    onAttribute(id);
}

void GenericIfEntity::tell(HeldBack const& heldBack) {
  NyxTelling const telling(*this);
  // A handler may point the view at another entity. The attributes that are left would then be
  // told of the wrong one, so they are skipped.
  Entity const* const shown = obj();
  bool const tellsAll = heldBack.attribute == HeldBack::everything;
  type()->eachAttribute([&](NyxAttr const& a) {
    if (!a.notifies() || telling.isOver() || obj() != shown) return;
    auto const keys = heldBack.keys.find(a.id);
    bool const hasChanged = a.isCollection()
                                ? keys != heldBack.keys.end()
                                : heldBack.attribute == a.id || heldBack.attribute == HeldBack::several;
    if (!hasChanged && !tellsAll) return;
    // Caught for each attribute separately, so that one failing handler does not keep the others
    // from being told.
    try {
      tell(a.id, hasChanged && a.isCollection() ? keys->second : nullptr);
    } catch (...) {
      onNotificationException(a.id);
    }
  });
}

void GenericIfEntity::handleNotification() {
  // Taken out before telling: a change that a handler causes and that is deferred starts a new
  // HeldBack and waits for the next call.
  if (auto const heldBack = std::exchange(heldBack_, nullptr)) tell(*heldBack);
}

void GenericIfEntity::replay() {
  // What was held back is part of what follows, so it would otherwise be told twice.
  heldBack_ = nullptr;
  tell(HeldBack{.attribute = HeldBack::everything, .keys = {}});
}

// ---- Views from type objects

Ptr<GenericIf> NyxType::genericIf(void const* value, bool isConst) const {
  // An object has to come in as a PtrInterface pointer, whose type can be checked; a bare address
  // cannot.
  if (isObject()) GenericIf::throwTypeException(std::string(shortName()));
  return view(value, isConst);
}

Ptr<GenericIf> NyxType::genericIf_(PtrInterface* object, bool isConst) const {
  return view(asOneOf(*this, object), isConst);
}

// Goes by the object's own type, so all its attributes show. Null gives no view at all, whereas
// genericIf_() makes a view of nothing from it.
Ptr<GenericIf> NyxType::genericIf(PtrInterface* object, bool isConst) {
  return object ? object->fwkType()->genericIf_(object, isConst) : nullptr;
}

Ptr<GenericIf> NyxType::genericIf(PtrInterface const* object) {
  return genericIf(const_cast<PtrInterface*>(object), true);
}

// Without this overload a string literal would convert to void const* and be taken for the address
// of a value.
Ptr<GenericIf> NyxType::genericIf(char const* text, bool isConst) const {
  return genericIf(String8(text), isConst);
}

// The text must be used up entirely. For an object type it names an entity, such as 'sys', and
// None gives a view of nothing.
Ptr<GenericIf> NyxType::genericIf(String8 const& text, bool isConst) const {
  Value value(*this);
  parseWhole(*this, value.get(), text);
  if (!isObject()) return genericIf(value.get(), isConst);
  return genericIf_(entityAt(value.get()).get(), isConst);
}

// The views of the framework's own types, whose tables know no more than that there are some.
using MakeView = Ptr<GenericIf>(void const* shown, bool isConst);
template MakeView newView<bool>;
template MakeView newView<U8>;
template MakeView newView<U16>;
template MakeView newView<U32>;
template MakeView newView<U64>;
template MakeView newView<S8>;
template MakeView newView<S16>;
template MakeView newView<S32>;
template MakeView newView<S64>;
template MakeView newView<double>;
template MakeView newView<String>;
template MakeView newView<Name>;
template MakeView newView<std::nullptr_t>;
template MakeView newView<PtrInterface>;
template MakeView newView<Entity>;
template MakeView newView<Dir>;

}  // namespace Nyx
