/*
 * Checks parsed model files and completes them into a model from which code can be generated. It
 * runs in passes over all types, and each pass relies on those before it: names are collected
 * first, then bases, members, ids and constructor arguments are worked out, and at last files and
 * types are put in an order where whatever is needed comes first. Names in the files are turned
 * into pointers to types on the way. The first thing found wrong raises a ModelError with file and
 * line, so no partly checked model is handed out.
 */
#include "Check.h"

#include <algorithm>
#include <cctype>
#include <functional>
#include <map>
#include <set>
#include <sstream>
#include <string_view>
#include <utility>

#include "Cpp.h"
#include "Expressions.h"
#include "Names.h"
#include "Spelling.h"

namespace ModelCompiler {
namespace {

using Kind = Member::Kind;

// Takes the path from the file of the type, so it may only be called for types that addNames has
// already given one.
[[noreturn]] void fail(Type const& type, int line, std::string const& text) {
  throw ModelError(type.file->path, line, text);
}

// A type behind its bases.
std::vector<Type const*> lineage(Type const& type) {
  std::vector<Type const*> levels;
  // Each base goes in at the front, so C derived from B derived from A gives A, B, C. Bases in a
  // circle would never end here, which is why checkBase has to run before the first call.
  for (Type const* level = &type; level; level = level->base.type) levels.insert(levels.begin(), level);
  return levels;
}

// Builtin types and enumerations have an order by themselves. All others have one only if they are
// marked as ordered.
bool isOrdered(Type const& type) {
  return type.kind == Type::Kind::builtin || type.kind == Type::Kind::enumeration || type.ordered;
}

// A wrapper is hashed like the type inside it. A value type needs a member 'hash' that is a whole
// number, and of the rest only double is left out. A wrapper around double is therefore not hashed
// either.
bool isHashed(Type const& type) {
  if (type.kind == Type::Kind::wrapper) return isHashed(*type.wrapped);
  Member const* hash = findMember(type, "hash");
  return type.kind == Type::Kind::value ? hash && isWholeNumber(*hash->type) : type.name != "double";
}

// What a type declares beside itself, as C++ does with enumerators.
std::vector<std::string> namesBeside(Type const& type) {
  // An enumeration Color with red and blue declares red, blue and ColorInstance. A type DpllDir
  // with a factory declares dpllDirFactory.
  std::vector<std::string> names = type.enumerators;
  if (type.kind == Type::Kind::enumeration) names.push_back(type.name + "Instance");
  if (type.factory) names.push_back(uncapitalized(type.name) + "Factory");
  return names;
}

// Where that is: "Hardware::Diradu::", say.
std::string scopeOf(Type const& type) {
  return type.qualifiedName.substr(0, type.qualifiedName.size() - type.name.size());
}

// The names that a member takes in its C++ class.
std::vector<std::string> namesInClass(Member const& m) {
  // Reads the owner of the member, which resolveMembers sets. In an open type, a stored member has
  // an assigning name even if it is not changeable.
  bool const isCollection = m.isCollection(),
             isAssigned = m.isChangeable() || (m.isStored() && m.owner->open);
  struct {
    bool has;
    char const* end;
  } const all[] = {
      {true, ""},
      {m.isStored(), "_"},
      {isAssigned, "Is"},
      {isCollection || m.ownsEntities(), "Del"},
      {isCollection, "DelAll"},
      {isCollection, "Notify"},
      {m.isCounter(), "Inc"},
      {m.isCounter() && m.kind != Kind::counter, "Dec"},
  };
  std::vector<std::string> names;
  // A changeable collection 'port' takes port, port_, portIs, portDel, portDelAll and portNotify,
  // and below also newPort and PortCollection. A model may use none of these for another member.
  for (auto const& name : all)
    if (name.has) names.push_back(m.name + name.end);
  if (isCollection) {
    names.push_back("new" + capitalized(m.name));
    names.push_back(capitalized(m.name) + "Collection");
  }
  return names;
}

// The key is passed on even if the member has none, so f must cope with a name that has no type.
template <class F>
void eachTypeOf(Member const& member, F f) {
  f(member.type);
  f(member.key);
  for (Parameter const& parameter : member.parameters) f(parameter.type);
}

class Checker {
 public:
  // The lookup of names is built on the builtin types of the model, so model_ must be declared
  // before names_. The list of types holds plain pointers, while the files own the types.
  explicit Checker(std::vector<File> files) : names_(model_.builtins) {
    model_.files = std::move(files);
    for (File& file : model_.files)
      for (auto& type : file.types) types_.push_back(type.get());
  }

