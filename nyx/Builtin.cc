// What the tables say of the builtin types, and of the classes that all others derive from.
#include <charconv>

#include "nyx/Dir.h"
#include "nyx/Tables.h"

namespace Nyx {

namespace {

// Writes a value as text: numbers in digits, nullptr_t as None, and what remains, String and Name,
// in quotes. bool has to come first, since it counts as arithmetic and std::to_chars is deleted
// for it.
template <class T>
void print(NyxType const&, void const* value, std::string& to) {
  T const& v = *static_cast<T const*>(value);
  if constexpr (std::is_same_v<T, bool>) {
    to += v ? "True" : "False";
  } else if constexpr (std::is_arithmetic_v<T>) {
    // Enough for the longest result, so the error needs no look: 20 characters for
    // -9223372036854775808, 24 for a double such as -2.2250738585072014e-308.
    char digits[32];
    auto [end, error] = std::to_chars(std::begin(digits), std::end(digits), v);
    to.append(digits, end);
  } else if constexpr (std::is_null_pointer_v<T>) {
    to += "None";
  } else {
    printQuoted(v, to);
  }
}

// The counterpart of print. Here too bool is taken before the integers, because std::is_integral
// holds for it as well.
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
    v = from.integer<T>();
  } else if constexpr (std::is_null_pointer_v<T>) {
    // There is nothing to store, as the type has a single value.
    from.need(" None");
  } else {
    v = from.quoted();
  }
}

// Text out and in, then binary out and in. The lambdas capture nothing and so become plain
// function pointers, which can stand in a constant.
template <class T>
constexpr Forms kForms{
    print<T>, parse<T>,
    [](NyxType const&, void const* value, NboAttrLog::Out& to) { to.put(*static_cast<T const*>(value)); },
    [](NyxType const&, void* value, NboAttrLog::In& from) { *static_cast<T*>(value) = from.next<T>(); }};
// A type with one value needs no bytes in the log. Writing and reading must agree on that, or what
// follows would be read from the wrong place.
template <>
constexpr Forms kForms<std::nullptr_t>{print<std::nullptr_t>, parse<std::nullptr_t>,
                                       [](NyxType const&, void const*, NboAttrLog::Out&) {},
                                       [](NyxType const&, void*, NboAttrLog::In&) {}};
template <class T>
constexpr Operations kBuiltinOperations = operationsOf<T, kForms<T>>();

// constexpr, because the constinit objects below accept only a value that is known at compile
// time.
template <class T>
constexpr NyxType builtin(char const* nameSpace, char const* name) {
  return {.kind = TypeKind::builtin,
          .nameSpace = nameSpace,
          .longName = name,
          .operations = kBuiltinOperations<T>,
          .view = newView<T>};
}

}  // namespace

// clang-format off
template <> constinit NyxType const Builtin<bool>::nyxType = builtin<bool>("", "bool");
template <> constinit NyxType const Builtin<U8>::nyxType = builtin<U8>("", "U8");
template <> constinit NyxType const Builtin<U16>::nyxType = builtin<U16>("", "U16");
template <> constinit NyxType const Builtin<U32>::nyxType = builtin<U32>("", "U32");
template <> constinit NyxType const Builtin<U64>::nyxType = builtin<U64>("", "U64");
template <> constinit NyxType const Builtin<S8>::nyxType = builtin<S8>("", "S8");
template <> constinit NyxType const Builtin<S16>::nyxType = builtin<S16>("", "S16");
// The table calls S32 int, while its neighbours keep their own names.
template <> constinit NyxType const Builtin<S32>::nyxType = builtin<S32>("", "int");
template <> constinit NyxType const Builtin<S64>::nyxType = builtin<S64>("", "S64");
template <> constinit NyxType const Builtin<double>::nyxType = builtin<double>("", "double");
template <> constinit NyxType const Builtin<String>::nyxType = builtin<String>("Nyx", "String");
template <> constinit NyxType const Builtin<Name>::nyxType = builtin<Name>("Nyx", "Name");
template <> constinit NyxType const Builtin<std::nullptr_t>::nyxType = builtin<std::nullptr_t>("Nyx", "Builtin<void*>");
// clang-format on

NyxType const* Name::_fwkType() { return &Builtin<Name>::nyxType; }

// The end of each chain of bases that runs through Entity: it names no base itself.
constinit NyxType const PtrInterface::nyxType{.kind = TypeKind::counted,
                                              .nameSpace = "Nyx",
                                              .longName = "PtrInterface",
                                              .operations = kReferenceOperations,
                                              .objectSize = sizeof(PtrInterface),
                                              .view = newView<PtrInterface>};

// name has a field and is read from there; nyxHasAttrLogInterface has none and is called through
// get. As the initialiser of a static member, the table may use even private members of Entity.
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
                                        .attributes = nyxAttributes,
                                        .view = newView<Entity>};

// The types that the framework brings along.
namespace Modules {
// The addresses are constants, so the list is complete before any constructor of a static object
// runs.
static constexpr NyxType const* kTypes[] = {
    &typeOf<bool>(), &typeOf<U8>(),          &typeOf<U16>(),    &typeOf<U32>(),
    &typeOf<U64>(),  &typeOf<S8>(),          &typeOf<S16>(),    &typeOf<S32>(),
    &typeOf<S64>(),  &typeOf<double>(),      &typeOf<String>(), &typeOf<Name>(),
    &typeOf<void>(), &PtrInterface::nyxType, &Entity::nyxType,  &Dir::nyxType};
// A const object is local to its file by default; this declaration gives it external linkage.
extern Module const Framework;
constinit Module const Framework{"Nyx", kTypes, {}};
}  // namespace Modules

}  // namespace Nyx
