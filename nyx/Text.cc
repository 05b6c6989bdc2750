/*
 * Reads values from text and prints them back, with range exceptions for text that is no value. A
 * TextReader moves the caller's own iterator along as it consumes tokens, so whoever made it can
 * see how far it came. parseWhole wraps a type's parse operation: it reads into a temporary value,
 * insists that the text is used up and only then assigns. A number too large or small for its type
 * is no error there; it clears a flag that parseWhole returns.
 */
#include "nyx/Text.h"

#include <cctype>
#include <cerrno>
#include <charconv>
#include <clocale>
#include <cmath>
#include <cstdlib>

namespace Nyx {

void TextReader::refuse(std::string const& expected) const {
  std::string_view rest(it_, end_ - it_);
  throwRangeException("expected " + expected + (rest.empty() ? " at the end" : " at ") +
                      std::string(rest.substr(0, 40)));
}

// The cast matters: isalnum is undefined for negative characters, such as bytes of UTF-8 where
// char is signed.
bool TextReader::startsWithWord() const { return it_ != end_ && (std::isalnum(U8(*it_)) || *it_ == '_'); }

char TextReader::character() {
  if (atEnd()) refuse("more text");
  return *it_++;
}

bool TextReader::accept(std::string_view token) {
  if (!std::string_view(it_, end_ - it_).starts_with(token)) return false;
  it_ += token.size();
  return true;
}

// Matches on a copy of the position, so that a refusal quotes the text from where the token should
// have begun.
void TextReader::need(std::string_view token) {
  String8::IteratorConst at = it_;
  for (char c : token) {
    if (c == ' ')
      while (at != end_ && isBlank(*at)) ++at;
    else if (at == end_ || *at++ != c)
      refuse('"' + std::string(token) + '"');
  }
  it_ = at;
}

std::string_view TextReader::quoted() {
  skipBlanks();
  if (!startsWith('\'') && !startsWith('"')) refuse("a quoted text");
  char const quote = *it_++;
  char const* plain = it_;  // what stands from here on means itself
  bool isPlain = true;
  for (; !startsWith(quote); ++it_) {
    if (atEnd()) refuse("a closing quote");
    if (*it_ != '\\') continue;
    // The first escape empties the buffer of an earlier text, which ends the life of the view
    // returned for that one.
    if (std::exchange(isPlain, false)) unescaped_.clear();
    unescaped_.append(plain, it_);
    readEscape();
    plain = it_ + 1;
  }
  // Steps over the closing quote too. For 'a\nb' the buffer holds "a" and a line feed by now, and
  // "b" is appended below.
  std::string_view const text(plain, it_++ - plain);
  return isPlain ? text : unescaped_.append(text);
}

// From the backslash to the last character of the escape.
void TextReader::readEscape() {
  // Parallel tables: the letter at an index stands for the meaning at the same index.
  static constexpr std::string_view kLetters = "nrt\\'\"", kMeanings = "\n\r\t\\'\"";
  if (++it_ == end_) refuse("an escaped character");
  if (*it_ == 'x') {
    U8 code = 0;
    // from_chars takes no sign here and may stop after one digit, so the end it reports must be
    // checked as well.
    if (end_ - it_ < 3 || std::from_chars(it_ + 1, it_ + 3, code, 16).ptr != it_ + 3)
      refuse("two hex digits");
    // Stays on the last digit, because the loop in quoted() takes the step beyond it.
    it_ += 2;
    unescaped_ += char(code);
  } else {
    std::size_t const letter = kLetters.find(*it_);
    if (letter == kLetters.npos) refuse("a known escape");
    unescaped_ += kMeanings[letter];
  }
}

TextReader::WholeNumber TextReader::wholeNumber() {
  skipBlanks();
  bool const isNegative = startsWith('-');
  U64 magnitude = 0;
  auto [behind, error] = std::from_chars(it_ + isNegative, end_, magnitude);
  // A second minus sign fails in from_chars. The lowest negative number has the magnitude 2^63,
  // one more than the highest positive S64.
  if (error != std::errc() || (isNegative && magnitude > U64(1) << 63)) refuse("an integer");
  it_ = behind;
  return {isNegative ? -magnitude : magnitude, isNegative};
}

// Like std::from_chars, which not every standard library has for these: hexadecimal digits belong to no
// number, and its point is one in every locale.
double TextReader::number() {
  static locale_t const plain = newlocale(LC_ALL_MASK, "C", nullptr);
  skipBlanks();
  std::string_view const rest(it_, end_ - it_);
  // The copy gives strtod_l its terminating zero, and the cut keeps it off hexadecimal: of "0x10"
  // it sees just "0". The letters are those of exponents, "nan" and "infinity".
  std::string const text(rest.substr(0, rest.find_first_not_of("+-.0123456789AEFINTYaefinty")));
  char* behind = nullptr;
  errno = 0;
  double const value = strtod_l(text.c_str(), &behind, plain);
  bool const isOutOfRange = errno == ERANGE;
  // A spelled out "inf" is fine, but an overflow to infinity is not. A tiny number that is not
  // rounded to zero passes even if errno reports it.
  if (behind == text.c_str() || startsWith('+') || (isOutOfRange && std::isinf(value))) refuse("a number");
  if (isOutOfRange && value == 0) numbersFit_ = false;
  it_ += behind - text.c_str();
  return value;
}

void printQuoted(std::string_view text, std::string& to) {
  to += '\'';
  for (char c : text) {
    static char const kHex[] = "0123456789abcdef";
    if (c == '\'' || c == '\\')
      to += {'\\', c};
    else if (c == '\n')
      to += "\\n";
    else if (U8(c) < ' ' || c == 0x7f)
      to += {'\\', 'x', kHex[U8(c) >> 4], kHex[U8(c) & 15]};
    else
      to += c;
  }
  to += '\'';
}

bool parseWhole(NyxType const& type, void* value, String8 const& text) {
  String8::IteratorConst it = text.data(), end = it + text.size();
  // The reader holds a reference to `it`, which is why the check for junk sees where parsing
  // ended.
  TextReader from(it, end);
  Value parsed(type);
  type.operations.parse(type, parsed.get(), from);
  if (it != end)
    throwRangeException("junk at column " + std::to_string(it - text.data()) + " deserializing " +
                        text.str());
  type.operations.assign(value, parsed.get());
  return from.numbersFit();
}

void rethrowFromDeserializeAttr(RangeException const& error, char const* name) {
  throwRangeException(std::string(name) + ": " + error.what());
}

String8 enumeratorName(NyxType const& type, U32 number) {
  if (number < type.enumerators.size()) return type.enumerators[number];
  // An unknown number is printed as signed: 4294967295 gives the long name followed by "(-1)".
  return type.longName + ("(" + std::to_string(S32(number)) + ")");
}

U32 enumeratorNumber(NyxType const& type, std::string_view name) {
  for (U32 i = 0; i < type.enumerators.size(); ++i)
    if (name == type.enumerators[i]) return i;
  throwRangeException(std::string(type.shortName()));
}

U32 checkedEnumerator(NyxType const& type, U32 number) {
  if (number >= type.enumerators.size()) throwRangeException(type.longName);
  return number;
}

}  // namespace Nyx
