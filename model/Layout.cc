#include "Layout.h"

#include <algorithm>
#include <string_view>
#include <vector>

namespace ModelCompiler {
namespace {

constexpr size_t kWidth = 110;

// Where the bracket that the text begins with is closed.
size_t closing(std::string_view text) {
  int depth = 0;
  for (size_t at = 0; at < text.size(); ++at) {
    if (text[at] == '"') at = text.find('"', at + 1);
    bool const isArrow = text[at] == '>' && text[at - 1] == '-';
    if (text[at] == '(' || text[at] == '{' || text[at] == '<') ++depth;
    if (text[at] == ')' || text[at] == '}' || (text[at] == '>' && !isArrow)) --depth;
    if (depth == 0) return at;
  }
  return text.size();
}

// The first place of these words that stands in no brackets and no quotes, or the end.
size_t findOutside(std::string_view text, std::string_view words) {
  size_t at = 0;
  while (at < text.size() && !text.substr(at).starts_with(words)) {
    if (text[at] == '"') at = text.find('"', at + 1);
    if (text[at] == '(' || text[at] == '{' || text[at] == '<') at += closing(text.substr(at));
    ++at;
  }
  return std::min(at, text.size());
}

// The parts of a list or a sum, each with the comma or plus behind it.
std::vector<std::string_view> parts(std::string_view list) {
  std::vector<std::string_view> all;
  while (!list.empty()) {
    size_t const end = std::min(findOutside(list, ", ") + 1, findOutside(list, " + ") + 2);
    all.push_back(list.substr(0, end));
    list.remove_prefix(std::min(end + 1, list.size()));
  }
  return all;
}

std::string_view trimmed(std::string_view inside) { return inside.substr(1, inside.size() - 2); }

// Lays out one line of code.
class Layout {
 public:
  explicit Layout(std::string_view line) : indent_(line.find_first_not_of(' ')) {
    std::string_view const code = line.substr(indent_);
    size_t const remark = findOutside(code, "  // ");
    put(std::string(indent_, ' '));
    if (code.starts_with("// ")) {
      comment(code);
    } else if (remark < code.size()) {  // goes above
      comment(code.substr(remark + 2));
      newLine();
      statement(code.substr(0, remark));
    } else {
      statement(code);
    }
  }

  std::string text() && { return std::move(text_) + '\n'; }

 private:
  void put(std::string_view text) {
    text_ += text;
    column_ += text.size();
  }
  void newLine(size_t furtherIn = 0) {
    column_ = indent_ + furtherIn;
    text_ += '\n' + std::string(column_, ' ');
  }
  bool fits(size_t size) const { return column_ + size <= kWidth; }

  void comment(std::string_view text) {
    size_t const end = fits(text.size()) ? text.npos : text.rfind(' ', kWidth - indent_);
    put(text.substr(0, end));
    if (end == text.npos) return;
    newLine();
    comment("// " + std::string(text.substr(end + 1)));
  }

  void statement(std::string_view code) {
    size_t const initializers = findOutside(code, " : ");
    size_t const open = findOutside(code, " {") + 1;
    if (fits(code.size()) || open > code.size()) return broken(code);
    size_t const close = open + closing(code.substr(open));
    std::string_view const head = code.substr(0, open + 1), inside = code.substr(open + 1, close - open - 1);
    if (head.starts_with("enum "))
      list(head, trimmed(inside), 2, "");
    else if (head.ends_with("= {"))
      list(head, inside, 4, ",");
    else if (initializers < open)
      return constructor(code.substr(0, initializers), code.substr(initializers + 3));
    else if (inside.empty())
      return broken(code);
    else
      function(head, trimmed(inside));
    put(code.substr(close));
  }

  // A line for each element.
  void list(std::string_view head, std::string_view elements, size_t indent, char const* end) {
    put(head);
    for (std::string_view const element : parts(elements)) {
      newLine(indent);
      broken(element);
    }
    put(end);
    newLine();
  }

  void constructor(std::string_view head, std::string_view initializers) {
    broken(head);
    newLine(4);
    put(": ");
    if (fits(initializers.size())) return put(initializers);
    bool isFirst = true;
    for (std::string_view const initializer : parts(initializers)) {
      if (!isFirst) newLine(6);
      isFirst = false;
      broken(initializer);
    }
  }

  void function(std::string_view head, std::string_view statement) {
    broken(head);
    indent_ += 2;
    newLine();
    broken(statement);
    indent_ -= 2;
    newLine();
  }

  // Breaks behind an equals sign, or inside the first brackets behind which there is too much.
  void broken(std::string_view code) {
    if (fits(code.size())) return put(code);
    size_t const value = findOutside(code, " = ") + 3;
    if (value < code.size() && indent_ + 4 + code.size() - value <= kWidth) {
      put(code.substr(0, value - 1));
      newLine(4);
      return put(code.substr(value));
    }
    size_t open = code.find_first_of("({<");
    while (open != code.npos) {
      size_t const close = open + closing(code.substr(open));
      size_t const next = code.find_first_of("(<", close);
      std::string_view const inside = code.substr(open + 1, close - open - 1);
      bool const isCallInCall = inside.ends_with(')') && parts(inside).size() == 1;
      if (!inside.empty() && !isCallInCall && (next == code.npos || !fits(next))) {
        put(code.substr(0, open + 1));
        packed(parts(inside), (next == code.npos ? code.size() : close + 1) - close);
        return broken(code.substr(close));
      }
      open = code.find_first_of("({<", isCallInCall ? open + 1 : close);
    }
    put(code);
  }

  // Puts the parts under the first one, or further left where that saves lines. `end` more characters follow.
  void packed(std::vector<std::string_view> const& parts, size_t end) {
    size_t widest = parts.back().size() + end, all = end;
    for (std::string_view const part : parts) {
      widest = std::max(widest, part.size());
      all += part.size() + 1;
    }
    size_t const room = kWidth - column_, furtherLeft = kWidth - indent_ - 4;
    if (widest > room || all / room > all / furtherLeft + 1) newLine(4);
    size_t const indent = column_ - indent_;
    for (size_t i = 0; i < parts.size(); ++i) {
      size_t const size = parts[i].size() + (i + 1 == parts.size() ? end : 0);
      if (i > 0) fits(size + 1) ? put(" ") : newLine(indent);
      broken(parts[i]);
    }
  }

  std::string text_;
  size_t column_ = 0;
  size_t indent_;
};

}  // namespace

std::string laidOut(std::string const& code) {
  std::string out;
  for (size_t at = 0; at < code.size();) {
    size_t const end = std::min(code.find('\n', at), code.size());
    std::string const line = code.substr(at, end - at);
    out += line.size() > kWidth ? Layout(line).text() : line + '\n';
    at = end + 1;
  }
  return out;
}

}  // namespace ModelCompiler
