#include "Emit.h"

#include <algorithm>
#include <fstream>
#include <iterator>
#include <set>

#include "Cpp.h"

namespace ModelCompiler {

namespace {

using Kind = Member::Kind;

bool isEntity(Type const& type) { return type.kind == Type::Kind::entity; }
bool isStored(Member const& m) {
  return m.kind != Kind::constant && m.kind != Kind::derived && m.kind != Kind::alias && m.kind != Kind::func;
}
bool isSingleReference(Member const& m) { return m.kind == Kind::ref || m.isReference; }
bool isCollection(Member const& m) { return m.kind >= Kind::children && m.kind <= Kind::array; }
bool ownsEntities(Member const& m) { return m.kind == Kind::child || m.kind == Kind::children; }
bool refersToEntities(Member const& m) {
  return isSingleReference(m) || m.kind == Kind::refs || m.kind == Kind::refmap;
}
// Told to reactors.
bool isChangeable(Member const& m) { return isStored(m) && (m.kind != Kind::arg || m.settable); }

std::string passed(Type const& type, std::string const& nameSpace) {
  return cppName(type, nameSpace) + (isPassedByValue(type) ? "" : " const&");
}

// A parameter list in its three uses.
struct Parameters {
  std::string declared, names, types;  // "U8 txLane, U8 rxLane", "txLane, rxLane", "U8, U8"

  void add(std::string const& type, std::string const& name) {
    std::string const separator = names.empty() ? "" : ", ";
    declared += separator + type + " " + name;
    names += separator + name;
    types += separator + type;
  }
};

std::string entityPointer(Member const& m, std::string const& nameSpace) {
  return "Nyx::Ptr<" + cppName(*m.type, nameSpace) + (m.isConst ? " const" : "") + ">";
}

void add(Parameters& to, Member const& argument, std::string const& nameSpace) {
  to.add(isSingleReference(argument) ? entityPointer(argument, nameSpace) + " const&"
                                     : passed(*argument.type, nameSpace),
         argument.name);
}

// What the constructor takes. `without` is left out: the name of a child that is keyed by something else.
Parameters constructorParameters(Type const& type, std::string const& nameSpace, bool withName = true) {
  Parameters all;
  for (Member const* m : type.constructorArguments)
    if (withName || m->owner->file) add(all, *m, nameSpace);
  return all;
}

// Writes the C++ of one type.
class TypeEmitter {
 public:
  explicit TypeEmitter(Type const& type) : type_(type), class_(type.name) {}

  std::string declaration() const;
  std::string definitions() const;  // the mutators of collections, which are kept out of headers
  std::string tables() const;

 private:
  std::string enumerationDeclaration(Type const& e) const;
  std::string wrapperDeclaration() const;
  std::string valueDeclaration() const;
  std::string countedDeclaration() const;
  std::string entityDeclaration() const;
  std::string reactors() const;
  std::string constructors() const;
  std::string constructorDefinition() const;
  std::string memberDeclarations(Member const& m) const;
  std::string memberDefinitions(Member const& m) const;
  std::string field(Member const& m) const;
  std::string fields() const;
  std::string attributeRow(Member const& m) const;
  std::string typeRow(Type const& t, std::string const& operations) const;

  std::string fillFor(Member const& m, std::string const& text) const;
  std::string name(Type const& t) const { return cppName(t, type_.nameSpace); }
  std::string base() const { return type_.base ? name(*type_.base) : ""; }

  Type const& type_;
  std::string const& class_;
};

// ---- Declarations

std::string TypeEmitter::enumerationDeclaration(Type const& e) const {
  std::string enumerators;
  for (std::string const& enumerator : e.enumerators)
    enumerators += (enumerators.empty() ? "" : ", ") + enumerator;
  std::string const indent = e.enclosing ? "  " : "";
  return commentLines(e.comment, indent) + fill(e.enclosing ? R"(  enum {E} : U32 { {enumerators} };
  static {E} {E}Instance(unsigned number) { return {E}(Nyx::checkedEnumerator({E}_nyxType, number)); }
  static {E} {E}Instance(Nyx::String const& name) { return {E}(Nyx::enumeratorNumber({E}_nyxType, name)); }
  static Nyx::NyxType const {E}_nyxType;
  static Nyx::NyxType const* _fwkType_{E}() { return &{E}_nyxType; }
  using {E}_GenericIf_ = Nyx::ValueView<{E}>;
)"
                                                            : R"(enum {E} : U32 { {enumerators} };
extern Nyx::NyxType const {E}_nyxType;
constexpr Nyx::NyxType const& nyxTypeOf(Nyx::Tag<{E}>) { return {E}_nyxType; }
inline Nyx::NyxType const* _fwkType_{E}() { return &{E}_nyxType; }
using {E}_GenericIf_ = Nyx::ValueView<{E}>;
inline {E} {E}Instance(unsigned number) { return {E}(Nyx::checkedEnumerator({E}_nyxType, number)); }
inline {E} {E}Instance(Nyx::String const& name) { return {E}(Nyx::enumeratorNumber({E}_nyxType, name)); }
)",
                                                {{"E", e.name}, {"enumerators", enumerators}});
}

