#include "nyx/Dir.h"

#include <algorithm>

#include "nyx/Tables.h"

namespace Nyx {

constinit NyxType const Dir::nyxType{.kind = TypeKind::entity,
                                     .nameSpace = "Nyx",
                                     .longName = "Dir",
                                     .operations = kReferenceOperations,
                                     .objectSize = sizeof(Dir),
                                     .base = &Entity::nyxType,
                                     .isNamed = true,
                                     .view = newView<Dir>};

static std::vector<Dir*>& dirs() {
  static std::vector<Dir*> all;
  return all;
}

std::vector<Dir*> const& Dir::all() { return dirs(); }

Dir::Dir(Name name) : Entity(std::move(name)) { dirs().push_back(this); }
Dir::~Dir() { std::erase(dirs(), this); }

Ptr<Entity> Dir::newEntity(String8 const& typeName, Name name) {
  NyxType const* type = NyxType::type(typeName);
  if (!type) throwRangeException("no type of root entities has the name " + typeName.str());
  Ptr<Entity> const entity = type->newEntity(name, this);
  entityIs(entity);
  return entity;
}

void Dir::entityIs(ValidPtr<Entity> const& entity) {
  if (has(*entity)) return;
  places_.emplace(entity.get(), Place{entities_.insert(entities_.end(), entity),
                                      byName_.emplace(entity->name(), entity.get())});
  nyxChanged();
  nyxTell(0, &NotifieeConst::onEntity, entity);
}

void Dir::entityDel(Ptr<Entity> const& entity) {
  Ptr<Entity> const gone = entity;  // it may be the last reference to what the caller names
  auto const place = places_.find(gone.get());
  if (place == places_.end()) return;
  entities_.erase(place->second.entity);
  byName_.erase(place->second.name);
  places_.erase(place);
  nyxChanged();
  nyxTell(0, &NotifieeConst::onEntity, gone);
}

}  // namespace Nyx
