#pragma once

#include <filesystem>

#include "Model.h"

namespace ModelCompiler {

// Writes the C++ declarations and tables of a checked model into the folder `out`.
void emit(Model const& model, std::filesystem::path const& out);

}  // namespace ModelCompiler
