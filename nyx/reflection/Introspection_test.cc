/*
 * Holds the recorded introspection data against a table in the source tree, against the strings of
 * the library's own file, and against hand-written expectations for single types. For the table,
 * the records of a module become tab-separated lines, which are compared first as sets, to name
 * the differing lines, and then as sequences. The tests read the one global reactor and change
 * nothing in it; a constant asks it for its types before main starts. When WRITE_SCHEMA is set,
 * the table is written from the records instead of being compared with them.
 */
#include "nyx/reflection/Introspection.h"

#include <dlfcn.h>
#include <gmock/gmock.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>
#include <set>

namespace {

using namespace Nyx;
using testing::ElementsAre, testing::EndsWith, testing::HasSubstr, testing::StartsWith;

// The names of the builtin types that the schema abbreviates.
std::string name(NyxType const* type) {
  // Full names that are not in the map pass unchanged: "Nyx::Name" becomes "Name", while
  // "Hardware::SensorId" stays whole.
  static std::map<std::string, std::string> const kShort{
      {"Nyx::Name", "Name"}, {"Nyx::String", "String"}, {"int", "S32"}, {"Nyx::Builtin<void*>", "void"}};
  // A type without a base and an attribute without a key both arrive here as null. The dash keeps
  // their column from being empty.
  if (!type) return "-";
  auto const found = kShort.find(type->fullName());
  return found == kShort.end() ? type->fullName() : found->second;
}

std::string hex(U32 number) {
  // The longest result, "0xffffffff", takes 11 bytes with its terminator.
  char text[16];
  std::snprintf(text, sizeof text, "0x%x", number);
  return text;
}

using Lines = std::vector<std::string>;

// Without the framework and the platform.
std::vector<Module const*> dataModel() {
  std::vector<Module const*> modules;
  // Copying keeps the order of kModules, on which both the table and the listing of the library's
  // file depend.
  std::ranges::copy_if(kModules, std::back_inserter(modules),
                       [](Module const* m) { return !m->fetched.empty(); });
  return modules;
}

void record(Module const& module, Lines& lines) {
  IntrospectionReactor const& reactor = IntrospectionReactor::global();
  for (NyxType const* type : module.types) {
    // This overload looks the type up with at(), so a type of a module that was never recorded
    // throws instead of giving an empty line.
    TypeRecord const& t = reactor.type(*type);
    std::string arguments;
    for (Parameter const& p : t.constructorArguments)
      arguments += (arguments.empty() ? "" : " ") + std::string(p.name) + ":" + name(&p.type);
    lines.push_back("type\t" + std::string(module.name) + "\t" + name(type) + "\t" + name(type->base) + "\t" +
                    (arguments.empty() ? "-" : arguments));
    // A record begins with the copies of the base's attributes, so their number is the index of
    // the first one that the type adds. With 3 attributes in the base and 5 here, the last 2 are
    // written. If the copies stood anywhere else, inherited attributes would be listed again and
    // new ones left out.
    std::size_t const copies = type->base ? reactor.type(*type->base).attributes.size() : 0;
    for (AttrRecord const& a : std::span(t.attributes).subspan(copies))
      lines.push_back("attr\t" + name(a.owner) + "\t" + a.name + "\t" + std::to_string(a.id) + "\t" +
                      name(a.type) + "\t" + name(a.keyType) + "\t" + hex(a.flags.low) + "\t" +
                      hex(a.flags.high) + "\t" + hex(a.introspectionFlags));
  }
}

Lines without(Lines const& lines, Lines const& others) {
  // A set forgets order and repetition: a line that stands twice on one side and once on the other
  // is not reported from here. The comparison of the whole sequences finds that.
  std::set<std::string> const known(others.begin(), others.end());
  Lines left;
  std::copy_if(lines.begin(), lines.end(), std::back_inserter(left),
               [&](std::string const& line) { return !known.count(line); });
  return left;
}

// The table keeps what peers and generic clients of other versions rely on.
TEST(Introspection, RecordsTheWholeSchema) {
  std::string const path = SOURCE_DIR "/nyx/reflection/schema.tsv";
  Lines head, expected, found;
  std::ifstream table(path);
  for (std::string line; std::getline(table, line);)
    (line.starts_with("#") ? head : expected).push_back(line);
  for (Module const* module : dataModel()) record(*module, found);

  // The mere presence of the variable counts, even with an empty value. The test then returns
  // before it compares anything.
  if (std::getenv("WRITE_SCHEMA")) {
    std::ofstream file(path);
    for (Lines const* part : {&head, &found})
      for (std::string const& line : *part) file << line << '\n';
    return;
  }
  for (std::string const& line : without(expected, found)) ADD_FAILURE() << "missing: " << line;
  for (std::string const& line : without(found, expected)) ADD_FAILURE() << "surplus: " << line;
  // Reached with equal sets, so what can still differ is the order or the number of repetitions.
  // With unequal sets this would print both long lists on top of the single lines.
  if (!HasFailure()) {
    EXPECT_EQ(found, expected) << "in another order";
  }
  if (HasFailure())
    ADD_FAILURE() << "If the model is meant to have changed like this, write the table anew:\n"
                     "  WRITE_SCHEMA=1 ./test\n"
                     "But if it is a value type that has other fields now, older peers read wrong values.";
}

// Each module's types from the last to the first, nested ones behind the others.
TEST(Introspection, IsNotNeededToListTheTypesInTheLibrarysFile) {
  Lines expected;
  for (Module const* module : dataModel()) {
    Lines nested;
    // A colon in the long name marks a nested type. Those are gathered apart and appended once the
    // module is through, still from last to first. The newline is added because fgets leaves it on
    // the lines that are read below.
    for (auto type = module->types.rbegin(); type != module->types.rend(); ++type)
      (std::strchr((*type)->longName, ':') ? nested : expected).push_back((*type)->fullName() + '\n');
    expected.insert(expected.end(), nested.begin(), nested.end());
  }

  Dl_info library;
  // The address of the module table lies in the library, so dladdr gives the path of the very file
  // that is loaded.
  ASSERT_TRUE(dladdr(kModules.data(), &library));
  FILE* const listing = popen(("readelf -p .nyx.type '" + std::string(library.dli_fname) + "'").c_str(), "r");
  Lines found;
  // readelf prints a string as an offset in brackets, two spaces and the text. The pointer moves
  // past the three characters "]  "; headings and blank lines have no such mark and are dropped.
  for (char line[256]; std::fgets(line, sizeof line, listing);)
    if (char const* name = std::strstr(line, "]  ")) found.push_back(name + 3);
  // pclose waits for the command and returns its status, so a failed readelf shows here and not
  // just as an empty list.
  EXPECT_EQ(pclose(listing), 0);
  EXPECT_EQ(found, expected);
}

// What a list of types or parameters names.
std::vector<std::string> names(std::vector<NyxType const*> const& types) {
  std::vector<std::string> all;
  for (NyxType const* type : types) all.push_back(type->fullName());
  return all;
}
std::vector<std::string> names(std::vector<Parameter> const& parameters) {
  std::vector<std::string> all;
  for (Parameter const& p : parameters) all.push_back(p.type.fullName() + ' ' + p.name);
  return all;
}

// The name must be the full one of a recorded type, since the null that an unknown name gives
// would be dereferenced.
TypeRecord const& recordOf(char const* type) { return *IntrospectionReactor::global().type(type); }

TEST(Introspection, KnowsDerivedTypesInTheOrderOfTheirRequests) {
  EXPECT_THAT(
      names(NyxType::type("ZezuduZeduded::MmuQueueConfig")->derivedTypes()),
      ElementsAre("ZezuduZeduded::MmuEgressQueueConfig", "ZezuduZeduded::MmuIngressPriorityGroupConfig"));
  EXPECT_THAT(names(NyxType::type("Nyx::PtrInterface")->derivedTypes()),
              ElementsAre("Nyx::Entity", "Hardware::Diradu::DbgCounterBase"));
}

TEST(Introspection, GivesDerivedTypesCopiesOfInheritedAttributes) {
  TypeRecord const& port = recordOf("Hardware::Diradu::DedoduvFabricPortConfig");
  std::string all;
  for (AttrRecord const& a : port.attributes) {
    // A copy names the derived type as its owner, not the base that declared the attribute.
    EXPECT_EQ(a.owner, &port.type);
    all += std::string(a.name) + ' ';
  }
  // nyxHasAttrLogInterface appears more than once, so names are not unique within a record and a
  // lookup by name yields the first. The order is part of the check: the copies must come in
  // front, as the schema lines count on it.
  EXPECT_THAT(all, StartsWith("name nyxHasAttrLogInterface nyxHasAttrLogInterface portId warpCore intfName "
                              "portSerdes "));
  EXPECT_THAT(all, HasSubstr(" nyxHasAttrLogInterface unit modId peerUnit peerModId peerModelName "
                             "peerHardwareRev driverCurrentRetry peerIntfName connected disabled "));
  EXPECT_THAT(all, EndsWith(" fwkKey "));
}

TEST(Introspection, TellsWhatCreatesChildren) {
  TypeRecord const& chip = recordOf("Hardware::Diradu::DedoduvConfig");
  // A sensor is named after its id, so its creator takes no name.
  EXPECT_THAT(
      names(chip.attribute("dedoduvTempSensorConfig")->parameters),
      ElementsAre("Hardware::SensorId id", "Environment::Temperature::TempSensorConfig tempSensorEnvConfig"));
  EXPECT_THAT(names(chip.attribute("dedoduvPortLedConfig")->parameters),
              ElementsAre("Nyx::Name name", "Hardware::Diradu::DedoduvPortId portId",
                          "Hardware::Diradu::DedoduvPortId panelPortNum",
                          "Hardware::Diradu::DedoduvPortId panelSubPortNum"));
  // For a function, the same field holds what it is called with.
  EXPECT_THAT(names(recordOf("Hardware::Diradu::DbgCounter").attribute("increment")->parameters),
              ElementsAre("U64 newVal", "Quo::Counters::IntfSnapshot snapshot"));
}

TEST(Introspection, NamesTheAttributesThatStandForTheWhole) {
  TypeRecord const& bits = recordOf("Hardware::Diradu::DedoduvPortLedBits");
  // Compares addresses: the pointer must lead to the entry in this record's own list, not to an
  // equal one elsewhere.
  EXPECT_EQ(bits.valueAttribute, bits.attribute("value"));
  EXPECT_EQ(recordOf("Hardware::Diradu::DedoduvSerdesId").valueAttribute, nullptr);
  TypeRecord const& dplls = recordOf("Inventory::DpllDir");
  EXPECT_EQ(dplls.defaultCollection, dplls.attribute("dpll"));
  EXPECT_EQ(recordOf("Hardware::Diradu::DedoduvPortMode").valueAttribute, nullptr);
}

TEST(Introspection, FindsTypesByNameAndNameSpace) {
  // Goes from the record to the name and back, and must arrive at the same type object.
  for (TypeRecord const* t : IntrospectionReactor::global().types())
    EXPECT_EQ(NyxType::type(t->type.fullName()), &t->type);
  // The name without its namespace finds nothing.
  EXPECT_EQ(NyxType::type("DedoduvPortId"), nullptr);
  auto const& nameSpaces = IntrospectionReactor::global().nameSpaces();
  EXPECT_THAT(names(nameSpaces.at("Hardware::Dpll")), ElementsAre("Hardware::Dpll::PllStatus"));
  EXPECT_TRUE(nameSpaces.count("Quo"));
}

// Whoever asks while the program is still starting finds everything.
std::size_t const kTypesAtStart = IntrospectionReactor::global().types().size();

TEST(Introspection, IsReadyFromTheStart) {
  EXPECT_EQ(kTypesAtStart, IntrospectionReactor::global().types().size());
  // Equal counts would also result if the early call had recorded too little for good, so a lower
  // bound is needed beside them.
  EXPECT_GT(kTypesAtStart, 126u);
}

}  // namespace
