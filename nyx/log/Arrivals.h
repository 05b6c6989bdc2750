// The roots that peers have brought into a directory. A peer that connects again goes on with those that it
// has left there.
#pragma once

#include <map>
#include <unordered_map>

#include "nyx/Dir.h"
#include "nyx/log/Ring.h"

namespace Nyx {

class AttrLog;
class ToldArguments;

// A root that a peer has brought. While that is connected, it stands in the ring of its log.
struct Arrival : Ring<Arrival> {
  Ptr<Entity> entity;
  bool isLeft = false;  // by a connection that has ended

  Arrival(Ptr<Entity> root) : entity(std::move(root)) {}
};

class Arrivals final : public Dir::Witness {
 public:
  static Arrivals& in(Dir& dir);

  // A peer has one connection: when it connects again, nobody hears of it on the old one any more.
  void connect(AttrLog& log);
  // What the log's peer has brought stays for when it comes back, but for that of which it has brought
  // another copy since.
  void disconnect(AttrLog& log);

  // What an earlier connection of the log's peer has left of the entity that is told of. One of that name
  // with other arguments leaves the directory, since the new one takes its place.
  Ptr<Entity> leftFor(AttrLog const& log, NyxType const& type, ToldArguments const& told);
  void enter(Ptr<Entity> const& copy, AttrLog& log, ToldArguments const& told);
  // Takes the copy out of the directory, so that it is in no tree any more.
  void remove(Ptr<Entity> const& copy);
  // The copy is no peer's any more: it has gone, or this end has made a root of its own from it.
  void forget(Entity const& copy);

 private:
  // By what tells them apart. Among those that look the same, the ones that are left come first.
  using Copies = std::multimap<std::string, Arrival>;

  explicit Arrivals(Dir& dir) : dir_(dir) {}
  void onGone(Entity const& entity) override { forget(entity); }
  bool isReplaced(Arrival const& copy) const;
  void setAside(Arrival& copy);

  Dir& dir_;
  std::map<Name, AttrLog*> connections_;  // of the peers that have names
  Copies copies_;
  std::unordered_map<Entity const*, Copies::iterator> places_;
};

}  // namespace Nyx
