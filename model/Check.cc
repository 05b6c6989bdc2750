#include "Check.h"

#include <algorithm>
#include <map>
#include <set>
#include <utility>

#include "Expressions.h"
#include "Names.h"

namespace ModelCompiler {
namespace {

using Kind = Member::Kind;

[[noreturn]] void fail(Type const& type, int line, std::string const& text) {
  throw ModelError(type.file->path, line, text);
}

// A type behind its bases.
std::vector<Type const*> lineage(Type const& type) {
  std::vector<Type const*> levels;
  for (Type const* level = &type; level; level = level->base.type) levels.insert(levels.begin(), level);
  return levels;
}

bool isEntityMember(Member const& member) {
  return member.isReference || member.kind == Kind::ref || member.kind == Kind::child ||
         member.kind == Kind::children || member.kind == Kind::refs || member.kind == Kind::refmap;
}

bool isStored(Member const& member) {
  return member.kind != Kind::constant && member.kind != Kind::derived && member.kind != Kind::alias &&
         member.kind != Kind::func;
}

bool isValue(Type const& type) {
  return type.kind != Type::Kind::entity && type.kind != Type::Kind::counted && type.name != "void";
}

bool isOrdered(Type const& type) {
  return type.kind == Type::Kind::builtin || type.kind == Type::Kind::enumeration || type.ordered;
}

// A value hashes by its only field or by what it calls its hash.
bool isHashed(Type const& type) {
  if (type.kind != Type::Kind::value || findMember(type, "hash")) return true;
  size_t fields = 0;
  for (Type const* level : lineage(type))
    fields += std::count_if(level->members.begin(), level->members.end(), isStored);
  return fields == 1;
}

class Checker {
 public:
  explicit Checker(std::vector<File> files) : names_(model_.builtins) {
    model_.files = std::move(files);
    for (File& file : model_.files)
      for (auto& type : file.types) types_.push_back(type.get());
  }

  Model check() {
    for (File& file : model_.files) addNames(file);
    for (Type* type : types_) resolveBase(*type);
    for (Type* type : types_) checkBase(*type);
    for (Type* type : types_) type->isBase = bases_.count(type) > 0;
    for (Type* type : types_) resolveMembers(*type);
    for (Type* type : types_) checkMemberNames(*type);
    for (Type* type : types_) numberMembers(*type);
    for (Type* type : types_) collectConstructorArguments(*type);
    for (Type* type : types_)
      for (Member& member : type->members) checkMember(*type, member);
    for (File& file : model_.files) resolveFetch(file);
    for (Type* type : types_) collectNeeds(*type);
    for (Type* type : inDefinitionOrder()) {
      checkExpressions(*type);
      model_.definitionOrder.push_back(type);
    }
    return std::move(model_);
  }

 private:
  // Names.

  void addNames(File const& file) {
    for (auto& type : file.types) {
      type->file = &file;
      if (!names_.add(*type))
        fail(*type, type->line,
             "there is a type '" + type->qualifiedName + "' already, expected another name");
      // As in C++, enumerators stand beside their enumeration.
      std::string const scope = type->enclosing ? type->enclosing->qualifiedName : type->nameSpace;
      for (std::string const& enumerator : type->enumerators) {
        auto const [known, isNew] = enumerations_.emplace(scope + "::" + enumerator, type.get());
        if (!isNew)
          fail(*type, type->line,
               "'" + enumerator + "' is an enumerator of " + known->second->name +
                   " already, expected another name");
      }
    }
  }

  void resolve(TypeName& name, Type const& user) const {
    name.type = names_.find(name.text, user);
    if (!name)
      fail(user, name.line, "type '" + name.text + "' is unknown, expected one that a model file declares");
  }

  // Bases.

  void resolveBase(Type& type) {
    if (!type.base.text.empty()) {
      type.base.type = names_.find(type.base.text, type.nameSpace);
      if (!type.base)
        fail(type, type.base.line, "base '" + type.base.text + "' is unknown, expected a declared type");
      if (type.base->kind == Type::Kind::builtin) {
        type.kind = Type::Kind::wrapper;
        type.wrapped = std::exchange(type.base, {});
      }
    } else if (type.kind == Type::Kind::entity) {
      type.base.type = names_.entity();
    } else if (type.kind == Type::Kind::counted) {
      type.base.type = names_.counted();
    }
  }

