// nyx-model: reads all model files and writes the C++ that they describe.
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>

#include "Check.h"
#include "Emit.h"
#include "Parser.h"

namespace {

std::string read(std::string const& path) {
  std::ifstream file(path);
  std::string text(std::istreambuf_iterator<char>(file), {});
  if (!file.is_open() || file.bad())
    throw std::runtime_error(path + ": cannot be read, expected a model file");
  return text;
}

}  // namespace

int main(int argc, char** argv) {
  std::vector<std::string> const arguments(argv + 1, argv + argc);
  if (arguments.size() < 3 || arguments[0] != "--out") {
    std::cerr << "usage: nyx-model --out DIR FILE...\n";
    return 1;
  }
  try {
    std::vector<ModelCompiler::File> files;
    for (size_t i = 2; i < arguments.size(); ++i)
      files.push_back(ModelCompiler::parse(arguments[i], read(arguments[i])));
    ModelCompiler::emit(ModelCompiler::check(std::move(files)), arguments[1]);
  } catch (std::exception const& error) {
    std::cerr << error.what() << '\n';
    return 1;
  }
}
