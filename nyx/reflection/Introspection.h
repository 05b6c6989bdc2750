// Introspection: what the model says of all types, for those who look at it from outside. It is recorded from
// the tables of the modules, in the order in which they start, before anybody sees it.
#pragma once

#include <map>
#include <string>
#include <unordered_map>
#include <vector>

#include "nyx/NyxType.h"

namespace Nyx {

struct AttrFlags {
  U32 low;
  U32 high;
  bool operator==(AttrFlags const&) const = default;
};

struct AttrRecord {
  NyxType const* owner;  // a derived type owns copies of its base's attributes
  char const* name;
  AttributeId id;
  NyxType const* type;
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
  std::map<std::string, TypeRecord const*, std::less<>> byName_;
  std::map<std::string, std::vector<NyxType const*>> nameSpaces_;
};

}  // namespace Nyx
