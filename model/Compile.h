#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace ModelCompiler {

// Writes the C++ that the model files describe into the folder `out`: for x/Y.model the files x/Y.h, x/Y.cc
// and x/YTables.cc, and Modules.cc, which has the modules start in the order of the files. Leaves alone what
// says the same already. A wrong model throws a ModelError, and nothing is written.
void compile(std::vector<std::string> const& modelFiles, std::filesystem::path const& out);

}  // namespace ModelCompiler
