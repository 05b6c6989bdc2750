#pragma once

#include <vector>

#include "Model.h"

namespace ModelCompiler {

// Resolves the names of all files together and checks what they say. Throws ModelError.
Model check(std::vector<File> files);

}  // namespace ModelCompiler
