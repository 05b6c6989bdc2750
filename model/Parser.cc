/*
 * Turns the text of one model file into a File of types and members, or throws a ModelError that
 * gives the line. The text is lexed as a whole, then a recursive descent reads the tokens from
 * left to right through one shared position. A value, entity or counted type is created first and
 * then filled by body, which reads members and nested enumerations until the closing brace. Type
 * names are stored with their line but not looked up here.
 */
#include "Parser.h"

#include <algorithm>
#include <cctype>
#include <filesystem>
#include <initializer_list>
#include <iterator>
#include <string_view>
#include <utility>

#include "Lexer.h"

namespace ModelCompiler {
namespace {

enum class Form {
  single,    // T x
  byOwnKey,  // T x by f
  underKey,  // x [K] T
  function,  // T x(T a, T b)
};

// Whether '=' may follow a member. With none it stays unread, so it then fails as the start of the
// next member; with required its absence is an error.
enum class Value { none, possible, required };

// What may follow the word that begins a member, and where such a member may stand.
struct MemberRule {
  std::string_view word;
  Member::Kind kind;
  Form form;
  Value value;
  bool inValue, inEntity, inCounted;
};

using Kind = Member::Kind;
// The order of the rows is also the order in which an error message lists the words that would
// have been accepted.
constexpr MemberRule memberRules[] = {
    {"arg", Kind::arg, Form::single, Value::possible, true, true, true},
    {"field", Kind::field, Form::single, Value::possible, true, false, false},
    {"attr", Kind::attr, Form::single, Value::possible, false, true, true},
    {"counter", Kind::counter, Form::single, Value::possible, false, true, true},
    {"gauge", Kind::gauge, Form::single, Value::possible, false, true, true},
    {"ref", Kind::ref, Form::single, Value::none, false, true, false},
    {"child", Kind::child, Form::single, Value::none, false, true, false},
    {"children", Kind::children, Form::byOwnKey, Value::none, false, true, false},
    {"values", Kind::values, Form::byOwnKey, Value::none, false, true, false},
    {"refs", Kind::refs, Form::byOwnKey, Value::none, false, true, false},
    {"map", Kind::map, Form::underKey, Value::none, false, true, false},
    {"refmap", Kind::refmap, Form::underKey, Value::none, false, true, false},
    {"gauges", Kind::gauges, Form::underKey, Value::none, false, true, false},
    {"array", Kind::array, Form::underKey, Value::none, false, true, false},
    {"const", Kind::constant, Form::single, Value::required, true, true, true},
    {"derived", Kind::derived, Form::single, Value::required, true, true, true},
    {"alias", Kind::alias, Form::single, Value::required, false, true, false},
    {"func", Kind::func, Form::function, Value::none, true, true, true},
};

bool mayStandIn(Type::Kind owner, MemberRule const& rule) {
  if (owner == Type::Kind::value) return rule.inValue;
  return owner == Type::Kind::entity ? rule.inEntity : rule.inCounted;
}

std::string joined(std::string const& first, std::string const& second) {
  return first + (first.empty() || second.empty() ? "" : "\n") + second;
}

// Methods named after a part of the grammar start at its first token and leave the position just
// behind its last one. Failure throws, so there is no recovery to keep consistent.
class Parser {
 public:
  Parser(std::string const& path, std::string const& text) : tokens_(lex(path, text)) { file_.path = path; }

  File file() {
    file_.name = std::filesystem::path(file_.path).stem();
    if (!std::all_of(file_.name.begin(), file_.name.end(),
                     [](unsigned char c) { return std::isalnum(c) || c == '_'; }))
      throw ModelError(file_.path, 1,
                       "'" + file_.name + "' cannot name a module, expected only letters, digits and '_'");
    bool const isAboveType = !nextIs("module") && !nextIs("namespace");
    // A comment right above the first type belongs to that type, so the file then takes only the
    // one standing apart. Above module or namespace it belongs to the file, and the one apart is
    // used if it is empty.
    file_.comment = isAboveType || next().commentAbove.empty() ? next().commentApart : next().commentAbove;
    if (accept("module")) module();
    while (next().kind != Token::Kind::end) declaration();
    // This moves the result out, so file() can be called only once per Parser.
    return std::move(file_);
  }

