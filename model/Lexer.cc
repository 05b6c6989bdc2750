/*
 * Turns the text of a model file into tokens, one line at a time. tokens() cuts a line off, trims
 * its end and hands it to scan(), which lets measure() find the kind and length of the token in
 * front until nothing is left. Comments are no tokens: scan() keeps them in two members until the
 * next token takes them, or ties them to the token before them on the line. Whatever fits no rule
 * ends the work with a ModelError for the current line.
 */
#include "Lexer.h"

#include <algorithm>
#include <cctype>
#include <string_view>
#include <utility>

#include "Model.h"

namespace ModelCompiler {
namespace {

// The cast matters where char is signed: isalnum() is undefined for negative values other than
// EOF.
bool isWordCharacter(char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_'; }
bool isDigit(char c) { return c >= '0' && c <= '9'; }

class Lexer {
 public:
  Lexer(std::string const& file, std::string_view text) : file_(file), rest_(text) {}

  std::vector<Token> tokens() {
    if (rest_.starts_with("\xef\xbb\xbf")) rest_.remove_prefix(3);  // some editors begin a file so
    while (!rest_.empty()) {
      std::string_view const line = rest_.substr(0, rest_.find('\n'));
      rest_.remove_prefix(std::min(line.size() + 1, rest_.size()));
      ++lineNumber_;
      // Trimming the end also drops the '\r' of files with "\r\n"; a blank line becomes empty, as
      // npos + 1 is 0.
      scan(line.substr(0, line.find_last_not_of(" \t\r") + 1));
    }
    tokens_.push_back({Token::Kind::end, "end of the file", std::max(lineNumber_, 1), "", "", ""});
    return std::move(tokens_);
  }

 private:
  void scan(std::string_view line) {
    size_t const tokensBefore = tokens_.size();
    bool isComment = false;
    for (skipSpace(line); !line.empty(); skipSpace(line)) {
      if (line.starts_with("//")) {
        if (line.ends_with('\\'))
          fail("a comment ends with '\\', expected another end, since C++ would go on with the next line");
        line.remove_prefix(line.starts_with("// ") ? 3 : 2);
        isComment = tokens_.size() == tokensBefore;
        if (isComment)
          commentAbove_.append(commentAbove_.empty() ? "" : "\n").append(line);
        else
          tokens_.back().commentBehind = line;
        break;
      }
      auto const [kind, size] = measure(line);
      tokens_.push_back({kind, std::string(line.substr(0, size)), lineNumber_,
                         std::exchange(commentApart_, {}), std::exchange(commentAbove_, {}), ""});
      line.remove_prefix(size);
    }
    // A first token on this line would have emptied commentAbove_, so what is still there ends at
    // an empty line. It replaces an older comment that stands apart.
    if (!isComment && !commentAbove_.empty()) commentApart_ = std::exchange(commentAbove_, {});
  }

  static void skipSpace(std::string_view& line) {
    line.remove_prefix(std::min(line.find_first_not_of(" \t"), line.size()));
  }

  // Kind and size of the token that the line begins with.
  std::pair<Token::Kind, size_t> measure(std::string_view line) const {
    // Must come before the test for words, which accepts digits as well.
    if (isDigit(line[0])) return {Token::Kind::number, numberSize(line)};
    if (isWordCharacter(line[0]))
      return {Token::Kind::word, std::find_if_not(line.begin(), line.end(), isWordCharacter) - line.begin()};
    if (line[0] == '"') return {Token::Kind::text, textSize(line)};
    if (line.starts_with("::")) return {Token::Kind::symbol, 2};
    if (std::ispunct(static_cast<unsigned char>(line[0]))) return {Token::Kind::symbol, 1};
    size_t size = 1;  // of the character in UTF-8
    while (size < line.size() && (line[size] & 0xc0) == 0x80) ++size;
    fail("unexpected '" + std::string(line.substr(0, size)) +
         "', expected a word, a number, a text or a symbol");
  }

  // Numbers are written as in C++: 12, 0xff, 1.5. A leading zero would make them octal there.
  size_t numberSize(std::string_view line) const {
    // Letters are taken along, so that "12ab" is refused as a whole and not read as 12 and a word.
    size_t const size =
        std::find_if_not(line.begin(), line.end(), [](char c) { return isWordCharacter(c) || c == '.'; }) -
        line.begin();
    std::string_view const number = line.substr(0, size);
    bool const isHex = number.starts_with("0x") && size > 2 &&
                       number.find_first_not_of("0123456789abcdefABCDEF", 2) == number.npos;
    size_t const point = std::min(number.find('.'), size);
    // For "010" point is 3 and the first digit 0, so it is refused, while "0" and "0.5" have point
    // 1 and pass. "1." fails since point + 1 equals the size.
    bool const isDecimal = std::all_of(number.begin(), number.begin() + point, isDigit) &&
                           (point == 1 || number[0] != '0') && point + 1 != size &&
                           number.find_first_not_of("0123456789", std::min(point + 1, size)) == number.npos;
    if (!isHex && !isDecimal)
      fail("'" + std::string(number) + "' is no number, expected one like 12, 0xff or 1.5");
    return size;
  }

  size_t textSize(std::string_view line) const {
    for (size_t i = 1; i < line.size(); ++i) {
      if (line[i] == '"') return i + 1;
      if (line[i] != '\\') continue;
      // i++ steps onto the escaped character and the loop past it, so \" does not end the text.
      std::string_view const escape = line.substr(i++, 2);
      if (std::string_view("\"\\nt").find(escape.back()) == std::string_view::npos)
        fail("unexpected '" + std::string(escape) + R"(' in a text, expected one of \" \\ \n \t)");
    }
    fail("a text does not end, expected '\"' on the same line");
  }

  [[noreturn]] void fail(std::string const& text) const { throw ModelError(file_, lineNumber_, text); }

  // Refers to the caller's string, which must outlive the Lexer, as must the text behind rest_.
  std::string const& file_;
  std::string_view rest_;
  int lineNumber_ = 0;
  std::string commentApart_;
  std::string commentAbove_;
  std::vector<Token> tokens_;
};

}  // namespace

std::vector<Token> lex(std::string const& file, std::string const& text) {
  return Lexer(file, text).tokens();
}

}  // namespace ModelCompiler
