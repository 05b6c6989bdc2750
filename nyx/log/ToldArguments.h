// What a record tells of the making of an entity: its name and the arguments of its constructor.
#pragma once

#include <functional>
#include <vector>

#include "nyx/Entity.h"

namespace Nyx {

class ToldArguments {
 public:
  using Reader = std::function<void(NyxType const& type, void* value)>;
  // Of an entity without a parent.
  ToldArguments(NyxType const& type, Reader const& read);
  // Of a child, as its creator takes them; the key of a collection comes first.
  ToldArguments(NyxAttr const& owner, Reader const& read);

  operator void const* const*() const { return values_; }
  void const* first() const { return values_[0].get(); }

  // Tells the entities of a peer apart: by their names, or unnamed ones by their constant values.
  std::string identity(Name const& peer, NyxType const& type) const;

  // Whether an entity has the same constant ones, so that it can stand for the one that is told of.
  bool fit(Entity const& entity) const { return fit(entity, false); }
  // The same for the copy of the very entity. References do not count: what they lead to may have been in no
  // tree when the record was written, or have become another copy.
  bool fitCopy(Entity const& copy) const { return fit(copy, true); }
  // Such a copy gets the references that are told, and keeps those that are missing. True when it has
  // changed.
  bool complete(Entity& copy);
  // Calls f with each argument that may change, and its value.
  template <class F>
  void eachChangeable(F&& f) const {
    for (std::size_t i = 0; i < attributes_.size(); ++i)
      if (attributes_[i] && attributes_[i]->is(AttrTraits::changeable)) f(*attributes_[i], values_[i].get());
  }

 private:
  void add(NyxType const& type, NyxAttr const* attribute, Reader const& read);
  bool fit(Entity const& entity, bool isCopy) const;

  Values values_;
  std::vector<NyxAttr const*> attributes_;  // null for the name
};

}  // namespace Nyx
