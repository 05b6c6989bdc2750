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
  U64 const number = ++lastNumber_;
  std::map<U64, Ptr<Entity>> entered{{number, entity}};
  std::map<std::pair<Name, U64>, Entity*> named{{{entity->name(), number}, entity.get()}};
  numbers_.emplace(entity.get(), number);
  entities_.all_.merge(entered);
  byName_.merge(named);
  nyxChanged();
  nyxTell(0, &NotifieeConst::onEntity, entity);
}

void Dir::entityDel(Ptr<Entity> const& entity) {
  Ptr<Entity> const gone = entity;  // it may be the last reference to what the caller names
  auto const found = numbers_.find(gone.get());
  if (found == numbers_.end()) return;
  entities_.all_.erase(found->second);
  byName_.erase({gone->name(), found->second});
  numbers_.erase(found);
  if (nyxArrivals) nyxArrivals->onGone(*gone);
  nyxChanged();
  nyxTell(0, &NotifieeConst::onEntity, gone);
}

}  // namespace Nyx
