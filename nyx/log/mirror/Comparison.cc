/*
 * Walks the trees of both ends of a link side by side and throws a Failure at a difference that
 * neither waiting nor a lost reference explains. compareRoots() pairs each root with its copy and
 * descends through owned entities, noting the id of each pair. findLeftEntities() has to come
 * after the roots of both ends, as it takes what was not noted for a leftover. The two ids of one
 * entity differ in the lowest bit: 6 at one end is 7 at the other.
 */
#include "nyx/log/mirror/Comparison.h"

#include <map>

namespace Nyx::Mirror {

static constexpr char kNone[] = "None", kWaits[] = "?";

void Comparison::compareRoots(int side, std::vector<Ptr<Entity>> const& roots) {
  side_ = side;
  AttrLog const &here = *link_.ends[side].log, &there = *link_.ends[!side].log;
  // Each root strikes its own copy off this set, so what remains at the end was joined by nobody.
  std::set<Entity*> copies;
  for (Ptr<Entity> const& arrived : link_.ends[!side].arrivals->entities())
    if (there.adapter(*arrived)) copies.insert(arrived.get());
  for (Ptr<Entity> const& root : roots) {
    StreamAdapter const* const adapter = here.adapter(*root);
    hasWaiting_ |= !adapter && root->nyxNboAttrLogSa(&here.out());
    if (!adapter) continue;
    Entity* const copy = there.entity(adapter->entityId() ^ 1);
    // A null copy is not in the set either, so it fails here and is not dereferenced below.
    if (!copies.erase(copy)) throw Failure{root->fullName().str() + " has not arrived"};
    if (!there.isWhole(*copy)) throw Failure{root->fullName().str() + " is not said to be whole"};
    compare(*root, *copy);
  }
  if (!copies.empty()) throw Failure{(*copies.begin())->fullName().str() + " has been joined by nobody"};
}

void Comparison::compare(Entity& original, Entity& copy) {
  // Noted as end 0 has it: when side 1 holds the originals, that is the copy's id.
  compared_.insert(link_.ends[0].log->adapter(side_ ? copy : original)->entityId());
  Ptr<GenericIf> const mine = NyxType::genericIf(&original), theirs = NyxType::genericIf(&copy);
  bool isComplete = true;
  original.fwkType()->eachAttribute([&](NyxAttr const& a) {
    if (!a.isStored()) return;
    std::string const place = original.fullName().str() + '.' + a.name;
    if (!a.isCollection()) {
      isComplete &= compare(a, place, mine->attributeOp({a.id}), theirs->attributeOp({a.id}));
      return;
    }
    // Keys of both ends together, so that an entry which only one of them has is compared with
    // nothing and shows up.
    std::map<std::string, Ptr<GenericIf const>> keys;
    for (auto const& view : {mine, theirs})
      for (auto at = view->attributeIteratorConst(a.id); at; ++at) keys[at.key()->strRep().str()] = at.key();
    for (auto const& [text, key] : keys)
      isComplete &= compare(a, place + '[' + text + ']', mine->attributeIteratorKeyConst(a.id, key).value(),
                            theirs->attributeIteratorKeyConst(a.id, key).value());
  });
  hasWaiting_ |= !isComplete;
  findLeftWork(original, side_, !isComplete);
  findLeftWork(copy, !side_, !isComplete);
}

bool Comparison::compare(NyxAttr const& a, std::string const& place, Ptr<GenericIf> const& original,
                         Ptr<GenericIf> const& copy) {
  std::string const mine = text(a, original, side_), theirs = text(a, copy, !side_);
  bool const isLost = (original && (mine == kNone || hasNoOriginal(*original, side_))) ||
                      (copy && (theirs == kNone || hasNoOriginal(*copy, !side_)));
  // A waiting original excuses the pair. A waiting copy does too, but under an authority only when
  // something is lost; otherwise it goes on and fails as a difference.
  if (mine == kWaits || (theirs == kWaits && (!isAuthority_ || isLost))) return false;
  hasLost_ |= isLost;
  if (hasRefused_ && a.kind == AttrKind::references && original && mine == kNone) return true;
  if (mine != theirs) {
    Failure const failure{place + " is " + mine + " and has arrived as " + theirs};
    if (!isLost) throw failure;
    // Kept rather than thrown, as it may be put right while something waits. findLeftEntities()
    // decides.
    lost_ = failure;
    return true;
  }
  // Only owned entities are descended into. References are compared by id alone, so a circle of
  // them does not keep this going.
  if (a.ownsEntities() && original) compare(*original->as<Entity>(), *copy->as<Entity>());
  return true;
}

// A copy that is kept in place of a child that waits.
bool Comparison::hasNoOriginal(GenericIf const& held, int side) const {
  if (held.type()->kind != TypeKind::entity) return false;
  StreamAdapter const* const adapter = link_.ends[side].log->adapter(*held.as<Entity>());
  return adapter && !link_.ends[!side].log->entity(adapter->entityId() ^ 1);
}

// A value in its text form. An entity by its id on the log, as the first end has it; one that is in no tree
// any more counts as null.
std::string Comparison::text(NyxAttr const& a, Ptr<GenericIf> const& held, int side) const {
  if (!held) return a.kind == AttrKind::array ? "0" : kNone;  // an array may show more slots than the other
  if (held->type()->kind != TypeKind::entity) return held->strRep().str();
  Entity const& entity = *held->as<Entity>();
  AttrLog const& log = *link_.ends[side].log;
  // Brings both ends to the ids of end 0: 6 there stays 6, and 7 at end 1 becomes 7 ^ 1 = 6, so
  // both print "#6".
  if (StreamAdapter const* const adapter = log.adapter(entity))
    return "#" + std::to_string(adapter->entityId() ^ side);
  return entity.hasLeftTree() ? kNone : kWaits;
}

void Comparison::findLeftWork(Entity const& entity, int side, bool mayWait) const {
  StreamAdapter const& adapter = *link_.ends[side].log->adapter(entity);
  std::string const where = link_.ends[side].name + ": " + entity.fullName().str();
  // Waiting excuses unsent attributes, but not the flags tested below.
  if (!mayWait && adapter.flowOut() && adapter.flowOut()->hasDirtyAttributes())
    throw Failure{where + " has something left to send"};
  if (adapter.flags() & (StreamAdapter::muted | StreamAdapter::reactorActive))
    throw Failure{where + " is still muted"};
}

void Comparison::findLeftEntities() const {
  // Has to come before lost_ is thrown, as waiting explains a lost difference too.
  if (hasWaiting_) return;  // the peer keeps what it had in place of what waits
  if (lost_) throw *lost_;
  for (int side = 0; side < 2; ++side) {
    AttrLog const& log = *link_.ends[side].log;
    for (Entity const* const entity : log.entities())
      if (!compared_.contains(log.adapter(*entity)->entityId() ^ side))
        throw Failure{link_.ends[side].name + " still has " + entity->fullName().str() + " on the log"};
  }
}

}  // namespace Nyx::Mirror