// Of an unsigned type: 0xff for U8.
std::string highestOf(Type const& number) {
  int const bits = std::stoi(number.name.substr(1));
  return "0x" + std::string(bits / 4, 'f');
}

std::string TypeEmitter::wrapperDeclaration() const {
  Type const& held = *type_.wrapped;
  bool const isUnsigned = held.name[0] == 'U';
  std::string constants, bounds;
  for (Member const& m : type_.members) constants += memberDeclarations(m);
  auto bound = [&](Expression const& e) {
    return (e[0].kind == Operand::Kind::member ? class_ + "::" : "") + cppExpression(e, type_);
  };
  std::string const highest = !isUnsigned             ? ""
                              : type_.highest.empty() ? highestOf(held)
                                                      : cppExpression(type_.highest, type_);
  if (!type_.lowest.empty()) bounds = " < " + bound(type_.lowest) + " or";
  bounds += " > " + (type_.highest.empty() ? highest : bound(type_.highest));
  std::string const constructor = isUnsigned ? "  explicit {C}(U64 value)\n      : value_(Nyx::within(value, "
                                               "{low}, {high}, \"{C}::value{bounds} not allowed\")) {}\n"
                                             : "  explicit {C}({param} value) : value_(value) {}\n";
  return fill(
      "class {C} {\n public:\n{constants}  {C}() = default;\n" + constructor +
          R"(  {C}(Nyx::String::IteratorConst& it, Nyx::String::IteratorConst const& end) { Nyx::parse(it, end, *this); }
  {C}(Nyx::NboAttrLog::In* in, Nyx::StreamBogon) { Nyx::read(*in, *this); }

  {held} value() const { return value_; }
{hash}  bool operator==({C} const&) const = default;
{order}
  static Nyx::NyxType const nyxType;
  static Nyx::NyxType const* _fwkType() { return &nyxType; }
  using GenericIf_ = Nyx::ValueView<{C}>;

 private:
  static Nyx::NyxAttr const nyxAttributes[];
  {held} value_{{initial}};
};
)",
      {{"constants", constants},
       {"order",
        type_.ordered || held.name == "double" ? "  auto operator<=>({C} const&) const = default;\n" : ""},
       {"hash",
        type_.ordered && held.name != "double" ? "  U32 hash() const { return Nyx::hashOf(value_); }\n" : ""},
       {"param", passed(held, type_.nameSpace)},
       {"held", name(held)},
       {"low", type_.lowest.empty() ? "0" : cppExpression(type_.lowest, type_)},
       {"high", highest},
       {"bounds", bounds},
       {"initial", cppExpression(type_.initial, type_)},
       {"C", class_}});
}

std::string TypeEmitter::constructors() const {
  Parameters const all = constructorParameters(type_, type_.nameSpace);
  bool const isSingle = type_.constructorArguments.size() == 1;
  return all.names.empty()
             ? ""
             : std::string("  ") + (isSingle ? "explicit " : "") + class_ + "(" + all.declared + ");\n";
}

std::string TypeEmitter::constructorDefinition() const {
  Parameters const all = constructorParameters(type_, type_.nameSpace);
  bool const isValue = type_.kind == Type::Kind::value;
  if (all.names.empty() && isValue) return "";
  std::string initializers;
  auto add = [&](std::string const& text) { initializers += (initializers.empty() ? " : " : ", ") + text; };
  std::string forBase;
  for (Member const* m : type_.constructorArguments)
    if (m->owner != &type_) forBase += (forBase.empty() ? "" : ", ") + m->name;
  if (!forBase.empty()) add(base() + "(" + forBase + ")");
  for (Member const* m : type_.constructorArguments)
    if (m->owner == &type_) add(m->name + "_(" + m->name + ")");
  return fill("{C}::{C}({declared}){initializers} {}\n",
              {{"C", class_}, {"declared", all.declared}, {"initializers", initializers}});
}

