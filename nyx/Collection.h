// The collections behind the attributes of entities. A walk goes on behind its last key, so it meets each
// element that is there throughout exactly once, whatever changes in the meantime.
#pragma once

#include <algorithm>
#include <array>
#include <compare>
#include <optional>
#include <vector>

#include "nyx/Error.h"
#include "nyx/NyxType.h"
#include "nyx/Reference.h"

namespace Nyx {

// A collection for code that does not know its types. Keys and values are given by their addresses, so the
// typed collections do not offer these functions.
class Collection {
 public:
  struct Element {
    void const* key = nullptr;
    void const* value = nullptr;
    explicit operator bool() const { return key; }
  };

  // The elements belong to the entity, so a collection is read where it lies.
  Collection(Collection const&) = delete;
  Collection& operator=(Collection const&) = delete;
  virtual ~Collection() = default;
  virtual U32 count() const = 0;
  U32 stamp() const { return stamp_; }  // changes with each insertion and removal
  virtual void const* find(void const* key) const = 0;
  // In walking order. The key of the next element stays valid until the collection changes.
  virtual Element first() const = 0;
  virtual Element last() const = 0;
  virtual Element from(void const* key) const = 0;    // this key, else the next one
  virtual Element behind(void const* key) const = 0;  // the next key

 protected:
  explicit Collection(U32 stamp) : stamp_(stamp) {}
  U32 stamp_;
};

inline Collection& NyxAttr::collection(void const* object) const {
  return *static_cast<Collection*>(field(const_cast<void*>(object)));
}

// Steps through the elements of a typed collection.
template <class C>
class CollectionIterator {
 public:
  using Key = typename C::Key;
  using Value = typename C::Value;
  struct Element {
    Key key;
    Value value;
  };
  using value_type = Element;  // the standard algorithms ask for these two
  using difference_type = std::ptrdiff_t;

  CollectionIterator() = default;
  CollectionIterator(C const& of, Collection::Element const& at) : of_(&of) { moveTo(at); }

  explicit operator bool() const { return key_.has_value(); }  // not past the end
  Key key() const { return *key_; }
  Value value() const { return of_->value(*key_); }  // the default once the element is gone
  Element operator*() const { return {*key_, value()}; }
  CollectionIterator& operator++() {
    if (key_) moveTo(of_->behind(&*key_));
    return *this;
  }
  CollectionIterator operator++(int) {
    CollectionIterator const before = *this;
    ++*this;
    return before;
  }
  bool operator==(CollectionIterator const& other) const { return key_ == other.key_; }

 private:
  void moveTo(Collection::Element const& at) {
    if (at)
      key_ = *static_cast<Key const*>(at.key);
    else
      key_.reset();
  }
  C const* of_ = nullptr;
  std::optional<Key> key_;
};

// NaN is no key: it has no place in any order.
inline void checkKey(NyxType const& type, void const* key) {
  if (!type.operations.equal(key, key)) throwRangeException("a key that is not a number");
}
template <class K>
void checkKey(K const& key) {
  if constexpr (!std::three_way_comparable<K, std::weak_ordering>) checkKey(typeOf<K>(), &key);
}

// An ordered tree of keys and values that it knows by their operations only, so that one piece of code serves
// the maps of all types. Hash maps are ordered by the reversed bits of the hash, and then by the key.
class Tree : public Collection {
 public:
  U32 count() const override { return count_; }

 protected:
  // What the tree holds. Whoever has it says so at each call.
  struct Kind {
    NyxType const& key;
    NyxType const& value;
    bool isHashed;
    bool ownsEntities;  // they lose their parent when they are let go
  };

  explicit Tree(U32 stamp) : Collection(stamp) {}
  void const* valueAt(Kind const& kind, void const* key) const;
  Element lowest(Kind const& kind) const;
  Element highest(Kind const& kind) const;
  Element notBefore(Kind const& kind, void const* key) const;
  Element after(Kind const& kind, void const* key) const;
  void insert(Kind const& kind, void const* key, void const* value);  // a present value is replaced
  void erase(Kind const& kind, void const* key);
  void clear(Kind const& kind);

