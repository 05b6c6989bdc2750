#pragma once

#include <string>
#include <vector>

namespace ModelCompiler {

struct Token {
  enum class Kind { word, number, text, symbol, end };

  Kind kind = Kind::end;
  std::string text;
  int line = 0;
  std::string commentApart;   // the last lines above that an empty line parts from it
  std::string commentAbove;   // the lines directly above, when the token begins its line
  std::string commentBehind;  // what follows, when the token ends its line
};

// The file's tokens, an `end` behind the last.
std::vector<Token> lex(std::string const& file, std::string const& text);

}  // namespace ModelCompiler
