// Constructors, functions of enumerations, and the mutators of children and collections, whose templates stay
// out of the headers.
#include "Code.h"
#include "Cpp.h"

namespace ModelCompiler {
namespace {

using Kind = Member::Kind;

// {E} carries the scope and {e} does not. An enumeration Color in a class Car gives "Car::Color
// Car::ColorInstance(...)": the return type stands before the qualified name, where the class is
// not yet searched.
constexpr char kEnumeration[] = R"(
{E} {scope}{e}Instance(unsigned number) { return {E}(Nyx::checkedEnumerator({scope}{e}_nyxType, number)); }
{E} {scope}{e}Instance(Nyx::String name) { return {E}(Nyx::enumeratorNumber({scope}{e}_nyxType, name)); }
)";

constexpr char kObject[] = R"(
{C}::{C}({parameters}){initializers} {}
{C}::~{C}() = default;
)";

constexpr char kFactory[] = R"(
Nyx::Ptr<{C}> {c}Factory({parameters}) { return new {C}({names}); }
)";

constexpr char kCreator[] = R"(
Nyx::Ptr<{C}> {C}::{C}Is({parameters}) { return new {C}({names}); }
)";

// Hands the hook of NotifieeConst over directly, whereas the collections below pass their own
// Notify function. {andNames} brings its own comma, so an empty parameter list leaves no stray one
// behind.
constexpr char kChild[] = R"(
{Value} {C}::{x}Is({parameters}) { return Nyx::setChild(*this, {x}_, {id}, &NotifieeConst::on{X}{andNames}); }
{Value} {C}::{x}Del() { return Nyx::deleteChild(*this, {x}_, {id}, &NotifieeConst::on{X}); }
)";

constexpr char kElement[] = R"(
{Value} {C}::{x}({Key} {key}) const { return Nyx::element(*this, {x}_, {key}); }
)";

// {setChild} is chosen by definitions: setBoxedChild for boxed children, setChild for the others.
constexpr char kSetChild[] = R"(
{Value} {C}::{x}Is({parameters}) { return Nyx::{setChild}(*this, {x}_, {id}, &{C}::{x}Notify, {names}); }
)";

constexpr char kSetElement[] = R"(
void {C}::{x}Is({parameters}) { Nyx::setElement(*this, {x}_, &{C}::{x}Notify, {names}); }
)";

// The caller gives no key: it is read from the value itself, so the two cannot disagree.
constexpr char kSetValueByField[] = R"(
void {C}::{x}Is({parameters}) { Nyx::setElement(*this, {x}_, &{C}::{x}Notify, value.{key}(), value); }
)";

constexpr char kSetReference[] = R"(
void {C}::{x}Is({parameters}) { Nyx::setReference(*this, {x}_, &{C}::{x}Notify, {names}); }
)";

constexpr char kSetReferenceByAttribute[] = R"(
void {C}::{x}Is({parameters}) {
  Nyx::setOwnReference(*this, {x}_, &{C}::{x}Notify, "{x}", &{T}::{key}, value);
}
)";

// Removing at an iterator calls no override of removing by key: who overrides both meets each removal once.
constexpr char kDelete[] = R"(
{Value} {C}::{x}Del({Key} {key}) { return Nyx::deleteElement(*this, {x}_, &{C}::{x}Notify, {key}); }
{Value} {C}::{x}Del({X}Collection::Iterator const& at) { return at ? {C}::{x}Del(at.key()) : {Value}(); }
void {C}::{x}DelAll() { Nyx::deleteAll(*this, {x}_, [this](auto const& at) { {x}Del(at); }); }
void {C}::{x}Notify({Key} {key}) { nyxTell({id}, &NotifieeConst::on{X}, {key}); }
)";

// The new functions, here and below, get neither a Notify function nor a hook, in contrast to
// their counterparts that end in Is.
constexpr char kNewChild[] = R"(
{Value} {C}::new{X}({parameters}) { return Nyx::newChild(*this, {x}_, {id}, {names}); }
)";

constexpr char kNewElement[] = R"(
void {C}::new{X}({parameters}) { {x}_.insert({names}); }
)";

