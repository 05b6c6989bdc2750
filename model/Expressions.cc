/*
 * Resolves the names in a type's expressions and checks that each value fits where it stands,
 * filling in the kind, enumeration and path of the operands on the way. ExpressionChecker walks
 * the members in order and treats each value as an alias, a formula or a constant. Names are
 * resolved first, then the free functions judge the operand against the range or kind of the
 * target type. The first mismatch throws a ModelError that tells what was expected. For a wrapper,
 * the bounds and the start value follow once its members are done.
 */
#include "Expressions.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <functional>
#include <iomanip>
#include <limits>
#include <map>
#include <optional>
#include <sstream>
#include <string_view>

namespace ModelCompiler {
namespace {

// Both ends belong to the range. One type of number serves signed, unsigned and fractional ranges
// alike.
struct Range {
  long double lowest, highest;
  bool isWhole = true;
};

template <typename Number>
constexpr Range rangeOf() {
  return {std::numeric_limits<Number>::lowest(), std::numeric_limits<Number>::max()};
}

constexpr long double infinity = std::numeric_limits<long double>::infinity();
constexpr Range allNumbers = {-infinity, infinity, false};
// From -2^63 to 2^64 - 1, wider than any single 64-bit type. It limits the numbers inside
// formulas, not their results.
constexpr Range wholeNumbers = {rangeOf<int64_t>().lowest, rangeOf<uint64_t>().highest};  // of C++

std::map<std::string_view, Range> const builtinRanges = {
    {"U8", rangeOf<uint8_t>()},   {"U16", rangeOf<uint16_t>()}, {"U32", rangeOf<uint32_t>()},
    {"U64", rangeOf<uint64_t>()}, {"S8", rangeOf<int8_t>()},    {"S16", rangeOf<int16_t>()},
    {"S32", rangeOf<int32_t>()},  {"S64", rangeOf<int64_t>()},  {"double", allNumbers}};

// Of a number or a constant.
long double valueOf(Operand const& operand) {
  // A constant may be given by another constant, so this follows the names down to a number. The
  // path must have been resolved before.
  if (operand.kind == Operand::Kind::member) return valueOf(operand.path.back()->value.front());
  return std::strtold(operand.text.c_str(), nullptr);
}

// C++ computes without fractions only where no number has a point.
bool isIn(Range const& range, Operand const& number) {
  // The spelling counts, not the value: 1.0 is refused where whole numbers are expected.
  bool const hasPoint = number.text.find('.') != std::string::npos;
  long double const value = valueOf(number);
  return range.lowest <= value && value <= range.highest && !(range.isWhole && hasPoint);
}

// The numbers that a type holds, if it holds any.
std::optional<Range> numbersOf(Type const& type) {
  if (type.kind == Type::Kind::wrapper) {
    // Starts from the range of the wrapped type and replaces the ends that have a bound: a U8 with
    // a lowest of 5 holds 5 to 255.
    std::optional<Range> range = numbersOf(*type.wrapped);
    if (!type.lowest.empty()) range->lowest = valueOf(type.lowest.front());
    if (!type.highest.empty()) range->highest = valueOf(type.highest.front());
    return range;
  }
  auto const range = builtinRanges.find(type.qualifiedName);
  if (range == builtinRanges.end()) return std::nullopt;
  return range->second;
}

// True for builtin numbers alone. A wrapper is none, even around a U32, so it cannot take part in
// arithmetic.
bool isNumber(Type const& type) { return builtinRanges.count(type.qualifiedName) > 0; }

Type const& unwrapped(Type const& type) { return type.kind == Type::Kind::wrapper ? *type.wrapped : type; }

// Whether a literal, an enumerator or a constant can be the value of a type.
bool fits(Operand const& operand, Type const& type) {
  switch (operand.kind) {
    case Operand::Kind::enumerator:
      return operand.enumeration == &type;
    case Operand::Kind::boolean:
      return unwrapped(type).name == "bool";
    case Operand::Kind::text:
      return unwrapped(type).isText();
    case Operand::Kind::member: {
      Member const& constant = *operand.path.back();
      // A constant of this very type is accepted as it is; one of another type must have a value
      // that fits. A U32 constant of 200 fits a U8, one of 300 does not.
      return constant.type.type == &type || fits(constant.value.front(), type);
    }
    case Operand::Kind::number:
    case Operand::Kind::infinity:
      break;
  }
  std::optional<Range> const range = numbersOf(type);
  // A type that holds no numbers has no range, so no number fits it.
  return range && isIn(*range, operand);
}

// Whether a number can be computed from the operand. Whole ones are computed without fractions.
bool isPartOf(Type const& result, Operand const& operand) {
  if (!isNumber(result)) return false;
  bool const isWhole = isWholeNumber(result);
  if (operand.kind == Operand::Kind::member) {
    Type const& type = *operand.path.back()->type;
    // One double among the members would bring fractions into a whole result, while a double
    // result may mix both.
    return isWhole ? isWholeNumber(type) : isNumber(type);
  }
  bool const isNumeral = operand.kind == Operand::Kind::number || operand.kind == Operand::Kind::infinity;
  // A number in a formula need not fit the result: a U8 may be computed with 300, but not with
  // 2.5.
  return isNumeral && isIn(isWhole ? wholeNumbers : allNumbers, operand);
}

std::string whatComputes(Type const& result) {
  if (!isNumber(result)) return "a single " + result.name;
  return isWholeNumber(result) ? "whole numbers of up to 64 bits" : "numbers";
}

// Words the expectation for the error messages. The double has a range as well, so it must be
// handled before the ranges are asked.
std::string whatFits(Type const& type) {
  if (type.kind == Type::Kind::enumeration) return "an enumerator of " + type.name;
  if (unwrapped(type).name == "bool") return "true or false";
  if (unwrapped(type).name == "double") return "a number";
  if (unwrapped(type).isText()) return "a text in quotes";
  std::optional<Range> const range = numbersOf(type);
  if (!range) return "a constant of " + type.name;
  std::ostringstream text;
  // Without these settings the highest U64 would be shown as 1.84467e+19.
  text << std::fixed << std::setprecision(0) << "a whole number from " << range->lowest << " to "
       << range->highest;
  return text.str();
}

std::string whatCanBeNamed(Type const& expected) {
  std::string const above = "a member that stands above";
  if (expected.kind == Type::Kind::builtin) return above;
  return above + (expected.kind == Type::Kind::enumeration ? " or an enumerator of " : " or a constant of ") +
         expected.name;
}

// A derived member counts as changing unless it is marked fixed, because it follows what it is
// computed from.
bool mayChange(Member const& member) {
  return member.isChangeable() || (member.kind == Member::Kind::derived && !member.fixed);
}

// Says whether a member yields one plain value that an expression can read. References,
// collections and aliases do not.
bool isReadable(Member const& member) {
  switch (member.kind) {
    case Member::Kind::arg:
    case Member::Kind::attr:
    case Member::Kind::field:
    case Member::Kind::counter:
    case Member::Kind::gauge:
    case Member::Kind::constant:
    case Member::Kind::derived:
      return !member.isReference;
    default:
      return false;
  }
}

// Checks the expressions of one type from the first member to the last: each may read only what stands above
// it, so no formula can depend on itself.
class ExpressionChecker {
 public:
  explicit ExpressionChecker(Type& type) : type_(type) {}

