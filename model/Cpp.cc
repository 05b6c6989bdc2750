#include "Cpp.h"

#include <algorithm>
#include <numeric>

namespace ModelCompiler {

std::string capitalized(std::string name) {
  name[0] = std::toupper(name[0]);
  return name;
}

std::string uncapitalized(std::string name) {
  name[0] = std::tolower(name[0]);
  return name;
}

std::string cppName(Type const& type, std::string const& nameSpace) {
  if (type.kind == Type::Kind::builtin && type.name == "String") return "Nyx::String";
  if (type.kind == Type::Kind::builtin && type.name == "Name") return "Nyx::Name";
  std::string const prefix = nameSpace + "::";
  std::string const& name = type.qualifiedName;
  return !nameSpace.empty() && name.starts_with(prefix) ? name.substr(prefix.size()) : name;
}

namespace {

// The octets of a value, more than four for a text.
int sizeOf(Type const& type) {
  using Kind = Type::Kind;
  if (type.kind == Kind::wrapper) return sizeOf(*type.wrapped);
  if (type.kind == Kind::enumeration) return 4;
  if (type.kind == Kind::value) {
    int size = type.base ? sizeOf(*type.base) : 0;
    for (Member const& m : type.members)
      if (m.kind == Member::Kind::arg || m.kind == Member::Kind::field) size += sizeOf(*m.type);
    return size;
  }
  if (type.name == "U8" || type.name == "S8" || type.name == "bool") return 1;
  if (type.name == "U16" || type.name == "S16") return 2;
  return type.name == "U32" || type.name == "S32" ? 4 : 8;
}

std::string operand(Operand const& o, Type const& user) {
  if (o.kind == Operand::Kind::infinity)
    return std::string(o.text[0] == '-' ? "-" : "") + "std::numeric_limits<double>::infinity()";
  if (o.kind == Operand::Kind::enumerator) {
    std::string const scope = o.enumeration->enclosing ? cppName(*o.enumeration->enclosing, user.nameSpace)
                                                       : o.enumeration->nameSpace;
    return o.enumeration->enclosing || scope != user.nameSpace ? scope + "::" + o.text : o.text;
  }
  if (o.kind != Operand::Kind::member) return o.text;
  std::string way;
  for (Member const* m : o.path) {
    bool const isFirst = way.empty();
    bool const isForeign = isFirst && m->owner != &user && m->kind == Member::Kind::constant;
    way += isForeign ? cppName(*m->owner, user.nameSpace) + "::" : isFirst ? "" : ".";
    way += m->name;
    if (m->kind == Member::Kind::constant) continue;
    way += isFirst && m->owner == &user && m->kind != Member::Kind::derived ? "_" : "()";
  }
  return way;
}

constexpr size_t kWidth = 110;

// Breaks a list behind its commas.
std::string brokenList(std::string line) {
  std::string const indent(line.find_first_not_of(' ') + 4, ' ');
  std::string out;
  while (line.size() > kWidth) {
    size_t const comma = line.rfind(", ", kWidth - 1);
    if (comma == std::string::npos || comma < indent.size()) break;
    out += line.substr(0, comma + 1) + "\n";
    line = indent + line.substr(comma + 2);
  }
  return out + line + "\n";
}

// In a line that is too long, what stands in braces gets lines of its own.
std::string brokenLine(std::string const& line) {
  if (line.size() <= kWidth) return line + "\n";
  std::string const indent(line.find_first_not_of(' '), ' ');
  size_t const body = line.find(" { ");
  for (std::string const end : {" }", " };"})
    if (body != std::string::npos && line.ends_with(end))
      return brokenList(line.substr(0, body + 2)) +
             brokenList(indent + "  " + line.substr(body + 3, line.size() - end.size() - body - 3)) + indent +
             end.substr(1) + "\n";
  return brokenList(line);
}

std::string brokenLines(std::string const& text) {
  std::string out;
  for (size_t at = 0; at < text.size();) {
    size_t const end = std::min(text.find('\n', at), text.size());
    out += brokenLine(text.substr(at, end - at));
    at = end + 1;
  }
  return out;
}

}  // namespace

bool isPassedByValue(Type const& type) {
  Type const& held = type.kind == Type::Kind::wrapper ? *type.wrapped : type;
  return held.name == "String" || held.name == "Name" ||
         (held.kind != Type::Kind::externValue && sizeOf(held) <= 4);
}

std::string cppExpression(Expression const& expression, Type const& user) {
  std::string text;
  for (Operand const& o : expression)
    text += (o.operation ? std::string{' ', o.operation, ' '} : "") + operand(o, user);
  return text;
}

std::string fill(std::string text, std::vector<Word> const& words) {
  for (Word const& w : words) {
    std::string const mark = "{" + w.word + "}";
    for (size_t at = 0; (at = text.find(mark, at)) != std::string::npos; at += w.meaning.size())
      text.replace(at, mark.size(), w.meaning);
  }
  return brokenLines(text);
}

std::string commentLines(std::string const& comment, std::string const& indent) {
  std::string lines;
  for (size_t at = 0; at < comment.size();) {
    size_t const end = std::min(comment.find('\n', at), comment.size());
    lines += indent + "// " + comment.substr(at, end - at) + "\n";
    at = end + 1;
  }
  return lines;
}

}  // namespace ModelCompiler
