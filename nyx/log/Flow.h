// What is on its way between an entity and its copy at the peer.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "nyx/log/StreamedAttrs.h"

namespace Nyx {

// A streamed attribute by its index in the table of its type, or one element of it.
struct ItemAt {
  std::size_t index;
  void const* key;                   // null for the attribute
  NyxType const* keyType = nullptr;  // needed on one side of a comparison
};

// The same with its own copy of the key.
struct Item {
  std::size_t index;
  std::optional<Value> key{};

  explicit Item(std::size_t at) : index(at) {}
  Item(std::size_t at, NyxAttr const& attribute, void const* keyAt) : index(at) {
    if (keyAt) key.emplace(*attribute.keyType, keyAt);
  }
  void const* keyAddress() const { return key ? key->get() : nullptr; }
  operator ItemAt() const { return {index, keyAddress(), key ? &key->type() : nullptr}; }
};

struct ItemLess {
  using is_transparent = void;
  bool operator()(ItemAt const& a, ItemAt const& b) const {
    if (a.index != b.index) return a.index < b.index;
    if (!a.key || !b.key) return !a.key && b.key;
    return (a.keyType ? a : b).keyType->operations.less(a.key, b.key);
  }
};
using Items = std::set<Item, ItemLess>;
// Those of one attribute: the first one, and what comes behind the last.
inline auto itemsOf(Items const& items, std::size_t index) {
  return std::pair(items.lower_bound(ItemAt{index, nullptr}), items.lower_bound(ItemAt{index + 1, nullptr}));
}

// What of an entity the peer does not have yet, and could be told at once.
struct FlowOut {
  // A text that goes in pieces. There is one at most, since the peer keeps only one part.
  struct TextUnderWay {
    std::size_t index;
    std::optional<String8> key;  // in a map
    String8 text;
    std::size_t position = 0;
    bool isOld = false;  // has changed since, and follows once more
  };

  // A collection, up to the last element that has gone.
  struct Walk {
    std::size_t index;
    std::optional<Value> last{};
    std::unique_ptr<Value> end{};  // seldom needed; what comes behind it goes as a change
    std::size_t count = 0;         // of the elements so far
  };
  // Changed elements of a collection, up to the last one that has gone. Those behind the end take another
  // turn.
  struct Changes {
    Item last, end;
  };

  StreamedAttrs::Places unsent;  // attributes that go whole, a collection between two markers
  Items changed;                 // elements, and single children without their state
  // Children that have gone: the peer is told so before it gets new ones. Without a key, all of a collection.
  Items owed;
  std::optional<Walk> walk;     // the collection that is on its way
  StreamedAttrs::Places begun;  // that one, and others whose way begins again: the peer waits for their ends
  std::optional<TextUnderWay> text;
  std::optional<std::size_t> abort;  // the peer has a part of this text, which has changed since
  bool keepsText = false;            // that has been so, and the next text goes to its end

  std::vector<AttributeId> lost;  // what this pass could not write, since no record can hold it

  AttributeId from = 0;            // where the next pass starts
  std::optional<Changes> changes;  // where the last pass has stopped among them

  bool hasDirtyAttributes() const { return unsent.any() || walk || !changed.empty() || text || abort; }
  bool goesWhole(std::size_t index) const { return unsent[index] || (walk && walk->index == index); }
  void beginWalkAgain() {
    if (walk) unsent.set(walk->index);
    walk.reset();
  }
};

// The FlowOut of an adapter, while it has one. An entity that goes as a whole needs none before its turn
// comes, so it is made when somebody looks at it.
class LazyFlowOut {
 public:
  explicit operator bool() const { return made_ || whole_; }
  FlowOut* operator->() const { return &make(); }
  FlowOut& make() const {
    if (!made_) {
      made_ = std::make_unique<FlowOut>();
      if (whole_) made_->unsent = *whole_;
    }
    return *made_;
  }
  // All of these attributes go. To say so takes no memory.
  void wholeIs(StreamedAttrs::Places const& attributes) {
    if (made_)
      made_->unsent |= attributes;
    else
      whole_ = &attributes;
  }
  void reset() {
    made_.reset();
    whole_ = nullptr;
  }

 private:
  mutable std::unique_ptr<FlowOut> made_;
  StreamedAttrs::Places const* whole_ = nullptr;  // of the type
};

// What has come of an entity only in part.
struct FlowIn {
  struct PartialText {
    std::optional<String8> key;  // in a map
    std::string text;
  };
  std::map<std::size_t, PartialText> texts;
  StreamedAttrs::Places transfers;  // running ones
  Items named;  // what transfers have brought or will bring later, or what has changed here since

  bool isEmpty() const { return texts.empty() && transfers.none() && named.empty(); }
};

}  // namespace Nyx
