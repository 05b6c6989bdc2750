// All that an entity holds as one text, to find out whether anything has changed.
#pragma once

#include "nyx/Entity.h"
#include "nyx/Text.h"

namespace Nyx {

// Follows owned entities in full but prints others by address alone, so references that lead back
// do not make it run in circles.
inline void printTree(Entity& entity, std::string& to) {
  auto const print = [&](NyxType const& type, void const* value, bool isOwned) {
    if (type.kind != TypeKind::entity) return type.operations.print(type, value, to);
    // A value of an entity type is held as a Ptr. A null one prints as 0 and ends there.
    Entity* const other = static_cast<Ptr<Entity> const*>(value)->get();
    to += std::to_string(
        reinterpret_cast<std::uintptr_t>(other));  // another one that looks the same is a change
    if (isOwned && other) printTree(*other, to);
  };
  // The version is part of the text, so two texts can differ although all attributes read the
  // same.
  to += ' ' + entity.fwkType()->fullName() + ' ' + valueToStrep(entity.name()).str() + " version " +
        std::to_string(entity.version()) + " {";
  entity.fwkType()->eachAttribute([&](NyxAttr const& a) {
    if (!a.isStored()) return;
    to += std::string("\n") + a.name + ": ";
    void* const held = a.field(&entity);
    if (!a.isCollection()) return print(a.type, held, a.ownsEntities());
    auto const& elements = *static_cast<Collection const*>(held);
    // Steps by key: each element is found from the key of the one before.
    for (auto at = elements.first(); at; at = elements.behind(at.key)) {
      print(*a.keyType, at.key, false);
      to += ": ";
      print(a.type, at.value, a.ownsEntities());
      to += ", ";
    }
  });
  to += '}';
}

// Roots are printed in the order given and must not be null.
template <class Entities>
std::string treeText(Entities const& roots) {
  std::string text;
  for (auto const& root : roots) printTree(*root, text);
  return text;
}

}  // namespace Nyx
