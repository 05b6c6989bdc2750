// Help for tests: reactors that watch an entity and write down what they hear, and numbers of no enumerator.
#pragma once

#include <string>
#include <vector>

#include "nyx/Entity.h"
#include "nyx/Text.h"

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
    if (key) text += '[' + printed(*attribute.keyType, key) + ']';
  }
  void onZeroReferences() override { heard_.push_back("the end"); }

  std::vector<std::string> heard_;
};

inline Ptr<Recorder> record(Ptr<Entity const> const& entity) { return watch<Recorder>(entity); }

// The number behind the last enumerator, however many there are.
template <class E>
U32 unknownNumber() {
  return U32(typeOf<E>().enumerators.size());
}

}  // namespace Nyx::Testing
