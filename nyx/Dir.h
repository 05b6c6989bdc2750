// Directories hold the roots of the process's trees. References in their text form are found through them.
#pragma once

#include <vector>

#include "nyx/Entity.h"

namespace Nyx {

class Dir : public Entity {
 public:
  class NotifieeConst : public ReactorConst<Dir> {
   public:
    virtual void onEntity(Ptr<Entity> const&) {}  // has come or gone
  };

  explicit Dir(Name name = {});

  // Makes a root of the type with that full name and holds it. A range error when there is no such root type.
  Ptr<Entity> newEntity(String8 const& type, Name name);
  void entityIs(ValidPtr<Entity> const& entity);
  void entityDel(Ptr<Entity> const& entity);

  // In the order in which they came. There may be several of one type and name.
  std::vector<Ptr<Entity>> const& entities() const { return entities_; }
  template <class T>
  Ptr<T> entity(Name const& name) const {
    for (Ptr<Entity> const& e : entities_)
      if (e->name() == name && e->fwkType()->isA(T::nyxType)) return static_cast<T*>(e.get());
    return {};
  }

  static NyxType const nyxType;
  static NyxType const* _fwkType() { return &nyxType; }
  NyxType const* fwkType() const override { return &nyxType; }

  // All directories of the process.
  static std::vector<Dir*> const& all();

 protected:
  ~Dir() override;

 private:
  std::vector<Ptr<Entity>> entities_;
};

}  // namespace Nyx