 private:
  // Tokens.

  Token const& next() const { return tokens_[position_]; }
  Token const& last() const { return tokens_[position_ - 1]; }

  [[noreturn]] void failExpecting(std::string const& expected) const {
    std::string const found = next().kind == Token::Kind::end ? next().text : "'" + next().text + "'";
    throw ModelError(file_.path, next().line, "unexpected " + found + ", expected " + expected);
  }

  bool nextIs(std::string_view text) const {
    // The kind is checked too, so that a quoted text spelled like a keyword does not pass for it.
    return next().text == text && (next().kind == Token::Kind::word || next().kind == Token::Kind::symbol);
  }

  bool accept(std::string_view text) {
    if (!nextIs(text)) return false;
    ++position_;
    return true;
  }

  void expect(std::string const& text) {
    if (!accept(text)) failExpecting("'" + text + "'");
  }

  std::string word(std::string const& expected) {
    if (next().kind != Token::Kind::word) failExpecting(expected);
    return tokens_[position_++].text;
  }

  std::string qualifiedWord(std::string const& expected) {
    std::string name = word(expected);
    while (accept("::")) name += "::" + word(expected);
    return name;
  }

  // Where the type is missing, the name behind it must not pass for one.
  TypeName typeName() {
    constexpr char expected[] = "a type, such as U32, bool or String";
    size_t const first = position_;
    std::string const name = qualifiedWord(expected);
    std::string const& type = last().text;
    if (!std::isupper(type[0]) && type != "bool" && type != "double" && type != "void") {
      // Stepping back makes the error name the word where the type should be. In 'attr speed',
      // speed begins with a small letter and is reported, instead of being taken as the type.
      position_ = first;
      failExpecting(expected);
    }
    return {name, tokens_[first].line};
  }

  // Declarations.

  void module() {
    if (next().text != file_.name) failExpecting("'" + file_.name + "', as the file is called");
    file_.module = word("the module's name");
  }

  void declaration() {
    if (accept("namespace")) {
      // This stays in force for all following declarations until the next namespace line; it is
      // replaced, not nested.
      nameSpace_ = qualifiedWord("a namespace");
    } else if (accept("fetch")) {
      file_.nameSpace = nameSpace_;
      do file_.fetch.push_back(typeName());
      while (accept(","));
    } else if (nextIs("enum")) {
      // The branches for types only peek at the word, because newType still needs the comment
      // attached to it.
      enumeration(nullptr);
    } else if (nextIs("extern")) {
      externValue();
    } else if (nextIs("value")) {
      value();
    } else if (nextIs("entity")) {
      object(Type::Kind::entity);
    } else if (nextIs("counted")) {
      object(Type::Kind::counted);
    } else {
      failExpecting("namespace, fetch, enum, value, extern value, entity or counted");
    }
  }

  // Reads the word that begins a declaration and the type's name.
  Type& newType(Type::Kind kind, Type* enclosing = nullptr) {
    auto type = std::make_unique<Type>();
    type->kind = kind;
    type->comment = next().commentAbove;
    ++position_;
    type->line = next().line;
    type->name = word("the type's name");
    type->nameSpace = nameSpace_;
    type->enclosing = enclosing;
    std::string const& scope = enclosing ? enclosing->qualifiedName : nameSpace_;
    // An enumeration E inside an entity B of namespace A becomes A::B::E, while its nameSpace
    // stays A.
    type->qualifiedName = scope + (scope.empty() ? "" : "::") + type->name;
    // The enclosing type gets a bare pointer; ownership goes to the file's list in the next step.
    if (enclosing) enclosing->nested.push_back(type.get());
    return *file_.types.emplace_back(std::move(type));
  }

  // Looks at the token read last, so it must be called directly after the brace or word whose
  // comment is wanted.
  void addCommentBehind(Type& type) const { type.comment = joined(type.comment, last().commentBehind); }