std::string TypeEmitter::valueDeclaration() const {
  std::string members, enumerations;
  for (Type const* nested : type_.nested) enumerations += enumerationDeclaration(*nested) + "\n";
  for (Member const& m : type_.members) members += memberDeclarations(m);
  return fill(R"(class {C}{derived} {
 public:
{enumerations}  {C}() = default;
{constructors}  {C}(Nyx::String::IteratorConst& it, Nyx::String::IteratorConst const& end) { Nyx::parse(it, end, *this); }
  {C}(Nyx::NboAttrLog::In* in, Nyx::StreamBogon) { Nyx::read(*in, *this); }

{members}
  bool operator==({C} const&) const = default;
{order}
  static Nyx::NyxType const nyxType;
  static Nyx::NyxType const* _fwkType() { return &nyxType; }
  Nyx::NyxType const* fwkType() const { return &nyxType; }
  using GenericIf_ = Nyx::ValueView<{C}>;

 private:
  static Nyx::NyxAttr const nyxAttributes[];
{fields}};
)",
              {{"enumerations", enumerations},
               {"constructors", constructors()},
               {"members", members},
               {"fields", fields()},
               {"derived", type_.base ? " : public " + base() : ""},
               {"order", type_.ordered ? "  auto operator<=>({C} const&) const = default;\n" : ""},
               {"C", class_}});
}

std::string TypeEmitter::countedDeclaration() const {
  std::string members;
  for (Member const& m : type_.members) members += memberDeclarations(m);
  return fill(R"(class {C} : public {base} {
 public:
{constructors}
{members}
  static Nyx::NyxType const nyxType;
  static Nyx::NyxType const* _fwkType() { return &nyxType; }
  Nyx::NyxType const* fwkType() const override { return &nyxType; }
  using GenericIf_ = Nyx::ObjectView<{C}, {base}::GenericIf_>;

 protected:
  ~{C}() override = default;

 private:
  static Nyx::NyxAttr const nyxAttributes[];
{fields}};
)",
              {{"constructors", constructors()},
               {"members", members},
               {"fields", fields()},
               {"base", base()},
               {"C", class_}});
}

std::string TypeEmitter::reactors() const {
  std::string hooks;
  for (Member const& m : type_.members) {
    if (!isChangeable(m)) continue;
    hooks += fillFor(m, isCollection(m) ? R"(    virtual void on{X}({keyParam}) {}
    virtual void on{X}nyxImmediate() {}
    virtual void on{X}() {}
)"
                                        : "    virtual void on{X}() {}\n");
  }
  return fill(R"(  class NotifieeConst : public {base}::NotifieeConst {
   public:
    NotifieeConst() { class_ = &nyxClass; }
    static Nyx::ReactorClass const nyxClass;
    {C} const* notifier() const { return notifierAs<{C}>(); }
{hooks}  };
  class Notifiee : public NotifieeConst {
   public:
    {C}* notifier() const { return notifierAs<{C}>(); }
  };
)",
              {{"hooks", hooks}, {"base", base()}, {"C", class_}});
}

std::string TypeEmitter::entityDeclaration() const {
  std::string members, enumerations;
  for (Type const* nested : type_.nested) enumerations += enumerationDeclaration(*nested) + "\n";
  for (Member const& m : type_.members) members += memberDeclarations(m);
  std::string const constructor = constructors();
  std::string factories;
  if (type_.creator) members += "  static Nyx::Ptr<" + class_ + "> " + class_ + "Is(Nyx::Name name);\n";
  if (type_.factory)
    factories = fill("Nyx::Ptr<{C}> {factory}Factory({declared});\n",
                     {{"C", class_},
                      {"factory", uncapitalized(class_)},
                      {"declared", constructorParameters(type_, type_.nameSpace).declared}});
  return fill(R"(class {C} : public {base} {
 public:
{enumerations}{reactors}
{constructors}
{members}
  static Nyx::NyxType const nyxType;
  static Nyx::NyxType const* _fwkType() { return &nyxType; }
  Nyx::NyxType const* fwkType() const override { return &nyxType; }
  using GenericIf_ = Nyx::ObjectView<{C}, {base}::GenericIf_>;

 protected:
  ~{C}() override;

 private:
  static Nyx::NyxAttr const nyxAttributes[];
{fields}};
{factories})",
              {{"enumerations", enumerations},
               {"reactors", reactors()},
               {"constructors", constructor.empty() ? "  " + class_ + "();\n" : constructor},
               {"members", members},
               {"fields", fields()},
               {"factories", factories},
               {"base", base()},
               {"C", class_}});
}

std::string TypeEmitter::declaration() const {
  std::string const comment = type_.kind == Type::Kind::enumeration ? "" : commentLines(type_.comment, "");
  switch (type_.kind) {
    case Type::Kind::enumeration:
      return enumerationDeclaration(type_);
    case Type::Kind::wrapper:
      return comment + wrapperDeclaration();
    case Type::Kind::value: {
      std::string text = comment + valueDeclaration();
      for (Type const* nested : type_.nested)
        text +=
            fill("constexpr Nyx::NyxType const& nyxTypeOf(Nyx::Tag<{C}::{E}>) { return {C}::{E}_nyxType; }\n",
                 {{"C", class_}, {"E", nested->name}});
      return text;
    }
    case Type::Kind::counted:
      return comment + countedDeclaration();
    case Type::Kind::externValue:
      return "#include \"" +
             std::filesystem::path(type_.file->path).replace_filename(class_ + ".h").generic_string() +
             "\"\n";
    case Type::Kind::entity: {
      std::string text = comment + entityDeclaration();
      for (Type const* nested : type_.nested)
        text +=
            fill("constexpr Nyx::NyxType const& nyxTypeOf(Nyx::Tag<{C}::{E}>) { return {C}::{E}_nyxType; }\n",
                 {{"C", class_}, {"E", nested->name}});
      return text;
    }
    default:
      return "";
  }
}

