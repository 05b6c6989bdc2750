#include "nyx/Dir.h"

#include <atomic>
#include <mutex>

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

namespace {

// All directories of the process. It never ends, since a static pointer may hold one until the very last.
struct Registry {
  static Registry& global() {
    static Registry& registry = *new Registry;
    return registry;
  }
  std::mutex mutex;
  std::list<Dir*> dirs;
};

// Unlike std::thread::id, no later thread gets the same.
U64 thisThread() {
  static constinit std::atomic<U64> last = 0;
  thread_local U64 const number = ++last;
  return number;
}

}  // namespace

std::vector<Dir*> Dir::ofThisThread() {
  Registry& registry = Registry::global();
  std::lock_guard const lock(registry.mutex);
  std::vector<Dir*> own;
  for (Dir* dir : registry.dirs)
    if (dir->thread_ == thisThread()) own.push_back(dir);
  return own;
}

Dir::Dir(Name name) : Entity(std::move(name)), thread_(thisThread()) {
  Registry& registry = Registry::global();
  std::lock_guard const lock(registry.mutex);
  registered_ = registry.dirs.insert(registry.dirs.end(), this);
}

Dir::~Dir() {
  Registry& registry = Registry::global();
  std::lock_guard const lock(registry.mutex);
  registry.dirs.erase(registered_);
}

Ptr<Entity> Dir::newEntity(String8 const& typeName, Name name) {
  NyxType const* type = NyxType::type(typeName);
  if (!type) throwRangeException("no type of root entities has the name " + typeName.str());
  Ptr<Entity> const entity = type->newEntity(name, this);
  entityIs(entity);
  return entity;
}

void Dir::entityIs(ValidPtr<Entity> const& entity) {
  if (has(*entity)) return;
  // What needs memory comes first, so that the entity stands everywhere or nowhere.
  std::list<Ptr<Entity>> entered{entity};
  std::multimap<Name, Entity*> named{{entity->name(), entity.get()}};
  places_.emplace(entity.get(), Place{entered.begin(), named.begin()});
  entities_.splice(entities_.end(), entered);
  byName_.merge(named);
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
  if (nyxArrivals) nyxArrivals->onGone(*gone);
  nyxChanged();
  nyxTell(0, &NotifieeConst::onEntity, gone);
}

}  // namespace Nyx
