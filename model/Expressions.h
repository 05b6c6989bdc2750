#pragma once

#include <string>

#include "Model.h"

namespace ModelCompiler {

// The member of that name, the type's own or an inherited one.
Member const* findMember(Type const& type, std::string const& name);

bool isWholeNumber(Type const& type);

// Resolves and checks the defaults, constants, formulas and aliases of a type, and a wrapper's bounds. The
// types that it needs must have been through this already. Throws ModelError.
void checkExpressions(Type& type);

}  // namespace ModelCompiler
