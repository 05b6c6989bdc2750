// Entities in records: each goes by its id on the log.
#include "nyx/log/AttrLog.h"

namespace Nyx {

using namespace NboAttrLog;

U64 Out::entityId(Entity const* entity) const { return log_ ? log_->idOf(entity).value_or(0) : 0; }

U64 In::nextEntityId() { return fromPeer(next<U64>()); }

U64 In::lastEntityId() {
  skipTo(end_ - sizeof(U64));
  return nextEntityId();
}

Entity* In::nextEntity(NyxType const& type) {
  U64 const id = nextEntityId();
  // The copy of an entity that has left the log may come back, so references lead to it on.
  Entity* const entity = log_ ? log_->knownEntity(id) : nullptr;
  if (entity && !entity->fwkType()->isA(type)) throw AttrLogEntityException("Entity is the wrong type");
  return entity;
}

void writeReference(NyxType const&, void const* value, Out& to) {
  to.put(to.entityId(entityAt(value).get()));
}

void readReference(NyxType const& type, void* value, In& from) { entityAt(value) = from.nextEntity(type); }

}  // namespace Nyx
