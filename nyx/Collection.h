// The collections behind the attributes of entities. A walk goes on behind its last key, so it meets each
// element that is there throughout exactly once, whatever changes in the meantime.
#pragma once

#include <algorithm>
#include <compare>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "nyx/Error.h"
#include "nyx/Hash.h"
#include "nyx/Reference.h"

namespace Nyx {

// A collection for code that does not know its types. Keys and values are given by their addresses.
class Collection {
 public:
  struct Element {
    void const* key = nullptr;
    void const* value = nullptr;
    explicit operator bool() const { return key; }
  };

  virtual ~Collection() = default;
  virtual U32 count() const = 0;
  U32 stamp() const { return stamp_; }  // changes with each insertion and removal
  virtual void const* find(void const* key) const = 0;
  // In walking order. The key of the next element stays valid until the collection changes.
  virtual Element first() const = 0;
  virtual Element from(void const* key) const = 0;    // this key, else the next one
  virtual Element behind(void const* key) const = 0;  // the next key

 protected:
  explicit Collection(U32 stamp) : stamp_(stamp) {}
  U32 stamp_;
};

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

  CollectionIterator() = default;
  CollectionIterator(C const& of, Collection::Element const& at) : of_(&of) { moveTo(at); }

  explicit operator bool() const { return key_.has_value(); }  // not past the end
  Key const& key() const { return *key_; }
  Value value() const { return of_->value(*key_); }  // the default once the element is gone
  Element operator*() const { return {*key_, value()}; }
  CollectionIterator& operator++() {
    if (key_) moveTo(of_->behind(&*key_));
    return *this;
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
template <class K>
bool isKey(K const& key) {
  return std::three_way_comparable<K, std::weak_ordering> || key == key;
}

template <class K>
void checkKey(K const& key) {
  if (!isKey(key)) throwRangeException("a key that is not a number");
}

template <class K>
struct KeyOrder {
  K key;
  explicit KeyOrder(K const& k) : key(k) {}
  bool operator<(KeyOrder const& other) const { return key < other.key; }
};

// By the reversed bits of the hash, then by the key.
template <class K>
struct HashOrder {
  U32 place;
  K key;
  explicit HashOrder(K const& k) : place(bitReverse(hashOf(k))), key(k) {}
  bool operator<(HashOrder const& other) const {
    return place != other.place ? place < other.place : key < other.key;
  }
};

template <class K, class V, class Place>
class Map final : public Collection {
 public:
  using Key = K;
  using Value = typename Held<V>::Type;  // what callers get: a Ptr for an entity
  using Iterator = CollectionIterator<Map>;

  Map() : Collection(std::is_same_v<Place, KeyOrder<K>>) {}

  U32 count() const override { return elements_ ? elements_->size() : 0; }
  bool contains(K const& key) const { return at(key); }
  Value value(K const& key) const {
    V const* found = at(key);
    return found ? Value(*found) : Value();
  }
  Iterator begin() const { return {*this, first()}; }
  Iterator end() const { return {}; }

  // For the mutators of the entity that has the collection.
  V* at(K const& key) const {
    if (!elements_ || !isKey(key)) return nullptr;
    auto found = elements_->find(Place(key));
    return found == elements_->end() ? nullptr : &found->second;
  }
  V& insert(K const& key, V value) {
    checkKey(key);
    if (!elements_) elements_ = std::make_unique<Elements>();
    auto [at, inserted] = elements_->insert_or_assign(Place(key), std::move(value));
    stamp_ += inserted;
    return at->second;
  }
  // What ends with the element finds the map without it.
  void erase(K const& key) {
    if (!contains(key)) return;
    auto const element = elements_->extract(Place(key));
    ++stamp_;
  }

  void const* find(void const* key) const override {
    V const* found = at(*static_cast<K const*>(key));
    return found ? valueAddress(*found) : nullptr;
  }
  Element first() const override { return elements_ ? element(elements_->begin()) : Element(); }
  Element from(void const* key) const override {
    return elements_ ? element(elements_->lower_bound(Place(*static_cast<K const*>(key)))) : Element();
  }
  Element behind(void const* key) const override {
    return elements_ ? element(elements_->upper_bound(Place(*static_cast<K const*>(key)))) : Element();
  }

 private:
  using Elements = std::map<Place, V>;
  Element element(typename Elements::const_iterator at) const {
    return at == elements_->end() ? Element() : Element{&at->first.key, valueAddress(at->second)};
  }
  std::unique_ptr<Elements> elements_;  // null until the first insertion: most collections stay empty
};

template <class K, class V>
using HashMap = Map<K, V, HashOrder<K>>;
template <class K, class V>
using RbTreeMap = Map<K, V, KeyOrder<K>>;

// A dense array. It shows its slots from the lowest index ever set, and never shrinks.
template <class V>
class DynArray final : public Collection {
 public:
  using Key = U8;
  using Value = V;
  using Iterator = CollectionIterator<DynArray>;

  DynArray() : Collection(0) {}

  U32 count() const override { return slots_.size() - first_; }
  U32 size() const { return slots_.size(); }
  V value(U8 index) const { return index < slots_.size() ? slots_[index] : V(); }
  Iterator begin() const { return {*this, first()}; }
  Iterator end() const { return {}; }

  // Makes room for an index; the whole array is new when it was empty.
  void grow(U8 index) {
    std::size_t const size = slots_.size();
    if (index < size) return;
    slots_.resize(size ? std::max<std::size_t>(index + 1, std::min<std::size_t>(2 * size, 256))
                       : std::min(index + 4, 256));
    if (!size) first_ = index;
    ++stamp_;
  }
  void store(U8 index, V value) {
    slots_[index] = value;
    first_ = std::min<U32>(first_, index);
  }
  void touch() { ++stamp_; }

  void const* find(void const* key) const override {
    U8 const index = *static_cast<U8 const*>(key);
    return index < slots_.size() ? &slots_[index] : nullptr;
  }
  Element first() const override { return element(first_); }
  Element from(void const* key) const override {
    return element(std::max<U32>(first_, *static_cast<U8 const*>(key)));
  }
  Element behind(void const* key) const override {
    return element(std::max<U32>(first_, *static_cast<U8 const*>(key) + 1));
  }

 private:
  Element element(U32 index) const {
    static constexpr auto kIndices = [] {
      std::array<U8, 256> all{};
      for (int i = 0; i < 256; ++i) all[i] = i;
      return all;
    }();
    return index < slots_.size() ? Element{&kIndices[index], &slots_[index]} : Element{};
  }
  U32 first_ = 0;
  std::vector<V> slots_;
};

}  // namespace Nyx