  Model check() {
    // All files add their names before any name is looked up, so a model may use types of files
    // that come later.
    for (File& file : model_.files) addNames(file);
    for (Type* type : types_) checkTypeName(*type);
    for (Type* type : types_) resolveBase(*type);
    for (Type* type : types_) checkBase(*type);
    // Needs the bases of all types, so it cannot be part of the loop before it.
    for (Type* type : types_) type->isBase = bases_.count(type) > 0;
    for (Type* type : types_) resolveMembers(*type);
    for (Type* type : types_) checkMemberNames(*type);
    for (Type* type : types_) numberMembers(*type);
    // Has to be done for all types before members are checked, since a collection looks at the
    // constructor arguments of its elements.
    for (Type* type : types_) collectConstructorArguments(*type);
    for (Type* type : types_)
      for (Member& member : type->members) checkMember(*type, member);
    for (File& file : model_.files) resolveFetch(file);
    for (Type* type : types_) collectNeeds(*type);
    for (File& file : model_.files) define(file);
    // Goes by the definition order, so a type's turn comes after those that it needs.
    for (Type const* type : model_.definitionOrder) checkExpressions(const_cast<Type&>(*type));
    // Moves the model out, so a Checker can be used for one call only.
    return std::move(model_);
  }

 private:
  // Names.

  void addNames(File const& file) {
    // Modules are told apart by file name and not by path, so two files of one name clash even in
    // different directories.
    if (!modules_.insert(file.name).second)
      throw ModelError(file.path, 1,
                       "there is a module '" + file.name + "' already, expected another file name");
    for (auto& type : file.types) {
      type->file = &file;
      if (!names_.add(*type))
        fail(*type, type->line,
             "there is a type '" + type->qualifiedName + "' already, expected another name");
      for (std::string const& name : namesBeside(*type)) {
        // The scope is part of the key: two enumerations in one namespace cannot both have 'red',
        // while in two namespaces they can.
        auto const [known, isNew] = besideTypes_.emplace(scopeOf(*type) + name, type.get());
        if (!isNew)
          fail(*type, type->line,
               "'" + name + "' belongs to " + known->second->name + " already, expected another name");
      }
    }
  }

  void checkTypeName(Type const& type) const {
    checkCapitalized(type, type.name, "a type");
    std::istringstream nameSpaces(type.nameSpace);
    // Splitting "Hardware::Diradu" at each colon gives "Hardware", an empty word and "Diradu". The
    // empty one is skipped.
    for (std::string word; std::getline(nameSpaces, word, ':');)
      if (!word.empty()) checkCapitalized(type, word, "a namespace");
    if (names_.isNameSpace(type.qualifiedName))
      fail(type, type.line, "'" + type.name + "' is a namespace already, expected another name");
    // For a nested type the search starts at the type around it, since that is where its
    // enumerators stand.
    for (std::string const& name : namesBeside(type))
      if (names_.find(name, type.enclosing ? *type.enclosing : type) ||
          names_.isNameSpace(scopeOf(type) + name))
        fail(type, type.line, "'" + name + "' is a type or a namespace already, expected another name");
    checkEnumerators(type);
  }

  static void checkEnumerators(Type const& type) {
    for (std::string const& name : type.enumerators)
      refuse(type, type.line, wrongInSmall(name, "an enumerator"));
    if (!type.enumerators.empty() && scopeOf(type).empty())
      fail(
          type, type.line,
          type.name + " stands in no namespace, expected one, since C has functions called like enumerators");
  }

