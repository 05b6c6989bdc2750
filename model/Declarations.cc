// Enumerations and classes, as the headers declare them.
#include <algorithm>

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

// Used twice over: classWords puts it into the body of the enclosing class, and tableLookup writes
// it at namespace scope for an enumeration that stands alone. There {extern} and {inline} keep the
// header includable from several sources; within a class both become static.
constexpr char kEnumerationObject[] = R"(
{extern}Nyx::NyxType const {E}_nyxType;
{inline}Nyx::NyxType const* _fwkType_{E}() { return &{E}_nyxType; }
using {E}_GenericIf_ = Nyx::ValueView<{E}>;
{static}Nyx::Ptr<Nyx::GenericIf> {E}_GenericIf_Is({E} value, bool isConst);
)";

// An overload picked by its Nyx::Tag argument, so it has to stand at namespace scope, also for an
// enumeration that a class declares.
constexpr char kTableLookup[] = R"(
constexpr Nyx::NyxType const& nyxTypeOf(Nyx::Tag<{cppName}>) { return {typeObject}; }
)";

// Fills the three templates above. A nested enumeration needs static three times over, because its
// functions and its type object become members of the class and must be usable without an
// instance.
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

// The words that values and counted objects share; valueDeclaration and objectDeclaration add
// their own before they fill a template. Names are spelled as seen from inside the type, since
// this text lands in the class body.
Words classWords(Type const& type) {
  // Two texts, because the enumerations must precede the members whose signatures name them, while
  // their type objects stand further down in the class.
  std::string enumerations, objects;
  for (Type const* e : type.nested) {
    enumerations += filled(kEnumeration, enumerationWords(*e));
    objects += filled(kEnumerationObject, enumerationWords(*e));
  }
  std::string const fields = fieldDeclarations(type);
  // A class without members gets no private section, and so declares no nyxAttributes either. One
  // constructor argument makes the constructor explicit, which keeps that argument from converting
  // silently.
  return {{"comment", commentLines(type.comment)},
          {"C", type.name},
          {"Base", type.base ? cppName(*type.base, type) : ""},
          {"enumerations", enumerations},
          {"enumerationObjects", objects},
          {"explicit", type.constructorArguments.size() == 1 ? "explicit " : ""},
          {"parameters", constructorParameters(type, type).declared},
          {"initializers", initializers(type)},
          {"members", memberDeclarations(type)},
          {"private", type.members.empty() ? "" : filled(kPrivate, {{"fields", fields}})}};
}

// ---- Values

constexpr char kValue[] = R"(
{comment}
class {C}{base} {
 public:
  {enumerations}

  {C}() = default;
  {constructor}

  {members}
  {hash}

  {comparison}

  {textReader}
  {C}(Nyx::NboAttrLog::In* in, Nyx::StreamBogon) { Nyx::read(*in, *this); }

  {enumerationObjects}
  static Nyx::NyxType const nyxType;
  static Nyx::NyxType const* _fwkType() { return &nyxType; }
  Nyx::NyxType const* fwkType() const { return &nyxType; }
  {baseName}
  using GenericIf_ = Nyx::ValueView<{C}>;

{private}
};
)";

// Defined in the class, unlike the constructor of a counted object, which kObject only declares
// and Definitions.cc defines.
constexpr char kConstructor[] = "{explicit}{C}({parameters}){initializers} {}";
constexpr char kTextReader[] =
    R"({C}(Nyx::String::IteratorConst& it, Nyx::String::IteratorConst const& end) { Nyx::parse(it, end, *this); })";
constexpr char kBoundedConstructor[] =
    R"(explicit {C}(U64 value) : value_(Nyx::within<{wrapped}>(value, {lowest}, {highest}, "{C}::value {bounds} not allowed")) {})";
// Reads value_, the field that the bounded constructor sets too, so it suits wrappers only.
constexpr char kHash[] = "U32 hash() const { return Nyx::hashOf(value_); }";
constexpr char kEqual[] = "bool operator==({C} const&) const = default;";
// A defaulted <=> also declares a defaulted ==, so an ordered type needs no kEqual.
constexpr char kOrdered[] = "auto operator<=>({C} const&) const = default;";

// A bounded constructor takes the whole number, so that none fits by losing its upper bits.
bool isBounded(Type const& type) { return type.kind == Type::Kind::wrapper && type.wrapped->name[0] == 'U'; }

// Two C texts are its arguments, and must not pass for the ends of one to read it from.
bool isMadeFromTwoTexts(Type const& type) {
  auto const isText = [](Member const* argument) { return argument->type->isText(); };
  // It takes exactly two arguments that are both texts: a text and a number keep the reader, as do
  // three texts.
  return type.constructorArguments.size() == 2 && std::ranges::all_of(type.constructorArguments, isText);
}