  void checkBase(Type& type) {
    std::set<Type const*> levels;
    for (Type const* level = &type; level; level = level->base.type)
      if (!levels.insert(level).second)
        fail(*level, level->line, level->name + " derives from itself, expected another base");
    bool const isBounded = !type.lowest.empty() || !type.highest.empty() || !type.initial.empty();
    if (isBounded && type.kind != Type::Kind::wrapper)
      fail(type, type.line, type.name + " has bounds or a default, expected them only behind a builtin base");
    if (!type.base || !type.base->file) return;
    if (type.base->kind != type.kind)
      fail(type, type.base.line,
           "'" + type.base.text + "' is of another kind than " + type.name + ", expected the same");
    if (type.base->named != type.named)
      fail(type, type.line,
           type.name + (type.named ? " is named" : " is not named") + ", expected the same as its base " +
               type.base->name);
    bases_.insert(type.base.type);
  }

  // Members.

  void resolveMembers(Type& type) {
    if (!type.key.text.empty()) resolve(type.key, type);
    for (Member& member : type.members) {
      member.owner = &type;
      resolve(member.type, type);
      if (!member.key.text.empty()) resolve(member.key, type);
      for (Parameter& parameter : member.parameters) resolve(parameter.type, type);
    }
  }

  void checkMemberNames(Type const& type) {
    for (Member const& member : type.members) {
      Member const* first = findMember(type, member.name);
      if (first == &member && type.base) first = findMember(*type.base, member.name);
      if (first && first != &member)
        fail(
            type, member.line,
            "'" + member.name + "' is a member of " + first->owner->name + " already, expected another name");
    }
  }

  // Each step down from the first type has 128 ids of its own, of which the framework keeps two. A wrapper's
  // value takes one before its constants.
  void numberMembers(Type& type) {
    int const firstId = 128 * (static_cast<int>(lineage(type).size()) - 1);
    int next = firstId + (type.kind == Type::Kind::wrapper ? 3 : 2);
    for (Member& member : type.members) {
      if (member.id == 0) member.id = next;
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
  }

  void checkMember(Type const& type, Member& member) {
    checkMemberType(type, member);
    if (!member.keyName.empty()) findKey(type, member);
    if (member.key) checkKeyType(type, member);
    if (!member.reactionName.empty()) findReaction(type, member);
  }

  void checkMemberType(Type const& type, Member const& member) {
    if (isEntityMember(member)) {
      if (member.type->kind != Type::Kind::entity)
        fail(type, member.type.line,
             "'" + member.type.text + "' is no entity, expected one for " + member.name);
      return;
    }
    bool const isVoidFunction = member.kind == Kind::func && member.type->name == "void";
    if (!isVoidFunction && !isValue(*member.type))
      fail(type, member.type.line, "'" + member.type.text + "' is no value, expected one for " + member.name);
    for (Parameter const& parameter : member.parameters)
      if (!isValue(*parameter.type))
        fail(type, parameter.type.line,
             "'" + parameter.type.text + "' is no value, expected one for " + parameter.name);
    bool const isCounting =
        member.kind == Kind::counter || member.kind == Kind::gauge || member.kind == Kind::gauges;
    if (isCounting && !isWholeNumber(*member.type))
      fail(type, member.type.line,
           "'" + member.type.text + "' cannot count, expected a whole number for " + member.name);
    if (type.kind == Type::Kind::wrapper && isStored(member))
      fail(type, member.line,
           type.name + " has no room for '" + member.name + "', expected only constants and functions");
  }

  void findKey(Type const& type, Member& collection) {
    Type const& element = *collection.type;
    Member const* key = findMember(element, collection.keyName);
    bool const isName = key && key->owner == names_.entity();
    if (!key || !isStored(*key) || isEntityMember(*key) || key->key || (isName && !element.named))
      fail(type, collection.line,
           element.name + " has no attribute '" + collection.keyName + "', expected one that is the key of " +
               collection.name);
    if (collection.kind == Kind::children && !isName) {
      auto const& arguments = element.constructorArguments;
      size_t const first = element.named ? 1 : 0;
      if (arguments.size() <= first || arguments[first] != key)
        fail(type, collection.line,
             "'" + collection.keyName + "' cannot be the key of " + collection.name +
                 ", expected the first constructor argument of " + element.name +
                 (element.named ? " after its name" : ""));
    }
    collection.keyMember = key;
    collection.key = key->type;
  }

  void checkKeyType(Type const& type, Member const& collection) {
    Type const& key = *collection.key;
    std::string const start = key.name + " cannot be the key of " + collection.name + ", expected ";
    if (collection.kind == Kind::array && key.name != "U8") fail(type, collection.line, start + "U8");
    if (!isValue(key) || !isOrdered(key)) fail(type, collection.line, start + "an ordered type");
    if (!collection.tree && !isHashed(key))
      fail(type, collection.line, start + "a type with a single field or a member 'hash', or a tree");
  }

  void findReaction(Type const& type, Member& member) {
    member.reaction = findMember(type, member.reactionName);
    if (!member.reaction || member.reaction->kind != Kind::func || !member.reaction->parameters.empty())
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
      if (!fetched.insert(name.type).second)
        throw ModelError(file.path, name.line,
                         "'" + name.text + "' is fetched already, expected each type once");
    }
    if (file.module.empty()) return;
    for (auto const& type : file.types)
      if (!fetched.count(type.get()))
        fail(*type, type->line, type->name + " is not fetched, expected it in the list behind 'fetch'");
  }