  // Of a type or a namespace.
  void checkCapitalized(Type const& type, std::string const& name, std::string const& what) const {
    refuse(type, type.line, wrongInCapitalized(name, what));
    // Looks from the outermost scope, so no type or namespace can take the name of a builtin
    // number such as U8.
    Type const* number = names_.find(name, "");
    if (number && isWholeNumber(*number))
      fail(type, type.line, "'" + name + "' is a type already, expected another name");
  }

  // An empty text means that nothing is wrong. The functions that judge spelling can thus be
  // passed in directly.
  static void refuse(Type const& type, int line, std::string const& whatIsWrong) {
    if (!whatIsWrong.empty()) fail(type, line, whatIsWrong);
  }

  void resolve(TypeName& name, Type const& user) const {
    name.type = names_.find(name.text, user);
    if (!name)
      fail(user, name.line,
           "type '" + name.text +
               "' is unknown, expected one that a model file declares, U8 to U64, S8 to S64, bool, double, "
               "String or Name");
  }

  // Bases.

  void resolveBase(Type& type) {
    if (!type.base.text.empty()) {
      // The search starts at the namespace and not at the type itself, unlike that for the types
      // of members.
      type.base.type = names_.find(type.base.text, type.nameSpace);
      if (!type.base)
        fail(type, type.base.line, "base '" + type.base.text + "' is unknown, expected a declared type");
      if (type.base->kind == Type::Kind::builtin) {
        type.kind = Type::Kind::wrapper;
        // The builtin type moves from base to wrapped and leaves the base empty. From here on a
        // wrapper counts as a type without a base, and lineage() ends at it.
        type.wrapped = std::exchange(type.base, {});
        type.ordered |= type.wrapped->name == "double";  // measures are compared, keys or not
        addValue(type);
      }
    } else if (type.kind == Type::Kind::entity) {
      // An entity that names no base gets the framework's entity, so each lineage of entities
      // starts there. The same goes for counted types below.
      type.base.type = names_.entity();
    } else if (type.kind == Type::Kind::counted) {
      type.base.type = names_.counted();
    }
  }

  static void addValue(Type& wrapper) {
    Member value;
    value.kind = Kind::arg;
    value.name = "value";
    value.line = wrapper.line;
    value.type = wrapper.wrapped;
    // The value goes to the front, where checkMemberType expects the only stored member that a
    // wrapper may have.
    wrapper.members.insert(wrapper.members.begin(), value);
  }

  void checkBase(Type& type) {
    std::set<Type const*> levels;
    for (Type const* level = &type; level; level = level->base.type)
      if (!levels.insert(level).second)
        fail(*level, level->line, level->name + " derives from itself, expected another base");
    bool const isBounded = !type.lowest.empty() || !type.highest.empty() || !type.initial.empty();
    if (isBounded && type.kind != Type::Kind::wrapper)
      fail(type, type.line, type.name + " has bounds or a default, expected them only behind a builtin base");
    // A default may stand behind other builtin types too, but limits only behind unsigned ones: U8
    // with a highest value passes, S8 with one does not.
    if (isBounded && type.wrapped->name[0] != 'U' && !(type.lowest.empty() && type.highest.empty()))
      fail(type, type.line, type.name + " has bounds, expected them only behind U8, U16, U32 or U64");
    if (!type.base) return;
    if (type.base->kind != type.kind)
      fail(type, type.base.line,
           "'" + type.base.text + "' is of another kind than " + type.name + ", expected the same");
    // The framework's own bases come from no file, so the rules on order and names hold only
    // between types of the model. Nor are such bases entered in bases_.
    if (!type.base->file) return;
    if (type.ordered && !type.base->ordered)
      fail(type, type.base.line,
           "'" + type.base.text + "' has no order, expected it ordered like " + type.name);
    if (type.base->named != type.named)
      fail(type, type.line,
           type.name + (type.named ? " is named" : " is not named") + ", expected the same as its base " +
               type.base->name);
    bases_.insert(type.base.type);
  }

