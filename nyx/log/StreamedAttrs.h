// What attribute logs need to know of the types: their streamed attributes, and how their records look.
#pragma once

#include <bitset>
#include <vector>

#include "nyx/NyxType.h"

namespace Nyx {

// The attributes of a type that are streamed, those of its bases first, so in the order of their ids.
class StreamedAttrs {
 public:
  static StreamedAttrs const& of(NyxType const& type);

  struct Streamed {
    explicit Streamed(NyxAttr const& a);

    NyxAttr const& attribute;
    U8 changeLength = 0;  // of the body, as its header states it; 0: not stated
    U8 removalLength = 0;
    bool isText;                        // goes in pieces
    bool isPlain;                       // a single value that one record holds
    bool hasOwnKeys;                    // its elements hold their keys, so these are not told beside
    bool mutesChildren;                 // during a transfer, until the peer names them; all but boxed ones
    std::vector<Parameter> creation{};  // what is told of a new child
  };
  static constexpr std::size_t kMost = 256;
  using Places = std::bitset<kMost>;

  std::size_t size() const { return all_.size(); }
  Streamed const& operator[](std::size_t index) const { return all_[index]; }
  static constexpr std::size_t kNone = ~0u;
  std::size_t index(AttributeId id) const {
    std::size_t const at = id - kFirstId;
    return at < indices_.size() ? indices_[at] : kNone;
  }
  Places const& all() const { return allPlaces_; }
  // All but constructor arguments, whose values travel with the creation.
  Places const& state() const { return state_; }
  // What is told of a new entity without a parent.
  std::vector<Parameter> const& creation() const { return creation_; }
  // Constructor arguments that refer to entities.
  std::vector<NyxAttr const*> const& referenceArguments() const { return referenceArguments_; }
  // The collections whose children are mute then, by their index.
  std::vector<std::size_t> const& mutedCollections() const { return mutedCollections_; }
  std::size_t firstFrom(AttributeId id) const;  // of that attribute or the next one

 private:
  static constexpr AttributeId kFirstId = 258;  // of the types below Nyx::Entity
  std::vector<Streamed> all_;
  Places allPlaces_, state_;
  std::vector<Parameter> creation_;
  std::vector<NyxAttr const*> referenceArguments_;
  std::vector<std::size_t> mutedCollections_;
  std::vector<U32> indices_;  // by id
};

}  // namespace Nyx
