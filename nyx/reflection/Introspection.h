// Introspection: what the model says of all types, for those who look at it from outside. It is recorded from
// the tables of the modules, in the order in which they start, before anybody sees it.
#pragma once

#include <map>
#include <string>
#include <unordered_map>
#include <vector>

#include "nyx/NyxType.h"

namespace Nyx {

// What an attribute is like, as bits in two halves.
struct AttrFlags {
  enum Flag : U64 {
    always = 0x400'00000001,
    changeable = 0x2,               // can be set, or have elements set, in an object that exists
    assignable = 0x4,               // changeable, and a field of a value or an alias
    argument = 0x8,                 // given to the constructor
    notifies = 0x1000000'00000040,  // reactors and peers are told of its changes
    stored = 0x100,                 // lies in the object, is not computed
    virtualMutators = 0x2000,       // or a virtual function
    declared = 0x20000,             // every one but `fwkKey`
    hasValue = 0x200000,            // no enumerator and no function
    collection = 0x1800000,
    refersToEntities = 0x8000000,  // or owns them
    constant = 0x10'00000000,      // the same in every object
    enumerator = 0x200000'00000000,
    ownsEntities = 0x10000000'00000000,
    fixed = 0x40000000'00000000,  // never changes in an object that exists
  };
  AttrFlags(U64 flags) : low(U32(flags)), high(U32(flags >> 32)) {}
  bool has(Flag flag) const { return (U64(high) << 32 | low) & flag; }
  bool operator==(AttrFlags const&) const = default;

  U32 low;
  U32 high;
};

struct AttrRecord {
  // Bits of introspectionFlags. Constants, enumerators and what is computed have none.
  enum IntrospectionFlag : U8 {
    defaultCollection = 0x1,  // stands for the whole entity
    member = 0x2,             // lies in the object, and is printed with it
    function = 0x8,
    array = 0x10,
    keyedByElement = 0x20,  // a collection whose elements hold their own keys
  };

  NyxType const* owner;  // a derived type owns copies of its base's attributes
  char const* name;
  AttributeId id;
  NyxType const* type;  // of the value or element; what a function returns
  AttrFlags flags;
  U8 introspectionFlags;
  NyxType const* keyType = nullptr;     // of a collection
  char const* keyAttribute = nullptr;   // of a collection keyed by an attribute of its elements
  std::vector<Parameter> parameters{};  // of a function, or of what creates an owned entity
};

struct TypeRecord {
  // The first of that name; null when there is none.
  AttrRecord const* attribute(std::string_view name) const;

  NyxType const& type;
  std::size_t size;  // of an object
  std::vector<Parameter> constructorArguments;
  std::vector<AttrRecord> attributes{};           // the copies first
  AttrRecord const* valueAttribute = nullptr;     // stands for the whole value
  AttrRecord const* defaultCollection = nullptr;  // stands for the whole entity
  std::vector<NyxType const*> derivedTypes{};
};

class IntrospectionReactor {
 public:
  static IntrospectionReactor const& global();

  std::vector<TypeRecord const*> const& types() const { return types_; }
  TypeRecord const& type(NyxType const& type) const { return records_.at(&type); }
  TypeRecord const* type(std::string_view fullName) const;  // null when there is none
  // The types of each namespace. Outer ones stand there too, with or without types of their own.
  std::map<std::string, std::vector<NyxType const*>> const& nameSpaces() const { return nameSpaces_; }

 private:
  IntrospectionReactor();
  TypeRecord& record(NyxType const& type);

  std::unordered_map<NyxType const*, TypeRecord> records_;
  std::vector<TypeRecord const*> types_;
  std::map<std::string, std::vector<NyxType const*>> nameSpaces_;
};

}  // namespace Nyx
