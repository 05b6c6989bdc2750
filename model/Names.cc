/*
 * Keeps the table in which type names are looked up. The constructor creates the built-in types
 * inside the caller's vector and enters them through add, which also records the enclosing
 * namespaces. Both find overloads read these two containers; the one for a class tries the class
 * and its bases before the namespaces. The table holds bare pointers, so the types must outlive
 * it.
 */
#include "Names.h"

namespace ModelCompiler {
namespace {

std::string inside(std::string const& scope, std::string const& name) {
  return scope.empty() ? name : scope + "::" + name;
}

std::string outer(std::string const& scope) {
  size_t const end = scope.rfind("::");
  return end == scope.npos ? "" : scope.substr(0, end);
}

// Members of these names would hide, by their functions or hooks, what every class inherits.
void addFunctions(Type& type, std::initializer_list<char const*> names) {
  for (char const* name : names) {
    Member& function = type.members.emplace_back();
    function.kind = Member::Kind::func;
    function.name = name;
    function.owner = &type;
  }
}

}  // namespace

Names::Names(std::vector<std::unique_ptr<Type>>& builtins) {
  auto make = [&](Type::Kind kind, std::string const& nameSpace, std::string const& name) -> Type& {
    // Each type is allocated on its own, so this reference and the pointers in the table survive
    // growth of the vector.
    Type& type = *builtins.emplace_back(std::make_unique<Type>());
    type.kind = kind;
    type.name = name;
    type.nameSpace = nameSpace;
    type.qualifiedName = inside(nameSpace, name);
    add(type);
    return type;
  };
  for (char const* name : {"U8", "U16", "U32", "U64", "S8", "S16", "S32", "S64", "bool", "double", "void"})
    make(Type::Kind::builtin, "", name);
  // A second entry under the bare name lets a model write String without Nyx, unless a nearer
  // scope knows a String of its own.
  types_["String"] = &make(Type::Kind::builtin, "Nyx", "String");
  Type const& name = make(Type::Kind::builtin, "Nyx", "Name");
  types_["Name"] = &name;

  Type& counted = make(Type::Kind::counted, "Nyx", "PtrInterface");
  counted_ = &counted;
  Type& entity = make(Type::Kind::entity, "Nyx", "Entity");
  entity.base = {counted_->qualifiedName, 0, counted_};
  Member entityName;
  entityName.kind = Member::Kind::arg;
  entityName.name = "name";
  entityName.type = {name.qualifiedName, 0, &name};
  entityName.owner = &entity;
  entity.members.push_back(entityName);
  entity_ = &entity;
  addFunctions(counted, {"references", "referencesInc", "referencesDec", "handleZeroRef", "PtrInterface"});
  addFunctions(entity, {"parent", "parentAttrId", "parentAttr", "keyInParent", "fullName", "attributeString",
                        "version", "accesses", "eachStreamAdapter", "hasLeftTree", "isJustMade", "eachChild",
                        "zeroReferences", "notificationException", "handleParent", "read", "set", "add"});
  // Types that the classes of an entity and its reactors find before those of the model.
  addFunctions(entity, {"Entity", "Hook", "KeyHook", "NotifieeConst", "Notifiee", "ReactorConst", "Notifier",
                        "Hierarchy"});
}

bool Names::add(Type const& type) {
  for (std::string scope = type.nameSpace; !scope.empty(); scope = outer(scope)) nameSpaces_.insert(scope);
  return types_.emplace(type.qualifiedName, &type).second;
}

Type const* Names::find(std::string const& name, std::string nameSpace) const {
  std::string const firstWord = name.substr(0, name.find("::"));
  // The first word alone picks the scope, with no way back: C::D sought from A::B stops at A::B::C
  // if that is known, and gives null if D is not in it, even where A::C::D exists.
  while (!nameSpace.empty() && !types_.count(inside(nameSpace, firstWord)) &&
         !nameSpaces_.count(inside(nameSpace, firstWord)))
    nameSpace = outer(nameSpace);
  auto const found = types_.find(inside(nameSpace, name));
  return found == types_.end() ? nullptr : found->second;
}

Type const* Names::find(std::string const& name, Type const& user) const {
  // The whole name is tried in the class, then in each base. A base not yet resolved has a null
  // type and ends the walk early.
  for (Type const* scope = &user; scope; scope = scope->base.type) {
    auto const found = types_.find(inside(scope->qualifiedName, name));
    if (found != types_.end()) return found->second;
  }
  return find(name, user.nameSpace);
}

}  // namespace ModelCompiler
