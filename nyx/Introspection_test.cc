/*
 * Writes what is recorded of each module's types and attributes as tab-separated lines, and
 * compares them with the lines of a schema file. Both sides are grouped by module and must agree
 * in content first, then in order.
 */
#include "nyx/Introspection.h"

#include <gmock/gmock.h>

#include <fstream>
#include <set>

namespace {

using namespace Nyx;
using testing::ElementsAre;

// The names of the builtin types that the schema abbreviates.
std::string name(NyxType const* type) {
  static std::map<std::string, std::string> const kShort{
      {"Nyx::Name", "Name"}, {"Nyx::String", "String"}, {"int", "S32"}, {"Nyx::Builtin<void*>", "void"}};
  // A type without a base comes here as null, and so does a missing key type.
  if (!type) return "-";
  auto const found = kShort.find(type->fullName());
  return found == kShort.end() ? type->fullName() : found->second;
}

std::string hex(U32 number) {
  char text[16];
  std::snprintf(text, sizeof text, "0x%x", number);
  return text;
}

using Lines = std::vector<std::string>;

// What is recorded of a module, in the form of the schema.
Lines recorded(Module const& module) {
  IntrospectionReactor const& reactor = IntrospectionReactor::global();
  Lines lines;
  for (NyxType const* type : module.types) {
    TypeRecord const& t = reactor.type(*type);
    std::string arguments;
    for (Parameter const& p : t.constructorArguments)
      arguments += (arguments.empty() ? "" : " ") + std::string(p.name) + ":" + name(&p.type);
    lines.push_back("type\t" + std::string(module.name) + "\t" + name(type) + "\t" + name(type->base) + "\t" +
                    (arguments.empty() ? "-" : arguments));
    // A type's attributes start with those of its base, which are left out here: with 5 in the
    // base and 7 in the type, only the last 2 are written.
    std::size_t const copies = type->base ? reactor.type(*type->base).attributes.size() : 0;
    for (AttrRecord const& a : std::span(t.attributes).subspan(copies))
      lines.push_back("attr\t" + name(a.owner) + "\t" + a.name + "\t" + std::to_string(a.id) + "\t" +
                      name(a.type) + "\t" + name(a.keyType) + "\t" + hex(a.flags.low) + "\t" +
                      hex(a.flags.high) + "\t" + hex(a.introspectionFlags));
  }
  return lines;
}

// The schema's lines by module.
std::map<std::string, Lines> schema() {
  std::ifstream file(TEST_DATA_DIR "/nyx/schema.tsv");
  std::map<std::string, Lines> modules;
  std::string module;
  for (std::string line; std::getline(file, line);) {
    // The module is the second column, behind the 5 characters of the word and its tab. Attribute
    // lines do not name one, so they belong to the last type line before them.
    if (line.starts_with("type\t")) module = line.substr(5, line.find('\t', 5) - 5);
    if (!line.starts_with("#")) modules[module].push_back(line);
  }
  return modules;
}

// Keeps the order of the lines. Repeats do not count: one occurrence in the others removes every
// equal line.
Lines without(Lines const& lines, Lines const& others) {
  std::set<std::string> const known(others.begin(), others.end());
  Lines left;
  std::copy_if(lines.begin(), lines.end(), std::back_inserter(left),
               [&](std::string const& line) { return !known.count(line); });
  return left;
}

TEST(Introspection, RecordsTheWholeSchema) {
  std::map<std::string, Lines> const expected = schema();
  EXPECT_EQ(expected.size(), 9);
  std::size_t modules = 0;
  for (Module const* module : kModules) {
    auto const found = expected.find(module->name);
    // A module that the schema does not have is passed over; the count at the end finds a schema
    // module that is not in kModules.
    if (found == expected.end()) continue;
    ++modules;
    Lines const lines = recorded(*module);
    for (std::string const& line : without(found->second, lines)) ADD_FAILURE() << "missing: " << line;
    for (std::string const& line : without(lines, found->second)) ADD_FAILURE() << "surplus: " << line;
    // Reached with equal sets of lines, so what can differ is the order or a repeated line. A
    // failure in an earlier module turns this check off for the later ones too.
    if (!HasFailure()) {
      EXPECT_EQ(lines, found->second) << "in another order";
    }
  }
  EXPECT_EQ(modules, expected.size());
}

}  // namespace
