#include "nyx/log/Arrivals.h"

#include <iterator>
#include <new>

#include "nyx/log/AttrLog.h"
#include "nyx/log/ToldArguments.h"

namespace Nyx {

Arrivals& Arrivals::in(Dir& dir) {
  if (!dir.nyxArrivals) dir.nyxArrivals = new Arrivals(dir);
  return static_cast<Arrivals&>(*dir.nyxArrivals);
}

void Arrivals::connect(AttrLog& log) {
  if (log.peerName().empty()) return;
  if (AttrLog* const old = std::exchange(connections_[log.peerName()], &log)) old->giveUp();
}

void Arrivals::disconnect(AttrLog& log) {
  auto const found = connections_.find(log.peerName());
  if (found != connections_.end() && found->second == &log) connections_.erase(found);

  Ring<Arrival> left;
  while (Arrival* const copy = log.brought_.last()) {
    copy->enter(left);
    setAside(*copy);
  }
  while (Arrival* const copy = left.last()) {
    copy->exit();
    if (!isReplaced(*copy)) continue;
    try {
      remove(copy->entity);
    } catch (...) {  // of a reactor's: at the end of a connection nobody could take it
    }
  }
}

// The latest connection knows best, so what it has left comes first.
void Arrivals::setAside(Arrival& copy) {
  auto& place = places_.at(copy.entity.get());
  auto left = copies_.extract(place);
  copy.isLeft = true;
  auto const first = copies_.lower_bound(left.key());
  place = copies_.insert(first, std::move(left));
}

Ptr<Entity> Arrivals::leftFor(AttrLog const& log, NyxType const& type, ToldArguments const& told) {
  Ptr<Entity> replaced;
  auto const [first, last] = copies_.equal_range(told.identity(log.peerName(), type));
  int tries = 100;  // a peer may have left any number that only their references tell apart
  for (auto at = first; at != last && at->second.isLeft && tries--; ++at) {
    Ptr<Entity> const copy = at->second.entity;
    bool const isJoinedHere = copy->nyxNboAttrLogSa(&log.out()) != nullptr;
    if (isJoinedHere) continue;
    if (told.takeOver(*copy)) return copy;
    if (!replaced && !copy->name().empty()) replaced = copy;
  }
  if (replaced) remove(replaced);
  return {};
}

// One that is told of once more keeps its place in the ring: what has come since stands behind it.
void Arrivals::enter(Ptr<Entity> const& copy, AttrLog& log, ToldArguments const& told) {
  auto const present = places_.find(copy.get());
  if (present != places_.end() && !present->second->second.isLeft) return;
  Copies entered;
  entered.emplace(told.identity(log.peerName(), *copy->fwkType()), copy);
  auto& known = places_.try_emplace(copy.get(), copies_.end()).first->second;
  if (known != copies_.end()) copies_.erase(known);  // where an earlier connection has left it
  known = copies_.insert(entered.extract(entered.begin()));
  known->second.enter(log.brought_);
  try {
    dir_.entityIs(copy);
  } catch (std::bad_alloc const&) {  // only what stands in the directory can be left there
    forget(*copy);
    throw;
  }
}

void Arrivals::forget(Entity const& copy) {
  auto const found = places_.find(&copy);
  if (found == places_.end()) return;
  copies_.erase(found->second);
  places_.erase(found);
}

bool Arrivals::isReplaced(Arrival const& copy) const {
  auto const last = std::prev(copies_.upper_bound(places_.at(copy.entity.get())->first));
  return !last->second.isLeft;
}

void Arrivals::remove(Ptr<Entity> const& copy) {
  copy->hasLeftTreeIs(true);
  dir_.entityDel(copy);
}

}  // namespace Nyx
