// Reactors that are told one after the other, while any of them may let go of others.
#pragma once

#include <algorithm>
#include <utility>

#include "nyx/Entity.h"

namespace Nyx {

// While it lives, each reactor in a range of pointers that ends or gets another notifier becomes null there.
// Nobody is held: whoever is told next may let go of what the others use.
class Snapshot {
 public:
  using Place = Entity::NotifieeConst**;

  Snapshot(Place first, Place last) : first_(first), last_(last), outer_(std::exchange(innermost_, this)) {}
  ~Snapshot() { innermost_ = outer_; }
  Snapshot(Snapshot const&) = delete;

  static void forget(Entity::NotifieeConst const& reactor) {
    for (Snapshot const* s = innermost_; s; s = s->outer_)
      if (Place const at = std::find(s->first_, s->last_, &reactor); at != s->last_) *at = nullptr;
  }

 private:
  static inline constinit thread_local Snapshot* innermost_ = nullptr;

  Place const first_, last_;
  Snapshot* const outer_;
};

}  // namespace Nyx
