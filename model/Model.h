// The data model as the compiler knows it. The parser fills in what the files say, check() what follows
// from it: each TypeName then leads to its type, and everything marked "checked" below is set.
#pragma once

#include <memory>
#include <set>
#include <stdexcept>
#include <string>
#include <vector>

namespace ModelCompiler {

struct File;
struct Member;
struct Type;

// A type's name as a file writes it. Once checked, it is used like a pointer to that type.
struct TypeName {
  std::string text;
  int line = 0;
  Type const* type = nullptr;

  explicit operator bool() const { return type != nullptr; }
  Type const& operator*() const { return *type; }
  Type const* operator->() const { return type; }
};

struct Operand {
  enum class Kind { number, infinity, boolean, text, enumerator, member };

  char operation = 0;  // '+', '-' or '*' before it, 0 before the first
  Kind kind = Kind::number;
  std::string text;  // as written: "-40.0", "0xff", "-inf", "\"Default\"", "key.unit"
  int line = 0;

  // Checked.
  Type const* enumeration = nullptr;  // of an enumerator
  // Of a member: the way to it, each one a member of the type of the one before. The first belongs to the
  // type that the expression stands in, or is a constant of another (`path.front()->owner`).
  std::vector<Member const*> path;
};

// Operands from left to right, with the precedence that C++ gives their operations. Empty: none was written.
using Expression = std::vector<Operand>;

struct Parameter {
  TypeName type;
  std::string name;
};

struct Member {
  enum class Kind {
    arg,
    attr,
    field,
    counter,
    gauge,
    ref,
    child,
    children,
    values,
    refs,
    map,
    refmap,
    gauges,
    array,
    constant,
    derived,
    alias,
    func
  };

  Kind kind = Kind::attr;
  std::string name;
  std::string comment;  // above it, lines without their slashes
  std::string remark;   // behind it
  int line = 0;

  TypeName type;             // of the value; of one element, in a collection; of the result, in a function
  TypeName key;              // of a collection
  bool isReference = false;  // `arg ref`
  bool isConst = false;      // a reference to const
  bool settable = false;     // `arg settable`, `alias settable`
  bool hidden = false;
  bool boxed = false;
  bool tree = false;
  bool orNext = false;
  bool defaultCollection = false;
  bool fixed = false;                 // a derived value that never changes
  Expression value;                   // default, constant, formula or what an alias stands for
  std::string keyName;                // `by f`
  std::string reactionName;           // `then f`
  std::vector<Parameter> parameters;  // of a function
  int id = -1;                        // written as @n; once checked, every member has its own

  // Checked.
  Type const* owner = nullptr;
  Member const* reaction = nullptr;  // the function that a mutator calls after storing

  // What follows from the kind. All but constants, derived values, aliases and functions lie in the object.
  bool isStored() const { return kind < Kind::constant; }
  bool isCollection() const { return Kind::children <= kind && kind <= Kind::array; }
  bool isCounter() const { return kind == Kind::counter || kind == Kind::gauge || kind == Kind::gauges; }
  bool ownsEntities() const { return kind == Kind::child || kind == Kind::children; }
  bool refersToEntities() const {
    return isReference || kind == Kind::ref || kind == Kind::refs || kind == Kind::refmap;
  }
  bool holdsEntities() const { return ownsEntities() || refersToEntities(); }
  // Has a mutator. In an entity, reactors are told of it.
  bool isChangeable() const { return isStored() && (kind != Kind::arg || settable); }
};

struct Type {
  enum class Kind {
    builtin,
    enumeration,
    value,
    wrapper,  // a value that is one builtin value, perhaps within bounds: `value U4 : U8 from 0 to 0x0f`
    externValue,
    entity,
    counted
  };

  Kind kind = Kind::builtin;
  std::string name;
  std::string nameSpace;  // "Hardware::Diradu", empty for the global one
  std::string qualifiedName;
  std::string comment;  // lines without their slashes
  int line = 0;
  File const* file = nullptr;       // checked; null for what the framework brings along
  Type const* enclosing = nullptr;  // the class that an enumeration is nested in

  TypeName base;  // the base class; every entity has one once checked
  TypeName key;
  bool named = false;
  bool root = false;
  bool factory = false;
  bool creator = false;
  bool ordered = false;
  bool open = false;

  TypeName wrapped;  // of a wrapper: the builtin type, its bounds and what it starts as
  Expression lowest;
  Expression highest;
  Expression initial;

  std::vector<std::string> enumerators;
  std::vector<Member> members;
  std::vector<Type const*> nested;

  // Checked.
  bool isBase = false;  // another type derives from it, so its mutators are virtual
  std::vector<Member const*> constructorArguments;  // the name, the base's, its own
  std::vector<Type const*> needs;                   // must be complete before this one can be defined

  bool isEntity() const { return kind == Kind::entity; }
  bool isObject() const { return kind == Kind::entity || kind == Kind::counted; }
  bool isText() const { return qualifiedName == "Nyx::String" || qualifiedName == "Nyx::Name"; }
  // A value of any kind, from a number to a class.
  bool isValue() const { return !isObject() && name != "void"; }
};

struct File {
  std::string path;
  std::string name;  // without folder and ending: the module's
  std::string comment;
  std::string module;           // empty: its types belong to the platform
  std::string nameSpace;        // where the names in `fetch` are looked up
  std::vector<TypeName> fetch;  // types whose objects the registration asks for, in this order
  // In order of registration: a nested type stands behind its class.
  std::vector<std::unique_ptr<Type>> types;

  // Checked.
  std::set<File const*> uses;  // those whose types it names
};

struct Model {
  std::vector<File> files;
  std::vector<std::unique_ptr<Type>> builtins;  // U8 to void, Nyx::PtrInterface, Nyx::Entity
  // As in the files, but each file and type behind those that it needs. Without nested types.
  std::vector<Type const*> definitionOrder;
};

// What is wrong in a model file, as "file:line: text".
struct ModelError : std::runtime_error {
  ModelError(std::string const& file, int line, std::string const& text)
      : std::runtime_error(file + ":" + std::to_string(line) + ": " + text) {}
};

}  // namespace ModelCompiler
