// Makes the entries of a type's tables from its C++ members. For the sources that hold the tables.
#pragma once

#include <concepts>
#include <memory>

#include "nyx/Entity.h"
#include "nyx/Hash.h"
#include "nyx/NboAttrLog.h"
#include "nyx/Text.h"

namespace Nyx {

// ---- Members as functions without types

template <auto function, class T, class R, class... A, std::size_t... i>
void callWith(T& object, [[maybe_unused]] void const* const* arguments, void* result, R (*)(A...),
              std::index_sequence<i...>) {
  // Passed reads each argument by its bare type, so a parameter of type Ptr<T> const& is taken
  // from a Ptr<Entity>. The explicit R keeps a returned reference from decaying into a copy.
  auto run = [&]() -> R {
    return (object.*function)(Passed<std::remove_cvref_t<A>>::argument(arguments[i])...);
  };
  if constexpr (std::is_void_v<R>) {
    run();
  } else {
    R value = run();
    // A caller that does not want the result passes null. The function has run all the same.
    if (result) Passed<std::remove_cvref_t<R>>::result(value, result);
  }
}

template <auto function>
struct Caller;
// T is the class that declares the function, for an inherited one the base. The object comes as
// void* and is cast without adjustment, so it must be the address of exactly that T. The null
// function pointer only carries R and A for callWith to deduce.
template <class T, class R, class... A, R (T::*function)(A...)>
struct Caller<function> {
  static void call(void* object, void const* const* arguments, void* result) {
    callWith<function>(*static_cast<T*>(object), arguments, result, static_cast<R (*)(A...)>(nullptr),
                       std::index_sequence_for<A...>());
  }
};
template <class T, class R, class... A, R (T::*function)(A...) const>
struct Caller<function> {
  static void call(void* object, void const* const* arguments, void* result) {
    callWith<function>(*static_cast<T const*>(object), arguments, result, static_cast<R (*)(A...)>(nullptr),
                       std::index_sequence_for<A...>());
  }
};

template <auto function>
inline constexpr Call call = Caller<function>::call;

// Tells the reactors of an attribute that has no keys.
template <auto hook, AttributeId id>
void tell(void* object, void const* const*, void*) {
  static_cast<Entity*>(object)->nyxTell(id, hook);
}

// Chooses among the functions of one name the one that takes these.
template <class... A, class T, class R>
constexpr auto taking(R (T::*function)(A...)) {
  return function;
}

// Declared for use in decltype alone: it names the class that a member pointer belongs to.
template <class T, class Member>
T objectOf(Member T::*);

template <auto member>
void* field(void* object) {
  auto& held = static_cast<decltype(objectOf(member))*>(object)->*member;
  // A void* may only be cast back to the type it was made from. Collections therefore go out as
  // their Collection base, and valueAddress does the same for Ptr<Entity>, which is what entityAt
  // expects.
  if constexpr (std::is_base_of_v<Collection, std::remove_reference_t<decltype(held)>>)
    return static_cast<Collection*>(&held);
  else
    return valueAddress(held);
}

// Unlike callWith, this needs a place for the result.
template <class T, auto const& value>
void constant(void*, void const* const*, void* result) {
  *static_cast<T*>(result) = value;
}

// Makes a value or an entity from all arguments of its constructor.
template <class T, class... A>
void make(void const* const* arguments, void* result) {
  // The indices pair each constructor parameter with its place in arguments. What derives from
  // PtrInterface is made with new and handed over as a Ptr; other values are assigned, so result
  // must already hold a living T.
  [&]<std::size_t... i>(std::index_sequence<i...>) {
    if constexpr (std::is_base_of_v<PtrInterface, T>)
      Passed<Ptr<T>>::result(new T(Passed<A>::argument(arguments[i])...), result);
    else
      *static_cast<T*>(result) = T(Passed<A>::argument(arguments[i])...);
  }
  (std::index_sequence_for<A...>());
}

// ---- Operations of values

template <class T>
concept Hashable = std::is_integral_v<T> || std::is_enum_v<T> || requires(T const& v) {
  { v.hash() } -> std::integral;
};

template <class T>
concept Ordered = requires(T const& v) {
  v < v;
};

// How the values of a type are printed, parsed, written to a log and read from it.
struct Forms {
  decltype(Operations::print) print;
  decltype(Operations::parse) parse;
  decltype(Operations::write) write;
  decltype(Operations::read) read;
};

// Builds the table for T. The lambdas capture nothing and so become plain function pointers. For a
// T without an order, a hash or a destructor that does something, less, hash and destroy keep what
// Operations{} gives them.
template <class T, Forms const& forms>
constexpr Operations operationsOf() {
  static_assert(!std::is_polymorphic_v<T>, "values are plain data");
  Operations o{};
  o.size = sizeof(T);
  o.equal = [](void const* a, void const* b) {
    return *static_cast<T const*>(a) == *static_cast<T const*>(b);
  };
  if constexpr (Ordered<T>)
    o.less = [](void const* a, void const* b) {
      return *static_cast<T const*>(a) < *static_cast<T const*>(b);
    };
  if constexpr (Hashable<T>) o.hash = [](void const* value) { return hashOf(*static_cast<T const*>(value)); };
  // create and copy build a T in raw memory, while assign needs one that already lives there.
  o.create = [](void* at) { new (at) T(); };
  o.copy = [](void* at, void const* from) { new (at) T(*static_cast<T const*>(from)); };
  o.assign = [](void* value, void const* from) { *static_cast<T*>(value) = *static_cast<T const*>(from); };
  if constexpr (!std::is_trivially_destructible_v<T>)
    o.destroy = [](void* value) { std::destroy_at(static_cast<T*>(value)); };
  o.print = forms.print;
  o.parse = forms.parse;
  o.write = forms.write;
  o.read = forms.read;
  // Reads a whole value before the setter is called, so a read that throws leaves the object as it
  // was.
  o.readAndSet = [](NyxType const& type, NboAttrLog::In& from, Call set, void* object) {
    T value{};
    forms.read(type, &value, from);
    // The address of this one pointer serves as an argument array of length one, the form in which
    // callWith takes its arguments.
    void const* const argument = &value;
    set(object, &argument, nullptr);
  };
  return o;
}

// Values made of fields. One with a single field is printed and parsed as that field alone.
void printFields(NyxType const&, void const* value, std::string& to);
void parseFields(NyxType const&, void* value, TextReader& from);
void writeFields(NyxType const&, void const* value, NboAttrLog::Out& to);
void readFields(NyxType const&, void* value, NboAttrLog::In& from);
inline constexpr Forms kFields{printFields, parseFields, writeFields, readFields};

void printEnumerator(NyxType const&, void const* value, std::string& to);
void parseEnumerator(NyxType const&, void* value, TextReader& from);
void writeEnumerator(NyxType const&, void const* value, NboAttrLog::Out& to);
void readEnumerator(NyxType const&, void* value, NboAttrLog::In& from);
inline constexpr Forms kEnumerator{printEnumerator, parseEnumerator, writeEnumerator, readEnumerator};

// A number or text as a type of its own. Its constructor checks the bounds, so it is given the whole number.
template <class T, class Held = decltype(T().value())>
inline constexpr Forms kWrapped{
    [](NyxType const&, void const* value, std::string& to) {
      // print wants an address, and value() may return a temporary, so a local holds it.
      Held const held = static_cast<T const*>(value)->value();
      typeOf<Held>().operations.print(typeOf<Held>(), &held, to);
    },
    [](NyxType const&, void* value, TextReader& from) {
      // With a 16-bit Held, 131071 thus reaches the constructor of T uncut instead of as 65535.
      // bool counts as unsigned for the standard library, so it is excluded by name and parsed as
      // itself.
      if constexpr (std::is_unsigned_v<Held> && !std::is_same_v<Held, bool>) {
        *static_cast<T*>(value) = T(from.integer<U64>());
      } else {
        Held held{};
        typeOf<Held>().operations.parse(typeOf<Held>(), &held, from);
        *static_cast<T*>(value) = T(held);
      }
    },
    [](NyxType const&, void const* value, NboAttrLog::Out& to) {
      // The held value is written bare. Reading takes the same type back and passes it through the
      // constructor of T, so its checks apply to logs too.
      to.put(static_cast<T const*>(value)->value());
    },
    [](NyxType const&, void* value, NboAttrLog::In& from) { *static_cast<T*>(value) = T(from.next<Held>()); },
};

// The default for classes; enumerations pick the constrained specialization below by themselves.
// Wrapped types are not recognized here and must name kWrappedOperations.
template <class T>
inline constexpr Operations kOperations = operationsOf<T, kFields>();
template <class T>
requires std::is_enum_v<T>
inline constexpr Operations kOperations<T> = operationsOf<T, kEnumerator>();
template <class T>
inline constexpr Operations kWrappedOperations = operationsOf<T, kWrapped<T>>();

void writeReference(NyxType const&, void const* value, NboAttrLog::Out& to);
void readReference(NyxType const&, void* value, NboAttrLog::In& from);
// Defined in ReferenceText.cc, where its print and parse are local. A const object at namespace
// scope would be local too without this extern declaration.
extern Operations const kReferenceOperations;  // to entities

}  // namespace Nyx