  void enumeration(Type* enclosing) {
    Type& type = newType(Type::Kind::enumeration, enclosing);
    expect("{");
    addCommentBehind(type);
    // At least one enumerator is needed, and a comma before the closing brace fails because
    // another word must follow it.
    do type.enumerators.push_back(word("an enumerator"));
    while (accept(","));
    expect("}");
    addCommentBehind(type);
  }

  void externValue() {
    ++position_;
    if (!nextIs("value")) failExpecting("'value'");
    addCommentBehind(newType(Type::Kind::externValue));
  }

  void value() {
    Type& type = newType(Type::Kind::value);
    // The parts are optional but their order is fixed, as in 'value Share : U8 from 0 to 100 = 50
    // ordered'. Bounds and initial value are single operands, not expressions.
    if (accept(":")) type.base = typeName();
    if (accept("from")) type.lowest = {operand()};
    if (accept("to")) type.highest = {operand()};
    if (accept("=")) type.initial = {operand()};
    flags({{"ordered", &type.ordered}, {"open", &type.open}});
    if (nextIs("{"))
      body(type);
    else
      addCommentBehind(type);
  }

  void object(Type::Kind kind) {
    Type& type = newType(kind);
    if (accept(":")) type.base = typeName();
    if (kind == Type::Kind::entity) {
      flags({{"named", &type.named}});
      if (accept("key")) type.key = typeName();
      flags({{"root", &type.root}, {"factory", &type.factory}, {"creator", &type.creator}});
    }
    // Words out of order end up here: in 'root named' the check for named has passed by the time
    // root is read, so named is found where '{' should be.
    if (!nextIs("{"))
      failExpecting("'{' or another word about the type, in the order named, key, root, factory, creator");
    body(type);
  }

  // Accepts words in their order, each at most once.
  void flags(std::initializer_list<std::pair<std::string_view, bool*>> words) {
    // Every flag is written, with false when its word is absent. A word that comes too late stays
    // unread for the caller to reject.
    for (auto const& [text, flag] : words) *flag = accept(text);
  }

  // Members.

  void body(Type& type) {
    expect("{");
    addCommentBehind(type);
    // A missing '}' cannot loop forever, since at the end of the text memberRule finds no matching
    // word and throws.
    while (!accept("}")) {
      if (nextIs("enum"))
        enumeration(&type);
      else
        member(type);
    }
    addCommentBehind(type);
  }

  void member(Type& owner) {
    Member member;
    member.comment = next().commentAbove;
    member.hidden = accept("hidden");
    member.boxed = !member.hidden && accept("boxed");
    // This only looks at the word, so the position must still be moved past it below. The kind is
    // set before modifiers, which depends on it.
    MemberRule const& rule = memberRule(owner.kind, member);
    member.kind = rule.kind;
    ++position_;
    modifiers(owner, member);
    declarator(member, rule.form);
    if (isCollection(rule)) {
      member.tree = accept("tree");
      member.orNext = member.tree && accept("orNext");
      member.defaultCollection = accept("default");
    }
    if (rule.value == Value::required && !nextIs("=")) failExpecting("'='");
    if (rule.value != Value::none && !member.isReference && accept("=")) member.value = expression();
    if (mayReact(owner, member) && accept("then")) member.reactionName = word("a function");
    if (accept("@")) member.id = number();
    // Taken after all optional parts, because the comment hangs on whichever token turned out to
    // be the last.
    member.remark = last().commentBehind;
    owner.members.push_back(std::move(member));
  }

  MemberRule const& memberRule(Type::Kind owner, Member const& member) const {
    std::string expected;
    for (MemberRule const& rule : memberRules) {
      if (!mayStandIn(owner, rule)) continue;
      // After hidden only field is left, and after boxed only children, both for matching and for
      // the list in the message.
      if (member.hidden && rule.kind != Kind::field) continue;
      if (member.boxed && rule.kind != Kind::children) continue;
      if (nextIs(rule.word)) return rule;
      expected += std::string(rule.word) + ", ";
    }
    failExpecting(member.hidden || member.boxed ? expected.substr(0, expected.size() - 2)
                                                : expected + "enum or '}'");
  }

