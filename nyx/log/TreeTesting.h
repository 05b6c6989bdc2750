// All that entities hold as one text, to find out whether anything has changed, or whether it is the same at
// a peer.
#pragma once

#include <cstdint>

#include "nyx/Entity.h"
#include "nyx/Text.h"

namespace Nyx {

// Another entity that looks the same is a change.
inline std::string identity(Entity const& entity) {
  return std::to_string(reinterpret_cast<std::uintptr_t>(&entity)) + " version " +
         std::to_string(entity.version());
}
// An entity and its copy have the same place.
inline std::string placeInTree(Entity const& entity) { return entity.fullName().str(); }

using EntityText = std::string (*)(Entity const&);

inline void printTree(Entity& entity, std::string& to, EntityText entityText) {
  auto const print = [&](NyxType const& type, void const* value, bool isOwned) {
    if (type.kind != TypeKind::entity) return type.operations.print(type, value, to);
    Entity* const other = entityAt(value).get();
    if (!other)
      to += "None";
    else if (isOwned)
      printTree(*other, to, entityText);
    else
      to += entityText(*other);
  };
  to += entity.fwkType()->fullName() + ' ' + valueToStrep(entity.name()).str() + ' ' + entityText(entity) +
        " {";
  entity.fwkType()->eachAttribute([&](NyxAttr const& a) {
    if (!a.isStored()) return;
    to += std::string("\n") + a.name + ": ";
    if (!a.isCollection()) return print(a.type, a.field(&entity), a.ownsEntities());
    Collection const& elements = a.collection(&entity);
    for (auto at = elements.first(); at; at = elements.behind(at.key)) {
      print(*a.keyType, at.key, false);
      to += ": ";
      print(a.type, at.value, a.ownsEntities());
      to += ", ";
    }
  });
  to += '}';
}

template <class Entities>
std::string treeText(Entities const& roots, EntityText entityText = identity) {
  std::string text;
  for (auto const& root : roots) printTree(*root, text, entityText);
  return text;
}

// What an entity and its copy at a peer have in common.
inline std::string mirroredText(Ptr<Entity> const& root) {
  return root ? treeText(std::vector{root}, placeInTree) : "nothing";
}

}  // namespace Nyx
