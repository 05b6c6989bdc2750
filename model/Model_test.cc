// The model compiler up to the checked tree: what it refuses, and what an emitter finds in the tree.
#include <gtest/gtest.h>

#include <algorithm>
#include <cctype>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <regex>
#include <utility>

#include "Check.h"
#include "Cpp.h"
#include "Parser.h"

namespace ModelCompiler {
namespace {

// Parses and checks one text as if it were the file x.model, which is why the expected errors
// begin with "x.model:" and a text with a module must call it x. A ModelError from parse() or
// check() goes on to the caller.
Model checked(std::string const& text) {
  std::vector<File> files;
  files.push_back(parse("x.model", text));
  return check(std::move(files));
}

// All model files of the project, read once.
Model const& projectModel() {
  // A static local is built at the first call and lives until the program ends, so tests may keep
  // references and pointers into it. If reading or checking throws, it counts as not built, and
  // the next call tries again.
  static Model const model = [] {
    std::vector<File> files;
    // The order in which the directory is walked is unspecified, so no test can count on the order
    // of the files.
    for (auto const& entry : std::filesystem::recursive_directory_iterator(SOURCE_DIR)) {
      if (entry.path().extension() != ".model") continue;
      std::ifstream file(entry.path());
      files.push_back(parse(entry.path(), std::string(std::istreambuf_iterator<char>(file), {})));
    }
    return check(std::move(files));
  }();
  return model;
}

// Looks a type up by its full name, such as "Garden::Area", among the types of the files; builtin
// types like U8 are kept elsewhere in the model and are not found. The reference leads to the
// object in the model itself, so its address can be compared with the pointers that check() has
// set, and the model must outlive it.
Type const& find(Model const& model, char const* name) {
  for (File const& file : model.files)
    for (auto const& type : file.types)
      if (type->qualifiedName == name) return *type;
  // An exception fails the test with the name, where a null result would have to be tested by each
  // caller.
  throw std::out_of_range(name);
}

// Searches the type's own members only. One that stands in a base must be asked of the base, or
// this throws.
Member const& find(Type const& type, char const* name) {
  for (Member const& member : type.members)
    if (member.name == name) return member;
  throw std::out_of_range(name);
}

// Puts a space behind each name, the last one too, so the expected texts end in a space and a type
// without arguments gives an empty text.
std::string argumentNames(Type const& type) {
  std::string names;
  for (Member const* argument : type.constructorArguments) names += argument->name + " ";
  return names;
}

struct WrongModel {
  char const* text;
  char const* error;
};

// Each text needs its fault to be the first one found, since that ends the work and hides what
// follows. Some rows rest on arithmetic. The first member of these entities gets the id 258 and a
// type has room for 128, so the ids end at 258 + 128 - 1 = 385; with 258 taken by a, a written
// @258 for b is refused and the range starts at 259. In the same way 0x10 is 16 and exceeds the 15
// of U4, and 18446744073709551616 is one more than 64 bits hold.
WrongModel const wrongModels[] = {
    // Words and characters.
    {"entitty A { }",
     "x.model:1: unexpected 'entitty', expected namespace, fetch, enum, value, extern value, entity or "
     "counted"},
    {"value A {\n  arg U8 a\n  atr U8 b\n}",
     "x.model:3: unexpected 'atr', expected arg, field, const, derived, func, enum or '}'"},
    {"value A { attr U8 a }",
     "x.model:1: unexpected 'attr', expected arg, field, const, derived, func, enum or '}'"},
    {"entity A named { boxed map m [U8] U8 }", "x.model:1: unexpected 'map', expected children"},
    {"entity A root named { }",
     "x.model:1: unexpected 'named', expected '{' or another word about the type, in the order named, key, "
     "root, factory, creator"},
    {"value A { arg U8 a",
     "x.model:1: unexpected end of the file, expected arg, field, const, derived, func, enum or '}'"},
    {"value A { const U8 a = 010 }", "x.model:1: '010' is no number, expected one like 12, 0xff or 1.5"},
    {"value A { const String a = \"open }\n\"",
     "x.model:1: a text does not end, expected '\"' on the same line"},
    {"value A {\n  arg U8 a;\n}",
     "x.model:2: unexpected ';', expected arg, field, const, derived, func, enum or '}'"},
    {"value A { arg U8 \u00e4 }",
     "x.model:1: unexpected '\u00e4', expected a word, a number, a text or a symbol"},
    {R"(value A { const String a = "C:\dir" })",
     R"(x.model:1: unexpected '\d' in a text, expected one of \" \\ \n \t)"},
    {"value A { }   // in C:\\",
     "x.model:1: a comment ends with '\\', expected another end, since C++ would go on with the next line"},
    // Types.
    {"value A { arg Wrong a }",
     "x.model:1: type 'Wrong' is unknown, expected one that a model file declares, U8 to U64, S8 to S64, "
     "bool, double, String or Name"},
    {"namespace M value C { } namespace N::M value A { } namespace N value B { arg M::C c }",
     "x.model:1: type 'M::C' is unknown, expected one that a model file declares, U8 to U64, S8 to S64, "
     "bool, double, String or Name"},
    {"entity A : B { }", "x.model:1: base 'B' is unknown, expected a declared type"},
    {"entity A : B { }\nentity B : C { }\nentity C : B { }",
     "x.model:2: B derives from itself, expected another base"},
    {"value A { arg B b }\nvalue B { arg C c }\nvalue C { arg B b }",
     "x.model:2: B holds itself through C, expected values that end somewhere"},
    {"value B { }\nentity A : B { }", "x.model:2: 'B' is of another kind than A, expected the same"},
    {"entity A named { }\nentity B : A { }", "x.model:2: B is not named, expected the same as its base A"},
    {"entity A { attr B b }\nentity B { }", "x.model:1: 'B' is no value, expected one for b"},
    {"entity A { child B b }\nvalue B { }", "x.model:1: 'B' is no entity, expected one for b"},
    {"entity A { child Nyx::Entity b }",
     "x.model:1: 'Nyx::Entity' can only be referred to, expected a type of a model file for b"},
    {"entity A key B { }\nentity B { }", "x.model:1: 'B' is no value, expected one as the key of A"},
    {"entity A { arg settable ref A a }",
     "x.model:1: unexpected 'ref', expected a type, such as U32, bool or String"},
    {"value A { arg ref B b }\nentity B { }",
     "x.model:1: unexpected 'ref', expected a type, such as U32, bool or String"},
    {"entity A { counter double a }", "x.model:1: 'double' cannot count, expected a whole number for a"},
    {"value A { const B b = 1 }\nvalue B : U8",
     "x.model:1: 'B' cannot be constant, expected a builtin type or an enumeration for b"},
    {"extern value E\ncounted A { attr E e }\nentity B {\n  func E f(E e)\n  map m [U8] E\n}",
     "x.model:5: 'E' has fields that no log knows, expected another type for m"},
    {"value A { arg void a }", "x.model:1: 'void' is no value, expected one for a"},
    {"entity A root { }", "x.model:1: A cannot be a root, expected one that is made from its name alone"},
    {"entity A named root { arg U8 a }",
     "x.model:1: A cannot be a root, expected one that is made from its name alone"},
    {"entity A : Nyx::PtrInterface { }",
     "x.model:1: 'Nyx::PtrInterface' is of another kind than A, expected the same"},
    {"entity A { array a [U8] String }",
     "x.model:1: 'String' cannot be in an array, expected a number for a"},
    {"value A : S8 from 0 to 5", "x.model:1: A has bounds, expected them only behind U8, U16, U32 or U64"},
    {"value A : U8 from 5 to 9",
     "x.model:1: A starts as 0, which does not fit, expected '=' and a whole number from 5 to 9"},
    // Double names.
    {"value A { }\nenum A { a }", "x.model:2: there is a type 'A' already, expected another name"},
    {"enum A { a }\nenum B { b, a }", "x.model:2: 'a' belongs to A already, expected another name"},
    {"entity A factory { }\nenum B { aFactory }",
     "x.model:2: 'aFactory' belongs to A already, expected another name"},
    {"entity A { attr U8 a }\nentity B : A {\n  attr U8 a }",
     "x.model:3: 'a' is a member of A already, expected another name"},
    {"entity A { attr String name }",
     "x.model:1: 'name' is a member of Entity already, expected another name"},
    {"entity A { attr U32 version }",
     "x.model:1: 'version' is a member of Entity already, expected another name"},
    {"counted A { attr U32 references }",
     "x.model:1: 'references' is a member of PtrInterface already, expected another name"},
    {"value A { arg U8 nyxType }",
     "x.model:1: 'nyxType' begins like the framework's own names, expected another name"},
    {"value A { arg U8 Lane }", "x.model:1: 'Lane' is no name of a member, expected a small letter first"},
    {"value A { arg U8 register }", "x.model:1: 'register' is a word of C++, expected another name"},
    {"enum A { on, default }", "x.model:1: 'default' is a word of C++, expected another name"},
    {"value A { arg U8 errno }", "x.model:1: 'errno' is a macro of the C++ library, expected another name"},
    {"enum A { on, EOF }", "x.model:1: 'EOF' is no name of an enumerator, expected a small letter first"},
    {"value NULL { }", "x.model:1: 'NULL' is no name of a type, expected one like LaneId"},
    {"value SYS_read { }", "x.model:1: 'SYS_read' is no name of a type, expected one like LaneId"},
    {"value lane { arg U8 a }", "x.model:1: 'lane' is no name of a type, expected one like LaneId"},
    {"namespace N::new\nvalue A { }", "x.model:2: 'new' is no name of a namespace, expected one like LaneId"},
    {"value A { func U8 f(U8 NAN) }",
     "x.model:1: 'NAN' is no name of a parameter, expected a small letter first"},
    {"namespace N enum A { intValue, stringValue }",
     "x.model:1: 'stringValue' is a function of the framework, expected another name"},
    {"enum A { read, write }",
     "x.model:1: A stands in no namespace, expected one, since C has functions called like enumerators"},
    {"namespace N::M value A { }\nnamespace N value M { }",
     "x.model:2: 'M' is a namespace already, expected another name"},
    {"namespace N value U32 { }", "x.model:1: 'U32' is a type already, expected another name"},
    {"namespace N::Nyx\nvalue A { }",
     "x.model:2: 'Nyx' begins like the framework's own names, expected another name"},
    {"enum E { e }\nvalue EInstance { }",
     "x.model:1: 'EInstance' is a type or a namespace already, expected another name"},
    {"enum E { e }\nnamespace EInstance\nvalue A { }",
     "x.model:1: 'EInstance' is a type or a namespace already, expected another name"},
    {"value A { enum A { a } }", "x.model:1: 'A' is a member of A already, expected another name"},
    {"entity BCollection { values B b by c }\nvalue B { arg U8 c }",
     "x.model:1: 'BCollection' is a member of BCollection already, expected another name"},
    {"entity Notifiee { }", "x.model:1: 'Notifiee' is a member of Entity already, expected another name"},
    {"entity A { attr U8 on enum Mode { on } }",
     "x.model:1: 'on' is a member of A already, expected another name"},
    {"entity A { attr U8 a }\nentity B : A { func void aIs(U8 value) }",
     "x.model:2: 'aIs' is a member of A already, expected another name"},
    {"entity A { attr U8 aDel child A a }",
     "x.model:1: 'aDel' is a member of A already, expected another name"},
    {"entity A { enum BCollection { a } values B b by c }\nvalue B { arg U8 c }",
     "x.model:1: 'BCollection' is a member of A already, expected another name"},
    {"entity A { derived U8 newB = 1 values B b by c }\nvalue B { arg U8 c }",
     "x.model:1: 'newB' is a member of A already, expected another name"},
    {"value Hook { }\nentity A { attr Hook a }",
     "x.model:2: 'Hook' is a member of Entity already, expected another name"},
    {"value A : U8 ordered { const U8 hash = 1 }",
     "x.model:1: 'hash' is a member of A already, expected another name"},
    {"entity A { attr U8 a attr U8 a_ }", "x.model:1: 'a_' is a member of A already, expected another name"},
    {"value A { func U8 f(U8 class) }", "x.model:1: 'class' is a word of C++, expected another name"},
    {"value A { func U8 f(U8 a, U8 a) }",
     "x.model:1: 'a' is a parameter of f already, expected another name"},
    // Keys.
    {"entity A { children B b by id }\nentity B { arg U8 number }",
     "x.model:1: B has no attribute 'id', expected one that is the key of b"},
    {"entity A { children B b by name }\nentity B { arg U8 number }",
     "x.model:1: B has no attribute 'name', expected one that is the key of b"},
    {"entity A { children B b by id }\nentity B named { arg U8 number arg U8 id }",
     "x.model:1: 'id' cannot be the key of b, expected the first constructor argument of B after its name"},
    {"entity A { refs B b by id }\nentity B { attr U8 id }",
     "x.model:1: 'id' may change, expected what never does as the key of b"},
    {"entity A { children B b by id }\nentity B { arg settable U8 id }",
     "x.model:1: 'id' may change, expected what never does as the key of b"},
    {"entity A { boxed children B b by id }\nentity B { arg U8 id arg settable U8 size }",
     "x.model:1: 'size' may change, expected constructor arguments that never do for boxed b"},
    {"entity A { map m [K] U8 tree }\nvalue K { arg U8 a }",
     "x.model:1: K cannot be the key of m, expected an ordered type"},
    {"entity A { map m [K] U8 }\nvalue K ordered { arg U8 a arg U8 b }",
     "x.model:1: K cannot be the key of m, expected a type with a whole number 'hash', or a tree"},
    {"entity A { map m [Length] U8 }\nvalue Length : double ordered",
     "x.model:1: Length cannot be the key of m, expected a type with a whole number 'hash', or a tree"},
    {"entity A { array a [U16] U8 }", "x.model:1: U16 cannot be the key of a, expected U8"},
    {"entity A { map m [K] U8 }\nvalue K ordered { arg String hash }",
     "x.model:1: K cannot be the key of m, expected a type with a whole number 'hash', or a tree"},
    {"value K ordered { arg A a }\nvalue A { arg U8 a }",
     "x.model:1: 'A' has no order, expected an ordered type for a"},
    {"value K : A ordered { }\nvalue A { arg U8 a }",
     "x.model:1: 'A' has no order, expected it ordered like K"},
    // Defaults, formulas, aliases, reactions.
    {"value A { arg U8 a = 300 }", "x.model:1: 300 does not fit U8, expected a whole number from 0 to 255"},
    {"value A { arg U4 a = 0x10 }\nvalue U4 : U8 to 0x0f",
     "x.model:1: 0x10 does not fit U4, expected a whole number from 0 to 15"},
    {"value A { arg U8 a = 1.5 }", "x.model:1: 1.5 does not fit U8, expected a whole number from 0 to 255"},
    {"value A { arg String a = 1 }", "x.model:1: 1 does not fit String, expected a text in quotes"},
    {"namespace N enum E { e }\nenum F { f }\nvalue A { arg E a = f }",
     "x.model:3: 'f' is unknown here, expected an enumerator of E"},
    {"entity A { attr String a = none }", "x.model:1: 'none' is unknown here, expected a text in quotes"},
    {"entity A { attr U4 a = none }\nvalue U4 : U8 to 0x0f",
     "x.model:1: 'none' is unknown here, expected a whole number from 0 to 15"},
    {"value A { arg U8 a arg U8 b = a }", "x.model:1: 'a' makes this a formula, expected a single constant"},
    {"entity A { derived U8 a = b\n derived U8 b = a }",
     "x.model:1: 'b' is unknown here, expected a member that stands above"},
    {"entity A { attr String a derived U8 b = a + 1 }",
     "x.model:1: 'a' cannot be part of b, expected whole numbers of up to 64 bits"},
    {"entity A { derived U8 a = 300 }",
     "x.model:1: 300 does not fit U8, expected a whole number from 0 to 255"},
    {"entity A { attr U8 a derived U8 b = a + inf }",
     "x.model:1: 'inf' cannot be part of b, expected whole numbers of up to 64 bits"},
    {"entity A { attr U8 a derived S64 b = -1.0 * a }",
     "x.model:1: '-1.0' cannot be part of b, expected whole numbers of up to 64 bits"},
    {"value A { const U64 a = 9007199254740993.0 }",
     "x.model:1: 9007199254740993.0 does not fit U64, expected a whole number from 0 to "
     "18446744073709551615"},
    {"entity A { attr U8 a derived U64 b = 18446744073709551616 - a }",
     "x.model:1: '18446744073709551616' cannot be part of b, expected whole numbers of up to 64 bits"},
    {"entity A { attr double a derived S64 b = a }",
     "x.model:1: 'a' cannot be part of b, expected whole numbers of up to 64 bits"},
    {"entity A { attr bool a derived double b = 2 * a }",
     "x.model:1: 'a' cannot be part of b, expected numbers"},
    {"entity A { alias U8 a = b }", "x.model:1: 'b' is unknown here, expected a member that stands above"},
    {"entity A { attr B b alias U8 a = b.c }\nvalue B { }",
     "x.model:1: 'c' is unknown, expected a member of B"},
    {"entity A { const U8 a = 1 alias settable U8 b = a }",
     "x.model:1: 'a' never changes, expected a changeable member for a settable alias"},
    {"entity A { attr U8 a then f }", "x.model:1: there is no function 'f', expected 'func void f()' in A"},
    {"entity A { attr U8 a then f func bool f() }",
     "x.model:1: there is no function 'f', expected 'func void f()' in A"},
    {"entity A { attr U8 a derived fixed U8 b = a }",
     "x.model:1: 'a' may change, expected what never does for b"},
    // Ids and registration.
    {"entity A { attr U8 a attr U8 b @258 }", "x.model:1: 'b' has the id 258, expected one from 259 to 385"},
    {"entity A { attr U8 a @0 }", "x.model:1: 'a' has the id 0, expected one from 258 to 385"},
    {"module x fetch A value A { enum B { b } }",
     "x.model:1: A::B is not fetched, expected it in the list behind 'fetch'"},
    {"entity A { attr U8 a @385 attr U8 b }",
     "x.model:1: 'b' finds no id, expected at most 128 members in a type"},
    {"entity A { map a [U8] U8 default map b [U8] U8 default }",
     "x.model:1: 'a' is not the only default collection, expected one"},
    {"module y", "x.model:1: unexpected 'y', expected 'x', as the file is called"},
    {"module x fetch A\nvalue A { }\nvalue B { }",
     "x.model:3: B is not fetched, expected it in the list behind 'fetch'"},
};

// Runs each row through the parser and the checks and compares the complete message, so a changed
// wording must be changed in the table too.
TEST(Model, NamesTheFirstFaultAndWhatWasExpected) {
  for (WrongModel const& wrong : wrongModels) {
    // Stays when nothing is thrown, so a model that was accepted shows up as "none" beside the
    // expected error.
    std::string error = "none";
    try {
      checked(wrong.text);
    } catch (ModelError const& caught) {
      error = caught.what();
    }
    EXPECT_EQ(error, wrong.error) << wrong.text;
  }
}

// The functions that a class of the framework has for those that derive from it, read from its header.
std::vector<std::string> inheritedFunctions(std::string const& header, std::string const& declaration) {
  // Two spaces and then a word character: deeper lines, comments and labels do not match. The lazy
  // .*? leads to the first word with a bracket right behind it, so "  virtual void onLane(int x);"
  // gives onLane.
  std::regex const function("  \\w.*?\\b(\\w+)\\(.*");  // by the indentation of members
  // A header that cannot be opened yields no lines and so no names; the count of attributes in the
  // test below guards against that.
  std::ifstream file(SOURCE_DIR "/nyx/" + header);
  std::vector<std::string> names;
  // True between the line that starts the class and its private part or its end, so private
  // functions are left out.
  bool isVisible = false;
  std::smatch match;
  for (std::string line; std::getline(file, line);) {
    if (line.starts_with(declaration)) isVisible = true;
    if (line == " private:" || line == "};") isVisible = false;
    // Classes begin with a capital here, so the small first letter leaves out constructors and
    // destructors.
    if (isVisible && std::regex_match(line, match, function) && std::islower(match.str(1)[0]))
      names.push_back(match[1]);
  }
  return names;
}

// Reads the framework's headers, so a function added there is tried at once as the name of an
// attribute and must be refused. Otherwise the generated class could declare a member that hides
// the inherited one. Only a ModelError is asked for, not a certain text.
TEST(Model, RefusesAttributesThatWouldHideFunctionsOfTheFramework) {
  std::vector<std::string> attributes;
  // Each header goes with the start of its class's declaration. A name that ends in Is loses that
  // ending, because an attribute lane brings the mutator laneIs: a function laneIs of the
  // framework would clash with the attribute lane.
  for (auto const& [header, declaration] :
       {std::pair("Counted.h", "class PtrInterface "), std::pair("Entity.h", "class Entity : ")})
    for (std::string const& name : inheritedFunctions(header, declaration))
      attributes.push_back(name.ends_with("Is") ? name.substr(0, name.size() - 2) : name);
  // A hook onLane belongs to an attribute lane, so hooks are turned back into the attributes they
  // would serve.
  for (std::string const& hook : inheritedFunctions("Entity.h", "class Entity::NotifieeConst : "))
    if (hook.starts_with("on")) attributes.push_back(uncapitalized(hook.substr(2)));

  // Keeps the test from passing on an empty list, as it would if a header moved or its layout no
  // longer fitted the pattern.
  EXPECT_GT(attributes.size(), 30u);
  for (std::string const& name : attributes)
    EXPECT_THROW(checked("entity A { attr U8 " + name + " }"), ModelError)
        << name << " is missing in Names.cc";
}

// Inside a generated entity C++ finds the names declared in its base class before those of the
// namespace, so a model type with such a name would not be reached.
TEST(Model, RefusesTypesThatTheFrameworkHides) {
  std::regex const declaration("  (?:using|class) (\\w+).*");
  std::ifstream file(SOURCE_DIR "/nyx/Entity.h");
  int count = 0;
  std::smatch match;
  for (std::string line; std::getline(file, line);) {
    if (!std::regex_match(line, match, declaration)) continue;
    std::string const name = match[1];
    // An ordered type over U8 would do as the key of a map, which leaves its name as the reason
    // for the refusal.
    EXPECT_THROW(checked("value " + name + " : U8 ordered\nentity A { map a [" + name + "] U8 }"), ModelError)
        << name << " is missing in Names.cc";
    ++count;
  }
  // The loop alone would also pass if the pattern matched nothing.
  EXPECT_GT(count, 4);
}

TEST(Model, RefusesFilesThatNeedOneAnother) {
  std::vector<File> files;
  files.push_back(parse("a.model", "entity A { }\nentity B { ref C c }"));
  files.push_back(parse("c.model", "entity C {\n  ref A a\n}"));
  try {
    check(std::move(files));
    FAIL();
  } catch (ModelError const& error) {
    EXPECT_STREQ(
        error.what(),
        "c.model:2: 'A' stands in a.model, which needs this file, expected types that need one another "
        "in one file");
  }
}

// Uses the project's own model files, so a member added, moved or renamed there may call for new
// numbers and names here. The arguments stand in the order of the constructor. The ids have no
// common start: the rows go from 3 to 388, and 388 is beyond the 385 at which the entities in the
// table of wrong models end.
TEST(Model, GivesEveryMemberItsIdAndEveryTypeItsConstructorArguments) {
  struct {
    char const* type;
    char const* arguments;
    char const* member;
    int id;
  } const cases[] = {
      {"Hardware::Diradu::DedoduvSerdesId", "warpCoreId laneId ", "hash", 4},
      {"ZezuduZeduded::MmuEgressQueueConfig", "qid ", "qid", 130},  // a derived value
      {"SchanAccel::FapId", "value ", "min", 3},                    // behind the number itself
      {"Hardware::Diradu::DbgCounter", "id kreelIndex name debugType description ", "name", 258},
      {"Inventory::DedoduvFabricPort",
       "portId warpCore intfName unit modelName hardwareRev driverCurrentRetry ", "connector", 388},
      {"Hardware::Phy::DiraduQsfpPlusConfig",  // its enumeration takes no id
       "name controllerConfig xcvrResetPin xcvrPresencePin xcvrIrqPin ", "xcvrResetPin", 260},
      {"Hardware::Phy::PhyConfig", "name otepDesc api minBlobVersion ", "ledConfig", 293},  // behind a jump
  };
  for (auto const& expected : cases) {
    Type const& type = find(projectModel(), expected.type);
    EXPECT_EQ(argumentNames(type), expected.arguments) << expected.type;
    EXPECT_EQ(find(type, expected.member).id, expected.id) << expected.type;
  }
}

// Walks through the definition order as a C++ compiler would and keeps what has been defined so
// far. Each type must find what it needs, and its base, already in that list.
TEST(Model, DefinesEveryTypeBehindThoseItNeeds) {
  std::vector<Type const*> defined;
  for (Type const* type : projectModel().definitionOrder) {
    for (Type const* needed : type->needs)
      EXPECT_TRUE(std::count(defined.begin(), defined.end(), needed))
          << type->name << " needs " << needed->name;
    // A base without a file is the framework's, which the definition order does not contain.
    if (type->base && type->base->file) {
      EXPECT_TRUE(std::count(defined.begin(), defined.end(), type->base.type)) << type->name;
      EXPECT_TRUE(type->base->isBase);
    }
    // Added last, so a type that needed itself would fail as well.
    defined.push_back(type);
  }
  // An empty order would pass the loop, hence a lower bound for the number of types.
  EXPECT_GT(defined.size(), 126u);
}

// The same short name must lead to different types depending on where it stands. Id is declared
// globally and in Outer, Mode only inside Base, so the full name of the result tells where it was
// found.
TEST(Model, FindsTypesFromTheInsideOut) {
  Model const model = checked(R"(
      value Id { arg U8 a }
      namespace Outer
      value Id { arg U8 a }
      namespace Outer::Inner
      value Base { enum Mode { off, on } field Mode mode = on }
      value Derived : Base { field Mode second field Id id }
      namespace Elsewhere
      value User { field Id id field Outer::Inner::Base::Mode mode })");
  // Gives the full name of the type of a member, which stays the same however the model spelled
  // it.
  auto typeOf = [&](char const* type, char const* member) {
    return find(find(model, type), member).type->qualifiedName;
  };
  // Outer::Inner has no Id, so the next namespace outwards is searched, and its Id hides the
  // global one.
  EXPECT_EQ(typeOf("Outer::Inner::Derived", "id"), "Outer::Id");
  EXPECT_EQ(typeOf("Outer::Inner::Derived", "second"), "Outer::Inner::Base::Mode");
  // Elsewhere lies outside Outer, so Outer::Id is out of its reach and the global one is taken.
  EXPECT_EQ(typeOf("Elsewhere::User", "id"), "Id");
  EXPECT_EQ(typeOf("Elsewhere::User", "mode"), "Outer::Inner::Base::Mode");
}

// Compares addresses, not names: an operand must point to the very type or member in the tree that
// its name stands for. The model has an enumerator, a constant of a wrapper, a member behind a
// member and a formula that uses another formula.
TEST(Model, TellsWhatTheNamesInExpressionsMean) {
  Model const model = checked(R"(
      namespace Garden
      enum Colour { red, green }
      value Id : U8 to null = null { const U8 null = 128 }
      value Size { arg U8 width const U8 height = 2 }
      entity Area {
        attr Colour colour = green
        attr Id id = null
        attr Size size
        derived U32 area = size.width * size.height
        derived U32 twice = 2 * area
      })");
  Type const& area = find(model, "Garden::Area");
  EXPECT_EQ(find(area, "colour").value.front().enumeration, &find(model, "Garden::Colour"));
  // null is no member of Area but a constant of Id, the type of the attribute, and the path starts
  // there directly.
  EXPECT_EQ(find(area, "id").value.front().path.front(), &find(find(model, "Garden::Id"), "null"));

  // size.width * size.height must give two operands, each with a path of two members: size in
  // Area, then width or height in Size.
  Expression const& product = find(area, "area").value;
  ASSERT_EQ(product.size(), 2u);
  std::vector<Member const*> const height = {&find(area, "size"),
                                             &find(find(model, "Garden::Size"), "height")};
  EXPECT_EQ(product[1].path, height);
  // An operation is kept with the operand behind it; the first operand has 0.
  EXPECT_EQ(product[1].operation, '*');
  // Operand 0 is the 2 and operand 1 is area, which stays a reference to the derived member and is
  // not replaced by its formula.
  EXPECT_EQ(find(area, "twice").value[1].path.front()->kind, Member::Kind::derived);
}

// The text begins with a UTF-8 byte order mark and has "\r\n" at its line ends. The lexer drops
// the mark, which it would otherwise refuse as an unexpected character, and trims spaces and '\r'
// from the end of each line.
TEST(Model, ReadsFilesOfOtherEditors) {
  Model const model =
      checked("\xef\xbb\xbf// Lamps.\r\nvalue Lamp {\r\n  arg U8 place   // from the left \r\n}\r\n");
  EXPECT_EQ(find(model, "Lamp").comment, "Lamps.");
  EXPECT_EQ(find(find(model, "Lamp"), "place").remark, "from the left");
}

// Follows comments from the lexer into the tree. A comment belongs to what stands directly below
// it; an empty line cuts it off, and one behind a member belongs to that member and not to the
// next.
TEST(Model, KeepsTheCommentsOfTypesAndMembers) {
  Model const model = checked(R"(
      // Not about the lamp.

      // One lamp
      // of the front panel.
      value Lamp {
        // From the left.
        arg U8 place   // starts at 0
        arg U8 colour
      }
      extern value Panel   // written by hand)");
  Type const& lamp = find(model, "Lamp");
  // The two lines are joined by '\n' without their slashes, and the text above the empty line is
  // not among them.
  EXPECT_EQ(lamp.comment, "One lamp\nof the front panel.");
  EXPECT_EQ(find(lamp, "place").comment, "From the left.");
  EXPECT_EQ(find(lamp, "place").remark, "starts at 0");
  // Empty, as the remark behind place was already given to place.
  EXPECT_EQ(find(lamp, "colour").comment, "");
  // This type has no body, so what stands behind its name becomes its comment.
  EXPECT_EQ(find(model, "Panel").comment, "written by hand");
}

}  // namespace
}  // namespace ModelCompiler
