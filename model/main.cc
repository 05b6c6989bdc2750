// nyx-model: reads all model files and writes the C++ that they describe.
#include <exception>
#include <iostream>

#include "Compile.h"

int main(int argc, char** argv) {
  std::vector<std::string> const arguments(argv + 1, argv + argc);
  if (arguments.size() < 3 || arguments[0] != "--out") {
    std::cerr << "usage: nyx-model --out DIR FILE...\n";
    return 1;
  }
  try {
    ModelCompiler::compile({arguments.begin() + 2, arguments.end()}, arguments[1]);
  } catch (std::exception const& error) {
    std::cerr << error.what() << '\n';
    return 1;
  }
}
