// The builtin types, and references to entities as values.
#include <charconv>

#include "nyx/Dir.h"
#include "nyx/Tables.h"

namespace Nyx {

namespace {

template <class T>
void print(NyxType const&, void const* value, std::string& to) {
  T const& v = *static_cast<T const*>(value);
  if constexpr (std::is_same_v<T, bool>) {
    to += v ? "True" : "False";
  } else if constexpr (std::is_arithmetic_v<T>) {
    char digits[32];
    auto [end, error] = std::to_chars(std::begin(digits), std::end(digits), v);
    to.append(digits, end);
  } else {
    printQuoted(v, to);
  }
}

template <class T>
void parse(NyxType const&, void* value, TextReader& from) {
  T& v = *static_cast<T*>(value);
  if constexpr (std::is_same_v<T, bool>) {
    from.skipBlanks();
    bool const isTrue = from.accept("True");
    if (!isTrue && !from.accept("False")) from.refuse("True or False");
    v = isTrue;
  } else if constexpr (std::is_same_v<T, double>) {
    v = from.number();
  } else if constexpr (std::is_integral_v<T>) {
    v = T(from.integer());  // the low bits, whatever the number
  } else {
    v = from.quoted();
  }
}

template <class T>
constexpr Forms kForms{
    print<T>, parse<T>,
    [](NyxType const&, void const* value, NboAttrLog::Out& to) { to.put(*static_cast<T const*>(value)); },
    [](NyxType const&, void* value, NboAttrLog::In& from) { *static_cast<T*>(value) = from.next<T>(); }};
template <class T>
constexpr Operations kBuiltinOperations = operationsOf<T>(kForms<T>);
constexpr NyxType builtin(char const* nameSpace, char const* name, Operations const& operations) {
  return {.kind = TypeKind::builtin, .nameSpace = nameSpace, .longName = name, .operations = operations};
}

}  // namespace

constinit Operations const kNoOperations{};

// clang-format off
template <> constinit NyxType const Builtin<bool>::nyxType = builtin("", "bool", kBuiltinOperations<bool>);
template <> constinit NyxType const Builtin<U8>::nyxType = builtin("", "U8", kBuiltinOperations<U8>);
template <> constinit NyxType const Builtin<U16>::nyxType = builtin("", "U16", kBuiltinOperations<U16>);
template <> constinit NyxType const Builtin<U32>::nyxType = builtin("", "U32", kBuiltinOperations<U32>);
template <> constinit NyxType const Builtin<U64>::nyxType = builtin("", "U64", kBuiltinOperations<U64>);
template <> constinit NyxType const Builtin<S8>::nyxType = builtin("", "S8", kBuiltinOperations<S8>);
template <> constinit NyxType const Builtin<S16>::nyxType = builtin("", "S16", kBuiltinOperations<S16>);
template <> constinit NyxType const Builtin<S32>::nyxType = builtin("", "int", kBuiltinOperations<S32>);
template <> constinit NyxType const Builtin<S64>::nyxType = builtin("", "S64", kBuiltinOperations<S64>);
template <> constinit NyxType const Builtin<double>::nyxType = builtin("", "double", kBuiltinOperations<double>);
template <> constinit NyxType const Builtin<String>::nyxType = builtin("Nyx", "String", kBuiltinOperations<String>);
template <> constinit NyxType const Builtin<Name>::nyxType = builtin("Nyx", "Name", kBuiltinOperations<Name>);
template <> constinit NyxType const Builtin<void>::nyxType = builtin("Nyx", "Builtin<void*>", kNoOperations);
// clang-format on

constinit NyxType const PtrInterface::nyxType{.kind = TypeKind::counted,
                                              .nameSpace = "Nyx",
                                              .longName = "PtrInterface",
                                              .operations = kReferenceOperations,
                                              .objectSize = sizeof(PtrInterface)};

constinit NyxAttr const Entity::nyxAttributes[] = {
    {.name = "name",
     .id = 130,
     .kind = AttrKind::value,
     .traits = AttrTraits::fixed,
     .type = typeOf<Name>(),
     .field = field<&Entity::name_>},
    {.name = "nyxHasAttrLogInterface",
     .id = 154,
     .kind = AttrKind::function,
     .traits = AttrTraits::virtualMutators,
     .type = typeOf<bool>(),
     .get = call<&Entity::nyxHasAttrLogInterface>},
};
constinit NyxType const Entity::nyxType{.kind = TypeKind::entity,
                                        .nameSpace = "Nyx",
                                        .longName = "Entity",
                                        .operations = kReferenceOperations,
                                        .objectSize = sizeof(Entity),
                                        .base = &PtrInterface::nyxType,
                                        .attributes = nyxAttributes};

// The types that the framework brings along.
namespace Modules {
static constexpr NyxType const* kTypes[] = {
    &typeOf<bool>(), &typeOf<U8>(),          &typeOf<U16>(),    &typeOf<U32>(),
    &typeOf<U64>(),  &typeOf<S8>(),          &typeOf<S16>(),    &typeOf<S32>(),
    &typeOf<S64>(),  &typeOf<double>(),      &typeOf<String>(), &typeOf<Name>(),
    &typeOf<void>(), &PtrInterface::nyxType, &Entity::nyxType,  &Dir::nyxType};
extern Module const Framework;
constinit Module const Framework{"Nyx", kTypes, {}};
}  // namespace Modules

}  // namespace Nyx
