// Random entities, values and changes for every type of the model, made from the tables of the types.
#pragma once

#include <functional>
#include <map>
#include <set>

#include "nyx/Entity.h"

namespace Nyx::Mirror {

// Numbers that are the same everywhere. A new one costs nothing: each step of a history has its own.
class Random {
 public:
  explicit Random(U64 seed) : state_(seed) {}
  U32 below(U32 count) { return seed() % count; }
  bool oneIn(U32 count) { return below(count) == 0; }
  U64 seed() {
    U64 bits = state_ += 0x9e3779b97f4a7c15;
    bits = (bits ^ bits >> 30) * 0xbf58476d1ce4e5b9;
    bits = (bits ^ bits >> 27) * 0x94d049bb133111eb;
    return bits ^ bits >> 31;
  }
  template <class C>
  auto& of(C&& all) {
    return all[below(all.size())];
  }

 private:
  U64 state_;
};

// Remembers an entity for as long as it lives.
class Mark : public Entity::NotifieeConst {
 public:
  explicit Mark(Ptr<Entity> const& entity) {
    isWeakReferenceIs(true);
    notifierIs(entity);
  }
  Entity* entity() const { return notifierAs<Entity>(); }
};

using Entities = std::vector<Ptr<Entity>>;
// Adds an entity and all below it, owners first.
void collect(Ptr<Entity> const& entity, Entities& all);

// The types that one history is about. Drawn evenly over all types, hardly two entities would ever have to do
// with each other: so there is one type that owns things, and with it owners of what it refers to.
class Cast {
 public:
  explicit Cast(Random& random);

  std::vector<NyxType const*> const& roots() const { return roots_; }
  // The attributes that change: few, so that changes meet.
  std::vector<NyxAttr const*> const& attributes(NyxType const& type);

 private:
  void addOwners(NyxType const& type, Random& random);

  std::vector<NyxType const*> roots_;
  std::set<NyxType const*> visited_;  // on the way down from a root
  std::map<NyxType const*, std::vector<NyxAttr const*>> attributes_;
  U64 const seed_;
  std::size_t const most_;  // attributes of a type
};

// Draws what one change needs.
class Change {
 public:
  // References lead to one of the given entities.
  Change(Random& random, Entities const& known, std::size_t longestText)
      : random_(random), known_(known), longestText_(longestText) {}

  Ptr<Entity> root(NyxType const& type);
  // Sets, creates or removes something. The mutators may refuse it.
  void apply(Entity& entity, NyxAttr const& attribute);
  void set(Entity& entity, NyxAttr const& attribute);
  // Puts one that looks the same into the place of a child, as newX() does.
  void replace(Entity& child);

  std::function<void(std::string const&)> tell;

 private:
  Value value(NyxType const& type);
  Value argument(NyxType const& type);
  void fill(NyxType const& type, void* value);
  std::string text(NyxType const& type);
  Ptr<Entity> reference(NyxType const& type);
  void remove(Entity& entity, NyxAttr const& attribute);

  Random& random_;
  Entities const& known_;
  std::size_t longestText_;
};

}  // namespace Nyx::Mirror
