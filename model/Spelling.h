// How names are spelled, so that C++ takes none for something else.
#pragma once

#include <string>

namespace ModelCompiler {

// Both return what is wrong with a name, and nothing for a good one. `what` is "a type", for instance.

// Of a type or a namespace.
std::string wrongInCapitalized(std::string const& name, std::string const& what);
// Of a member, an enumerator or a parameter.
std::string wrongInSmall(std::string const& name, std::string const& what);

}  // namespace ModelCompiler
