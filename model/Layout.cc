/*
 * Splits generated code at its line ends and looks for places to break the lines longer than
 * kWidth. The leading spaces of a line become its margin, and the rest goes through a chain of
 * cases: comment, remark, braces, initializers, assigned value, and at last plain wrapping.
 * Several cases split the line and send the pieces through the chain again, so the order of the
 * cases decides the look. Searches run on a copy with its texts masked.
 */
#include "Layout.h"

#include <algorithm>
#include <string_view>

namespace ModelCompiler {
namespace {

constexpr size_t kWidth = 110;

// The same with nothing in its texts that could be taken for code.
std::string withoutTexts(std::string_view code) {
  // The copy keeps its length, so a position found in it can be used on the code itself.
  std::string plain(code);
  bool isText = false;
  for (size_t at = 0; at < code.size(); ++at) {
    if (code[at] == '"' && (at == 0 || code[at - 1] != '\\')) isText = !isText;
    if (isText) plain[at] = '"';
  }
  return plain;
}

// Where the last comma or plus that fits ends, or else the last opening bracket, or else the code.
size_t lastBreak(std::string_view code, size_t width) {
  // One character more than fits, so that a comma in the last column is seen with the space behind
  // it. For "f(a, b)" and a width of 4 the line is "f(a, ", and the break comes after 4
  // characters.
  std::string const line = withoutTexts(code).substr(0, width + 1);
  size_t end = std::max(line.rfind(", ") + 1, line.rfind("+ ") + 1);
  if (end == 0) end = line.find_last_of("(<", width - 1) + 1;
  return end ? end : code.size();
}

// What does not fit goes on below, further in unless it is a list.
std::string wrapped(std::string const& margin, std::string_view code, char const* further = "    ") {
  std::string lines, indent = margin;
  while (indent.size() + code.size() > kWidth) {
    size_t const end = lastBreak(code, kWidth - indent.size());
    lines += indent + std::string(code.substr(0, end)) + '\n';
    code.remove_prefix(std::min(code.find_first_not_of(' ', end), code.size()));
    indent = margin + further;
  }
  return code.empty() ? lines : lines + indent + std::string(code) + '\n';
}

std::string laidOut(std::string const& margin, std::string_view code) {
  size_t const width = kWidth - margin.size();
  if (code.size() <= width) return margin + std::string(code) + '\n';

  if (code.starts_with("// ")) {
    size_t const end = code.rfind(' ', width);
    // Only the space behind the slashes is left, so the first word is too long to be parted.
    if (end == 2) return margin + std::string(code) + '\n';
    return margin + std::string(code.substr(0, end)) + '\n' +
           laidOut(margin, "// " + std::string(code.substr(end + 1)));
  }
  std::string const plain = withoutTexts(code);
  if (size_t const remark = plain.find("  // "); remark != code.npos)  // goes above
    return laidOut(margin, code.substr(remark + 2)) + laidOut(margin, code.substr(0, remark));

  size_t const open = plain.find(" { "), close = plain.rfind(" }");
  if (open < close && close != code.npos) {
    std::string_view const body = code.substr(open + 3, close - open - 3);
    return laidOut(margin, code.substr(0, open + 2)) +
           (body.ends_with(';') ? laidOut(margin + "  ", body) : wrapped(margin + "  ", body, "")) +
           laidOut(margin, code.substr(close + 1));
  }
  if (size_t const initializers = plain.find(") : "); initializers != code.npos)
    return wrapped(margin, code.substr(0, initializers + 1)) +
           wrapped(margin + "    ", code.substr(initializers + 2));
  size_t const value = plain.find(" = ");
  // The 4 columns of the deeper margin less the 3 of " = " leave the 1 that is added.
  if (value != code.npos && code.size() - value + 1 <= width)
    return margin + std::string(code.substr(0, value + 2)) + "\n    " + margin +
           std::string(code.substr(value + 3)) + '\n';
  return wrapped(margin, code);
}

}  // namespace

std::string laidOut(std::string const& code) {
  std::string out;
  for (size_t at = 0; at < code.size();) {
    size_t const end = std::min(code.find('\n', at), code.size());
    size_t const start = std::min(code.find_first_not_of(' ', at), end);
    out += laidOut(code.substr(at, start - at), std::string_view(code).substr(start, end - start));
    at = end + 1;
  }
  return out;
}

}  // namespace ModelCompiler
