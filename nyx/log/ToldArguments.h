// What a record tells of the making of an entity: its name and the arguments of its constructor.
#pragma once

#include <vector>

#include "nyx/Entity.h"

namespace Nyx {

class ToldArguments {
 public:
  // Reads what a record tells of a new entity; `read` takes a type and the address of a value.
  template <class Read>
  ToldArguments(std::vector<Parameter> const& creation, Read read)
      : values_(creation.size()), creation_(creation) {
    for (Parameter const& argument : creation) read(argument.type, values_.add(argument.type).get());
  }

  operator void const* const*() const { return values_; }
  void const* first() const { return values_.begin()->get(); }

  // Tells the entities of a peer apart: by their names, or unnamed ones by their constant values.
  std::string identity(Name const& peer, NyxType const& type) const;

  // Whether an entity has the same constant ones, so that it can stand for the one that is told of. Then it
  // also lets go of what has left its tree, since that is told as null.
  bool takeOver(Entity& entity) const;
  // The same for the copy of the very entity, which is left as it is. References do not count: what they lead
  // to may have been in no tree when the record was written, or have become another copy.
  bool fitCopy(Entity const& copy) const { return fit(copy, true); }
  // Such a copy gets the references that are told, and keeps those to what has left its tree. True when it
  // has changed.
  bool complete(Entity& copy);
  // Calls f with each argument that may change, and its value.
  template <class F>
  void eachChangeable(F&& f) const {
    for (std::size_t i = 0; i < creation_.size(); ++i)
      if (NyxAttr const* const a = creation_[i].attribute; a && a->is(AttrTraits::changeable))
        f(*a, values_[i].get());
  }
  // Takes those that the entity has in place of what was told, so that a mutator leaves them alone.
  void takeChangeable(Entity& entity);

 private:
  bool fit(Entity const& entity, bool isCopy) const;

  Values values_;
  std::vector<Parameter> const& creation_;
};

}  // namespace Nyx
