// Help for tests: two ends of a log in one process.
#pragma once

#include "nyx/AttrLog.h"
#include "nyx/Testing.h"

namespace Nyx::Testing {

// Lets both ends say all that they have to say.
inline void drain(Ptr<AttrLog> const& a, Ptr<AttrLog> const& b) {
  while (a->run() | b->run()) {
  }
}

// An agent and a driver in one process. What the agent joins appears in the driver's directory.
class TwoEnds {
 public:
  explicit TwoEnds(AttrLog::Options options = {}) : agent(new AttrLog({}, std::move(options))) {
    AttrLog::connect(agent, driver);
  }
  void drain() { Testing::drain(agent, driver); }
  // The driver's copy of an entity of the agent; null when there is none.
  template <class T>
  Ptr<T> copyOf(Ptr<T> const& entity) const {
    StreamAdapter const* const adapter = agent->adapter(*entity);
    return adapter ? static_cast<T*>(driver->entity(adapter->entityId() ^ 1)) : nullptr;
  }

  Ptr<Dir> const arrivals = new Dir("driver");
  Ptr<AttrLog> const agent, driver = new AttrLog(arrivals);
};

}  // namespace Nyx::Testing