  // Members.

  void resolveMembers(Type& type) {
    if (!type.key.text.empty()) {
      resolve(type.key, type);
      if (!type.key->isValue())
        fail(type, type.key.line,
             "'" + type.key.text + "' is no value, expected one as the key of " + type.name);
    }
    for (Member& member : type.members) {
      // The owner is needed as soon as the names of members are checked, since namesInClass reads
      // it.
      member.owner = &type;
      resolve(member.type, type);
      if (!member.key.text.empty()) resolve(member.key, type);
      for (Parameter& parameter : member.parameters) resolve(parameter.type, type);
    }
  }

  using Owners = std::map<std::string, Type const*>;  // of the names that a class has

  void checkMemberNames(Type const& type) {
    Owners owners;
    for (Type const* level : lineage(type)) {
      auto const take = [&](std::string const& name, int line) {
        // The first owner of a name stays in the map. A clash between two levels further up is
        // passed over here, since it is reported when that base is checked itself.
        if (!owners.emplace(name, level).second && level == &type) failTaken(type, line, name, owners);
      };
      if (level->kind == Type::Kind::wrapper) take("hash", level->line);
      for (Type const* enumeration : level->nested) {
        take(enumeration->name, enumeration->line);
        // Enumerators of a nested enumeration are names of the class around it, so a member cannot
        // be called like one of them.
        for (std::string const& enumerator : enumeration->enumerators) take(enumerator, enumeration->line);
      }
      for (Member const& member : level->members)
        for (std::string const& name : namesInClass(member)) take(name, member.line);
    }
    if (owners.count(type.name)) failTaken(type, type.line, type.name, owners);
    for (Member const& member : type.members) {
      checkMemberName(type, member);
      // Comes after the names of all levels are known, since an inherited name can hide a type as
      // well.
      eachTypeOf(member, [&](TypeName const& used) { checkHidden(type, used, owners); });
    }
  }

  [[noreturn]] static void failTaken(Type const& type, int line, std::string const& name,
                                     Owners const& owners) {
    fail(type, line,
         "'" + name + "' is a member of " + owners.at(name)->name + " already, expected another name");
  }

  // In a class that has such a name itself, it would not mean the type.
  static void checkHidden(Type const& type, TypeName const& used, Owners const& owners) {
    // A type nested in this class is meant to be found under its own name there, so it hides
    // nothing.
    if (!used || used->enclosing == &type) return;
    std::string const name = cppName(*used, type);
    // Only the first word counts: for "Hardware::SensorId" it is "Hardware". A name without colons
    // is taken whole.
    std::string const firstWord = name.substr(0, name.find("::"));
    if (owners.count(firstWord)) failTaken(type, used.line, firstWord, owners);
  }

  static void checkMemberName(Type const& type, Member const& member) {
    refuse(type, member.line, wrongInSmall(member.name, "a member"));
    std::set<std::string> parameters;
    for (Parameter const& parameter : member.parameters) {
      refuse(type, parameter.type.line, wrongInSmall(parameter.name, "a parameter"));
      if (!parameters.insert(parameter.name).second)
        fail(type, parameter.type.line,
             "'" + parameter.name + "' is a parameter of " + member.name + " already, expected another name");
    }
  }

  // Each step down from the first type has 128 ids of its own, of which the framework keeps two.
  void numberMembers(Type& type) {
    // A type at the first level has the ids 2 to 129, one at the second 130 to 257, so ids of a
    // type and its bases never meet.
    int const firstId = 128 * (static_cast<int>(lineage(type).size()) - 1);
    int next = firstId + 2;
    for (Member& member : type.members) {
      // Reached when the member before took the last id, so there is none left even for a member
      // that brings its own.
      if (next == firstId + 130)
        fail(type, member.line, "'" + member.name + "' finds no id, expected at most 128 members in a type");
      // A negative id means that the model gives none, and the member gets the next free one.
      if (member.id < 0) member.id = next;
      // Given ids may leave gaps but must rise with the order of the members. After a member with
      // id 140, the next one without an id gets 141.
      if (member.id < next || member.id >= firstId + 130)
        fail(type, member.line,
             "'" + member.name + "' has the id " + std::to_string(member.id) + ", expected one from " +
                 std::to_string(next) + " to " + std::to_string(firstId + 129));
      next = member.id + 1;
    }
  }