// ---- Members

std::string TypeEmitter::fillFor(Member const& m, std::string const& text) const {
  Type const& t = *m.type;
  std::string const pointer = refersToEntities(m) || ownsEntities(m) ? entityPointer(m, type_.nameSpace) : "";
  std::string const result = pointer.empty() ? name(t) : pointer;
  std::string const held = ownsEntities(m)    ? "Nyx::Owned<" + name(t) + ">"
                           : !pointer.empty() ? "Nyx::Reference<" + name(t) + (m.isConst ? " const>" : ">")
                                              : result;
  std::string collection = held;
  if (m.kind == Kind::array)
    collection = "Nyx::DynArray<" + held + ">";
  else if (isCollection(m))
    collection = (m.tree ? "Nyx::RbTreeMap<" : "Nyx::HashMap<") + name(*m.key) + ", " + held + ">";
  Parameters arguments;
  if (ownsEntities(m)) {
    bool const withName = m.kind == Kind::child || !m.keyMember->owner->file;
    arguments = constructorParameters(t, type_.nameSpace, withName);
  }
  return fill(text, {{"X", capitalized(m.name)},
                     {"x", m.name},
                     {"C", class_},
                     {"id", std::to_string(m.id)},
                     {"virtual", type_.isBase ? "virtual " : ""},
                     {"T", name(t)},
                     {"result", result},
                     {"param", pointer.empty() ? passed(t, type_.nameSpace) : pointer + " const&"},
                     {"collection", collection},
                     {"key", isCollection(m) ? name(*m.key) : ""},
                     {"keyParam", isCollection(m) ? passed(*m.key, type_.nameSpace) : ""},
                     {"keyName", m.keyName},
                     {"declared", arguments.declared},
                     {"names", arguments.names},
                     {"moreNames", arguments.names.empty() ? "" : ", " + arguments.names},
                     {"formula", cppExpression(m.value, type_)},
                     {"reaction", m.reaction ? ", [this] { " + m.reaction->name + "(); }" : ""}});
}

std::string functionDeclaration(Member const& m, std::string const& scope, std::string const& nameSpace) {
  Parameters all;
  for (Parameter const& p : m.parameters) all.add(passed(*p.type, nameSpace), p.name);
  bool const hasResult = m.type->name != "void";
  return (hasResult ? cppName(*m.type, nameSpace) : "void") + " " + scope + m.name + "(" + all.declared +
         ")" + (hasResult ? " const" : "");
}

constexpr char kCollectionMembers[] = R"(  {collection} const& {x}() const { return {x}_; }
  {result} {x}({keyParam} key) const;
  {virtual}{result} {x}Del({keyParam} key);
  {result} {x}Del({collection}::Iterator const& at) { return at ? {x}Del(at.key()) : {result}(); }
  void {x}DelAll();
  {virtual}void {x}Notify({keyParam} key);
)";

