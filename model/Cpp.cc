/*
 * Spells the types, values and formulas of a model as pieces of C++ text, without changing the
 * model. For one member, wordsOf gathers the pieces that the helpers above it make: names, field
 * and parameter types, start values and expressions. Which spelling is right depends on the type
 * whose code uses it, and that type is compared by address, so callers pass the very object that
 * the members point to, or the result of outside for code beyond the class. The size in octets
 * decides both what travels by value and how wide a formula is computed.
 */
#include "Cpp.h"

#include <algorithm>
#include <cctype>
#include <cstdint>
#include <cstdlib>
#include <numeric>

namespace ModelCompiler {
namespace {

using Kind = Member::Kind;

// The octets of a value, more than four for a text.
int sizeOf(Type const& type) {
  if (type.kind == Type::Kind::wrapper) return sizeOf(*type.wrapped);
  if (type.kind == Type::Kind::enumeration) return 4;
  // Adds up the base and the stored members without padding: a U16 and a U8 make 3.
  if (type.kind == Type::Kind::value)
    return std::accumulate(
        type.members.begin(), type.members.end(), type.base ? sizeOf(*type.base) : 0,
        [](int size, Member const& m) { return size + (m.isStored() ? sizeOf(*m.type) : 0); });
  if (type.name == "U8" || type.name == "S8" || type.name == "bool") return 1;
  if (type.name == "U16" || type.name == "S16") return 2;
  // Whatever is not listed counts as 8, texts and double included. So a value that holds a text
  // goes by reference, though a text alone goes by value.
  return type.name == "U32" || type.name == "S32" ? 4 : 8;
}

bool isPassedByValue(Type const& type) {
  Type const& held = type.kind == Type::Kind::wrapper ? *type.wrapped : type;
  return held.isText() || sizeOf(held) <= 4;
}

std::string cppEnumerator(Type const& type, std::string const& name, Type const& user) {
  return cppName(type, user) + "::" + name;
}

// Reads a member of the user itself from its field, all others through their getters.
std::string cppMember(Operand const& operand, Type const& user) {
  std::string text;
  // Only the first step can be a field of the user itself; what follows belongs to another object.
  // An own stored length followed by its metres gives length_.metres(). A constant takes no
  // parentheses, and as the first step it needs its class in front if another type declares it.
  for (Member const* m : operand.path) {
    bool const isFirst = text.empty();
    if (!isFirst) text += ".";
    if (isFirst && m->owner != &user && m->kind == Kind::constant) text += cppName(*m->owner, user) + "::";
    text += m->name;
    if (m->isStored() && isFirst && m->owner == &user)
      text += "_";
    else if (m->kind != Kind::constant)
      text += "()";
  }
  return text;
}

// A whole number that no integer of C++ holds is one with a fraction there.
std::string cppNumber(std::string const& text) {
  long double const number = std::strtold(text.c_str(), nullptr);
  if (number == INT64_MIN) return "INT64_MIN";  // the digits alone are too much for a signed number
  // 9223372036854775807 stays as it is, 9223372036854775808 gets a u, and 18446744073709551616
  // becomes a double with .0 behind it.
  if ((INT64_MIN < number && number <= INT64_MAX) || text.find('.') != text.npos) return text;
  return text + (0 < number && number <= UINT64_MAX ? "u" : ".0");
}

std::string cppOperand(Operand const& operand, Type const& user) {
  switch (operand.kind) {
    case Operand::Kind::infinity:
      return std::string(operand.text[0] == '-' ? "-" : "") + "std::numeric_limits<double>::infinity()";
    case Operand::Kind::enumerator:
      return cppEnumerator(*operand.enumeration, operand.text, user);
    case Operand::Kind::member:
      return cppMember(operand, user);
    case Operand::Kind::number:
      return cppNumber(operand.text);
    default:
      return operand.text;
  }
}

// What a number is computed in. Unsigned numbers keep the low bits of all sums and products, so whatever fits
// the result is right, even if a step before does not.
std::string computedIn(Type const& result) {
  if (result.name == "double") return "double";
  // For a U8, 3 - 5 + 4 passes through 4294967294 in U32 and still ends at 2.
  return sizeOf(result) <= 4 ? "U32" : "U64";
}

std::string converted(std::string const& number, std::string const& from, std::string const& to) {
  return from == to ? number : to + "(" + number + ")";
}

// What a constant or a derived value gives.
std::string cppResult(Member const& m, Type const& user) {
  if (m.kind != Kind::derived) return cppConstant(m.value, user);
  std::string const result = cppName(*m.type, user);
  // A single operand needs no common type, and must not get one: a text or an enumerator would not
  // survive the way through a number.
  if (m.value.size() == 1) return result + "(" + cppOperand(m.value.front(), user) + ")";
  std::string const common = computedIn(*m.type);
  std::string formula;
  for (Operand const& o : m.value) {
    if (o.operation) formula += std::string{' ', o.operation, ' '};
    // A literal has no path, so its type is empty and it is always converted. A U8 computed from
    // the own field metres plus 1 becomes U8(U32(metres_) + U32(1)).
    formula += converted(cppOperand(o, user), o.path.empty() ? "" : o.path.back()->type->name, common);
  }
  return converted(formula, common, result);
}

std::string cppParameter(Member const& member, Type const& user) {
  return member.holdsEntities() ? cppValue(member, user) + " const&" : cppParameter(*member.type, user);
}

std::string cppField(Member const& member, Type const& user) {
  // Built from the inside out: const belongs to the entity, the pointer goes around that and the
  // container around both, as in Nyx::HashMap<U8, Nyx::Owned<Cable const>>.
  std::string held = cppName(*member.type, user) + (member.isConst ? " const" : "");
  if (member.ownsEntities()) held = "Nyx::Owned<" + held + ">";
  if (member.refersToEntities()) held = "Nyx::Reference<" + held + ">";
  if (!member.isCollection()) return held;
  if (member.kind == Kind::array) return "Nyx::DynArray<" + held + ">";
  return (member.tree ? "Nyx::RbTreeMap<" : "Nyx::HashMap<") + cppName(*member.key, user) + ", " + held + ">";
}

// Constructors of objects set their arguments, so these start as nothing.
std::string initialValue(Member const& m) {
  bool const isSetLater = m.owner->isObject() && m.kind == Kind::arg;
  if (!m.isStored() || m.isCollection() || m.holdsEntities() || isSetLater) return "";
  Type const& type = *m.type;
  bool const isClass = type.kind != Type::Kind::builtin && type.kind != Type::Kind::enumeration;
  if (!m.value.empty()) {
    std::string const value = cppConstant(m.value, *m.owner);
    // Braces also reach an explicit constructor, which an equals sign would not.
    return isClass ? "{" + value + "}" : " = " + value;
  }
  // Without a default the first enumerator counts, so an enumeration must have at least one.
  if (type.kind == Type::Kind::enumeration)
    return " = " + cppEnumerator(type, type.enumerators.front(), *m.owner);
  if (isClass || type.isText()) return "";
  return type.name == "bool" ? " = false" : " = 0";
}

std::string keyParameter(Member const& m) {
  if (m.kind == Kind::array) return "index";
  return m.keyName.empty() ? "key" : m.keyName;
}

ParameterList parametersOf(Member const& m, Type const& user) {
  ParameterList list;
  // Creating a child takes the arguments of its constructor. In a collection the argument called
  // name is left out, unless the key itself has that name. Other collections take a value, and
  // before it the key if that has no name of its own.
  if (m.ownsEntities()) {
    bool const isNamedByKey = m.isCollection() && m.keyName != "name";
    for (Member const* argument : m.type->constructorArguments)
      if (!isNamedByKey || argument->name != "name") list.add(cppParameter(*argument, user), argument->name);
  } else if (m.isCollection()) {
    if (m.keyName.empty()) list.add(cppParameter(*m.key, user), keyParameter(m));
    list.add(cppParameter(m, user), "value");
  }
  for (Parameter const& p : m.parameters) list.add(cppParameter(*p.type, user), p.name);
  return list;
}

}  // namespace

std::string capitalized(std::string name) {
  name[0] = char(std::toupper(name[0]));
  return name;
}

std::string uncapitalized(std::string name) {
  name[0] = char(std::tolower(name[0]));
  return name;
}

std::string commentLines(std::string const& comment) {
  std::string lines;
  // A line break at the end adds no empty comment line, and an empty comment gives no text at all.
  for (size_t at = 0; at < comment.size();) {
    size_t const end = std::min(comment.find('\n', at), comment.size());
    lines += "// " + comment.substr(at, end - at) + "\n";
    at = end + 1;
  }
  return lines;
}

Type outside(Type const& type) {
  // No member or nested type points to this new object, so nothing counts as its own: fields are
  // not read directly, and nested types keep the name of their class.
  Type user;
  user.nameSpace = type.nameSpace;
  return user;
}

std::string cppName(Type const& type, Type const& user) {
  if (type.enclosing == &user) return type.name;
  std::string const own = user.nameSpace + "::";
  // The colons are part of what is compared, so code in base shortens base::Length to Length but
  // leaves basement::Length alone.
  return type.qualifiedName.starts_with(own) ? type.qualifiedName.substr(own.size()) : type.qualifiedName;
}

std::string typeObject(Type const& type, Type const& user) {
  // An enumeration cannot have static members, so its object stands beside it under a longer name.
  return cppName(type, user) + (type.kind == Type::Kind::enumeration ? "_nyxType" : "::nyxType");
}

std::string cppParameter(Type const& type, Type const& user) {
  return cppName(type, user) + (isPassedByValue(type) ? "" : " const&");
}

std::string cppValue(Member const& member, Type const& user) {
  std::string const type = cppName(*member.type, user) + (member.isConst ? " const" : "");
  return member.holdsEntities() ? "Nyx::Ptr<" + type + ">" : type;
}

std::string cppConstant(Expression const& value, Type const& user) {
  return value.empty() ? "" : cppOperand(value.front(), user);
}

void ParameterList::add(std::string const& type, std::string const& name) {
  std::string const separator = names.empty() ? "" : ", ";
  declared += separator + type + " " + name;
  names += separator + name;
}

ParameterList constructorParameters(Type const& type, Type const& user) {
  ParameterList list;
  for (Member const* m : type.constructorArguments) list.add(cppParameter(*m, user), m->name);
  return list;
}

std::string initializers(Type const& type) {
  std::string forBase, own;
  // Whatever the type does not declare itself goes to its direct base, even if a class further up
  // declares it. The order of the arguments is kept, as the base's constructor expects it.
  for (Member const* m : type.constructorArguments)
    if (m->owner == &type)
      own += ", " + m->name + "_(" + m->name + ")";
    else
      forBase += ", " + m->name;
  // Both lists begin with a comma and a blank, which substr(2) cuts off once the base stands in
  // front.
  if (!forBase.empty()) own = ", " + cppName(*type.base, type) + "(" + forBase.substr(2) + ")" + own;
  return own.empty() ? "" : " : " + own.substr(2);
}

Words wordsOf(Member const& m, Type const& user) {
  ParameterList const parameters = parametersOf(m, user);
  // All words are computed for every member, whether a template uses them or not, so each helper
  // has to cope with each kind. A type is needed even where nothing is returned, namely void, and
  // a collection needs a key type, arrays included.
  return {{"x", m.name},
          {"X", capitalized(m.name)},
          {"C", m.owner->name},
          {"id", std::to_string(m.id)},
          {"T", cppName(*m.type, user)},
          {"Value", cppValue(m, user)},
          {"Parameter", cppParameter(m, user)},
          {"Field", cppField(m, user)},
          {"initial", initialValue(m)},
          {"Key", m.isCollection() ? cppParameter(*m.key, user) : ""},
          {"key", keyParameter(m)},
          {"parameters", parameters.declared},
          {"names", parameters.names},
          {"Result", m.ownsEntities() ? cppValue(m, user) : "void"},
          {"expression", cppResult(m, user)},
          {"virtual", m.owner->isBase && m.owner->isObject() ? "virtual " : ""},
          {"lasting", m.owner->isObject() ? "" : " &"},  // what a temporary value would take is lost
          {"const", m.type->name == "void" ? "" : " const"},
          {"reaction", m.reaction ? ", [this] { " + m.reaction->name + "(); }" : ""},
          {"remark", m.remark.empty() ? "" : "  // " + m.remark}};
}

}  // namespace ModelCompiler
