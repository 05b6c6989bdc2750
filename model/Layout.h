// Line breaks that let generated code be read like any other.
#pragma once

#include <string>

namespace ModelCompiler {

// Breaks the lines that are too long.
std::string laidOut(std::string const& code);

}  // namespace ModelCompiler
