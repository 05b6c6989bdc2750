#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace ModelCompiler {

// Writes the C++ that the model files describe into the folder `out`: for x/Y.model the files x/Y.h, x/Y.cc
// and x/YTables.cc. Leaves alone what says the same already. A wrong model throws a ModelError, and nothing
// is written.
void compile(std::vector<std::string> const& modelFiles, std::filesystem::path const& out);

}  // namespace ModelCompiler