std::string TypeEmitter::memberDeclarations(Member const& m) const {
  std::string text = commentLines(m.comment, "  ");
  bool const isValue = type_.kind == Type::Kind::value;
  if (isValue && isStored(m)) {
    text += fillFor(m, "  {T} {x}() const { return {x}_; }\n");
    if (m.kind == Kind::field || m.settable || type_.open)
      text += fillFor(m, "  void {x}Is({param} value) { {x}_ = value; }\n");
    return text;
  }
  if (type_.kind == Type::Kind::counted && isStored(m)) {
    text += fillFor(m, "  {T} {x}() const { return {x}_; }\n");
    if (m.kind != Kind::arg) text += fillFor(m, "  virtual void {x}Is({param} value) { {x}_ = value; }\n");
    if (m.kind == Kind::counter)
      text += fillFor(m, "  virtual void {x}Inc({param} step) { {x}_ += step; }\n");
    return text;
  }
  switch (m.kind) {
    case Kind::arg:
    case Kind::attr:
    case Kind::field:
    case Kind::counter:
    case Kind::gauge:
    case Kind::ref:
      text += fillFor(m, "  {result} {x}() const { return read({x}_); }\n");
      if (isChangeable(m))
        text += fillFor(m,
                        "  {virtual}void {x}Is({param} value) { set({x}_, value, {id}, "
                        "&NotifieeConst::on{X}{reaction}); }\n");
      if (m.kind == Kind::counter || m.kind == Kind::gauge)
        text += fillFor(
            m,
            "  {virtual}{T} {x}Inc({param} step) { return add({x}_, step, {id}, &NotifieeConst::on{X}); }\n");
      if (m.kind == Kind::gauge)
        text += fillFor(m,
                        "  {virtual}{T} {x}Dec({param} step) { return add({x}_, {T}(-step), {id}, "
                        "&NotifieeConst::on{X}); }\n");
      return text;
    case Kind::child:
      return text + fillFor(m, R"(  {result} {x}() const { return read({x}_); }
  {virtual}{result} {x}Is({declared});
  {virtual}{result} {x}Del();
)");
    case Kind::children:
      return text + fillFor(m, std::string(kCollectionMembers) + R"(  {result} new{X}({declared});
  {virtual}{result} {x}Is({declared});
)");
    case Kind::values:
      return text + fillFor(m, std::string(kCollectionMembers) + R"(  void new{X}({param} value);
  {virtual}void {x}Is({param} value);
)");
    case Kind::refs:
      return text + fillFor(m, std::string(kCollectionMembers) + "  {virtual}void {x}Is({param} value);\n");
    case Kind::map:
    case Kind::refmap:
    case Kind::gauges:
      text += fillFor(m, std::string(kCollectionMembers) + R"(  void new{X}({keyParam} key, {param} value);
  {virtual}void {x}Is({keyParam} key, {param} value);
)");
      if (m.kind == Kind::gauges)
        text += fillFor(m, R"(  {virtual}{T} {x}Inc({keyParam} key, {param} step);
  {virtual}{T} {x}Dec({keyParam} key, {param} step);
)");
      return text;
    case Kind::array:
      return text + fillFor(m, std::string(kCollectionMembers) +
                                   "  {virtual}void {x}Is({keyParam} key, {param} value);\n");
    case Kind::constant:
      return text + fillFor(m, m.type->name == "String" ? "  static constexpr char {x}[] = {formula};\n"
                                                        : "  static constexpr {T} {x} = {formula};\n");
    case Kind::derived:
      return text + fillFor(m, isEntity(type_)
                                   ? "  {T} {x}() const { return nyxAccessed(), {T}({formula}); }\n"
                                   : "  {T} {x}() const { return {T}({formula}); }\n");
    case Kind::func:
      return text + "  " + functionDeclaration(m, "", type_.nameSpace) + ";\n";
    case Kind::alias:
      return "";
  }
  return text;
}

constexpr char kCollectionDefinitions[] =
    R"({result} {C}::{x}({keyParam} key) const { return element(*this, {x}_, key); }
{result} {C}::{x}Del({keyParam} key) { return deleteElement(*this, {x}_, &{C}::{x}Notify, key); }
void {C}::{x}DelAll() {
  for (auto at = {x}_.begin(); at; ++at) {x}Del(at);
}
void {C}::{x}Notify({keyParam} key) { tell({id}, &NotifieeConst::on{X}, key); }
)";

std::string TypeEmitter::memberDefinitions(Member const& m) const {
  std::string const all = kCollectionDefinitions;
  switch (m.kind) {
    case Kind::child:
      return fillFor(m, R"({result} {C}::{x}Is({declared}) {
  return setChild(*this, {x}_, {id}, [this] { tell({id}, &NotifieeConst::on{X}); }{moreNames});
}
{result} {C}::{x}Del() {
  return deleteChild(*this, {x}_, [this] { tell({id}, &NotifieeConst::on{X}); });
}
)");
    case Kind::children:
      return fillFor(
          m, all + R"({result} {C}::new{X}({declared}) { return newChild(*this, {x}_, {id}, {names}); }
{result} {C}::{x}Is({declared}) {
  return )" + (m.boxed ? "setBoxedChild" : "setChild") +
                 R"((*this, {x}_, {id}, &{C}::{x}Notify, {names});
}
)");
    case Kind::values:
      return fillFor(m, all + R"(void {C}::new{X}({param} value) { {x}_.insert(value.{keyName}(), value); }
void {C}::{x}Is({param} value) { setElement(*this, {x}_, &{C}::{x}Notify, value.{keyName}(), value); }
)");
    case Kind::refs:
      return fillFor(m, all + R"(void {C}::{x}Is({param} value) {
  setOwnReference(*this, {x}_, &{C}::{x}Notify, "{x}", &{T}::{keyName}, value);
}
)");
    case Kind::refmap:
      return fillFor(m, all + R"(void {C}::new{X}({keyParam} key, {param} value) { {x}_.insert(key, value); }
void {C}::{x}Is({keyParam} key, {param} value) { setReference(*this, {x}_, &{C}::{x}Notify, key, value); }
)");
    case Kind::map:
    case Kind::gauges:
      return fillFor(m, all + R"(void {C}::new{X}({keyParam} key, {param} value) { {x}_.insert(key, value); }
void {C}::{x}Is({keyParam} key, {param} value) { setElement(*this, {x}_, &{C}::{x}Notify, key, value); }
)") + (m.kind == Kind::map
           ? ""
           : fillFor(
                 m,
                 R"({T} {C}::{x}Inc({keyParam} key, {param} step) { return addToElement(*this, {x}_, &{C}::{x}Notify, key, step); }
{T} {C}::{x}Dec({keyParam} key, {param} step) { return addToElement(*this, {x}_, &{C}::{x}Notify, key, {T}(-step)); }
)"));
    case Kind::array:
      return fillFor(m, all +
                            "void {C}::{x}Is({keyParam} key, {param} value) { setElement(*this, {x}_, "
                            "&{C}::{x}Notify, key, value); }\n");
    default:
      return "";
  }
}

