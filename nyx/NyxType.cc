#include "nyx/NyxType.h"

#include <algorithm>
#include <unordered_map>

#include "nyx/Dir.h"
#include "nyx/Error.h"

namespace Nyx {

bool NyxAttr::refersToEntities() const { return type.kind == TypeKind::entity && kind != AttrKind::function; }

NyxType const* NyxType::type(std::string_view fullName) {
  static auto const all = [] {
    std::unordered_map<std::string, NyxType const*> types;
    for (Module const* module : kModules)
      for (NyxType const* type : module->types) types.emplace(type->fullName(), type);
    return types;
  }();
  auto const found = all.find(std::string(fullName));
  return found == all.end() ? nullptr : found->second;
}

Ptr<Entity> NyxType::newEntity(Name const& name, Dir* dir) const {
  if (!isRoot) throwRangeException("no type of root entities has the name " + fullName());
  Ptr<Entity> entity;
  void const* arguments[] = {&name};
  make(arguments, &entity);
  if (dir) dir->entityIs(entity);
  return entity;
}

std::vector<Parameter> NyxType::constructorParameters(bool withName) const {
  std::vector<Parameter> all;
  if (isNamed && withName) all.push_back({"name", typeOf<Name>()});
  eachArgument([&](NyxAttr const& a) { all.push_back({a.name, a.type}); });
  return all;
}

std::vector<Parameter> NyxAttr::creationParameters() const {
  return type.constructorParameters(!keyAttribute || keyAttribute == std::string_view("name"));
}

std::string_view NyxType::shortName() const {
  std::string_view name = longName;
  return name.substr(name.rfind(':') + 1);
}

std::string NyxType::fullName() const {
  return *nameSpace ? std::string(nameSpace) + "::" + longName : longName;
}

NyxAttr const* NyxType::attribute(AttributeId id) const {
  for (NyxType const* type = this; type; type = type->base) {
    if (type->attributes.empty() || id < type->attributes.front().id) continue;
    // Ids have gaps, so an attribute stands at its id's place or before.
    std::size_t at = std::min<std::size_t>(id - type->attributes.front().id, type->attributes.size() - 1);
    while (type->attributes[at].id > id) --at;
    return type->attributes[at].id == id ? &type->attributes[at] : nullptr;
  }
  return nullptr;
}

NyxAttr const* NyxType::attribute(std::string_view name) const {
  for (NyxType const* type = this; type; type = type->base)
    for (NyxAttr const& a : type->attributes)
      if (name == a.name) return &a;
  return nullptr;
}

}  // namespace Nyx
