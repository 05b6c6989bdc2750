// The C++ of one type: what goes into the header, the source and the tables of its module.
#pragma once

#include <string>

#include "Model.h"

namespace ModelCompiler {

std::string declaration(Type const& type);
std::string definitions(Type const& type);
std::string tables(Type const& type);

// By which code that is given a C++ type finds its table. It stands at the end of the namespace.
std::string tableLookup(Type const& type);

}  // namespace ModelCompiler
