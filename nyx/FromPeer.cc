/*
 * Passes a returning child, and the place for the first reactor error, to code further down the
 * call through per-thread slots.
 */
#include "nyx/FromPeer.h"

#include "nyx/Entity.h"

namespace Nyx {

constinit thread_local Entity* Returning::next_ = nullptr;
constinit thread_local std::exception_ptr* ReactorErrors::kept_ = nullptr;

Returning::Returning(Ptr<Entity> child) : child_(std::move(child)) { next_ = child_.get(); }

Ptr<Entity> Returning::take() { return std::exchange(next_, nullptr); }

void ReactorErrors::take() {
  // With no place set the error goes on; outside a handler this bare throw would end the program.
  if (!kept_) throw;
  if (!*kept_) *kept_ = std::current_exception();
}

}  // namespace Nyx
