/*
 * Builds an index of type records from the static type tables of the modules in kModules and
 * answers lookups by attribute name, type name and subtype from it. The constructor feeds both
 * fetched and own types to record(), which finishes a type's base first so that inherited
 * attributes can be copied down. The helper functions condense the kind and traits of an attribute
 * into the flags its record carries. Records are keyed by the address of their NyxType.
 */
#include "nyx/reflection/Introspection.h"

#include <algorithm>

#include "nyx/Entity.h"

namespace Nyx {

namespace {

constexpr char kHasAttrLogInterface[] = "nyxHasAttrLogInterface";

using Flag = AttrFlags::Flag;

AttrFlags flagsOf(NyxAttr const& a, NyxType const& owner) {
  bool const isConstant = a.kind == AttrKind::constant;
  bool const isAlias = a.kind == AttrKind::alias;
  bool const canChange = a.is(AttrTraits::changeable);

  U64 flags = Flag::always | Flag::declared;
  if (canChange) flags |= Flag::changeable;
  // Changeable alone is not enough: a changeable attribute of an entity that is not an alias gets
  // changeable without assignable, while the same attribute in a value type gets both.
  if (canChange && (owner.kind == TypeKind::value || isAlias)) flags |= Flag::assignable;
  if (a.is(AttrTraits::argument)) flags |= Flag::argument;
  if (a.notifies() && owner.kind == TypeKind::entity) flags |= Flag::notifies;
  if (a.isStored()) flags |= Flag::stored;
  if (a.is(AttrTraits::virtualMutators)) flags |= Flag::virtualMutators;
  if (a.kind != AttrKind::function) flags |= Flag::hasValue;
  if (a.isCollection()) flags |= Flag::collection;
  if (a.refersToEntities()) flags |= Flag::refersToEntities;
  if (isConstant) flags |= Flag::constant;
  if (a.ownsEntities()) flags |= Flag::ownsEntities;
  if (isConstant || a.is(AttrTraits::fixed) || (a.is(AttrTraits::argument) && !canChange))
    flags |= Flag::fixed;
  return flags;
}

U8 introspectionFlagsOf(NyxAttr const& a) {
  // Tested first so that a function keeps its flag even when it is hidden or not stored; other
  // such attributes yield 0.
  if (a.kind == AttrKind::function) return AttrRecord::function;
  if (!a.isStored() || a.is(AttrTraits::hidden)) return 0;
  U8 flags = AttrRecord::member;
  if (a.is(AttrTraits::defaultCollection)) flags |= AttrRecord::defaultCollection;
  if (a.kind == AttrKind::array) flags |= AttrRecord::array;
  if (a.keyAttribute) flags |= AttrRecord::keyedByElement;
  return flags;
}

AttrRecord recordOf(NyxAttr const& a, NyxType const& owner) {
  return {.owner = &owner,
          .name = a.name,
          .id = a.id,
          .type = &a.type,
          .flags = flagsOf(a, owner),
          .introspectionFlags = introspectionFlagsOf(a),
          .keyType = a.keyType,
          .keyAttribute = a.keyAttribute,
          .parameters = a.ownsEntities() ? a.creationParameters()
                                         : std::vector<Parameter>(a.parameters.begin(), a.parameters.end())};
}

}  // namespace

// The result points into the attributes vector, so appending to that vector can invalidate it.
// Null means no match.
AttrRecord const* TypeRecord::attribute(std::string_view name) const {
  auto const found =
      std::find_if(attributes.begin(), attributes.end(), [&](AttrRecord const& a) { return a.name == name; });
  return found == attributes.end() ? nullptr : &*found;
}

// The first call runs the constructor, which must therefore not reach global() or
// NyxType::derivedTypes(): re-entering the initialization of a local static is undefined
// behaviour.
IntrospectionReactor const& IntrospectionReactor::global() {
  static IntrospectionReactor const& reactor = *new IntrospectionReactor;  // for static objects that end last
  return reactor;
}

IntrospectionReactor::IntrospectionReactor() {
  for (Module const* module : kModules) {
    // Fetched types get a record but are not listed in types_ or nameSpaces_.
    for (NyxType const* type : module->fetched) record(*type);
    for (NyxType const* type : module->types) {
      TypeRecord const& recorded = record(*type);
      // Keeps a pointer into records_, whose elements must therefore stay in place while later
      // types are added.
      types_.push_back(&recorded);
      std::string const nameSpace = type->nameSpace;
      // Creates an entry for each enclosing namespace, even one without types of its own:
      // "A::B::C" finds separators at 1 and 4, giving "A" and "A::B".
      for (std::size_t end = nameSpace.find("::"); end != nameSpace.npos; end = nameSpace.find("::", end + 2))
        nameSpaces_[nameSpace.substr(0, end)];
      nameSpaces_[nameSpace].push_back(type);
    }
  }
}

TypeRecord& IntrospectionReactor::record(NyxType const& type) {
  // A type can be reached through a module and again as a base; returning early keeps it from
  // being added twice to its base's derivedTypes.
  if (auto const found = records_.find(&type); found != records_.end()) return found->second;
  TypeRecord recorded{.type = type,
                      .size = type.isObject() ? type.objectSize : type.operations.size,
                      .constructorArguments = type.constructorParameters()};
  std::vector<AttrRecord>& attributes = recorded.attributes;
  if (type.base) {
    TypeRecord& base = record(*type.base);
    base.derivedTypes.push_back(&type);
    attributes = std::vector<AttrRecord>(base.attributes);
    // Only the owner changes in the copies; their flags remain those computed for the base.
    for (AttrRecord& copy : attributes) copy.owner = &type;
  }
  for (AttributeId i = 0; i < type.enumerators.size(); ++i)
    attributes.push_back({&type, type.enumerators[i], i, &type,
                          Flag::always | Flag::declared | Flag::enumerator | Flag::fixed, 0});
  if (type.kind == TypeKind::entity && &type != &Entity::nyxType)
    attributes.push_back(recordOf(*Entity::nyxType.attribute(kHasAttrLogInterface), type));
  for (NyxAttr const& a : type.attributes) attributes.push_back(recordOf(a, type));
  if (type.keyType)
    attributes.push_back({&type, "fwkKey", 0, type.keyType, Flag::always | Flag::hasValue, 0});

  // Pointers into attributes are taken only after the last push_back, which could have reallocated
  // the vector.
  if (type.kind == TypeKind::value) recorded.valueAttribute = recorded.attribute("value");
  for (NyxAttr const& a : type.attributes)
    if (a.is(AttrTraits::defaultCollection)) recorded.defaultCollection = recorded.attribute(a.name);
  // Moving hands over the vector's buffer, so the pointers just taken stay valid; a copy would
  // leave them aimed at the local record.
  return records_.emplace(&type, std::move(recorded)).first->second;
}

TypeRecord const* IntrospectionReactor::type(std::string_view fullName) const {
  NyxType const* const found = NyxType::type(fullName);
  return found ? &type(*found) : nullptr;
}

// Holds direct subtypes only, since record() adds a type just to its immediate base; deeper levels
// need a further walk.
std::vector<NyxType const*> const& NyxType::derivedTypes() const {
  return IntrospectionReactor::global().type(*this).derivedTypes;
}

}  // namespace Nyx
