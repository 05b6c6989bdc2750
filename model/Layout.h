// Line breaks as clang-format makes them in this project, so that generated code reads like any other.
#pragma once

#include <string>

namespace ModelCompiler {

// Breaks the lines that are too long, and takes out empty lines that part nothing.
std::string laidOut(std::string const& code);

}  // namespace ModelCompiler