  void modifiers(Type const& owner, Member& member) {
    if (member.kind == Kind::arg || member.kind == Kind::alias) member.settable = accept("settable");
    // A settable argument cannot be a reference: in 'arg settable ref T x' the word ref stays
    // unread and fails as a type name. Const is tested afterwards because it depends on
    // isReference.
    if (member.kind == Kind::arg && owner.isEntity() && !member.settable) member.isReference = accept("ref");
    if (member.kind == Kind::ref || member.isReference) member.isConst = accept("const");
    if (member.kind == Kind::derived) member.fixed = accept("fixed");
  }

  void declarator(Member& member, Form form) {
    // With underKey the type comes last, as in 'map ports [U16] Port'; the other forms begin with
    // it, as in 'children Port ports by name'.
    if (form != Form::underKey) member.type = typeName();
    member.line = next().line;
    member.name = word("the member's name");
    if (form == Form::byOwnKey) {
      expect("by");
      member.keyName = word("the attribute that is the key");
    } else if (form == Form::underKey) {
      expect("[");
      member.key = typeName();
      expect("]");
      member.type = typeName();
    } else if (form == Form::function) {
      parameters(member);
    }
  }

  void parameters(Member& function) {
    expect("(");
    while (!accept(")")) {
      if (!function.parameters.empty()) expect(",");
      TypeName type = typeName();
      function.parameters.push_back({std::move(type), word("the parameter's name")});
    }
  }

  static bool isCollection(MemberRule const& rule) {
    // An array is written like a map but takes none of the words tree, orNext and default.
    return (rule.form == Form::byOwnKey || rule.form == Form::underKey) && rule.kind != Kind::array;
  }

  static bool mayReact(Type const& owner, Member const& member) {
    // Where this is false, 'then' is not read and fails as the start of the next member.
    return owner.isEntity() && member.isChangeable() && !member.isCollection() && !member.ownsEntities() &&
           !member.isCounter();
  }

  int number() {
    std::string const& text = next().text;
    // Six digits at most, so the largest id is 999999 and the conversion cannot overflow.
    if (text.find_first_not_of("0123456789") != text.npos || text.size() > 6)
      failExpecting("an attribute's id");
    ++position_;
    return std::stoi(text);
  }

  // Expressions.

  Expression expression() {
    // The result is a flat list without precedence: 'a + 2 * b' becomes a, then 2 with '+', then b
    // with '*'. Each operator is stored with the operand on its right, and whoever evaluates the
    // list must apply precedence.
    Expression operands = {operand()};
    while (nextIs("+") || nextIs("-") || nextIs("*")) {
      char const operation = tokens_[position_++].text[0];
      operands.push_back(operand());
      operands.back().operation = operation;
    }
    return operands;
  }

  Operand operand() {
    Operand operand;
    operand.line = next().line;
    bool const negative = accept("-");
    Token const token = next();
    // The order of the tests matters: inf, true and false are words too and must be caught before
    // a word counts as a member. A minus is accepted only before a number or inf, so '-5' is kept
    // as text with its sign and '-x' fails.
    if (token.kind == Token::Kind::number)
      operand.kind = Operand::Kind::number;
    else if (nextIs("inf"))
      operand.kind = Operand::Kind::infinity;
    else if (negative)
      failExpecting("a number");
    else if (token.kind == Token::Kind::text)
      operand.kind = Operand::Kind::text;
    else if (nextIs("true") || nextIs("false"))
      operand.kind = Operand::Kind::boolean;
    else if (token.kind == Token::Kind::word)
      operand.kind = Operand::Kind::member;
    else
      failExpecting("a value");
    ++position_;
    operand.text = (negative ? "-" : "") + token.text;
    while (operand.kind == Operand::Kind::member && accept(".")) operand.text += "." + word("a member");
    return operand;
  }

  // Being const, the list never reallocates, so references to tokens and their text stay valid
  // while the position moves on.
  std::vector<Token> const tokens_;
  size_t position_ = 0;
  std::string nameSpace_;
  File file_;
};

}  // namespace

File parse(std::string const& path, std::string const& text) { return Parser(path, text).file(); }

}  // namespace ModelCompiler
