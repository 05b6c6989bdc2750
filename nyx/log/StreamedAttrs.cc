/*
 * Works out once per type which attributes a log streams and how their records are laid out.
 * StreamedAttrs::of() starts from a copy of the base type's table, appends the type's own
 * notifying attributes, and stores the result in the type for later calls. An attribute's place in
 * that table is also its bit in the place sets and what index() returns.
 */
#include "nyx/log/StreamedAttrs.h"

#include <algorithm>
#include <memory>

#include "nyx/Entity.h"

namespace Nyx {

namespace {

// What a header states of the length of such an item.
U8 statedLength(NyxType const& type) {
  static NyxType const* const octets[] = {&typeOf<bool>(), &typeOf<U8>(), &typeOf<S8>()};
  static NyxType const* const shorts[] = {&typeOf<U16>(), &typeOf<S16>()};
  if (std::count(std::begin(octets), std::end(octets), &type)) return 1;
  if (std::count(std::begin(shorts), std::end(shorts), &type)) return 2;
  return &type == &typeOf<U32>() ? 4 : 0;
}

}  // namespace

// A length is stated only if every part has one: a map from U16 to U32 gets 6 for a change and 2
// for a removal, but with String8 keys both stay 0.
StreamedAttrs::Streamed::Streamed(NyxAttr const& a)
    : attribute(a),
      isText(&a.type == &typeOf<String8>() &&
             (a.kind == AttrKind::value || (a.kind == AttrKind::map && a.keyType == &typeOf<String8>()))),
      isPlain(a.kind == AttrKind::value && !isText),
      hasOwnKeys(a.kind == AttrKind::values || a.kind == AttrKind::references),
      mutesChildren(a.ownsEntities() && !a.is(AttrTraits::boxed)) {
  if (a.ownsEntities()) creation = a.creationParameters();
  U8 const value = statedLength(a.type);
  U8 const key = a.keyType ? statedLength(*a.keyType) : 0;
  if (a.kind == AttrKind::value) changeLength = value;
  if ((a.kind == AttrKind::map || a.kind == AttrKind::array) && key && value) {
    changeLength = key + value;
    removalLength = key;
  }
}

StreamedAttrs const& StreamedAttrs::of(NyxType const& type) {
  if (StreamedAttrs const* const made = type.streamedAttrs) return *made;
  StreamedAttrs result = type.base ? of(*type.base) : StreamedAttrs();
  // Replaces what was copied from the base, whereas the attributes and reference arguments add up.
  result.creation_ = type.constructorParameters();
  for (NyxAttr const& a : type.attributes) {
    if (a.is(AttrTraits::argument) && a.refersToEntities()) result.referenceArguments_.push_back(&a);
    if (a.notifies()) {
      // Ids must ascend, bases included, or this would cut the table short. Gaps hold kNone: ids
      // 258 and 261 alone give 0, kNone, kNone, 1.
      result.indices_.resize(a.id - kFirstId + 1, U32(kNone));
      result.indices_.back() = U32(result.size());
      // Setting a bit past the bitset would throw without naming the type, so the check after the
      // loop does it. Exactly 256 attributes still pass.
      if (result.size() < kMost) {
        result.allPlaces_.set(result.size());
        result.state_[result.size()] = !a.is(AttrTraits::argument);
      }
      bool const mutesChildren = result.all_.emplace_back(a).mutesChildren;
      if (mutesChildren && a.isCollection()) result.mutedCollections_.push_back(result.size() - 1);
    }
  }
  if (result.size() > kMost)
    throwInternalException(type.fullName() + " has more attributes than a log can mark");
  // It lasts as long as the type does. Another thread may have been first.
  auto made = std::make_unique<StreamedAttrs const>(std::move(result));
  StreamedAttrs const* first = nullptr;
  // Ownership goes to the type only if the exchange succeeds; otherwise `made` frees this table
  // and the one stored first is returned.
  return type.streamedAttrs.compare_exchange_strong(first, made.get()) ? *made.release() : *first;
}

// Unlike index(), this accepts an id that is not streamed, and returns size() when none follows.
std::size_t StreamedAttrs::firstFrom(AttributeId id) const {
  std::size_t index = 0;
  while (index < size() && all_[index].attribute.id < id) ++index;
  return index;
}

}  // namespace Nyx
