// Directories hold the roots of trees. References in their text form are found through them.
#pragma once

#include <list>
#include <map>
#include <unordered_map>
#include <vector>

#include "nyx/Entity.h"

namespace Nyx {

class Dir : public Entity {
 public:
  class NotifieeConst : public ReactorConst<Dir> {
   public:
    virtual void onEntity(Ptr<Entity> const&) {}  // has come or gone
    virtual void onWhole(Ptr<Entity> const&) {}   // see AttrLog::isWhole()

   protected:
    ~NotifieeConst() override = default;
  };

  explicit Dir(Name name = {});

  bool nyxHasAttrLogInterface() const override { return false; }

  // Makes a root of the type with that full name and holds it. A range error when there is no such root type.
  Ptr<Entity> newEntity(String8 const& type, Name name);
  void entityIs(ValidPtr<Entity> const& entity);
  void entityDel(Ptr<Entity> const& entity);

  // In the order in which they came. There may be several of one type and name.
  std::list<Ptr<Entity>> const& entities() const { return entities_; }
  bool has(Entity const& entity) const { return places_.contains(&entity); }
  // The first of that name and type; null when there is none.
  template <class T>
  Ptr<T> entity(Name const& name) const {
    for (auto [at, end] = byName_.equal_range(name); at != end; ++at)
      if (at->second->fwkType()->isA(T::nyxType)) return static_cast<T*>(at->second);
    return {};
  }

  // Calls f with each one of that name, in the order in which they came.
  template <class F>
  void eachNamed(Name const& name, F&& f) const {
    for (auto [at, end] = byName_.equal_range(name); at != end; ++at) f(at->second);
  }
  // The first of that name, whatever it is; null when there is none.
  Ptr<Entity> entry(Name const& name) const { return entity<Entity>(name); }

  using GenericIf_ = ObjectView<Dir, GenericIfEntity>;
  static NyxType const nyxType;
  static NyxType const* _fwkType() { return &nyxType; }
  NyxType const* fwkType() const override { return &nyxType; }

  // What attribute logs know of the entities that they have brought. It hears of those that go before any
  // reactor does, since one that throws keeps the next ones from hearing.
  struct Witness : PtrInterface {
    virtual void onGone(Entity const& entity) = 0;
  };
  Ptr<Witness> nyxArrivals;

  // The directories that the calling thread has made. Those of other threads hold trees that belong to them,
  // so no text leads there.
  static std::vector<Dir*> ofThisThread();

 protected:
  ~Dir() override;

 private:
  struct Place {
    std::list<Ptr<Entity>>::iterator entity;
    std::multimap<Name, Entity*>::iterator name;
  };
  U64 const thread_;
  std::list<Dir*>::iterator registered_;
  std::list<Ptr<Entity>> entities_;
  std::multimap<Name, Entity*> byName_;  // those of one name in the order in which they came
  std::unordered_map<Entity const*, Place> places_;
};

}  // namespace Nyx
