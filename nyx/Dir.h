// Directories hold the roots of trees. References in their text form are found through them.
#pragma once

#include <list>
#include <map>
#include <tuple>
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
  using Notifiee = Reactor<Dir>;

  // A walk goes on behind its last entity, so it meets each one that is there throughout exactly once,
  // whatever comes or goes in the meantime.
  class Entities {
    using Numbered = std::map<U64, Ptr<Entity>>;  // from 1, in the order in which they came

   public:
    using value_type = Ptr<Entity>;

    class Iterator {
     public:
      using value_type = Ptr<Entity>;
      using difference_type = std::ptrdiff_t;

      Iterator() = default;
      Iterator(Numbered const& all, U64 last) : all_(&all) {
        if (auto const next = all.upper_bound(last); next != all.end()) std::tie(number_, entity_) = *next;
      }
      Ptr<Entity> const operator*() const { return entity_; }  // const, so that `auto&` takes it too
      Ptr<Entity> const* operator->() const { return &entity_; }
      Iterator& operator++() {
        if (entity_) *this = Iterator(*all_, number_);
        return *this;
      }
      Iterator operator++(int) {
        Iterator const before = *this;
        ++*this;
        return before;
      }
      bool operator==(Iterator const& other) const { return number_ == other.number_; }

     private:
      Numbered const* all_ = nullptr;
      U64 number_ = 0;  // past the end
      Ptr<Entity> entity_;
    };

    Iterator begin() const { return {all_, 0}; }
    Iterator end() const { return {}; }
    std::size_t size() const { return all_.size(); }
    bool empty() const { return all_.empty(); }
    Ptr<Entity> front() const { return *begin(); }
    Ptr<Entity> back() const { return empty() ? nullptr : all_.rbegin()->second; }

   private:
    friend Dir;
    Numbered all_;
  };

  explicit Dir(Name name = {});

  bool nyxHasAttrLogInterface() const override { return false; }

  // Makes a root of the type with that full name and holds it. A range error when there is no such root type.
  Ptr<Entity> newEntity(String8 const& type, Name name);
  void entityIs(ValidPtr<Entity> const& entity);
  void entityDel(Ptr<Entity> const& entity);

  // In the order in which they came. There may be several of one type and name.
  Entities const& entities() const { return entities_; }
  bool has(Entity const& entity) const { return numbers_.contains(&entity); }
  // The first of that name and type; null when there is none.
  template <class T>
  Ptr<T> entity(Name const& name) const {
    for (auto at = byName_.lower_bound({name, 0}); at != byName_.end() && at->first.first == name; ++at)
      if (at->second->fwkType()->isA(T::nyxType)) return static_cast<T*>(at->second);
    return {};
  }

  // Calls f with each one of that name, in the order in which they came. It walks as entities() does.
  template <class F>
  void eachNamed(Name const& name, F&& f) const {
    std::pair<Name, U64> last(name, 0);
    for (auto at = byName_.upper_bound(last); at != byName_.end() && at->first.first == last.first;
         at = byName_.upper_bound(last)) {
      last = at->first;
      Ptr<Entity> const entity = at->second;
      f(entity.get());
    }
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
  U64 const thread_;
  std::list<Dir*>::iterator registered_;
  U64 lastNumber_ = 0;
  Entities entities_;
  std::map<std::pair<Name, U64>, Entity*> byName_;
  std::unordered_map<Entity const*, U64> numbers_;
};

}  // namespace Nyx