constexpr char kNewValueByField[] = R"(
void {C}::new{X}({parameters}) { {x}_.insert(value.{key}(), value); }
)";

// The key comes from the referenced object, so it is read through the pointer before the
// insertion.
constexpr char kNewReferenceByAttribute[] = R"(
void {C}::new{X}({parameters}) { {x}_.insert(Nyx::ValidPtr<{T}>(value)->{key}(), value); }
)";

// Both directions go through one addition. Minus on a narrow integer yields an int, so the result
// is cast back: for a U8 step of 3 it is -3, and the cast makes that 253.
constexpr char kGauges[] = R"(
{T} {C}::{x}Inc({Key} {key}, {Parameter} step) { return Nyx::addToElement(*this, {x}_, &{C}::{x}Notify, {key}, step); }
{T} {C}::{x}Dec({Key} {key}, {Parameter} step) { return Nyx::addToElement(*this, {x}_, &{C}::{x}Notify, {key}, {T}(-step)); }
)";

// The order here is the order in the generated source. An array gets no new function, and kinds
// that are not listed need no definition outside the header.
std::vector<char const*> templates(Member const& m) {
  switch (m.kind) {
    case Kind::child:
      return {kChild};
    case Kind::children:
      return {kElement, kSetChild, kDelete, kNewChild};
    case Kind::values:
      return {kElement, kSetValueByField, kDelete, kNewValueByField};
    case Kind::refs:
      return {kElement, kSetReferenceByAttribute, kDelete, kNewReferenceByAttribute};
    case Kind::map:
      return {kElement, kSetElement, kDelete, kNewElement};
    case Kind::refmap:
      return {kElement, kSetReference, kDelete, kNewElement};
    case Kind::gauges:
      return {kElement, kSetElement, kDelete, kNewElement, kGauges};
    case Kind::array:
      return {kElement, kSetElement, kDelete};
    default:
      return {};
  }
}

// Called for nested enumerations as well as for those that stand alone, whose scope is empty.
std::string enumerationDefinitions(Type const& type) {
  std::string const scope = type.enclosing ? type.enclosing->name + "::" : "";
  return filled(kEnumeration, {{"E", scope + type.name}, {"e", type.name}, {"scope", scope}});
}

std::string objectDefinitions(Type const& type) {
  // The free factory function shares these words and is no member, so parameter types are spelled
  // as they must be outside the class. The names are the same parameters without types, to be
  // passed on to the constructor.
  ParameterList const parameters = constructorParameters(type, outside(type));
  Words const words = {{"C", type.name},
                       {"c", uncapitalized(type.name)},
                       {"parameters", parameters.declared},
                       {"names", parameters.names},
                       {"initializers", initializers(type)}};
  // Constructor and destructor are written for each counted object, the other two where the model
  // asks for them. Both of these just call new and return the result as a Nyx::Ptr.
  return filled(kObject, words) + (type.factory ? filled(kFactory, words) : "") +
         (type.creator ? filled(kCreator, words) : "");
}

}  // namespace

// A value contributes its nested enumerations and the mutators of its collections, if any, because
// its constructors are complete in the header.
std::string definitions(Type const& type) {
  if (type.kind == Type::Kind::enumeration) return enumerationDefinitions(type);
  std::string text;
  for (Type const* e : type.nested) text += enumerationDefinitions(*e);
  if (type.isObject()) text += objectDefinitions(type);
  for (Member const& m : type.members) {
    // A fresh set for each member, so the two additions below cannot leak into the next one.
    Words words = wordsOf(m, outside(type));
    words["setChild"] = m.boxed ? "setBoxedChild" : "setChild";
    words["andNames"] = words["names"].empty() ? "" : ", " + words["names"];
    // Puts an empty line before each member's group. Each call of templates builds a new vector,
    // but the comparison holds because the elements point to the same constants.
    for (char const* part : templates(m))
      text += (part == templates(m).front() ? "\n" : "") + filled(part, words);
  }
  return text;
}

}  // namespace ModelCompiler