std::string TypeEmitter::field(Member const& m) const {
  std::string const initial = m.value.empty() ? "{}" : "{" + cppExpression(m.value, type_) + "}";
  return fillFor(m, "  {collection} {x}_" +
                        (isCollection(m) || refersToEntities(m) || ownsEntities(m) ? "" : initial) + ";\n");
}

std::string TypeEmitter::fields() const {
  std::string text;
  for (Member const& m : type_.members)
    if (isStored(m)) text += field(m);
  return text;
}

std::string TypeEmitter::definitions() const {
  if (type_.kind != Type::Kind::entity && type_.kind != Type::Kind::value &&
      type_.kind != Type::Kind::counted)
    return "";
  std::string text = constructorDefinition();
  if (isEntity(type_)) text += class_ + "::~" + class_ + "() = default;\n";
  for (Member const& m : type_.members) text += memberDefinitions(m);
  Parameters const all = constructorParameters(type_, type_.nameSpace);
  if (type_.factory)
    text += fill("Nyx::Ptr<{C}> {factory}Factory({declared}) { return new {C}({names}); }\n",
                 {{"C", class_},
                  {"factory", uncapitalized(class_)},
                  {"declared", all.declared},
                  {"names", all.names}});
  if (type_.creator)
    text += fill("Nyx::Ptr<{C}> {C}::{C}Is(Nyx::Name name) { return new {C}(name); }\n", {{"C", class_}});
  return text.empty() ? "" : text + "\n";
}

// ---- Tables

std::string TypeEmitter::attributeRow(Member const& m) const {
  static char const* const kinds[] = {"value", "value",    "value",    "value",      "value", "reference",
                                      "child", "children", "values",   "references", "map",   "referenceMap",
                                      "map",   "array",    "constant", "derived",    "alias", "function"};
  std::string traits;
  auto trait = [&](bool has, char const* name) {
    if (has) traits += std::string(traits.empty() ? "" : " | ") + name;
  };
  trait(m.kind == Kind::arg, "argument");
  trait(m.settable || m.kind == Kind::field || (isChangeable(m) && isEntity(type_)) ||
            (type_.kind == Type::Kind::counted && isChangeable(m)),
        "changeable");
  trait(m.fixed, "fixed");
  trait(m.hidden, "hidden");
  trait(m.isConst, "constEntity");
  trait(m.boxed, "boxed");
  trait(m.tree || m.kind == Kind::array, "ordered");
  trait(m.defaultCollection, "defaultCollection");
  trait(type_.isBase && isChangeable(m) && type_.kind != Type::Kind::value, "virtualMutators");

  std::string row = "    {.name = \"{x}\", .id = {id}, .kind = AttrKind::" +
                    std::string(m.isReference ? "reference" : kinds[int(m.kind)]);
  if (!traits.empty()) row += ", .traits = " + traits;
  row += m.type->name == "void" ? ", .type = typeOf<void>()" : ", .type = typeOf<{T}>()";
  if (isCollection(m)) row += ", .keyType = &typeOf<{key}>()";
  if (!m.keyName.empty()) row += ", .keyAttribute = \"{keyName}\"";
  if (isStored(m)) row += ", .field = field<&{C}::{x}_>";
  if (m.kind == Kind::constant) row += ", .get = constant<{T}, {C}::{x}>";
  if (m.kind == Kind::derived || m.kind == Kind::func) row += ", .get = call<&{C}::{x}>";
  if (isChangeable(m) && type_.kind != Type::Kind::value) row += ", .set = call<&{C}::{x}Is>";
  if (m.kind == Kind::child) row += ", .remove = call<&{C}::{x}Del>";
  if (isCollection(m)) row += ", .remove = call<taking<{keyParam}>(&{C}::{x}Del)>";
  if (m.kind == Kind::alias) {
    Operand const& target = m.value.front();
    row += ", .aliasOf = {" + std::to_string(target.path[0]->id);
    if (target.path.size() > 1) row += ", " + std::to_string(target.path[1]->id);
    row += "}";
  }
  if (!m.parameters.empty()) row += ", .parameters = k" + class_ + capitalized(m.name);
  return fillFor(m, row + "},");
}

