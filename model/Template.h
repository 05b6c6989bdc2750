// Texts with places to fill in.
#pragma once

#include <map>
#include <string>
#include <string_view>

namespace ModelCompiler {

// What the {words} of a template stand for.
using Words = std::map<std::string_view, std::string>;

// Replaces the {words}; braces around anything else are C++. A word with a line of its own may stand for
// several lines, which are indented like it, or for none. Empty lines stay only where they part something.
std::string filled(std::string_view text, Words const& words);

}  // namespace ModelCompiler
