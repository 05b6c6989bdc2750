#include "nyx/Collection.h"

#include <cstdint>

#include "nyx/Entity.h"
#include "nyx/Hash.h"

namespace Nyx {

static void destroy(NyxType const& type, void* value) {
  if (type.operations.destroy) type.operations.destroy(value);
}

// The key and the value lie behind it. Nodes are in order from left to right and by rank from the root down;
// ranks are as good as random, so the tree stays flat.
struct Tree::Node {
  Node* left = nullptr;
  Node* right = nullptr;
  U32 hash;
  U32 rank;

  void* key() { return this + 1; }
  void* value(Kind const& kind) { return static_cast<char*>(key()) + sizeOfKey(kind); }
  static Element element(Node** link, Kind const& kind) {
    return link ? Element{(*link)->key(), (*link)->value(kind)} : Element{};
  }
  static std::size_t sizeOfKey(Kind const& kind) { return (kind.key.operations.size + 7) & ~std::size_t(7); }
};

// Where a key belongs.
struct Tree::Place {
  Operations const& operations;
  void const* key;
  U32 hash;

  Place(Kind const& kind, void const* keyAt)
      : operations(kind.key.operations),
        key(keyAt),
        hash(kind.isHashed ? bitReverse(operations.hash(key)) : 0) {}

  bool isAt(Node& node) const { return node.hash == hash && operations.equal(node.key(), key); }
  bool isBehind(Node& node) const {
    return node.hash != hash ? node.hash < hash : operations.less(node.key(), key);
  }
  bool isBefore(Node& node) const {
    return node.hash != hash ? node.hash > hash : operations.less(key, node.key());
  }
};

// The link to the first node that a test holds for, which then holds for all behind it. Null without one.
template <class Test>
Tree::Node** Tree::firstThat(Test test) const {
  Node** found = nullptr;
  for (Node** link = const_cast<Node**>(&root_); *link;) {
    bool const isFound = test(**link);
    if (isFound) found = link;
    link = isFound ? &(*link)->left : &(*link)->right;
  }
  return found;
}

inline Tree::Node** Tree::at(Place const& place) const {
  Node** const link = firstThat([&](Node& n) { return !place.isBehind(n); });
  return link && place.isAt(**link) ? link : nullptr;
}

void const* Tree::valueAt(Kind const& kind, void const* key) const {
  Node** const link = at(Place(kind, key));
  return link ? (*link)->value(kind) : nullptr;
}

Collection::Element Tree::lowest(Kind const& kind) const {
  return Node::element(firstThat([](Node&) { return true; }), kind);
}

Collection::Element Tree::highest(Kind const& kind) const {
  Node* node = root_;
  while (node && node->right) node = node->right;
  return Node::element(node ? &node : nullptr, kind);
}

Collection::Element Tree::notBefore(Kind const& kind, void const* key) const {
  Place const place(kind, key);
  return Node::element(firstThat([&](Node& n) { return !place.isBehind(n); }), kind);
}

Collection::Element Tree::after(Kind const& kind, void const* key) const {
  Place const place(kind, key);
  return Node::element(firstThat([&](Node& n) { return place.isBefore(n); }), kind);
}

// As good as random, for the stamp is another at each insertion. The order of the keys must not show in it,
// nor may a peer foresee it.
U32 Tree::newRank() const {
  constexpr U64 kMix = 0x9e3779b97f4a7c15;
  U64 const bits = (reinterpret_cast<std::uintptr_t>(this) + stamp_) * kMix;
  return U32((bits ^ bits >> 32) * kMix >> 32);
}

void Tree::insert(Kind const& kind, void const* key, void const* value) {
  Place const place(kind, key);
  if (Node** const present = at(place)) {
    void* const held = (*present)->value(kind);
    Ptr<Entity> const child = kind.ownsEntities ? entityAt(held) : nullptr;
    if (child) child->nyxMakeWay();
    kind.value.operations.assign(held, value);
    if (child) orphan(*child);
    return;
  }

  void* const memory = ::operator new(sizeof(Node) + Node::sizeOfKey(kind) + kind.value.operations.size);
  Node* const node = new (memory) Node{.hash = place.hash, .rank = newRank()};
  kind.key.operations.copy(node->key(), key);
  kind.value.operations.copy(node->value(kind), value);

  // It goes above the first node of lower rank, which is split into what stands before and behind it.
  Node** link = &root_;
  while (*link && (*link)->rank > node->rank)
    link = place.isBehind(**link) ? &(*link)->right : &(*link)->left;
  Node* rest = std::exchange(*link, node);
  Node** before = &node->left;
  Node** behind = &node->right;
  while (rest) {
    bool const isBehind = place.isBehind(*rest);
    Node**& side = isBehind ? before : behind;
    *side = rest;
    side = isBehind ? &rest->right : &rest->left;
    rest = *side;
  }
  *before = *behind = nullptr;
  ++count_;
  ++stamp_;
}

void Tree::erase(Kind const& kind, void const* key) {
  Node** const link = at(Place(kind, key));
  if (!link) return;
  ++stamp_;
  letGo(kind, link);
}

void Tree::clear(Kind const& kind) {
  while (root_) letGo(kind, &root_);
}

// Puts the two sides of a node into its place. What ends with the element finds the tree without it.
void Tree::letGo(Kind const& kind, Node** link) {
  Node* const node = *link;
  Node* before = node->left;
  Node* behind = node->right;
  while (before && behind) {
    bool const isBefore = before->rank > behind->rank;
    Node*& higher = isBefore ? before : behind;
    *link = higher;
    link = isBefore ? &higher->right : &higher->left;
    higher = *link;
  }
  *link = before ? before : behind;
  --count_;

  if (kind.ownsEntities) orphan(*entityAt(node->value(kind)));
  destroy(kind.value, node->value(kind));
  destroy(kind.key, node->key());
  ::operator delete(node);
}

}  // namespace Nyx
