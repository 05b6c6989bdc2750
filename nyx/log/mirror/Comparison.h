#pragma once

#include <set>

#include "nyx/Reflection.h"
#include "nyx/log/mirror/Link.h"

namespace Nyx::Mirror {

// Compares what the two ends of a connection hold, through views. Any difference is a Failure.
//
// What refers to an entity that is not on the log has to wait for it, and may differ until then. Who decides
// about its own entities alone takes back what the other end has put there.
class Comparison {
 public:
  // A reference that has crossed the removal of its entity is refused, and a collection keeps what it had
  // under the key.
  Comparison(Link const& link, bool hasRefused, bool isAuthority)
      : link_(link), hasRefused_(hasRefused), isAuthority_(isAuthority) {}

  // The end that has joined the roots holds the originals.
  void compareRoots(int side, std::vector<Ptr<Entity>> const& roots);
  // Fails when anything else is on the log.
  void findLeftEntities() const;
  bool hasWaiting() const { return hasWaiting_; }
  // References to what is in no tree any more.
  bool hasLost() const { return hasLost_; }

 private:
  void compare(Entity& original, Entity& copy);
  // False when either has to wait.
  bool compare(NyxAttr const& a, std::string const& place, Ptr<GenericIf> const& original,
               Ptr<GenericIf> const& copy);
  bool hasNoOriginal(GenericIf const& held, int side) const;
  std::string text(NyxAttr const& a, Ptr<GenericIf> const& held, int side) const;
  void findLeftWork(Entity const& entity, int side, bool mayWait) const;

  Link const& link_;
  bool const hasRefused_, isAuthority_;
  int side_ = 0;            // that holds the originals
  std::set<U64> compared_;  // ids as the first end has them
  bool hasWaiting_ = false, hasLost_ = false;
  // An end still has what is in no tree of the other any more. That is none while its successor waits.
  std::optional<Failure> lost_;
};

}  // namespace Nyx::Mirror
