#include "Cpp.h"

#include <algorithm>
#include <cctype>
#include <cmath>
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
  if (type.kind == Type::Kind::value)
    return std::accumulate(
        type.members.begin(), type.members.end(), type.base ? sizeOf(*type.base) : 0,
        [](int size, Member const& m) { return size + (m.isStored() ? sizeOf(*m.type) : 0); });
  if (type.name == "U8" || type.name == "S8" || type.name == "bool") return 1;
  if (type.name == "U16" || type.name == "S16") return 2;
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
  long double const size = std::abs(std::strtold(text.c_str(), nullptr));
  if (size <= INT64_MAX || text.find('.') != text.npos) return text;
  return text + (size <= UINT64_MAX ? "u" : ".0");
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

std::string cppParameter(Member const& member, Type const& user) {
  return member.holdsEntities() ? cppValue(member, user) + " const&" : cppParameter(*member.type, user);
}

std::string cppField(Member const& member, Type const& user) {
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
    std::string const value = cppExpression(m.value, *m.owner);
    return isClass ? "{" + value + "}" : " = " + value;
  }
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
  for (size_t at = 0; at < comment.size();) {
    size_t const end = std::min(comment.find('\n', at), comment.size());
    lines += "// " + comment.substr(at, end - at) + "\n";
    at = end + 1;
  }
  return lines;
}

Type outside(Type const& type) {
  Type user;
  user.nameSpace = type.nameSpace;
  return user;
}

std::string cppName(Type const& type, Type const& user) {
  if (type.enclosing == &user) return type.name;
  std::string const own = user.nameSpace + "::";
  return type.qualifiedName.starts_with(own) ? type.qualifiedName.substr(own.size()) : type.qualifiedName;
}

std::string typeObject(Type const& type, Type const& user) {
  return cppName(type, user) + (type.kind == Type::Kind::enumeration ? "_nyxType" : "::nyxType");
}

std::string cppParameter(Type const& type, Type const& user) {
  return cppName(type, user) + (isPassedByValue(type) ? "" : " const&");
}

std::string cppValue(Member const& member, Type const& user) {
  std::string const type = cppName(*member.type, user) + (member.isConst ? " const" : "");
  return member.holdsEntities() ? "Nyx::Ptr<" + type + ">" : type;
}

std::string cppExpression(Expression const& expression, Type const& user) {
  std::string text;
  for (Operand const& o : expression)
    text += (o.operation ? std::string{' ', o.operation, ' '} : "") + cppOperand(o, user);
  return text;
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
  for (Member const* m : type.constructorArguments)
    if (m->owner == &type)
      own += ", " + m->name + "_(" + m->name + ")";
    else
      forBase += ", " + m->name;
  if (!forBase.empty()) own = ", " + cppName(*type.base, type) + "(" + forBase.substr(2) + ")" + own;
  return own.empty() ? "" : " : " + own.substr(2);
}

// What a constant or a formula gives. C++ computes small numbers as `int`, and mixed ones as the widest.
std::string cppResult(Member const& m, Type const& user) {
  std::string const result = cppExpression(m.value, user);
  return m.kind == Member::Kind::derived ? cppName(*m.type, user) + "(" + result + ")" : result;
}

Words wordsOf(Member const& m, Type const& user) {
  ParameterList const parameters = parametersOf(m, user);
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
