#include "nyx/log/ToldArguments.h"

#include "nyx/NboAttrLog.h"

namespace Nyx {

ToldArguments::ToldArguments(NyxType const& type, Reader const& read) {
  if (type.isNamed) add(typeOf<Name>(), nullptr, read);
  type.eachArgument([&](NyxAttr const& a) { add(a.type, &a, read); });
}

ToldArguments::ToldArguments(NyxAttr const& owner, Reader const& read) {
  eachCreatorArgument(owner, [&](CreatorArgument const& a) { add(a.type, a.attribute, read); });
}

void ToldArguments::add(NyxType const& type, NyxAttr const* attribute, Reader const& read) {
  read(type, values_.add(type).get());
  attributes_.push_back(attribute);
}

std::string ToldArguments::identity(Name const& peer, NyxType const& type) const {
  NboAttrLog::Out out;
  out.nextHeaderIs({});
  out.put(peer);
  out.put(U64(reinterpret_cast<std::uintptr_t>(&type)));
  if (type.isNamed) out.put(*static_cast<Name const*>(first()));
  bool const hasName = type.isNamed && !static_cast<Name const*>(first())->empty();
  for (std::size_t i = 0; i < attributes_.size() && !hasName; ++i)
    if (NyxAttr const* const a = attributes_[i];
        a && !a->is(AttrTraits::changeable) && !a->refersToEntities())
      a->type.operations.write(a->type, values_[i].get(), out);
  out.end();
  return {out.records().data(), out.records().size()};
}

bool ToldArguments::fit(Entity const& entity, bool isCopy) const {
  for (std::size_t i = 0; i < attributes_.size(); ++i) {
    NyxAttr const* const a = attributes_[i];
    void const* const told = values_[i].get();
    if (!a) {
      if (entity.name() != *static_cast<Name const*>(told)) return false;
      continue;
    }
    if (a->is(AttrTraits::changeable)) continue;
    void const* const held = a->field(const_cast<Entity*>(&entity));
    if (!(isCopy && a->refersToEntities()) && !a->type.operations.equal(held, told)) return false;
  }
  return true;
}

bool ToldArguments::complete(Entity& copy) {
  bool hasChanged = false;
  for (std::size_t i = 0; i < attributes_.size(); ++i) {
    NyxAttr const* const a = attributes_[i];
    if (!a || !a->refersToEntities()) continue;
    Ptr<Entity>& told = entityAt(values_[i].get());
    Ptr<Entity>& held = entityAt(a->field(&copy));
    if (!told)
      told = held;
    else if (held != told)
      held = told, hasChanged = true;
  }
  return hasChanged;
}

}  // namespace Nyx
