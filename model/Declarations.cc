// Enumerations and classes, as the headers declare them.
#include "Code.h"
#include "Cpp.h"
#include "Members.h"

namespace ModelCompiler {
namespace {

// ---- Enumerations. One that a class declares has its functions there too.

constexpr char kEnumeration[] = R"(
{comment}
enum {E} : U32 { {enumerators} };
{static}{E} {E}Instance(unsigned number);
{static}{E} {E}Instance(Nyx::String name);
)";

constexpr char kEnumerationObject[] = R"(
{extern}Nyx::NyxType const {E}_nyxType;
{inline}Nyx::NyxType const* _fwkType_{E}() { return &{E}_nyxType; }
using {E}_GenericIf_ = Nyx::ValueView<{E}>;
)";

constexpr char kTableLookup[] = R"(
constexpr Nyx::NyxType const& nyxTypeOf(Nyx::Tag<{cppName}>) { return {typeObject}; }
)";

Words enumerationWords(Type const& type) {
  std::string enumerators;
  for (std::string const& e : type.enumerators) enumerators += (enumerators.empty() ? "" : ", ") + e;
  return {{"comment", commentLines(type.comment)},
          {"E", type.name},
          {"cppName", cppName(type, type)},
          {"typeObject", typeObject(type, type)},
          {"enumerators", enumerators},
          {"static", type.enclosing ? "static " : ""},
          {"extern", type.enclosing ? "static " : "extern "},
          {"inline", type.enclosing ? "static " : "inline "}};
}

// ---- Classes

constexpr char kPrivate[] = R"(
 private:
  static Nyx::NyxAttr const nyxAttributes[];

  {fields}
)";

// ---- Values

constexpr char kValue[] = R"(
{comment}
class {C}{base} {
 public:
  {enumerations}

  {C}() = default;
  {constructor}

  {members}

  {comparison}

  {C}(Nyx::String::IteratorConst& it, Nyx::String::IteratorConst const& end) { Nyx::parse(it, end, *this); }
  {C}(Nyx::NboAttrLog::In* in, Nyx::StreamBogon) { Nyx::read(*in, *this); }

  {enumerationObjects}
  static Nyx::NyxType const nyxType;
  static Nyx::NyxType const* _fwkType() { return &nyxType; }
  Nyx::NyxType const* fwkType() const { return &nyxType; }
  using GenericIf_ = Nyx::ValueView<{C}>;

{private}
};
)";

constexpr char kEqual[] = "bool operator==({C} const&) const = default;\n";
constexpr char kOrdered[] = "auto operator<=>({C} const&) const = default;\n";

std::string valueConstructor(Type const& type) {
  ParameterList const parameters = constructorParameters(type, type);
  if (parameters.names.empty()) return "";
  return (type.constructorArguments.size() == 1 ? "explicit " : "") + type.name + "(" + parameters.declared +
         ")" + initializers(type) + " {}\n";
}

// ---- Numbers and texts as types of their own

constexpr char kHash[] = "U32 hash() const { return Nyx::hashOf(value_); }\n";

// Takes the whole number, so that none fits by losing its upper bits. The error names the bounds as the model
// does.
std::string boundedConstructor(Type const& type) {
  std::string const highestOfAll = "0x" + std::string(std::stoi(type.wrapped->name.substr(1)) / 4, 'f');
  auto bound = [&](Expression const& e, std::string const& otherwise) {
    return e.empty() ? otherwise : cppExpression(e, type);
  };
  auto named = [&](Expression const& e, std::string const& otherwise) {
    return (!e.empty() && e.front().kind == Operand::Kind::member ? type.name + "::" : "") +
           bound(e, otherwise);
  };
  std::string const lowest = type.lowest.empty() ? "" : "< " + named(type.lowest, "") + " or ";
  return "explicit " + type.name + "(U64 value) : value_(Nyx::within(value, " + bound(type.lowest, "0") +
         ", " + bound(type.highest, highestOfAll) + ", \"" + type.name + "::value " + lowest + "> " +
         named(type.highest, highestOfAll) + " not allowed\")) {}\n";
}