  // Order.

  void collectNeeds(Type& type) {
    auto need = [&](TypeName const& name, bool isHeld) {
      if (!name || !name->file) return;
      Type const* needed = name->enclosing ? name->enclosing : name.type;
      bool const isOwn = needed == &type && (name->enclosing || !isHeld);
      if (!isOwn && !std::count(type.needs.begin(), type.needs.end(), needed)) type.needs.push_back(needed);
    };
    need(type.base, true);
    need(type.key, false);
    for (Member const& member : type.members) {
      if (!isEntityMember(member)) need(member.type, isStored(member));
      need(member.key, true);
      for (Parameter const& parameter : member.parameters) need(parameter.type, false);
    }
    // What is written in C++ may use whatever stands above it.
    if (type.kind != Type::Kind::externValue) return;
    for (auto const& above : type.file->types) {
      if (above.get() == &type) break;
      if (!above->enclosing) type.needs.push_back(above.get());
    }
  }

  std::vector<Type*> inDefinitionOrder() const {
    std::vector<Type*> order;
    std::set<Type const*> defined;
    std::vector<Type*> waiting;
    for (Type* type : types_)
      if (!type->enclosing) waiting.push_back(type);
    while (!waiting.empty()) {
      std::vector<Type*> stillWaiting;
      for (Type* type : waiting) {
        bool const isReady = std::all_of(type->needs.begin(), type->needs.end(),
                                         [&](Type const* needed) { return defined.count(needed) > 0; });
        if (isReady) defined.insert(type);
        (isReady ? order : stillWaiting).push_back(type);
      }
      if (stillWaiting.size() == waiting.size()) failInCircle(*waiting.front(), defined);
      waiting = std::move(stillWaiting);
    }
    return order;
  }

  // Follows what keeps a type from being defined until that comes back to itself.
  [[noreturn]] static void failInCircle(Type const& start, std::set<Type const*> const& defined) {
    std::vector<Type const*> way;
    Type const* type = &start;
    while (!std::count(way.begin(), way.end(), type)) {
      way.push_back(type);
      type = *std::find_if(type->needs.begin(), type->needs.end(),
                           [&](Type const* needed) { return !defined.count(needed); });
    }
    std::string through;
    for (auto step = std::find(way.begin(), way.end(), type) + 1; step != way.end(); ++step)
      through += " through " + (*step)->name;
    fail(*type, type->line, type->name + " holds itself" + through + ", expected values that end somewhere");
  }

  Model model_;
  Names names_;
  std::vector<Type*> types_;
  std::set<Type const*> bases_;
  std::map<std::string, Type const*> enumerations_;  // by enumerator, with its scope
};

}  // namespace

Model check(std::vector<File> files) { return Checker(std::move(files)).check(); }

}  // namespace ModelCompiler
