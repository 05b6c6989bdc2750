/*
 * Writes the C++ declarations of a class's members from text templates. templates() picks them by
 * the member's kind and by whether its owner is an entity, and filled() gets them with the words
 * that wordsOf() has for that member. In an entity, single values are read through read() and
 * changed through set() or add(), which are given the member's id and its hook; elsewhere the
 * field is used directly. The names must agree across the functions: a getter uses the {x}_ that
 * fieldDeclarations() declares, and set() is handed the on{X} that hookDeclarations() declares.
 */
#include "Members.h"

#include "Cpp.h"

namespace ModelCompiler {
namespace {

using Kind = Member::Kind;

// ---- Attributes of entities

constexpr char kFixed[] = R"(
{Value} {x}() const { return read({x}_); }{remark}
)";

constexpr char kChangeable[] = R"(
{Value} {x}() const { return read({x}_); }{remark}
{virtual}void {x}Is({Parameter} value) { set({x}_, value, {id}, &NotifieeConst::on{X}{reaction}); }
)";

constexpr char kCounter[] = R"(
{virtual}{T} {x}Inc({Parameter} step) { return add({x}_, step, {id}, &NotifieeConst::on{X}); }
)";

// Adds the negated step. The cast brings it back to {T}, which C++ may have widened for the minus:
// for U8 and a step of 3 it is 253, and 10 + 253 is 7 modulo 256.
constexpr char kGauge[] = R"(
{virtual}{T} {x}Dec({Parameter} step) { return add({x}_, {T}(-step), {id}, &NotifieeConst::on{X}); }
)";

constexpr char kChild[] = R"(
{Value} {x}() const { return read({x}_); }{remark}
{virtual}{Value} {x}Is({parameters});
{virtual}{Value} {x}Del();
)";

constexpr char kCollection[] = R"(
using {X}Collection = {Field};{remark}
{X}Collection const& {x}() const { return {x}_; }
{Value} {x}({Key} {key}) const;
{virtual}{Result} {x}Is({parameters});
{virtual}{Value} {x}Del({Key} {key});
{virtual}{Value} {x}Del({X}Collection::Iterator const& at);
void {x}DelAll();
{virtual}void {x}Notify({Key} {key});
)";

constexpr char kNewElement[] = R"(
{Result} new{X}({parameters});
)";

constexpr char kGauges[] = R"(
{virtual}{T} {x}Inc({Key} {key}, {Parameter} step);
{virtual}{T} {x}Dec({Key} {key}, {Parameter} step);
)";

// ---- Fields of values and counted objects

constexpr char kField[] = R"(
{Value} {x}() const { return {x}_; }{remark}
)";

// Stores without telling a reactor, unlike the mutator of an entity.
constexpr char kAssignedField[] = R"(
{virtual}void {x}Is({Parameter} value){lasting} { {x}_ = value; }
)";

constexpr char kCountedField[] = R"(
{virtual}void {x}Inc({Parameter} step) { {x}_ += step; }
)";

// ---- What has no storage

constexpr char kConstant[] = R"(
static constexpr {T} {x} = {expression};{remark}
)";

// An array, so that it takes its length from the literal.
constexpr char kTextConstant[] = R"(
static constexpr char {x}[] = {expression};{remark}
)";

constexpr char kDerived[] = R"(
{T} {x}() const { return {expression}; }{remark}
)";

constexpr char kDerivedAttribute[] = R"(
{T} {x}() const { return read({expression}); }{remark}
)";

constexpr char kFunction[] = R"(
{T} {x}({parameters}){const};{remark}
)";

std::vector<char const*> attributeTemplates(Member const& m) {
  switch (m.kind) {
    case Kind::counter:
      return {kChangeable, kCounter};
    case Kind::gauge:
      return {kChangeable, kCounter, kGauge};
    case Kind::child:
      return {kChild};
    case Kind::array:
      return {kCollection};
    case Kind::gauges:
      return {kCollection, kNewElement, kGauges};
    case Kind::children:
    case Kind::values:
    case Kind::refs:
    case Kind::map:
    case Kind::refmap:
      return {kCollection, kNewElement};
    default:
      // Left for arg, attr, field and ref, of which only an arg without settable is fixed.
      return {m.isChangeable() ? kChangeable : kFixed};
  }
}

std::vector<char const*> fieldTemplates(Member const& m) {
  if (m.kind == Kind::counter) return {kField, kAssignedField, kCountedField};
  // In an open type even an arg without settable gets a mutator.
  if (m.isChangeable() || m.owner->open) return {kField, kAssignedField};
  return {kField};
}

// Aliases are known by name and id only.
std::vector<char const*> templates(Member const& m) {
  bool const isInEntity = m.owner->isEntity();
  if (m.isStored()) return isInEntity ? attributeTemplates(m) : fieldTemplates(m);
  if (m.kind == Kind::constant) return {m.type->isText() ? kTextConstant : kConstant};
  if (m.kind == Kind::derived) return {isInEntity ? kDerivedAttribute : kDerived};
  if (m.kind == Kind::func) return {kFunction};
  return {};
}

}  // namespace

std::string memberDeclarations(Type const& type) {
  std::string text;
  bool wasLong = false;
  for (Member const& m : type.members) {
    // What takes many lines stands apart from its neighbours.
    bool const isLong = m.isCollection() || m.ownsEntities();
    if ((isLong || wasLong) && !text.empty()) text += "\n";
    wasLong = isLong;
    text += commentLines(m.comment);
    for (char const* part : templates(m)) text += filled(part, wordsOf(m, type));
  }
  return text;
}

std::string fieldDeclarations(Type const& type) {
  std::string text;
  // Collections use the {X}Collection alias from kCollection, so in the class the text of
  // memberDeclarations() must come before these fields. Their order is also the order in which C++
  // initializes them.
  for (Member const& m : type.members)
    if (m.isStored())
      text += filled(m.isCollection() ? "{X}Collection {x}_;" : "{Field} {x}_{initial};", wordsOf(m, type));
  return text;
}

std::string hookDeclarations(Type const& type) {
  // Kept apart, so that the hooks of the second kind stand together below one remark.
  std::string called, uncalled;
  for (Member const& m : type.members) {
    if (!m.isChangeable()) continue;
    Words const words = wordsOf(m, type);
    // A collection's hook gets a key, the hook of a single value gets nothing.
    called += filled(m.isCollection() ? "virtual void on{X}({Key}) {}" : "virtual void on{X}() {}", words);
    if (m.isCollection())
      uncalled += filled("virtual void on{X}nyxImmediate() {}\nvirtual void on{X}() {}", words);
  }
  return called + (uncalled.empty() ? "" : "\n// Never called by the library.\n" + uncalled);
}

}  // namespace ModelCompiler
