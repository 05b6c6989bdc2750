// Help for tests: reactors that watch an entity and write down what they hear, and two ends of a log.
#pragma once

#include <string>
#include <vector>

#include "nyx/AttrLog.h"

namespace Nyx::Testing {

// A new reactor that hears of the entity's changes, but does not keep it.
template <class Reactor, class... Arguments>
Ptr<Reactor> watch(Ptr<Entity const> const& entity, Arguments&&... arguments) {
  Ptr<Reactor> reactor = new Reactor(std::forward<Arguments>(arguments)...);
  reactor->isWeakReferenceIs(true);
  reactor->notifierIs(entity);
  reactor->isRegisteredNotifieeIs(true);
  return reactor;
}

class Recorder : public Entity::NotifieeConst {
 public:
  // The attributes that have changed since the last call, with the key that has: "linkUp", "groups['a']"
  std::vector<std::string> heard() { return std::exchange(heard_, {}); }

 private:
  void nyxOnChange(AttributeId id, void const* key) override {
    NyxAttr const& attribute = *notifierAs<Entity>()->fwkType()->attribute(id);
    std::string& text = heard_.emplace_back(attribute.name);
    if (!key) return;
    text += '[';
    attribute.keyType->operations.print(*attribute.keyType, key, text);
    text += ']';
  }
  void onZeroReferences() override { heard_.push_back("the end"); }

  std::vector<std::string> heard_;
};

inline Ptr<Recorder> record(Ptr<Entity const> const& entity) { return watch<Recorder>(entity); }

// An agent and a driver in one process. What the agent joins appears in the driver's directory.
class TwoEnds {
 public:
  explicit TwoEnds(AttrLog::Options options = {}) : agent(new AttrLog({}, std::move(options))) {
    AttrLog::connect(agent, driver);
  }
  void drain() {
    while (agent->run() | driver->run()) {
    }
  }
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
