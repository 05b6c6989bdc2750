// What the mutators of children and collections do, for the sources of the types: one function for each way
// of changing. `notify` is the entity's own member that tells the reactors about a key.
#pragma once

#include <array>
#include <tuple>

#include "nyx/Entity.h"
#include "nyx/Error.h"
#include "nyx/FromPeer.h"
#include "nyx/Text.h"

namespace Nyx {

// ---- Values and references under keys

template <class E, class C>
typename C::Value element(E const& entity, C const& collection, typename C::Key const& key) {
  entity.nyxAccessed();
  return collection.value(key);
}

template <class E, class N, class K, class V, bool isHashed>
void setElement(E& entity, Map<K, V, isHashed>& map, N E::*notify, std::type_identity_t<K> const& key,
                auto const& value) {
  if (map.has(key, value)) return;
  auto const kept = entity.nyxKept();
  map.insert(key, value);
  entity.nyxChanged();
  (entity.*notify)(key);
}

template <class E, class N, class K, class V, bool isHashed>
typename Held<V>::Type deleteElement(E& entity, Map<K, V, isHashed>& map, N E::*notify,
                                     std::type_identity_t<K> key) {
  auto const removed = map.take(key);
  if (!removed) return {};
  entity.nyxChanged();
  (entity.*notify)(key);
  return *removed;
}

// Empties a collection by the mutator that removes the element at an iterator.
template <class E, class C, class Remove>
void deleteAll(E& entity, C const& collection, Remove remove) {
  auto const kept = entity.nyxKept();
  for (auto at = collection.begin(); at; ++at) remove(at);
}

template <class E, class V, class N>
void setElement(E& entity, DynArray<V>& array, N E::*notify, U8 index, V value) {
  if (index < array.size()) {
    if (array.value(index) == value) return;
    array.touch();
  } else {
    bool const isFirst = !array.size();
    if (isFirst && value == 0) return;
    array.grow(index);
    if (value == 0) return;
    if (!isFirst) array.touch();
  }
  array.store(index, value);
  entity.nyxChanged();
  (entity.*notify)(index);
}

template <class E, class V, class N>
V deleteElement(E& entity, DynArray<V>& array, N E::*notify, U8 index) {
  bool const isFirst = !array.size();
  V const old = array.value(index);
  array.grow(index);
  if (!isFirst) array.touch();
  array.store(index, 0);
  if (old == 0) return 0;
  entity.nyxChanged();
  (entity.*notify)(index);
  return old;
}

// A null pointer takes the key out.
template <class E, class N, class K, class T, bool isHashed>
void setReference(E& entity, Map<K, Reference<T>, isHashed>& map, N E::*notify,
                  std::type_identity_t<K> const& key, Ptr<T> const& to) {
  if (to)
    setElement(entity, map, notify, key, to);
  else
    deleteElement(entity, map, notify, key);
}

// Adds to a counter under a key; an absent one starts at 0. Neither version nor access counter moves.
template <class E, class N, class K, class V, bool isHashed>
V addToElement(E& entity, Map<K, V, isHashed>& map, N E::*notify, std::type_identity_t<K> const& key,
               V step) {
  V const sum = map.value(key) + step;
  map.insert(key, sum);
  if (step != 0) (entity.*notify)(key);
  return sum;
}

[[noreturn]] void throwNullReference(NyxType const& owner, char const* attribute);

// References by an attribute of the entity itself, which `keyOf` reads.
template <class E, class N, class C, class T>
void setOwnReference(E& entity, C& map, N E::*notify, char const* attribute, auto keyOf, Ptr<T> const& to) {
  if (!to) throwNullReference(E::nyxType, attribute);
  setElement(entity, map, notify, (to.get()->*keyOf)(), to);
}

// ---- Owned entities

// The addresses of arguments, as code without types takes them.
template <class... A>
class Arguments {
 public:
  explicit Arguments(A const&... arguments)
      : held_(arguments...),
        addresses_(std::apply([](auto&... a) { return Addresses{valueAddress(a)...}; }, held_)) {}
  operator void const* const*() const { return addresses_.data(); }