  void collectConstructorArguments(Type& type) {
    for (Type const* level : lineage(type))
      for (Member const& member : level->members)
        if (member.kind == Kind::arg && (level != names_.entity() || type.named))
          type.constructorArguments.push_back(&member);
    // A named type has its name as the first argument, so more than one argument means that
    // something else is needed to make it.
    if (type.root && (!type.named || type.constructorArguments.size() > 1))
      fail(type, type.line, type.name + " cannot be a root, expected one that is made from its name alone");
  }

  void checkMember(Type const& type, Member& member) {
    checkMemberType(type, member);
    // Comes before the check of the key type, because it is what fills in the key of a collection
    // that names an attribute.
    if (!member.keyName.empty()) findKey(type, member);
    if (member.boxed) checkBoxed(type, member);
    if (member.key) checkKeyType(type, member);
    auto const& members = type.members;
    // Counts over all members, so with two default collections the first of them is already
    // reported.
    if (member.defaultCollection &&
        std::count_if(members.begin(), members.end(), std::mem_fn(&Member::defaultCollection)) > 1)
      fail(type, member.line, "'" + member.name + "' is not the only default collection, expected one");
    if (!member.reactionName.empty()) findReaction(type, member);
  }

  void checkMemberType(Type const& type, Member const& member) {
    // Members that hold entities follow only the rules in this block. Those below are for values.
    if (member.holdsEntities()) {
      if (member.type->kind != Type::Kind::entity)
        fail(type, member.type.line,
             "'" + member.type.text + "' is no entity, expected one for " + member.name);
      // The framework's entities have no file. A member may refer to them but not own them.
      if (member.ownsEntities() && !member.type->file)
        fail(type, member.type.line,
             "'" + member.type.text + "' can only be referred to, expected a type of a model file for " +
                 member.name);
      return;
    }
    bool const isVoidFunction = member.kind == Kind::func && member.type->name == "void";
    if (!isVoidFunction && !member.type->isValue())
      fail(type, member.type.line, "'" + member.type.text + "' is no value, expected one for " + member.name);
    for (Parameter const& parameter : member.parameters)
      if (!parameter.type->isValue())
        fail(type, parameter.type.line,
             "'" + parameter.type.text + "' is no value, expected one for " + parameter.name);
    // Counted types are the exception and may store such a value.
    if (member.isStored() && type.kind != Type::Kind::counted && member.type->kind == Type::Kind::externValue)
      fail(type, member.type.line,
           "'" + member.type.text + "' has fields that no log knows, expected another type for " +
               member.name);
    bool const isPlain =
        member.type->kind == Type::Kind::builtin || member.type->kind == Type::Kind::enumeration;
    if (member.kind == Kind::constant && !isPlain)
      fail(type, member.type.line,
           "'" + member.type.text + "' cannot be constant, expected a builtin type or an enumeration for " +
               member.name);
    if (member.isCounter() && !isWholeNumber(*member.type))
      fail(type, member.type.line,
           "'" + member.type.text + "' cannot count, expected a whole number for " + member.name);
    if (member.kind == Kind::array && !isWholeNumber(*member.type) && member.type->name != "double")
      fail(type, member.type.line,
           "'" + member.type.text + "' cannot be in an array, expected a number for " + member.name);
    // An ordered type is compared by its stored members, so each of them needs an order too.
    if (type.ordered && member.isStored() && !isOrdered(*member.type))
      fail(type, member.type.line,
           "'" + member.type.text + "' has no order, expected an ordered type for " + member.name);
    // The value that addValue put in front is all that a wrapper stores. Its address tells it from
    // the others.
    if (type.kind == Type::Kind::wrapper && member.isStored() && &member != &type.members.front())
      fail(type, member.line,
           type.name + " has no room for '" + member.name + "', expected only constants and functions");
  }

