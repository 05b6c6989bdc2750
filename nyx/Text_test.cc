// The text forms of builtin types, and what holds for every value and enumeration of the model.
#include "nyx/Text.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <limits>
#include <set>

namespace Nyx {
namespace {

using testing::ThrowsMessage;

// ---- Builtin types

template <class T>
struct Form {
  T value;
  char const* text;
};

// Checks both directions, so each text must be exactly the one that printing chooses, not just one
// that can be read.
template <class T>
void expectForms(std::initializer_list<Form<T>> forms) {
  for (auto const& [value, text] : forms) {
    EXPECT_EQ(valueToStrep(value), text);
    EXPECT_EQ(strepToValue<T>(text), value) << text;
  }
}

TEST(Text, PrintsBuiltinValuesAndReadsThemBack) {
  expectForms<bool>({{true, "True"}, {false, "False"}});
  expectForms<U8>({{0, "0"}, {255, "255"}});
  expectForms<S16>({{-32768, "-32768"}, {32767, "32767"}});
  // The first is 2^64 - 1 and the second 2^63, which would be negative if it went through a signed
  // type on its way.
  expectForms<U64>({{~0ull, "18446744073709551615"}, {1ull << 63, "9223372036854775808"}});
  expectForms<S64>({{std::numeric_limits<S64>::min(), "-9223372036854775808"}});
  double const infinity = std::numeric_limits<double>::infinity();
  // 5e-324 is the smallest positive double. Reading it may report a range error although the value
  // is right, so it guards the distinction from a real underflow.
  expectForms<double>({{0.1, "0.1"},
                       {-2.5e-300, "-2.5e-300"},
                       {5e-324, "5e-324"},
                       {40, "40"},
                       {infinity, "inf"},
                       {-infinity, "-inf"}});
  // NaN is unequal to itself and would fail the comparison in expectForms.
  EXPECT_TRUE(std::isnan(strepToValue<double>(valueToStrep(std::nan("")))));
}

TEST(Text, QuotesStrings) {
  expectForms<String>({
      {"", "''"},
      {"Ethernet3/1", "'Ethernet3/1'"},
      {"it's a \"text\"", R"('it\'s a "text"')"},
      {R"(C:\temp)", R"('C:\\temp')"},
      {"two\nlines", R"('two\nlines')"},
      {String(std::string_view("\0\x01\x7f\t", 4)), R"('\x00\x01\x7f\x09')"},
      {"40 °C", "'40 °C'"},
  });
  // Printing always uses single quotes, so double ones and the escapes below can be tested in the
  // reading direction only.
  EXPECT_EQ(strepToValue<String>(R"("it's")"), "it's");
  EXPECT_EQ(strepToValue<String>(R"('\"\t\r\x41b')"), "\"\t\rAb");
}

// Two kinds of error meet here. "expected" comes from the reader and quotes what is left where it
// stopped; "junk" comes from parseWhole when a value has ended before the text has. So "0x10" is a
// zero with junk from column 1 on, and a blank behind a number is junk although one before it is
// skipped.
TEST(Text, RefusesWhatIsNoValue) {
  struct {
    NyxType const& type;
    char const* text;
    char const* error;
  } const cases[] = {
      {typeOf<bool>(), "true", "expected True or False at true"},
      {typeOf<bool>(), "", "expected True or False at the end"},
      {typeOf<U8>(), "", "expected an integer at the end"},
      {typeOf<U8>(), "x", "expected an integer at x"},
      {typeOf<U8>(), "--1", "expected an integer at --1"},
      {typeOf<U8>(), "1 ", "junk at column 1 deserializing 1 "},
      {typeOf<U64>(), "18446744073709551616", "expected an integer at 18446744073709551616"},
      {typeOf<S64>(), "-9223372036854775809", "expected an integer at -9223372036854775809"},
      {typeOf<double>(), "1e999", "expected a number at 1e999"},
      {typeOf<double>(), "+1", "expected a number at +1"},
      {typeOf<double>(), "0x10", "junk at column 1 deserializing 0x10"},
      {typeOf<String>(), "text", "expected a quoted text at text"},
      {typeOf<String>(), "'text\"", "expected a closing quote at the end"},
      {typeOf<String>(), R"('text\')", "expected a closing quote at the end"},
      {typeOf<String>(), R"('\)", "expected an escaped character at the end"},
      {typeOf<String>(), R"('\q')", "expected a known escape at q'"},
      {typeOf<String>(), R"('\x4')", "expected two hex digits at x4'"},
      {typeOf<String>(), R"('\x+4')", "expected two hex digits at x+4'"},
      {typeOf<String>(), "'a'b", "junk at column 3 deserializing 'a'b"},
  };
  for (auto const& [type, text, error] : cases) {
    Value value(type);
    // The init captures give the lambda names of its own for the structured bindings, which not
    // every compiler captures through a plain [&].
    auto const parse = [&, &type = type, &text = text] { parseWhole(type, value.get(), text); };
    EXPECT_THAT(parse, ThrowsMessage<RangeException>(error)) << text;
    // The value began as the default of its type and must still equal a fresh one, since
    // parseWhole assigns only after a complete success.
    EXPECT_TRUE(type.operations.equal(value.get(), Value(type).get())) << text << " has left something";
  }
}

// Misfits are well-formed numbers that parseWhole reports by returning false, not by throwing.
// Minus zero fits an unsigned type because its value is zero, while 255 has the right width for an
// S8 but not the right value. 1e-999 is a misfit as it collapses to zero.
TEST(Text, TellsWhetherItsNumbersFitTheirTypes) {
  struct {
    NyxType const& type;
    std::vector<char const*> fitting, misfits;
  } const cases[] = {
      {typeOf<U8>(), {"0", "-0", "255"}, {"256", "-1"}},
      {typeOf<S8>(), {"-128", "127"}, {"-129", "128", "255"}},
      {typeOf<U64>(), {"18446744073709551615"}, {"-1", "-9223372036854775808"}},
      {typeOf<S64>(), {"-9223372036854775808", "9223372036854775807"}, {"9223372036854775808"}},
      {typeOf<double>(), {"0", "5e-324", "inf"}, {"1e-999", "-1e-999"}},
  };
  for (auto const& [type, fitting, misfits] : cases) {
    Value value(type);
    for (char const* text : fitting) EXPECT_TRUE(parseWhole(type, value.get(), text)) << text;
    for (char const* text : misfits) EXPECT_FALSE(parseWhole(type, value.get(), text)) << text;
  }
}

// ---- Names and strings

template <class A, class B>
void expectOrder(A const& a, B const& b) {
  // The first argument must sort before the second. Each relation is tried with the operands both
  // ways round, as mixed types may pick different overloads.
  EXPECT_TRUE(a != b && b != a && a < b && b > a) << a << ' ' << b;
}

template <class T>
void expectComparisons() {
  // The other operand takes the shape of a view, a literal, a std::string, a Name and a String in
  // turn, and once the view stands on the left.
  std::string_view const view = "b";
  EXPECT_TRUE(T("b") == view && view == T("b"));
  expectOrder(T("a"), view);
  expectOrder(std::string_view("a"), T("b"));
  expectOrder(T("a"), "b");
  expectOrder(T("a"), std::string("b"));
  expectOrder(T("a"), Name("b"));
  expectOrder(T("a"), String("b"));
}

TEST(String, ComparesWithTextsOfAllKinds) {
  expectComparisons<String>();
  expectComparisons<Name>();
}

// ---- All values and enumerations of the model

template <class F>
void eachType(TypeKind kind, F&& f) {
  for (Module const* module : kModules)
    for (NyxType const* type : module->types)
      if (type->kind == kind) {
        // The trace lives as long as the call of f, so a failure inside names the type it happened
        // for.
        SCOPED_TRACE(type->fullName());
        f(*type);
      }
}

// Compares by the type of the first value, so both must have the same one.
bool areEqual(Value const& a, Value const& b) { return a.type().operations.equal(a.get(), b.get()); }

// Fields of the base come first, at any depth. The pointers lead into the type descriptions
// themselves, which must outlive the result.
std::vector<NyxAttr const*> storedFields(NyxType const& type) {
  std::vector<NyxAttr const*> fields;
  if (type.base) fields = storedFields(*type.base);
  for (NyxAttr const& a : type.attributes)
    if (a.isStored()) fields.push_back(&a);
  return fields;
}

// Gives a value or one of its fields something else than its default, within its bounds.
void change(NyxType const& type, void* value) {
  std::vector<NyxAttr const*> const fields = storedFields(type);
  // With several fields, changing the last is enough to make the whole value different. A type
  // with a single field is handled below like a plain value, through its whole text.
  if (fields.size() > 1) {
    change(fields.back()->type, fields.back()->field(value));
  } else if (type.kind == TypeKind::enumeration) {
    U32& number = *static_cast<U32*>(value);
    // Turns 0 into 1 and any other number into 0, so the result always differs.
    number = !number;
  } else {
    std::string const initial = printed(type, value);
    // Gives 0 for a text that does not start with a number, such as "False".
    U64 const number = std::strtoull(initial.c_str(), nullptr, 10);
    // The first text that the type accepts wins. A refused one leaves the value alone, so the next
    // try starts from the same state. One less than the number can serve where one more is beyond
    // the type's bounds.
    for (std::string const& text :
         {std::string("True"), std::to_string(number + 1), std::to_string(number - 1), std::string("'text'")})
      try {
        parseWhole(type, value, text);
        return;
      } catch (RangeException const&) {
      }
    FAIL() << type.fullName() << " takes none of these texts";
  }
}

TEST(Text, PrintsTheDefaultOfEveryValueAndReadsItBack) {
  int count = 0;
  eachType(TypeKind::value, [&](NyxType const& type) {
    Value const initial(type), copy(type, initial.get());
    EXPECT_TRUE(areEqual(initial, copy));
    Value parsed(type);
    std::string const text = printed(initial);
    parseWhole(type, parsed.get(), text);
    EXPECT_TRUE(areEqual(initial, parsed)) << printed(parsed);
    // For a text that ends in a parenthesis, each shorter beginning, from the empty one on, must
    // be refused. Other texts are left out because a part of them can be a value itself, as "1" is
    // of "10".
    for (std::size_t end = 0; text.ends_with(')') && end < text.size(); ++end)
      EXPECT_THROW(parseWhole(type, parsed.get(), text.substr(0, end)), RangeException) << end;
    ++count;
  });
  // Keeps the test from passing without having visited the types.
  EXPECT_GT(count, 30);
}

TEST(Text, CarriesEveryFieldThatIsNotHidden) {
  eachType(TypeKind::value, [](NyxType const& type) {
    for (NyxAttr const* field : storedFields(type)) {
      SCOPED_TRACE(field->name);
      Value const initial(type);
      Value changed(type);
      // Each field gets a fresh pair of values, so exactly one difference is examined at a time.
      // The field is changed in place, through its address within the whole value.
      if (storedFields(type).size() == 1)
        change(type, changed.get());
      else
        change(field->type, field->field(changed.get()));
      EXPECT_FALSE(areEqual(initial, changed));
      if (auto less = type.operations.less) {
        // Unequal values must be ordered one way and not the other; equal answers would make them
        // the same key in a sorted container.
        EXPECT_NE(less(initial.get(), changed.get()), less(changed.get(), initial.get()));
      }
      Value parsed(type);
      parseWhole(type, parsed.get(), printed(changed));
      // A hidden field must get lost on the way through the text, and any other must survive it.
      EXPECT_EQ(areEqual(changed, parsed), !field->is(AttrTraits::hidden)) << printed(parsed);
    }
  });
}

TEST(Text, NamesEveryEnumerator) {
  int count = 0;
  eachType(TypeKind::enumeration, [&](NyxType const& type) {
    std::set<std::string> names;
    for (U32 number = 0; number < type.enumerators.size(); ++number) {
      String8 const name = enumeratorName(type, number);
      // insert() tells whether the name is new; two enumerators with one name could not be told
      // apart when read back.
      EXPECT_TRUE(names.insert(name.str()).second) << name;
      EXPECT_EQ(enumeratorNumber(type, name), number);
      Value parsed(type);
      parseWhole(type, parsed.get(), "'" + name.str() + "'");
      EXPECT_EQ(*static_cast<U32*>(parsed.get()), number);
    }
    // With all names distinct, their count is the first number behind the last enumerator.
    EXPECT_THAT([&] { checkedEnumerator(type, names.size()); }, ThrowsMessage<RangeException>(type.longName));
    // The two lookups word their errors differently: a number is refused with the long name of the
    // type, a text with the short one.
    EXPECT_THAT([&] { enumeratorNumber(type, ""); },
                ThrowsMessage<RangeException>(std::string(type.shortName())));
    ++count;
  });
  EXPECT_GT(count, 20);
}

}  // namespace
}  // namespace Nyx
