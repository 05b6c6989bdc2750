// The members of a class, as its header declares them.
#pragma once

#include <string>

#include "Model.h"

namespace ModelCompiler {

std::string memberDeclarations(Type const& type);
std::string fieldDeclarations(Type const& type);
// What reactors override: a hook for each attribute that may change.
std::string hookDeclarations(Type const& type);

}  // namespace ModelCompiler
