// The text form of values: printed and parsed back.
#pragma once

#include <concepts>
#include <iosfwd>
#include <utility>

#include "nyx/Error.h"
#include "nyx/NyxType.h"
#include "nyx/Reference.h"
#include "nyx/String.h"

namespace Nyx {

// Reads a text from `it` on and leaves `it` behind what it has read. White space before a number or a quoted
// text does not count.
class TextReader {
 public:
  TextReader(String8::IteratorConst& it, String8::IteratorConst end) : it_(it), end_(end) {}

  bool atEnd() const { return it_ == end_; }
  bool startsWith(char c) const { return it_ != end_ && *it_ == c; }
  bool startsWithWord() const;  // a letter, digit or underscore
  char character();
  void skipBlanks() {
    while (it_ != end_ && isBlank(*it_)) ++it_;
  }
  // A blank in the token stands for white space that may be missing.
  void need(std::string_view token);
  bool accept(std::string_view token);
  // What stands between two quotes; it holds until the next quoted text is read.
  std::string_view quoted();
  // The low bits of any number from -2^63 to 2^64 - 1.
  template <std::integral T>
  T integer() {
    auto const [bits, isNegative] = wholeNumber();
    numbersFit_ &= isNegative ? std::in_range<T>(S64(bits)) : std::in_range<T>(bits);
    return T(bits);
  }
  double number();
  // Whether each number that has been read is one of its type.
  bool numbersFit() const { return numbersFit_; }

  [[noreturn]] void refuse(std::string const& expected) const;

 private:
  static bool isBlank(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
  void readEscape();
  struct WholeNumber {
    U64 bits;  // in two's complement
    bool isNegative;
  };
  WholeNumber wholeNumber();

  String8::IteratorConst& it_;
  String8::IteratorConst end_;
  std::string unescaped_;
  bool numbersFit_ = true;
};

void printQuoted(std::string_view text, std::string& to);

inline std::string printed(NyxType const& type, void const* value) {
  std::string text;
  type.operations.print(type, value, text);
  return text;
}
inline std::string printed(Value const& value) { return printed(value.type(), value.get()); }

// Reads the whole text into a value, which keeps what it holds when there is an error. False when a number in
// it does not fit its type, so that the value has another one.
bool parseWhole(NyxType const& type, void* value, String8 const& text);
// Adds the field's name to an error of its reader.
[[noreturn]] void rethrowFromDeserializeAttr(RangeException const& error, char const* name);

// ---- Enumerations

String8 enumeratorName(NyxType const& type, U32 number);
U32 enumeratorNumber(NyxType const& type, std::string_view name);  // a range error when there is none
U32 checkedEnumerator(NyxType const& type, U32 number);

template <class E>
concept Enumeration = Modelled<E> && std::is_enum_v<E>;

template <Enumeration E>
String8 stringValue(E value) {
  return enumeratorName(typeOf<E>(), value);
}

template <Enumeration E>
std::ostream& operator<<(std::ostream& to, E const& value) {
  return to << stringValue(value);
}

// ---- Any value. Namespaces of the model take these in by using declarations.

template <class T>
concept Printable = Modelled<T> && !std::is_base_of_v<PtrInterface, T>;

template <Printable T>
String8 valueToStrep(T const& value) {
  return printed(typeOf<T>(), &value);
}

template <class T>
concept ValueClass = Printable<T> && std::is_class_v<T> && !std::is_base_of_v<CountedString, T>;

template <ValueClass T>
std::ostream& operator<<(std::ostream& to, T const& value) {
  return to << valueToStrep(value);
}

// The pointers only select a type.
template <Printable T>
T sequenceToValue(String8::IteratorConst& it, String8::IteratorConst const& end, T* = nullptr) {
  T value{};
  TextReader from(it, end);
  typeOf<T>().operations.parse(typeOf<T>(), &value, from);
  return value;
}

// A whole number that is too large for a plain integer, such as a U16, keeps its low bits.
template <Printable T>
T strepToValue(String8 const& text, T* = nullptr) {
  T value{};
  parseWhole(typeOf<T>(), &value, text);
  return value;
}

// ---- References to entities

template <class P>
concept EntityPtr =
    std::is_same_v<P, Ptr<typename P::element_type>> && std::is_base_of_v<Entity, typename P::element_type>;

template <EntityPtr P>
String8 valueToStrep(P const& entity) {
  return entity ? entity->fullName() : "None";
}

// Null for a text that leads nowhere, a range error for one that leads only to entities of other types. Who
// waits for one of several roots that share a name asks its directory: dir->entity<T>(name).
template <EntityPtr P>
P strepToValue(String8 const& text, P* = nullptr) {
  Reference<typename P::element_type> entity;
  parseWhole(P::element_type::nyxType, valueAddress(entity), text);
  return entity;
}

}  // namespace Nyx