 private:
  template <class T>
  struct Holder {
    using Type = T const&;
  };
  template <class T>
  struct Holder<Ptr<T>> {
    using Type = Reference<T>;
  };
  using Addresses = std::array<void const*, sizeof...(A) + 1>;  // never empty
  std::tuple<typename Holder<A>::Type...> held_;
  Addresses addresses_;
};

// A present child is created again: its changeable arguments are set, the first other one that differs is a
// name-in-use error. Neither its name nor its key is among the arguments.
void createAgain(Entity& child, void const* const* arguments);
// Whether the child's name and arguments are these.
bool hasArguments(Entity const& child, void const* const* arguments);

// A child whose key is not its name is named after the key, which is the first argument.
template <class T, class... A>
Ptr<T> construct(A const&... arguments) {
  if (Entity* const child = Returning::take()) return static_cast<T*>(child);
  if constexpr (requires { new T(arguments...); })
    return new T(arguments...);
  else
    return new T(Name(valueToStrep(std::get<0>(std::tie(arguments...)))), arguments...);
}

// Tells of a new child. Whoever hears it first knows that it holds nothing yet.
template <class Tell>
void tellJustMade(Entity& child, Tell tell) {
  struct JustMade {
    Entity& child;
    ~JustMade() { child.isJustMadeIs(false); }
  } const justMade{child};
  tell();
}

template <class E, class K, class T, bool isHashed, class... A>
Ptr<T> addChild(E& parent, Map<K, Owned<T>, isHashed>& children, AttributeId id, K const& key,
                A const&... arguments) {
  checkKey(key);
  Ptr<T> child = construct<T>(key, arguments...);
  giveParent(*child, parent, id);
  try {
    children.insert(key, child);
  } catch (...) {  // one that comes back is held elsewhere too
    orphan(*child);
    throw;
  }
  return child;
}

template <class E, class N, class K, class T, bool isHashed, class... A>
Ptr<T> tellChild(E& parent, Map<K, Owned<T>, isHashed>& children, AttributeId id, N E::*notify, K const& key,
                 A const&... arguments) {
  Ptr<T> created = addChild(parent, children, id, key, arguments...);
  parent.nyxChanged();
  tellJustMade(*created, [&] { (parent.*notify)(key); });
  return created;
}

// Nobody is told, so the child may be filled before anybody hears of it.
template <class E, class K, class T, bool isHashed, class... A>
Ptr<T> newChild(E& parent, Map<K, Owned<T>, isHashed>& children, AttributeId id,
                std::type_identity_t<K> const& key, A const&... arguments) {
  Ptr<T> child = addChild(parent, children, id, key, arguments...);
  child->isJustMadeIs(false);
  return child;
}

// A present child stays as it is, whatever the arguments.
template <class E, class N, class K, class T, bool isHashed, class... A>
Ptr<T> setBoxedChild(E& parent, Map<K, Owned<T>, isHashed>& children, AttributeId id, N E::*notify,
                     std::type_identity_t<K> const& key, A const&... arguments) {
  Ptr<T> present = children.value(key);
  if (!present) return tellChild(parent, children, id, notify, key, arguments...);
  parent.nyxChanged();
  return present;
}

template <class E, class N, class K, class T, bool isHashed, class... A>
Ptr<T> setChild(E& parent, Map<K, Owned<T>, isHashed>& children, AttributeId id, N E::*notify,
                std::type_identity_t<K> const& key, A const&... arguments) {
  Ptr<T> present = children.value(key);
  if (!present) return tellChild(parent, children, id, notify, key, arguments...);
  auto const kept = parent.nyxKept();
  createAgain(*present, Arguments(arguments...));
  return setBoxedChild(parent, children, id, notify, key, arguments...);  // a reactor may have removed it
}

// A single child with other arguments is replaced by a new one.
template <class T, class R, class... A>
Ptr<T> setChild(Entity& parent, Owned<T>& child, AttributeId id, void (R::*hook)(), A const&... arguments) {
  if (child && hasArguments(*child, Arguments(arguments...))) {
    parent.nyxChanged();
    return child;
  }
  Ptr<T> created = construct<T>(arguments...);
  auto const kept = parent.nyxKept();
  giveParent(*created, parent, id);
  if (child) parent.nyxChanged();
  child = created;
  parent.nyxChanged();
  tellJustMade(*created, [&] { parent.nyxTell(id, hook); });
  return created;
}

template <class T, class R>
Ptr<T> deleteChild(Entity& parent, Owned<T>& child, AttributeId id, void (R::*hook)()) {
  Ptr<T> removed = child;
  if (!removed) return removed;
  child = Ptr<T>();
  parent.nyxChanged();
  parent.nyxTell(id, hook);
  return removed;
}

}  // namespace Nyx
