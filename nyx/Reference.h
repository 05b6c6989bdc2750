// How entities hold other entities: by references to those owned elsewhere, and as the owner of their
// children. Both are a Ptr<Entity> underneath, so that code without types can read them.
#pragma once

#include "nyx/Counted.h"

namespace Nyx {

class Entity;

template <class T>
class Reference : public Ptr<Entity> {
 public:
  Reference() = default;
  Reference(Ptr<T> const& to) : Ptr<Entity>(const_cast<std::remove_const_t<T>*>(to.get())) {}
  operator Ptr<T>() const { return static_cast<T*>(get()); }
};

void orphan(Entity& child);

// The one owner of a child, which loses its parent when it is let go, however that happens.
template <class T>
class Owned : public Ptr<Entity> {
 public:
  Owned() = default;
  Owned(Ptr<T> const& child) : Ptr<Entity>(child) {}
  Owned(Owned&&) = default;
  Owned& operator=(Owned other) noexcept {
    std::swap<Ptr<Entity>>(*this, other);
    return *this;
  }
  ~Owned() {
    if (*this) orphan(**this);
  }
  operator Ptr<T>() const { return static_cast<T*>(get()); }
};

// What an entity holds in a field or an element: a value, or an entity of type Target.
template <class V>
struct Held {
  using Type = V;  // what callers get
  using Target = V;
  static constexpr bool isOwned = false;
};
template <class T>
struct Held<Reference<T>> {
  using Type = Ptr<T>;
  using Target = std::remove_const_t<T>;
  static constexpr bool isOwned = false;
};
template <class T>
struct Held<Owned<T>> {
  using Type = Ptr<T>;
  using Target = T;
  static constexpr bool isOwned = true;
};

// The entity at the address of a reference or of an owned child, for code without types.
inline Ptr<Entity>& entityAt(void* value) { return *static_cast<Ptr<Entity>*>(value); }
inline Ptr<Entity> const& entityAt(void const* value) { return *static_cast<Ptr<Entity> const*>(value); }

// Where code without types finds a value.
template <class V>
void* valueAddress(V const& value) {
  if constexpr (std::is_base_of_v<Ptr<Entity>, V>)
    return const_cast<Ptr<Entity>*>(static_cast<Ptr<Entity> const*>(&value));
  else
    return const_cast<V*>(&value);
}

// An argument from its address, and a result to its place: entities travel as Ptr<Entity>, all else as it is.
template <class T>
struct Passed {
  static T const& argument(void const* at) { return *static_cast<T const*>(at); }
  static void result(T const& value, void* at) { *static_cast<T*>(at) = value; }
};
template <class T>
struct Passed<Ptr<T>> {
  static Ptr<T> argument(void const* at) { return static_cast<T*>(entityAt(at).get()); }
  static void result(Ptr<T> const& value, void* at) {
    entityAt(at) = const_cast<std::remove_const_t<T>*>(value.get());
  }
};

}  // namespace Nyx