std::string valueDeclaration(Type const& type, Words words) {
  bool const isWrapper = type.kind == Type::Kind::wrapper;
  bool const isBounded = isWrapper && type.wrapped->name[0] == 'U';
  bool const isDouble = isWrapper && type.wrapped->name == "double";
  words["base"] = type.base ? " : public " + cppName(*type.base, type) : "";
  words["constructor"] = isBounded ? boundedConstructor(type) : valueConstructor(type);
  words["comparison"] = (isWrapper && type.ordered && !isDouble ? kHash : "") +
                        filled(type.ordered || isDouble ? kOrdered : kEqual, words);
  return filled(kValue, words);
}

// ---- Entities and other counted objects

constexpr char kObject[] = R"(
{comment}
class {C} : public {Base} {
 public:
  {enumerations}

  {constructor}

  {members}

  {reactors}

  {enumerationObjects}
  static Nyx::NyxType const nyxType;
  static Nyx::NyxType const* _fwkType() { return &nyxType; }
  Nyx::NyxType const* fwkType() const override { return &nyxType; }
  using GenericIf_ = Nyx::ObjectView<{C}, {Base}::GenericIf_>;

 protected:
  ~{C}() override;

{private}
};
{factory}
)";

constexpr char kReactors[] = R"(
class NotifieeConst : public Nyx::ReactorConst<{C}{andBase}> {
 public:
  {hooks}
};
using Notifiee = Nyx::Reactor<{C}>;
)";

constexpr char kReactorsWithoutHooks[] = R"(
class NotifieeConst : public Nyx::ReactorConst<{C}{andBase}> {};
using Notifiee = Nyx::Reactor<{C}>;
)";

std::string objectDeclaration(Type const& type, Words words) {
  ParameterList const parameters = constructorParameters(type, type);
  words["Base"] = cppName(*type.base, type);
  words["andBase"] = type.base->file ? ", " + words["Base"] : "";
  words["hooks"] = hookDeclarations(type);
  words["constructor"] = (type.constructorArguments.size() == 1 ? "explicit " : "") + type.name + "(" +
                         parameters.declared + ");\n";
  if (type.isEntity())
    words["reactors"] = filled(words["hooks"].empty() ? kReactorsWithoutHooks : kReactors, words);
  if (type.creator)
    words["members"] += "static Nyx::Ptr<" + type.name + "> " + type.name + "Is(Nyx::Name name);\n";
  if (type.factory)
    words["factory"] = "Nyx::Ptr<" + type.name + "> " + uncapitalized(type.name) + "Factory(" +
                       constructorParameters(type, outside(type)).declared + ");\n";
  return filled(kObject, words);
}

Words classWords(Type const& type) {
  std::string enumerations, objects;
  for (Type const* e : type.nested) {
    enumerations += filled(kEnumeration, enumerationWords(*e));
    objects += filled(kEnumerationObject, enumerationWords(*e));
  }
  return {{"C", type.name},
          {"comment", commentLines(type.comment)},
          {"enumerations", enumerations},
          {"enumerationObjects", objects},
          {"members", memberDeclarations(type)},
          {"private", type.members.empty() ? "" : filled(kPrivate, {{"fields", fieldDeclarations(type)}})},
          {"reactors", ""},
          {"factory", ""}};
}

}  // namespace

std::string declaration(Type const& type) {
  if (type.kind == Type::Kind::externValue) return "";
  if (type.kind == Type::Kind::enumeration) return filled(kEnumeration, enumerationWords(type));
  return type.isObject() ? objectDeclaration(type, classWords(type))
                         : valueDeclaration(type, classWords(type));
}

std::string tableLookup(Type const& type) {
  if (type.kind != Type::Kind::enumeration) return "";
  Words const words = enumerationWords(type);
  return (type.enclosing ? "" : filled(kEnumerationObject, words)) + filled(kTableLookup, words);
}

}  // namespace ModelCompiler
