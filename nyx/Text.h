// The text form of values: printed and parsed back.
#pragma once

#include <iosfwd>

#include "nyx/Error.h"
#include "nyx/NyxType.h"
#include "nyx/String.h"

namespace Nyx {

// Reads a text from `it` on and leaves `it` behind what it has read.
class TextReader {
 public:
  TextReader(String8::IteratorConst& it, String8::IteratorConst end) : it_(it), end_(end) {}

  bool atEnd() const { return it_ == end_; }
  bool startsWith(char c) const { return it_ != end_ && *it_ == c; }
  bool startsWithWord() const;  // a letter, digit or underscore
  char character();
  void skipBlanks();
  // A blank in the token stands for white space that may be missing.
  void need(std::string_view token);
  bool accept(std::string_view token);
  std::string quoted();
  // Any number from -2^63 to 2^64 - 1, in two's complement.
  U64 integer();
  double number();

  [[noreturn]] void refuse(std::string const& expected) const;

 private:
  String8::IteratorConst& it_;
  String8::IteratorConst end_;
};

void printQuoted(std::string_view text, std::string& to);
void parseWhole(NyxType const& type, void* value, String8 const& text);
// Adds the field's name to an error of its reader.
[[noreturn]] void rethrowFromDeserializeAttr(RangeException const& error, char const* name);

// ---- Enumerations

String8 enumeratorName(NyxType const& type, U32 number);
U32 enumeratorNumber(NyxType const& type, std::string_view name);  // a range error when there is none
U32 checkedEnumerator(NyxType const& type, U32 number);

template <class E>
requires std::is_enum_v<E> String8 stringValue(E value) { return enumeratorName(typeOf<E>(), value); }

template <class E>
requires std::is_enum_v<E> E sequenceToValue(String8::IteratorConst& it, String8::IteratorConst const& end,
                                             E*) {
  return E(enumeratorNumber(typeOf<E>(), TextReader(it, end).quoted()));
}

// ---- Any type of the model. Namespaces of the model take these in by using declarations.

template <Modelled T>
String8 valueToStrep(T const& value) {
  std::string text;
  typeOf<T>().operations.print(typeOf<T>(), &value, text);
  return text;
}

// The null pointer selects the type.
template <Modelled T>
T strepToValue(String8 const& text, T*) {
  T value{};
  parseWhole(typeOf<T>(), &value, text);
  return value;
}

template <Modelled T>
requires(std::is_class_v<T> && !std::is_base_of_v<Text, T>) std::ostream& operator<<(std::ostream& to,
                                                                                     T const& value) {
  return to << valueToStrep(value);
}

template <Modelled E>
requires std::is_enum_v<E> std::ostream& operator<<(std::ostream& to, E const& value) {
  return to << stringValue(value);
}

}  // namespace Nyx