// The error names the bounds as the model does.
void addBounds(Type const& type, Words& words) {
  // A bound that the model gives as a constant appears in the error with the class name before it,
  // a plain number appears as it is.
  auto named = [&](Expression const& bound) {
    return (bound.front().kind == Operand::Kind::member ? type.name + "::" : "") + cppConstant(bound, type);
  };
  // One hexadecimal digit holds four bits: U16 gives 16 / 4 = 4 digits, so 0xffff, and U8 gives
  // 0xff. It relies on isBounded, since the name must be a 'U' followed by the number of bits.
  std::string const highestOfAll = "0x" + std::string(std::stoi(type.wrapped->name.substr(1)) / 4, 'f');
  words["wrapped"] = type.wrapped->name;
  words["lowest"] = type.lowest.empty() ? "0" : cppConstant(type.lowest, type);
  words["highest"] = type.highest.empty() ? highestOfAll : cppConstant(type.highest, type);
  // With a lowest of 5 and no highest, a U8 gives "< 5 or > 0xff". Without a lowest the first half
  // goes, as no unsigned number lies below 0.
  words["bounds"] = (type.lowest.empty() ? "" : "< " + named(type.lowest) + " or ") + "> " +
                    (type.highest.empty() ? highestOfAll : named(type.highest));
}

std::string valueDeclaration(Type const& type) {
  bool const isWrapper = type.kind == Type::Kind::wrapper;
  bool const isDouble = isWrapper && type.wrapped->name == "double";
  Words words = classWords(type);
  // Must come before the constructor is filled in below, which uses these bounds.
  if (isBounded(type)) addBounds(type, words);
  words["base"] = type.base ? " : public " + words["Base"] : "";
  words["baseName"] = type.base ? "using nyxBase = " + words["Base"] + ";" : "";
  // A bounded wrapper takes its own constructor even though it may have constructor arguments.
  // With no arguments nothing is written, because kValue already has a default constructor and a
  // second one would not compile.
  words["constructor"] = isBounded(type)                     ? filled(kBoundedConstructor, words)
                         : type.constructorArguments.empty() ? ""
                                                             : filled(kConstructor, words);
  words["textReader"] = isMadeFromTwoTexts(type) ? "" : filled(kTextReader, words);
  // Doubles and unordered wrappers get no hash function here, nor do values that are not wrappers.
  words["hash"] = isWrapper && type.ordered && !isDouble ? kHash : "";
  words["comparison"] = filled(type.ordered ? kOrdered : kEqual, words);
  return filled(kValue, words);
}

// ---- Entities and other counted objects

constexpr char kObject[] = R"(
{comment}
class {C} : public {Base} {
 public:
  {enumerations}

  {explicit}{C}({parameters});
  {creator}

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

constexpr char kCreator[] = "static Nyx::Ptr<{C}> {C}Is({parameters});";
constexpr char kFactory[] = "Nyx::Ptr<{C}> {c}Factory({parameters});";

constexpr char kReactors[] = R"(
class NotifieeConst : public Nyx::ReactorConst<{C}{andBase}> {
 public:
  {hooks}

 protected:
  ~NotifieeConst() override = default;
};
using Notifiee = Nyx::Reactor<{C}>;
)";

constexpr char kReactorsWithoutHooks[] = R"(
class NotifieeConst : public Nyx::ReactorConst<{C}{andBase}> {
 protected:
  ~NotifieeConst() override = default;
};
using Notifiee = Nyx::Reactor<{C}>;
)";

// Takes the words by value, so that the entries added here do not reach the caller's. They must
// come from classWords, as "Base" and "C" are read.
std::string reactorDeclarations(Type const& type, Words words) {
  if (!type.isEntity()) return "";
  // An entity must have a base here. One that no model file declares is left out: the reactor then
  // names {C} alone, otherwise {C} and {Base}.
  words["andBase"] = type.base->file ? ", " + words["Base"] : "";
  words["hooks"] = hookDeclarations(type);
  // Without hooks the class has no public section to fill, hence the second template.
  return filled(words["hooks"].empty() ? kReactorsWithoutHooks : kReactors, words);
}

// The factory is a free function behind the closing brace of the class, so its parameters are
// spelled from outside the type, not as classWords spells them.
std::string factoryDeclaration(Type const& type) {
  if (!type.factory) return "";
  return filled(kFactory, {{"C", type.name},
                           {"c", uncapitalized(type.name)},
                           {"parameters", constructorParameters(type, outside(type)).declared}});
}

std::string objectDeclaration(Type const& type) {
  // The creator, a static member, can use these words unchanged, as it stands in the class body.
  Words words = classWords(type);
  words["creator"] = type.creator ? filled(kCreator, words) : "";
  words["reactors"] = reactorDeclarations(type, words);
  words["factory"] = factoryDeclaration(type);
  return filled(kObject, words);
}

}  // namespace

// An extern value yields nothing, because its declaration comes from a header named after it,
// which the generated header includes. An enumeration gets only its enum and functions here;
// tableLookup supplies its type object.
std::string declaration(Type const& type) {
  if (type.kind == Type::Kind::externValue) return "";
  if (type.kind == Type::Kind::enumeration) return filled(kEnumeration, enumerationWords(type));
  return type.isObject() ? objectDeclaration(type) : valueDeclaration(type);
}

std::string tableLookup(Type const& type) {
  if (type.kind != Type::Kind::enumeration) return "";
  Words const words = enumerationWords(type);
  // A nested enumeration has its type object declared in the class by now, so only the lookup is
  // added. For one that stands alone the object must come first, as the lookup returns it.
  return (type.enclosing ? "" : filled(kEnumerationObject, words)) + filled(kTableLookup, words);
}

}  // namespace ModelCompiler
