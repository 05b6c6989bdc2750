// What nyx/ declares but only the logs can define: how entities find their adapters, and how records name
// entities.
#include "nyx/log/AttrLog.h"

namespace Nyx {

using namespace NboAttrLog;

// ---- Adapters

StreamAdapter* Entity::nyxStreamAdapter(AttrLog const& log) const {
  // Adapters form an unbroken run at the head of the reactor list, so the walk ends at the first
  // reactor without standsFirst_. The static_cast rests on that flag too: whatever sets it must be
  // a StreamAdapter.
  for (NotifieeConst* r = firstReactor_; r && r->standsFirst_; r = r->next_)
    if (auto* const adapter = static_cast<StreamAdapter*>(r); adapter->log_ == &log) return adapter;
  return nullptr;
}

void Entity::nyxMakeWay() const {
  eachStreamAdapter([](NotifieeConst& adapter) { static_cast<StreamAdapter&>(adapter).makeWay(); });
}

Ptr<StreamAdapter> Entity::nyxNboAttrLogSa(Ptr<Out const> const& out) {
  StreamAdapter* const adapter = out && out->log() ? nyxStreamAdapter(*out->log()) : nullptr;
  // An adapter that is in the list but not attached counts as none, so callers needn't check for
  // it.
  return adapter && adapter->isAttached() ? adapter : nullptr;
}

Ptr<StreamAdapter const> Entity::nyxNboAttrLogSa(Ptr<Out const> const& out) const {
  return const_cast<Entity*>(this)->nyxNboAttrLogSa(out);
}

// A null argument excludes nothing, so the first adapter of a peer is then the answer.
Ptr<StreamAdapter> Entity::nyxNboAttrLogSaForMsgChannel(Ptr<StreamAdapter> const& adapter) const {
  for (NotifieeConst* r = firstReactor_; r && r->standsFirst_; r = r->next_)
    if (auto* const other = static_cast<StreamAdapter*>(r); other != adapter.get() && other->isOfPeer())
      return other;
  return nullptr;
}

// One that has a parent is told of by that.
ValidPtr<StreamAdapter> Entity::nyxNboAttrLogSaIs(U32 flags, unsigned, Ptr<Out> const& out, PtrInterface*) {
  if (!out || !out->log()) throwNullPtr();
  // Asking again for an attached entity makes no second adapter; it only hands the new flags to
  // the one there.
  if (Ptr<StreamAdapter> const adapter = nyxNboAttrLogSa(out)) {
    adapter->notificationFlagsIs(flags);
    return adapter;
  }
  AttrLog& log = *out->log();
  // Only a parent with an adapter in this same log can announce the entity; otherwise the entity
  // joins the log itself.
  StreamAdapter* const parent = parent_ ? log.adapter(*parent_) : nullptr;
  if (!parent) log.join(this);
  Ptr<StreamAdapter> const adapter = &log.adapterOf(*this);
  if (parent) parent->doNotification(parentAttrId_, keyInParent());
  // Flags are added to those the adapter already has: 1 with 4 asked for gives 5.
  adapter->flagsIs(adapter->flags_ | flags);
  return adapter;
}

Ptr<StreamAdapter> Entity::nyxNboAttrLogSaDel(Ptr<Out const> const& out) {
  // The lookup must come before the detach, since it finds only attached adapters.
  Ptr<StreamAdapter> const adapter = nyxNboAttrLogSa(out);
  if (!adapter) return nullptr;
  if (parent_ && adapter->isOn_)
    out->log()->lose(*this);  // the peer keeps its copy, perhaps with a part of a text
  else
    out->log()->detach(*this);
  return adapter;
}

void NyxType::childAttrLogIs(NyxAttr const& attribute, Ptr<PtrInterface> const& child,
                             Ptr<Out> const& out) const {
  auto* const entity = dynamic_cast<Entity*>(child.get());
  Entity* const parent = entity ? entity->parent() : nullptr;
  // A child that is no entity, has no parent or hangs under another attribute is passed over
  // silently.
  if (!parent || !parent->fwkType()->isA(*this) || entity->parentAttr() != &attribute) return;
  if (Ptr<StreamAdapter> const adapter = parent->nyxNboAttrLogSa(out))
    adapter->doNotification(attribute.id, entity->keyInParent());
}

// ---- Ids

U64 Out::entityId(Entity const* entity) const { return log_ ? log_->idOf(entity).value_or(0) : 0; }

U64 In::nextEntityId() { return fromPeer(next<U64>()); }

U64 In::lastEntityId() {
  // The id takes the last eight bytes before end_, and whatever lies unread ahead of it is
  // skipped.
  skipTo(end_ - sizeof(U64));
  return nextEntityId();
}

Entity* In::nextEntity(NyxType const& type) {
  U64 const id = nextEntityId();
  // The copy of an entity that has left the log may come back, so references lead to it on.
  Entity* const entity = log_ ? log_->knownEntity(id) : nullptr;
  // Subtypes pass, and an unknown id gives null without a type check.
  if (entity && !entity->fwkType()->isA(type)) throw AttrLogEntityException("Entity is the wrong type");
  return entity;
}

// Without a log, or for an entity the log has no id for, the reference is written as 0.
void writeReference(NyxType const&, void const* value, Out& to) {
  to.put(to.entityId(entityAt(value).get()));
}

// A wrong type throws before the assignment, so the old reference then stays in place.
void readReference(NyxType const& type, void* value, In& from) { entityAt(value) = from.nextEntity(type); }

}  // namespace Nyx
