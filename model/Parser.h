#pragma once

#include <string>

#include "Model.h"

namespace ModelCompiler {

// What one model file says, its names not yet resolved. Throws ModelError.
File parse(std::string const& path, std::string const& text);

}  // namespace ModelCompiler
