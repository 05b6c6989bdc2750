// Which items refer to which entities. One that refers to what the peer does not know yet waits for that, and
// all are told again when the peer gets another copy.
#include "nyx/log/AttrLog.h"

namespace Nyx {

// Notes that an item refers to an entity, and returns the id for that. Without one the item waits until the
// entity has got it. An entity that has left its tree counts as null until it comes back.
std::optional<U64> StreamAdapter::referTo(Entity const* entity, std::size_t index, void const* key) {
  std::optional<U64> const id = log_->idOf(entity);
  if (!entity) return id;
  bool const isWaiting = !id.value_or(0);
  Links& to = (isWaiting ? log_->awaited(*entity) : log_->adapterOf(*entity)).links();
  auto& [item, reference] = *links().references.emplace(
      index == kCreation ? Item(index) : Item(index, attribute(index), key), *this);
  reference.item = &item;
  reference.isWaiting = isWaiting;
  reference.isInitial = isNew_;
  reference.enter(isWaiting ? to.waiting : to.others);
  return id;
}

// The same for the arguments of an entity's constructor. False when one of them has to wait.
bool StreamAdapter::referToArguments(StreamAdapter const& of, std::size_t index, void const* key) {
  forgetReferences(index, key);  // they may have led elsewhere
  for (NyxAttr const* const a : of.attributes_.referenceArguments())
    if (!referTo(entityAt(a->field(of.entity_)).get(), index, key)) return false;
  return true;
}

// Whether one has waited.
bool StreamAdapter::forgetReferences(std::size_t index, void const* key) {
  if (!links_) return false;
  bool hasWaited = false;
  auto const [first, last] = links_->references.equal_range(ItemAt{index, key});
  for (auto at = first; at != last; ++at) hasWaited |= at->second.isWaiting;
  links_->references.erase(first, last);
  return hasWaited;
}

void StreamAdapter::forgetReferences() {
  if (links_) links_->references.clear();
}

// No tree on its way is whole without what the entity refers to, and what is on the log below it. Some of
// that may have gone already, but for what waits.
void StreamAdapter::needReferences() {
  if (links_)
    for (auto& [item, reference] : links_->references) reference.isInitial = true;
  if (!hasOthersBelow_) return;
  entity_->eachChild([this](Ptr<Entity> const& child) {
    if (StreamAdapter* const adapter = child ? log_->adapter(*child) : nullptr) adapter->needReferences();
  });
}

// All that refers to this entity is told again, since the peer has lost its copy or gets another one.
void StreamAdapter::tellReferrers() {
  if (links_) log_->untell(links_->others);
  tellWaiting();
}

// The same when it comes back. In the trees of the peer the references have stayed, unless the peer has
// changed them since.
void StreamAdapter::tellOwnReferrers() {
  if (links_) {
    Ring<Reference> own, ofPeer;
    while (Reference* const each = links_->others.first()) each->enter(each->from.isCopy_ ? ofPeer : own);
    while (Reference* const each = ofPeer.first()) each->enter(links_->others);
    log_->untell(own);
  }
  tellWaiting();
}

// What has waited for this entity is told, as far as that is possible now.
void StreamAdapter::tellWaiting() {
  if (!links_) return;
  log_->untell(links_->waiting);
  try {
    log_->markUntold();
  } catch (std::bad_alloc const&) {  // the next run() does it
  }
}

void AttrLog::untell(Ring<StreamAdapter::Reference>& references) {
  while (StreamAdapter::Reference* const reference = references.first()) {
    reference->isWaiting = true;
    reference->enter(untold_);
  }
}

// Each is forgotten once it is marked, so what there was no memory for is still known.
void AttrLog::markUntold() {
  while (StreamAdapter::Reference const* const untold = untold_.first()) {
    StreamAdapter& from = untold->from;
    Item const& item = *untold->item;
    if (item.index == StreamAdapter::kCreation)
      turns_.wantRoot(from);
    else if (from.isOn_)
      from.mark(item.index, item.keyAddress());
    if (untold->isInitial) turns_.need(from);
    from.forgetReferences(item.index, item.keyAddress());
  }
}

// What refers to copies that this end has claimed: also what the peer has told.
void AttrLog::markClaimed() {
  for (Entity const* const entity : entities()) adapter(*entity)->markReferencesToClaimed();
  claimed_.clear();
}

void StreamAdapter::markReferencesToClaimed() {
  auto const leadsThere = [this](void const* held) {
    Entity const* const entity = entityAt(held).get();
    StreamAdapter const* const adapter = entity ? entity->nyxStreamAdapter(*log_) : nullptr;
    return adapter && log_->claimed_.contains(adapter->entityId_);
  };
  for (NyxAttr const* const argument : attributes_.referenceArguments())
    if (leadsThere(argument->field(entity_))) tellAgain();
  for (std::size_t index = 0; index < attributes_.size(); ++index) {
    NyxAttr const& a = attribute(index);
    if (!a.refersToEntities() || a.ownsEntities()) continue;
    if (!a.isCollection()) {
      if (leadsThere(a.field(entity_))) mark(index, nullptr);
      continue;
    }
    Collection const& all = collection(a);
    for (auto at = all.first(); at; at = all.behind(at.key))
      if (leadsThere(at.value)) mark(index, at.key);
  }
}

// Tells the peer of the entity once more.
void StreamAdapter::tellAgain() {
  if (!isOn_) return;
  Entity* const parent = entity_->parent();
  if (!parent) return log_->turns_.wantRoot(*this);
  if (StreamAdapter* const owner = log_->adapter(*parent))
    owner->mark(owner->attributes_.index(entity_->parentAttrId()), entity_->keyInParent());
}

}  // namespace Nyx