std::string TypeEmitter::typeRow(Type const& t, std::string const& operations) const {
  static char const* const kinds[] = {"builtin", "enumeration", "value",  "value",
                                      "value",   "entity",      "counted"};
  std::string text = std::string("{.kind = TypeKind::") + kinds[int(t.kind)] + ", .nameSpace = \"" +
                     t.nameSpace + "\", .longName = \"" + (t.enclosing ? t.enclosing->name + "::" : "") +
                     t.name + "\", .operations = " + operations;
  if (t.base) text += ", .base = &" + name(*t.base) + "::nyxType";
  if (!t.members.empty() || t.kind == Type::Kind::wrapper)
    text += ", .attributes = " + class_ + "::nyxAttributes";
  if (!t.enumerators.empty())
    text += ", .enumerators = k" + (t.enclosing ? t.enclosing->name : "") + t.name + "Names";
  if (t.key) text += ", .keyType = &typeOf<" + name(*t.key) + ">()";
  if (t.named) text += ", .isNamed = true";
  if (t.root) text += ", .isRoot = true";
  if (t.factory) text += ", .hasFactory = true";
  if (t.kind == Type::Kind::entity || t.kind == Type::Kind::value || t.kind == Type::Kind::wrapper) {
    std::string arguments = class_;
    for (Member const* m : t.constructorArguments)
      arguments += ", " + (isSingleReference(*m) ? entityPointer(*m, type_.nameSpace) : name(*m->type));
    if (t.kind == Type::Kind::wrapper) arguments += ", " + name(*t.wrapped);
    text += ", .make = make<" + arguments + ">";
  }
  return fill(text + "};", {});
}

std::string TypeEmitter::tables() const {
  std::string text;
  auto enumeration = [&](Type const& e, std::string const& object, std::string const& cppType) {
    std::string names;
    for (std::string const& n : e.enumerators) names += (names.empty() ? "\"" : ", \"") + n + "\"";
    text += fill("static constexpr char const* k{scope}{E}Names[] = {{names}};\n",
                 {{"scope", e.enclosing ? e.enclosing->name : ""}, {"E", e.name}, {"names", names}});
    text += "constinit NyxType const " + object + typeRow(e, "kOperations<" + cppType + ">");
  };
  if (type_.kind == Type::Kind::enumeration) {
    enumeration(type_, class_ + "_nyxType", class_);
    return text + "\n";
  }
  for (Type const* e : type_.nested)
    enumeration(*e, class_ + "::" + e->name + "_nyxType", class_ + "::" + e->name);
  if (type_.kind == Type::Kind::externValue)
    return "constinit NyxType const " + class_ + "::nyxType" + typeRow(type_, "kOperations<" + class_ + ">") +
           "\n";

  for (Member const& m : type_.members) {
    if (m.parameters.empty()) continue;
    std::string all;
    for (Parameter const& p : m.parameters)
      all += (all.empty() ? "{\"" : ", {\"") + p.name + "\", typeOf<" + name(*p.type) + ">()}";
    text += "static constexpr Parameter k" + class_ + capitalized(m.name) + "[] = {" + all + "};\n";
  }
  if (type_.kind == Type::Kind::wrapper || !type_.members.empty()) {
    text += "constinit NyxAttr const " + class_ + "::nyxAttributes[] = {\n";
    if (type_.kind == Type::Kind::wrapper)
      text += fill(
          "    {.name = \"value\", .id = 2, .kind = AttrKind::value, .traits = argument, .type = "
          "typeOf<{held}>(), .field = field<&{C}::value_>},",
          {{"held", name(*type_.wrapped)}, {"C", class_}});
    for (Member const& m : type_.members) text += attributeRow(m);
    text += "};\n";
  }
  bool const isObject = isEntity(type_) || type_.kind == Type::Kind::counted;
  std::string const operations = isObject                            ? "kReferenceOperations"
                                 : type_.kind == Type::Kind::wrapper ? "kWrappedOperations<" + class_ + ">"
                                                                     : "kOperations<" + class_ + ">";
  text += "constinit NyxType const " + class_ + "::nyxType" + typeRow(type_, operations);
  if (isEntity(type_))
    text += fill("constinit ReactorClass const {C}::NotifieeConst::nyxClass{{baseClass}, {C}::nyxType};\n",
                 {{"C", class_},
                  {"baseClass", type_.base->file ? "&" + base() + "::NotifieeConst::nyxClass" : "nullptr"}});
  return text + "\n";
}

// ---- Files

std::string headerOf(File const& file) {
  return std::filesystem::path(file.path).replace_extension(".h").generic_string();
}