 private:
  struct Node;
  struct Place;
  template <class Test>
  Node** firstThat(Test test) const;
  Node** at(Place const& place) const;
  U32 newRank() const;
  void letGo(Kind const& kind, Node** link);

  U32 count_ = 0;
  Node* root_ = nullptr;
};

template <class K, class V, bool isHashed>
class Map final : public Tree {
 public:
  using Key = K;
  using Value = typename Held<V>::Type;  // what callers get: a Ptr for an entity
  using Iterator = CollectionIterator<Map>;
  friend Iterator;

  Map() : Tree(!isHashed) {}
  ~Map() override { clear(kKind); }

  bool contains(K const& key) const { return find(&key); }
  bool has(K const& key, Value const& value) const {
    void const* found = find(&key);
    return found && Passed<Value>::argument(found) == value;
  }
  Value value(K const& key) const {
    void const* found = find(&key);
    return found ? Value(Passed<Value>::argument(found)) : Value();
  }
  Iterator begin() const { return {*this, first()}; }
  Iterator end() const { return {}; }

  // For the mutators of the entity that has the collection.
  void insert(K const& key, Value const& value) {
    checkKey(key);
    if constexpr (std::is_same_v<V, Value>)
      Tree::insert(kKind, &key, &value);
    else
      Tree::insert(kKind, &key, valueAddress(Reference(value)));
  }
  std::optional<Value> take(K const& key) {
    void const* const found = find(&key);
    if (!found) return {};
    Value const value(Passed<Value>::argument(found));
    Tree::erase(kKind, &key);
    return value;
  }

 private:
  void const* find(void const* key) const override { return valueAt(kKind, key); }
  Element first() const override { return lowest(kKind); }
  Element last() const override { return highest(kKind); }
  Element from(void const* key) const override { return notBefore(kKind, key); }
  Element behind(void const* key) const override { return after(kKind, key); }

  static constexpr Kind kKind{typeOf<K>(), typeOf<typename Held<V>::Target>(), isHashed, Held<V>::isOwned};
};

// The same tree, in the order of the keys' hashes or of the keys. Callers know them by these names.
template <class K, class V>
using HashMap = Map<K, V, true>;
template <class K, class V>
using RbTreeMap = Map<K, V, false>;

// A dense array. It shows its slots from the lowest index ever set, and never shrinks.
template <class V>
class DynArray final : public Collection {
 public:
  using Key = U8;
  using Value = V;
  using Iterator = CollectionIterator<DynArray>;
  friend Iterator;

  DynArray() : Collection(0) {}

  U32 count() const override { return size() - first_; }
  U32 size() const { return U32(slots_.size()); }  // with the slots below the lowest index set
  V value(U8 index) const { return index < slots_.size() ? slots_[index] : V(); }
  Iterator begin() const { return {*this, first()}; }
  Iterator end() const { return {}; }

  // Makes room for an index; the whole array is new when it was empty.
  void grow(U8 index) {
    std::size_t const size = slots_.size();
    if (index < size) return;
    slots_.resize(size ? std::max<std::size_t>(index + 1, std::min<std::size_t>(2 * size, 256))
                       : std::min<std::size_t>(index + 4, 256));
    if (!size) first_ = index;
    ++stamp_;
  }
  void store(U8 index, V value) {
    slots_[index] = value;
    first_ = std::min<U32>(first_, index);
  }
  void touch() { ++stamp_; }

 private:
  void const* find(void const* key) const override {
    U8 const index = *static_cast<U8 const*>(key);
    return index < slots_.size() ? &slots_[index] : nullptr;
  }
  Element first() const override { return element(first_); }
  Element last() const override { return element(size() - 1); }
  Element from(void const* key) const override {
    return element(std::max<U32>(first_, *static_cast<U8 const*>(key)));
  }
  Element behind(void const* key) const override { return element(*static_cast<U8 const*>(key) + 1); }

  Element element(U32 index) const {
    static constexpr auto kIndices = [] {
      std::array<U8, 256> all{};
      for (std::size_t i = 0; i < all.size(); ++i) all[i] = U8(i);
      return all;
    }();
    return index < slots_.size() ? Element{&kIndices[index], &slots_[index]} : Element{};
  }
  U32 first_ = 0;
  std::vector<V> slots_;
};

}  // namespace Nyx
