#include "nyx/Text.h"

#include <charconv>
#include <cstring>
#include <ostream>

namespace Nyx {

namespace {

bool isBlank(char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; }

constexpr std::string_view kEscapes = "n\nr\rt\t\\\\''\"\"";  // pairs of letter and character

}  // namespace

void TextReader::refuse(std::string const& expected) const {
  std::string_view rest(it_, end_ - it_);
  throwRangeException("expected " + expected + (rest.empty() ? " at the end" : " at ") +
                      std::string(rest.substr(0, 40)));
}

bool TextReader::startsWithWord() const { return it_ != end_ && (std::isalnum(U8(*it_)) || *it_ == '_'); }

char TextReader::character() {
  if (atEnd()) refuse("more text");
  return *it_++;
}

void TextReader::skipBlanks() {
  while (it_ != end_ && isBlank(*it_)) ++it_;
}

bool TextReader::accept(std::string_view token) {
  if (std::string_view(it_, end_ - it_).substr(0, token.size()) != token) return false;
  it_ += token.size();
  return true;
}

void TextReader::need(std::string_view token) {
  for (char c : token) {
    if (c == ' ')
      skipBlanks();
    else if (startsWith(c))
      ++it_;
    else
      refuse("\"" + std::string(token) + "\"");
  }
}

std::string TextReader::quoted() {
  if (!startsWith('\'') && !startsWith('"')) refuse("a quoted text");
  char const quote = *it_++;
  std::string text;
  for (; !startsWith(quote); ++it_) {
    if (atEnd()) refuse("a closing quote");
    if (*it_ != '\\') {
      text += *it_;
      continue;
    }
    if (++it_ == end_) refuse("an escaped character");
    if (*it_ == 'x') {
      unsigned code = 0;
      if (end_ - it_ < 3 || std::from_chars(it_ + 1, it_ + 3, code, 16).ptr != it_ + 3)
        refuse("two hex digits");
      text += char(code);
      it_ += 2;
      continue;
    }
    std::size_t known = 0;
    while (known < kEscapes.size() && kEscapes[known] != *it_) known += 2;
    if (known == kEscapes.size()) refuse("a known escape");
    text += kEscapes[known + 1];
  }
  ++it_;
  return text;
}

U64 TextReader::integer() {
  skipBlanks();
  bool const negative = startsWith('-');
  U64 magnitude = 0;
  auto [behind, error] = std::from_chars(it_ + negative, end_, magnitude);
  if (error != std::errc() || (negative && magnitude > U64(1) << 63)) refuse("an integer");
  it_ = behind;
  return negative ? -magnitude : magnitude;
}

double TextReader::number() {
  skipBlanks();
  double value = 0;
  auto [behind, error] = std::from_chars(it_, end_, value);
  if (error != std::errc()) refuse("a number");
  it_ = behind;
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

void parseWhole(NyxType const& type, void* value, String8 const& text) {
  String8::IteratorConst it = text.data(), end = it + text.size();
  TextReader from(it, end);
  type.operations.parse(type, value, from);
  if (it != end)
    throwRangeException("junk at column " + std::to_string(it - text.data()) + " deserializing " +
                        text.str());
}

void rethrowFromDeserializeAttr(RangeException const& error, char const* name) {
  throwRangeException(std::string(name) + ": " + error.what());
}

String8 enumeratorName(NyxType const& type, U32 number) {
  if (number < type.enumerators.size()) return type.enumerators[number];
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