  void findKey(Type const& type, Member& collection) {
    Type const& element = *collection.type;
    Member const* key = findMember(element, collection.keyName);
    // The name is the attribute that the framework's entity declares itself. It can be the key
    // only if the elements are named.
    bool const isName = key && key->owner == names_.entity();
    if (!key || !key->isStored() || key->holdsEntities() || key->key || (isName && !element.named))
      fail(type, collection.line,
           element.name + " has no attribute '" + collection.keyName + "', expected one that is the key of " +
               collection.name);
    if (collection.kind == Kind::children && !isName) {
      auto const& arguments = element.constructorArguments;
      // The name, if there is one, stands at index 0, so the key is expected behind it. With the
      // arguments name, id and mode, only id can be the key. The size is compared first so that
      // the index stays within the list.
      size_t const first = element.named ? 1 : 0;
      if (arguments.size() <= first || arguments[first] != key)
        fail(type, collection.line,
             "'" + collection.keyName + "' cannot be the key of " + collection.name +
                 ", expected the first constructor argument of " + element.name +
                 (element.named ? " after its name" : ""));
    }
    // The collection would still hold the element under its old key after a change. Elements that
    // are values are not held to this.
    if (element.isEntity() && key->isChangeable())
      fail(type, collection.line,
           "'" + collection.keyName + "' may change, expected what never does as the key of " +
               collection.name);
    // The collection takes over the type of the attribute, so later passes treat it like one whose
    // key type was written out.
    collection.key = key->type;
  }

  // A present one would not get the new values.
  static void checkBoxed(Type const& type, Member const& children) {
    for (Member const* argument : children.type->constructorArguments)
      if (argument->settable)
        fail(type, children.line,
             "'" + argument->name + "' may change, expected constructor arguments that never do for boxed " +
                 children.name);
  }

  void checkKeyType(Type const& type, Member const& collection) {
    Type const& key = *collection.key;
    std::string const start = key.name + " cannot be the key of " + collection.name + ", expected ";
    if (collection.kind == Kind::array && key.name != "U8") fail(type, collection.line, start + "U8");
    if (!key.isValue() || !isOrdered(key)) fail(type, collection.line, start + "an ordered type");
    // A wrapper around double shows the difference: resolveBase makes it ordered, but it has no
    // hash, so it can be the key of a tree only.
    if (!collection.tree && !isHashed(key))
      fail(type, collection.line, start + "a type with a whole number 'hash', or a tree");
  }

  void findReaction(Type const& type, Member& member) {
    // Finds the function by name. It must return void and take nothing, since a change brings no
    // arguments with it.
    member.reaction = findMember(type, member.reactionName);
    if (!member.reaction || member.reaction->kind != Kind::func || member.reaction->type->name != "void" ||
        !member.reaction->parameters.empty())
      fail(type, member.line,
           "there is no function '" + member.reactionName + "', expected 'func void " + member.reactionName +
               "()' in " + type.name);
  }

  // Registration.

  void resolveFetch(File& file) {
    std::set<Type const*> fetched;
    for (TypeName& name : file.fetch) {
      name.type = names_.find(name.text, file.nameSpace);
      if (!name)
        throw ModelError(file.path, name.line, "type '" + name.text + "' is unknown, expected one to fetch");
      // Compares types and not texts, so two spellings of one type count as a repetition.
      if (!fetched.insert(name.type).second)
        throw ModelError(file.path, name.line,
                         "'" + name.text + "' is fetched already, expected each type once");
    }
    // Only a file with a module has to fetch each of its types. In others, the names to fetch are
    // resolved and nothing more is asked.
    if (file.module.empty()) return;
    for (auto const& type : file.types)
      if (!fetched.count(type.get()))
        fail(*type, type->line,
             cppName(*type, *type) + " is not fetched, expected it in the list behind 'fetch'");
  }

  // Order.

