/*
 * Finds types and attributes in the constant tables of the model and makes entities from what
 * these say. A type is found by its full name in an index that the first search builds from
 * kModules. Entities come from a name or from a log record; both ways end in make, which takes the
 * addresses of the arguments in the order of constructorParameters().
 */
#include "nyx/NyxType.h"

#include <algorithm>
#include <map>

#include "nyx/Entity.h"
#include "nyx/Error.h"

namespace Nyx {

bool NyxAttr::refersToEntities() const { return type.kind == TypeKind::entity && kind != AttrKind::function; }

NyxType const* NyxType::type(std::string_view fullName) {
  using Types = std::map<std::string, NyxType const*, std::less<>>;
  static Types const& all = *[] {  // for static objects that end last
    auto* const types = new Types;
    // Of two types with one full name the earlier stays, as emplace does not replace.
    for (Module const* module : kModules)
      for (NyxType const* type : module->types) types->emplace(type->fullName(), type);
    return types;
  }();
  auto const found = all.find(fullName);
  return found == all.end() ? nullptr : found->second;
}

Ptr<Entity> NyxType::newEntity(Name const& name, Dir*) const {
  if (!isRoot) throwRangeException("no type of root entities has the name " + fullName());
  Ptr<Entity> entity;
  void const* arguments[] = {&name};
  make(arguments, &entity);
  return entity;
}

Ptr<Entity> NyxType::newEntity(NboAttrLog::In& in) const {
  if (kind != TypeKind::entity || !make)
    throwRangeException("no entities are made of the type " + fullName());
  std::vector<Parameter> const parameters = constructorParameters();
  Values arguments(parameters.size());
  // The record holds the values in the order of the parameters, the name first. Values::add()
  // checks no bound, hence the size given above.
  for (Parameter const& p : parameters) p.type.operations.read(p.type, arguments.add(p.type).get(), in);
  Ptr<Entity> entity;
  make(arguments, &entity);
  return entity;
}

std::vector<Parameter> NyxType::constructorParameters() const {
  std::vector<Parameter> all;
  if (isNamed) all.push_back({"name", typeOf<Name>()});
  eachArgument([&](NyxAttr const& a) { all.push_back({a.name, a.type, &a}); });
  return all;
}

std::vector<Parameter> NyxAttr::creationParameters() const {
  std::vector<Parameter> const all = type.constructorParameters();
  bool const isNamedByKey = isCollection() && std::string_view(keyAttribute) != "name";
  // The bool counts as 0 or 1: of (name, id) only id is left where the collection's key is id.
  return {all.begin() + (type.isNamed && isNamedByKey), all.end()};
}

// The name, or the first argument of the key's type.
NyxAttr const* NyxType::fwkKey() const {
  for (NyxType const* type = this; type; type = type->base) {
    if (!type->keyType) continue;
    if (type->keyType == &typeOf<Name>()) return attribute("name");
    NyxAttr const* key = nullptr;
    eachArgument([&](NyxAttr const& a) {
      if (!key && &a.type == type->keyType) key = &a;
    });
    return key;
  }
  return nullptr;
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
    // An id below the type's own is sought in the base, so bases must have the lower ids. With ids
    // 256, 257 and 260, a search for 259 starts at place 2, steps back to 257 and gives null.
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
      if (name.starts_with(*a.name) && name == a.name) return &a;
  return nullptr;
}

}  // namespace Nyx