  void check() {
    for (Member& member : type_.members) {
      if (!member.value.empty()) checkMember(member);
      // Raised after the check, so a member cannot read itself. Members without a value count too,
      // since memberAbove uses this as an index.
      ++membersAbove_;
    }
    if (type_.kind != Type::Kind::wrapper) return;
    // The bounds are checked against the wrapped type and before the start value, whose check
    // already uses the range that they give.
    for (Expression* bound : {&type_.lowest, &type_.highest}) checkConstant(*bound, *type_.wrapped);
    checkConstant(type_.initial, type_);
    std::optional<Range> const range = numbersOf(type_);
    // Without a start value the wrapper begins at 0: a range of 1 to 10 is refused here, one of -5
    // to 5 passes.
    if (type_.initial.empty() && range && (range->lowest > 0 || range->highest < 0))
      fail(type_.line, type_.name + " starts as 0, which does not fit, expected '=' and " + whatFits(type_));
    // The member takes over the start value only now, so the loop above does not check it as an
    // ordinary member.
    type_.members.front().value = type_.initial;
  }

 private:
  [[noreturn]] void fail(int line, std::string const& text) const {
    throw ModelError(type_.file->path, line, text);
  }

  void checkMember(Member& member) {
    if (member.kind == Member::Kind::alias)
      checkAlias(member);
    else if (member.kind == Member::Kind::derived)
      checkFormula(member);
    else
      checkConstant(member.value, *member.type);
  }

  void checkConstant(Expression& value, Type const& type) {
    if (value.empty()) return;
    Operand& operand = value.front();
    // Here an enumerator wins over a member of the same name; in a formula, resolve looks for the
    // member first.
    if (!resolveEnumerator(operand, type)) resolve(operand, type, whatFits(type));
    // A path of two steps is refused even if it ends in a constant.
    bool const isConstant =
        operand.kind != Operand::Kind::member ||
        (operand.path.size() == 1 && operand.path.front()->kind == Member::Kind::constant);
    if (value.size() > 1 || !isConstant)
      fail(operand.line, "'" + value.back().text + "' makes this a formula, expected a single constant");
    checkFits(operand, type);
  }

  void checkFits(Operand const& operand, Type const& type) const {
    if (!fits(operand, type))
      fail(operand.line, operand.text + " does not fit " + type.name + ", expected " + whatFits(type));
  }

