/*
 * Compares what a record tells of an entity's making with an entity that exists already, and
 * brings the two into line. Told values and creation parameters run in parallel by index, and a
 * parameter without an attribute is the name. Constant arguments decide whether an entity fits,
 * changeable ones are passed over, and references get looser rules.
 */
#include "nyx/log/ToldArguments.h"

#include <cstdint>

#include "nyx/NboAttrLog.h"

namespace Nyx {

std::string ToldArguments::identity(Name const& peer, NyxType const& type) const {
  Ptr<NboAttrLog::Out> const written = new NboAttrLog::Out;
  NboAttrLog::Out& out = *written;
  out.nextHeaderIs({});
  out.put(peer);
  // An address tells types apart only within this process, so the result must not leave it.
  out.put(U64(reinterpret_cast<std::uintptr_t>(&type)));
  if (type.isNamed) out.put(*static_cast<Name const*>(first()));
  bool const hasName = type.isNamed && !static_cast<Name const*>(first())->empty();
  // A nonempty name suffices. Otherwise the constants are added, but no references.
  for (std::size_t i = 0; i < creation_.size() && !hasName; ++i)
    if (NyxAttr const* const a = creation_[i].attribute;
        a && !a->is(AttrTraits::changeable) && !a->refersToEntities())
      a->type.operations.write(a->type, values_[i].get(), out);
  out.end();
  return {out.records().data(), out.records().size()};
}

// What has left its tree is told as null.
static bool isLost(Ptr<Entity> const& held, Ptr<Entity> const& told) {
  return !told && held && held->hasLeftTree();
}

bool ToldArguments::fit(Entity const& entity, bool isCopy) const {
  for (std::size_t i = 0; i < creation_.size(); ++i) {
    NyxAttr const* const a = creation_[i].attribute;
    void const* const told = values_[i].get();
    if (!a) {
      if (entity.name() != *static_cast<Name const*>(told)) return false;
      continue;
    }
    if (a->is(AttrTraits::changeable)) continue;
    void const* const held = a->field(const_cast<Entity*>(&entity));
    // With null told, a held entity that has left its tree still matches, while one still in its
    // tree falls through to the comparison and fails.
    if (a->refersToEntities() && (isCopy || isLost(entityAt(held), entityAt(told)))) continue;
    if (!a->type.operations.equal(held, told)) return false;
  }
  return true;
}

bool ToldArguments::takeOver(Entity& entity) const {
  // Everything is checked before anything is written, so a misfit leaves the entity untouched.
  // After a fit, references differ only where the held one is lost, and just those become null
  // below.
  if (!fit(entity, false)) return false;
  for (std::size_t i = 0; i < creation_.size(); ++i)
    if (NyxAttr const* const a = creation_[i].attribute; a && a->refersToEntities())
      entityAt(a->field(&entity)) = entityAt(values_[i].get());
  return true;
}

bool ToldArguments::complete(Entity& copy) {
  bool hasChanged = false;
  for (std::size_t i = 0; i < creation_.size(); ++i) {
    NyxAttr const* const a = creation_[i].attribute;
    if (!a || !a->refersToEntities()) continue;
    Ptr<Entity>& told = entityAt(values_[i].get());
    Ptr<Entity>& held = entityAt(a->field(&copy));
    // Here the copy wins: its lost reference goes into the told values, which then agree with it,
    // and this does not count as a change.
    if (isLost(held, told))
      told = held;
    else if (held != told)
      held = told, hasChanged = true;
  }
  return hasChanged;
}

// Constants and references that cannot change stay as told; eachChangeable() then passes on the
// entity's own values.
void ToldArguments::takeChangeable(Entity& entity) {
  for (std::size_t i = 0; i < creation_.size(); ++i)
    if (NyxAttr const* const a = creation_[i].attribute; a && a->is(AttrTraits::changeable))
      values_[i] = a->field(&entity);
}

}  // namespace Nyx