// The files whose headers the header of this one needs.
std::set<std::string> includesOf(File const& file) {
  std::set<std::string> headers;
  auto use = [&](TypeName const& t) {
    if (t && t->file && t->file != &file) headers.insert(headerOf(*t->file));
  };
  for (auto const& type : file.types) {
    use(type->base);
    use(type->key);
    for (Member const& m : type->members) {
      use(m.type);
      use(m.key);
      for (Parameter const& p : m.parameters) use(p.type);
    }
  }
  return headers;
}

// Entities may refer to one another in circles.
std::string forwardDeclarations(File const& file) {
  std::string text;
  for (auto const& type : file.types)
    if (isEntity(*type)) text += "namespace " + type->nameSpace + " { class " + type->name + "; }\n";
  return text + (text.empty() ? "" : "\n");
}

// Calls `emit` for each type of the file that stands in no other, and opens and closes their namespaces.
template <class Emit>
std::string inNamespaces(Model const& model, File const& file, std::string const& opening, Emit emit) {
  std::string text, open;
  auto close = [&] {
    if (!open.empty()) text += "}  // namespace " + open + "\n\n";
  };
  for (Type const* type : model.definitionOrder) {
    if (type->file != &file) continue;
    std::string const part = emit(TypeEmitter(*type));
    if (part.empty()) continue;
    if (part.starts_with("#include")) {
      close();
      open.clear();
    } else if (type->nameSpace != open || text.empty()) {
      close();
      open = type->nameSpace;
      if (!open.empty()) text += "namespace " + open + " {\n";
      text += opening + "\n";
    }
    text += part;
  }
  close();
  return text;
}

void writeIfChanged(std::filesystem::path const& path, std::string const& text) {
  std::ifstream old(path);
  if (old && std::string(std::istreambuf_iterator<char>(old), {}) == text) return;
  std::filesystem::create_directories(path.parent_path());
  if (!(std::ofstream(path) << text)) throw std::runtime_error(path.string() + ": cannot be written");
}

// The name of a type's constant table entry.
std::string typeObject(Type const& type) {
  std::string const separator = type.kind == Type::Kind::enumeration ? "_" : "::";
  return type.qualifiedName + separator + "nyxType";
}

std::string typeObjects(std::string const& array, std::vector<Type const*> const& types) {
  std::string objects;
  for (Type const* t : types) objects += (objects.empty() ? "&" : ", &") + typeObject(*t);
  return fill("static constexpr NyxType const* {array}[] = {{objects}};\n",
              {{"array", array}, {"objects", objects}});
}

// What the framework's list of modules refers to.
std::string moduleTable(File const& file) {
  std::vector<Type const*> types, fetched;
  for (auto const& t : file.types) types.push_back(t.get());
  for (TypeName const& t : file.fetch) fetched.push_back(t.type);
  return typeObjects("kTypes", types) + (fetched.empty() ? "" : typeObjects("kFetched", fetched)) +
         fill(R"(namespace Nyx::Modules {
extern Module const {name};
constinit Module const {name}{"{name}", kTypes, {fetched}};
}
)",
              {{"name", std::filesystem::path(file.path).stem().string()},
               {"fetched", fetched.empty() ? "{}" : "kFetched"}});
}

void emitFile(Model const& model, File const& file, std::filesystem::path const& out) {
  std::string const header = headerOf(file);
  std::string const origin = "// Made from " + file.path + ".\n";
  std::string includes;
  for (std::string const& h : includesOf(file)) includes += "#include \"" + h + "\"\n";
  writeIfChanged(
      out / header,
      commentLines(file.comment, "") + origin + "#pragma once\n\n#include <limits>\n\n" + includes +
          "#include \"nyx/Model.h\"\n\n" + forwardDeclarations(file) +
          inNamespaces(
              model, file,
              "using Nyx::operator<<, Nyx::sequenceToValue, Nyx::stringValue, Nyx::valueToStrep;\n",
              [](TypeEmitter const& t) { return t.declaration().empty() ? "" : t.declaration() + "\n"; }));
  std::filesystem::path const stem = out / std::filesystem::path(header).replace_extension();
  writeIfChanged(stem.string() + ".cc",
                 origin + "#include \"" + header + "\"\n\n#include \"nyx/Mutators.h\"\n\n" +
                     inNamespaces(model, file, "", [](TypeEmitter const& t) { return t.definitions(); }));
  writeIfChanged(
      stem.string() + "Tables.cc",
      origin + "#include \"" + header + "\"\n#include \"nyx/Tables.h\"\n\nusing namespace Nyx;\n\n" +
          inNamespaces(model, file, "", [](TypeEmitter const& t) { return t.tables(); }) + moduleTable(file));
}

}  // namespace

void emit(Model const& model, std::filesystem::path const& out) {
  for (File const& file : model.files) emitFile(model, file, out);
}

}  // namespace ModelCompiler
