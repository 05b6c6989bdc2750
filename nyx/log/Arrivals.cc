#include "nyx/log/Arrivals.h"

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

void Arrivals::disconnect(AttrLog const& log) {
  auto const found = connections_.find(log.peerName());
  if (found != connections_.end() && found->second == &log) connections_.erase(found);
}

Ptr<Entity> Arrivals::leftFor(AttrLog const& log, NyxType const& type, ToldArguments const& told) {
  Ptr<Entity> replaced;
  auto const [first, last] = copies_.equal_range(told.identity(log.peerName(), type, *writer_));
  for (auto at = first; at != last && at->second.isLeft; ++at) {
    Ptr<Entity> const copy = at->second.entity;
    bool const isJoinedHere = copy->nyxNboAttrLogSa(&log.out()) != nullptr;
    if (isJoinedHere) continue;
    if (told.takeOver(*copy)) return copy;
    if (!replaced && !copy->name().empty()) replaced = copy;
  }
  if (replaced) remove(replaced);
  return {};
}

void Arrivals::enter(Ptr<Entity> const& copy, AttrLog const& log, ToldArguments const& told) {
  Copies entered;
  auto const place = entered.emplace(told.identity(log.peerName(), *copy->fwkType(), *writer_), Copy{copy});
  onGone(*copy);  // from where an earlier connection has left it
  places_.emplace(copy.get(), place);
  copies_.merge(entered);  // it has a place in both, or in neither
  dir_.entityIs(copy);
}

void Arrivals::leave(std::vector<Ptr<Entity>> const& copies) {
  // The latest connection knows best, so what it has left comes first.
  for (auto copy = copies.rbegin(); copy != copies.rend(); ++copy) {
    auto const place = places_.find(copy->get());
    if (place == places_.end()) continue;
    auto left = copies_.extract(place->second);
    left.mapped().isLeft = true;
    auto const first = copies_.lower_bound(left.key());
    place->second = copies_.insert(first, std::move(left));
  }
  for (Ptr<Entity> const& copy : copies) {
    if (!isReplaced(*copy)) continue;
    try {
      remove(copy);
    } catch (...) {  // of a reactor's: at the end of a connection nobody could take it
    }
  }
}

bool Arrivals::isReplaced(Entity const& copy) const {
  auto const found = places_.find(&copy);
  if (found == places_.end()) return false;
  auto const last = std::prev(copies_.upper_bound(found->second->first));
  return !last->second.isLeft;
}

void Arrivals::remove(Ptr<Entity> const& copy) {
  copy->hasLeftTreeIs(true);
  dir_.entityDel(copy);
}

void Arrivals::onGone(Entity const& entity) {
  auto const gone = places_.find(&entity);
  if (gone == places_.end()) return;
  copies_.erase(gone->second);
  places_.erase(gone);
}

}  // namespace Nyx