  void collectNeeds(Type& type) {
    auto need = [&](TypeName const& name, bool isHeld) {
      if (!name || !name->file) return;
      // A nested type is defined within the one around it, so the outer type is what must come
      // first.
      Type const* needed = name->enclosing ? name->enclosing : name.type;
      // A type may mention itself, as in a function that returns it. If it holds itself by value,
      // the need is kept, and define() later finds the circle.
      bool const isOwn = needed == &type && (name->enclosing || !isHeld);
      if (!isOwn && !std::count(type.needs.begin(), type.needs.end(), needed)) type.needs.push_back(needed);
    };
    need(type.base, true);
    need(type.key, false);
    for (Member const& member : type.members) {
      // Entities are held by reference, so their types need not be defined before. This lets two
      // entities refer to each other.
      if (!member.holdsEntities()) need(member.type, member.isStored());
      need(member.key, true);
      for (Parameter const& parameter : member.parameters) need(parameter.type, false);
    }
  }

  // Each file becomes a header, and headers cannot include one another in a circle.
  void define(File& file) {
    // A file is entered before its work is done. Whether it is finished or still waiting is told
    // by filesBeingDefined_.
    if (!defined_.insert(&file).second) return;
    filesBeingDefined_.push_back(&file);
    for (auto const& type : file.types) {
      // All files that this one uses are defined within this loop, so their types stand in the
      // order before its own.
      use(file, *type, type->base);
      use(file, *type, type->key);
      for (Member const& member : type->members)
        eachTypeOf(member, [&](TypeName const& used) { use(file, *type, used); });
    }
    for (auto const& type : file.types)
      if (!type->enclosing) define(*type);
    filesBeingDefined_.pop_back();
  }

  void use(File& file, Type const& user, TypeName const& name) {
    // Goes on only at the first use of another model file. Builtin types have no file, and a
    // repeated use finds its file in the set.
    if (!name || !name->file || name->file == &file || !file.uses.insert(name->file).second) return;
    auto const& waiting = filesBeingDefined_;
    // A file that still waits for its own uses to be defined has led here, so including it would
    // close a circle.
    if (std::count(waiting.begin(), waiting.end(), name->file))
      fail(user, name.line,
           "'" + name.text + "' stands in " + name->file->path +
               ", which needs this file, expected types that need one another in one file");
    // The type knows its file only as const, so the file is looked up again in the model, where it
    // can be changed.
    define(
        *std::find_if(model_.files.begin(), model_.files.end(), [&](File& f) { return &f == name->file; }));
  }

  void define(Type const& type) {
    if (std::count(model_.definitionOrder.begin(), model_.definitionOrder.end(), &type)) return;
    // A type found on the stack is needed by itself. The part from there to the end is the circle,
    // without the types that merely led to it.
    auto const first = std::find(beingDefined_.begin(), beingDefined_.end(), &type);
    if (first != beingDefined_.end()) failInCircle({first, beingDefined_.end()});
    beingDefined_.push_back(&type);
    // Goes down first and adds the type afterwards, so each type stands behind all that it needs.
    for (Type const* needed : type.needs) define(*needed);
    beingDefined_.pop_back();
    model_.definitionOrder.push_back(&type);
  }

  [[noreturn]] static void failInCircle(std::vector<Type const*> const& way) {
    Type const& type = *way.front();
    std::string through;
    // For the way A, B, C the text becomes "A holds itself through B through C", and for A alone
    // "A holds itself".
    for (Type const* step : way)
      if (step != &type) through += " through " + step->name;
    fail(type, type.line, type.name + " holds itself" + through + ", expected values that end somewhere");
  }

  Model model_;
  Names names_;
  std::set<std::string> modules_;
  std::vector<Type*> types_;
  std::set<Type const*> bases_;
  std::set<File const*> defined_;
  std::vector<File const*> filesBeingDefined_;
  std::vector<Type const*> beingDefined_;
  std::map<std::string, Type const*> besideTypes_;  // by what they declare there, with its scope
};

}  // namespace

Model check(std::vector<File> files) { return Checker(std::move(files)).check(); }

}  // namespace ModelCompiler
