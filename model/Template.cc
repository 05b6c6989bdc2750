/*
 * Fills templates line by line: withWords puts the words into a line without its indent, and the
 * result is split once more, so that each line of a longer word gets the indent back. Lines and
 * indents are views into the text they were cut from.
 */
#include "Template.h"

#include <algorithm>
#include <vector>

namespace ModelCompiler {
namespace {

std::vector<std::string_view> linesOf(std::string_view text) {
  std::vector<std::string_view> lines;
  while (!text.empty()) {
    // A newline at the end opens no further line: "a\nb\n" gives two, like "a\nb".
    size_t const end = std::min(text.find('\n'), text.size());
    lines.push_back(text.substr(0, end));
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return lines;
}

std::string_view indentOf(std::string_view line) {
  return line.substr(0, std::min(line.find_first_not_of(' '), line.size()));
}

std::string withWords(std::string_view line, Words const& words) {
  std::string out;
  while (!line.empty()) {
    size_t const open = std::min(line.find('{'), line.size());
    size_t const close = line.find('}', open);
    out += line.substr(0, open);
    line.remove_prefix(open);
    if (line.empty()) break;
    // An unknown or unclosed brace gives "{" alone, and the search goes on right behind it, so {E}
    // is still found in "{ return {E}".
    auto const word = close == line.npos ? words.end() : words.find(line.substr(1, close - open - 1));
    out += word == words.end() ? "{" : word->second;
    line.remove_prefix(word == words.end() ? 1 : close - open + 1);
  }
  return out;
}

}  // namespace

std::string filled(std::string_view text, Words const& words) {
  std::string out;
  for (std::string_view line : linesOf(text)) {
    std::string_view const indent = indentOf(line);
    std::string const meaning = withWords(line.substr(indent.size()), words);
    bool const isAtBeginning = out.empty() || out.ends_with("\n\n") || out.ends_with(":\n");
    if (line.empty() && !isAtBeginning) out += '\n';
    // An empty line before a closing brace parts nothing and is taken back.
    if (line.starts_with('}') && out.ends_with("\n\n")) out.pop_back();
    for (std::string_view part : linesOf(meaning)) {
      if (!part.empty()) out += indent;
      out += part;
      out += '\n';
    }
  }
  return out;
}

}  // namespace ModelCompiler