  void checkFormula(Member& member) {
    bool const isAlone = member.value.size() == 1;
    for (Operand& operand : member.value) {
      resolve(operand, *member.type, whatCanBeNamed(*member.type));
      bool const isMember = operand.kind == Operand::Kind::member;
      // A lone literal or enumerator must fit the result itself, not just the wider range allowed
      // within a formula.
      if (isAlone && !isMember && member.type->kind != Type::Kind::wrapper)
        return checkFits(operand, *member.type);
      if (member.fixed && isMember && mayChange(*operand.path.front()))
        fail(operand.line, "'" + operand.text + "' may change, expected what never does for " + member.name);
      // A lone member of the same type is simply passed on, which also lets texts, enumerations
      // and wrappers through, although they cannot be computed with.
      bool const isSame = isAlone && isMember && operand.path.back()->type.type == member.type.type;
      if (!isSame && !isPartOf(*member.type, operand))
        fail(operand.line, "'" + operand.text + "' cannot be part of " + member.name + ", expected " +
                               whatComputes(*member.type));
    }
  }

  void checkAlias(Member& alias) {
    Operand& target = alias.value.front();
    resolve(target, *alias.type, whatCanBeNamed(*alias.type));
    if (alias.value.size() > 1 || target.kind != Operand::Kind::member)
      fail(target.line, "'" + alias.name + "' stands for no member, expected the name of one");
    Member const& member = *target.path.back();
    if (member.type.type != alias.type.type)
      fail(target.line,
           "'" + target.text + "' is a " + member.type->name + ", expected a " + alias.type->name);
    // Setting the alias passes through each step of the path, so one that never changes rules it
    // out.
    if (alias.settable &&
        !std::all_of(target.path.begin(), target.path.end(), std::mem_fn(&Member::isChangeable)))
      fail(target.line,
           "'" + target.text + "' never changes, expected a changeable member for a settable alias");
  }

  // Turns the operand into an enumerator if its text is one of the expected type. Afterwards
  // resolve has nothing left to do for it.
  static bool resolveEnumerator(Operand& operand, Type const& expected) {
    auto const& enumerators = expected.enumerators;
    if (operand.kind != Operand::Kind::member ||
        !std::count(enumerators.begin(), enumerators.end(), operand.text))
      return false;
    operand.kind = Operand::Kind::enumerator;
    operand.enumeration = &expected;
    return true;
  }

  // Finds what a name means: a member that stands above, or an enumerator or constant of the type expected
  // here. The error says what can stand here.
  void resolve(Operand& operand, Type const& expected, std::string const& whatCanStand) {
    if (operand.kind != Operand::Kind::member) return;
    // For "size.width", size is sought from this type and width then in the type of size. Each
    // step is added to the path.
    std::istringstream words(operand.text);
    std::string word;
    std::getline(words, word, '.');
    Member const* member = memberAbove(word);
    if (!member && resolveEnumerator(operand, expected)) return;
    if (!member) member = constantOf(expected, word);
    if (!member) fail(operand.line, "'" + word + "' is unknown here, expected " + whatCanStand);
    operand.path.push_back(member);
    while (std::getline(words, word, '.')) {
      Type const& owner = *operand.path.back()->type;
      operand.path.push_back(findMember(owner, word));
      // A failed search has put a null pointer into the path; fail throws, so it is never
      // followed.
      if (!operand.path.back())
        fail(operand.line, "'" + word + "' is unknown, expected a member of " + owner.name);
    }
    for (Member const* step : operand.path)
      if (!isReadable(*step))
        fail(operand.line, "'" + step->name + "' has no single value, expected a member that has");
  }

  Member const* memberAbove(std::string const& name) const {
    Member const* member = findMember(type_, name);
    // While the third member is checked, the first two are visible. Inherited members always are,
    // and the owner is compared first because the position means something only within this type's
    // own members. An own member further down hides an inherited one of the same name.
    bool const isBelow = member && member->owner == &type_ && member >= type_.members.data() + membersAbove_;
    return isBelow ? nullptr : member;
  }

  Member const* constantOf(Type const& expected, std::string const& name) const {
    // Skips the type itself: memberAbove has searched it, and a second search would find constants
    // that stand below.
    Member const* member = &expected == &type_ ? nullptr : findMember(expected, name);
    return member && member->kind == Member::Kind::constant ? member : nullptr;
  }

  Type& type_;
  size_t membersAbove_ = 0;
};

}  // namespace

Member const* findMember(Type const& type, std::string const& name) {
  // The nearest level wins, so an own member hides that of a base. The pointers end up in operand
  // paths, so the member lists must not be resized or moved afterwards.
  for (Type const* level = &type; level; level = level->base.type)
    for (Member const& member : level->members)
      if (member.name == name) return &member;
  return nullptr;
}

bool isWholeNumber(Type const& type) { return isNumber(type) && type.name != "double"; }

// Changes the type's operands in place. Types whose constants are named here must have been
// checked earlier, as valueOf follows paths that their check fills in.
void checkExpressions(Type& type) { ExpressionChecker(type).check(); }

}  // namespace ModelCompiler
