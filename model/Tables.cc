// The constant tables from which the framework works with types that it does not know.
#include <algorithm>

#include "Code.h"
#include "Cpp.h"

namespace ModelCompiler {
namespace {

using Kind = Member::Kind;

// Braces with designated initialisers, as far as there are values for them.
class Row {
 public:
  // Leaves the field out if the value is empty, so callers pass "" for whatever does not apply,
  // and the field keeps its default. C++ wants designated initialisers in the order of the
  // declaration, so the calls of add must follow the fields of the framework's struct.
  Row& add(std::string const& field, std::string const& value) {
    if (!value.empty()) text_ += (text_.empty() ? "." : ", .") + field + " = " + value;
    return *this;
  }
  std::string text() const { return "{" + text_ + "}"; }

 private:
  std::string text_;
};

// Empty text gives no quotes at all, so that Row leaves the field out. Nothing is escaped.
std::string quoted(std::string const& text) { return text.empty() ? "" : '"' + text + '"'; }

std::string typeOf(Type const& type, Type const& user) {
  return "Nyx::typeOf<" + cppName(type, user) + ">()";
}

// ---- Attributes

char const* attributeKind(Member const& m) {
  switch (m.kind) {
    case Kind::ref:
      return "reference";
    case Kind::child:
      return "child";
    case Kind::children:
      return "children";
    case Kind::values:
      return "values";
    case Kind::refs:
      return "references";
    case Kind::map:
    case Kind::gauges:
      return "map";
    case Kind::refmap:
      return "referenceMap";
    case Kind::array:
      return "array";
    case Kind::constant:
      return "constant";
    case Kind::derived:
      return "derived";
    case Kind::alias:
      return "alias";
    case Kind::func:
      return "function";
    default:
      return m.isReference ? "reference" : "value";
  }
}

std::string traits(Member const& m) {
  struct {
    bool has;
    char const* name;
  } const all[] = {
      {m.kind == Kind::arg, "argument"},
      {m.isChangeable() || m.settable, "changeable"},
      {m.fixed, "fixed"},
      {m.hidden, "hidden"},
      {m.isConst, "constEntity"},
      {m.boxed, "boxed"},
      {m.defaultCollection, "defaultCollection"},
      {m.owner->isBase && m.owner->isObject() && m.isChangeable(), "virtualMutators"},
      {m.orNext, "orNext"},
  };
  std::string text;
  // A changeable, boxed member gives Nyx::AttrTraits::changeable | Nyx::AttrTraits::boxed; one
  // without traits gives an empty string, and Row drops the field.
  for (auto const& trait : all)
    if (trait.has) text += (text.empty() ? "" : " | ") + std::string("Nyx::AttrTraits::") + trait.name;
  return text;
}

// What reads an attribute without a field.
std::string reader(Member const& m) {
  if (m.kind == Kind::constant) return "Nyx::constant<{T}, {C}::{x}>";
  return m.kind == Kind::derived || m.kind == Kind::func ? "Nyx::call<&{C}::{x}>" : "";
}

std::string remover(Member const& m) {
  if (m.kind == Kind::child) return "Nyx::call<&{C}::{x}Del>";
  // A collection may have deleters by iterator too, as portSerdesDel has, so Nyx::taking picks the
  // overload that takes the key. A single child, above, has no key.
  return m.isCollection() ? "Nyx::call<Nyx::taking<{Key}>(&{C}::{x}Del)>" : "";
}

std::string teller(Member const& m) {
  if (m.kind == Kind::child) return "Nyx::tell<&{C}::NotifieeConst::on{X}, {id}>";
  return m.kind == Kind::children ? "Nyx::call<&{C}::{x}Notify>" : "";
}

std::string aliasOf(Member const& m) {
  if (m.kind != Kind::alias) return "";
  std::string ids;
  // Steps with the ids 258 and 260 give {258, 260}. The opening brace comes with the first step,
  // so the path must have one.
  for (Member const* step : m.value.front().path)
    ids += (ids.empty() ? "{" : ", ") + std::to_string(step->id);
  return ids + "}";
}

// Names the table both where parameterTables defines it and where attributeRow refers to it:
// kLaneSpeed for speed of Lane.
std::string parameterTable(Member const& function) {
  return "k" + function.owner->name + capitalized(function.name);
}

std::string attributeRow(Member const& m) {
  Type const& owner = *m.owner;
  Row row;
  row.add("name", quoted(m.name))
      .add("id", std::to_string(m.id))
      .add("kind", std::string("Nyx::AttrKind::") + attributeKind(m))
      .add("traits", traits(m))
      .add("type", typeOf(*m.type, owner))
      .add("keyType", m.key ? "&" + typeOf(*m.key, owner) : "")
      .add("keyAttribute", quoted(m.keyName))
      .add("field", m.isStored() ? "Nyx::field<&{C}::{x}_>" : "")
      .add("get", reader(m))
      .add("set", m.isChangeable() && owner.isObject() ? "Nyx::call<&{C}::{x}Is>" : "")
      .add("remove", remover(m))
      .add("tell", teller(m))
      .add("aliasOf", aliasOf(m))
      .add("parameters", m.parameters.empty() ? "" : parameterTable(m));
  // filled looks for words behind each brace, so the braces of the row itself stay, and {C} and
  // its like within them are replaced. It also ends the row with a newline.
  return filled("    " + row.text() + ",", wordsOf(m, owner));
}

std::string parameterTables(Type const& type) {
  std::string text;
  for (Member const& m : type.members) {
    if (m.parameters.empty()) continue;
    text += "static constexpr Nyx::Parameter " + parameterTable(m) + "[] = {";
    // The first parameter is known by its address and gets no comma before it. The table stands
    // outside the class, unlike the initialiser of nyxAttributes, which has the scope of the
    // class; hence outside(type) instead of the owner.
    for (Parameter const& p : m.parameters)
      text += (&p == &m.parameters.front() ? "{" : ", {") + quoted(p.name) + ", " +
              typeOf(*p.type, outside(type)) + "}";
    text += "};\n";
  }
  return text;
}

// ---- Types

char const* typeKind(Type const& type) {
  switch (type.kind) {
    case Type::Kind::enumeration:
      return "enumeration";
    case Type::Kind::entity:
      return "entity";
    case Type::Kind::counted:
      return "counted";
    default:
      return "value";
  }
}

std::string operations(Type const& type, std::string const& cppType) {
  if (type.isObject()) return "Nyx::kReferenceOperations";
  return (type.kind == Type::Kind::wrapper ? "Nyx::kWrappedOperations<" : "Nyx::kOperations<") + cppType +
         ">";
}

// The enclosing type is part of the name, so that two types may each have an enumeration Mode:
// kOwnerModeNames for Owner::Mode.
std::string enumeratorTable(Type const& type) {
  return "k" + (type.enclosing ? type.enclosing->name : "") + type.name + "Names";
}

// What makes a value or an entity from its constructor arguments.
std::string maker(Type const& type) {
  if (type.kind == Type::Kind::enumeration || type.kind == Type::Kind::counted ||
      type.kind == Type::Kind::externValue)
    return "";
  std::string types = type.name;
  for (Member const* m : type.constructorArguments) types += ", " + cppValue(*m, type);
  return "Nyx::make<" + types + ">";
}

std::string typeTable(Type const& type) {
  std::string const cppType = cppName(type, type);
  // An unset flag becomes an empty string, which Row leaves out.
  auto flag = [](bool isSet) { return isSet ? "true" : ""; };
  Row row;
  row.add("kind", std::string("Nyx::TypeKind::") + typeKind(type))
      .add("nameSpace", '"' + type.nameSpace + '"')
      .add("longName", quoted(cppType))
      .add("operations", operations(type, cppType))
      .add("objectSize", type.isObject() ? "sizeof(" + cppType + ")" : "")
      .add("base", type.base ? "&" + typeObject(*type.base, type) : "")
      .add("attributes", type.members.empty() ? "" : type.name + "::nyxAttributes")
      .add("enumerators", type.enumerators.empty() ? "" : enumeratorTable(type))
      .add("ownsEntities", flag(std::ranges::any_of(type.members, &Member::ownsEntities)))
      .add("keyType", type.key ? "&" + typeOf(*type.key, type) : "")
      .add("isNamed", flag(type.named))
      .add("isRoot", flag(type.root))
      .add("hasFactory", flag(type.factory))
      .add("make", maker(type))
      .add("view", "Nyx::newView<" + cppType + ">");
  // constinit makes the compiler refuse a table that it cannot fill itself, so the tables are
  // ready before the constructors of static objects run.
  return "constinit Nyx::NyxType const " + typeObject(type, type) + " = " + row.text() + ";\n";
}

// The first, empty line is dropped by filled, and only {E} is replaced: the brace before return
// opens no known word.
constexpr char kNewView[] = R"(
Nyx::Ptr<Nyx::GenericIf> {E}_GenericIf_Is({E} value, bool isConst) { return {E}_nyxType.view(&value, isConst); }
)";

std::string enumerationTables(Type const& type) {
  std::string names;
  for (std::string const& e : type.enumerators) names += (names.empty() ? "" : ", ") + quoted(e);
  return "static constexpr char const* " + enumeratorTable(type) + "[] = {" + names + "};\n" +
         typeTable(type) + filled(kNewView, {{"E", cppName(type, type)}});
}

}  // namespace

// C++ needs a name declared before its use, which sets the order: nested enumerations, parameter
// tables, the attributes that point to these, and the type table last. An enumeration on its own
// needs only its names and its type table.
std::string tables(Type const& type) {
  if (type.kind == Type::Kind::enumeration) return enumerationTables(type);
  std::string text;
  for (Type const* e : type.nested) text += enumerationTables(*e);
  text += parameterTables(type);
  // C++ knows no array without elements; typeTable leaves out the attributes on the same
  // condition.
  if (!type.members.empty()) {
    text += "constinit Nyx::NyxAttr const " + type.name + "::nyxAttributes[] = {\n";
    for (Member const& m : type.members) text += attributeRow(m);
    text += "};\n";
  }
  return text + typeTable(type);
}

}  // namespace ModelCompiler
