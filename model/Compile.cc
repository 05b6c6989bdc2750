/*
 * Reads and parses the model files in the given order, has the whole list checked at once and
 * emits last, so an unreadable or wrong file throws before the emitter touches the output folder.
 */
#include "Compile.h"

#include <fstream>
#include <iterator>
#include <utility>

#include "Check.h"
#include "Emit.h"
#include "Parser.h"

namespace ModelCompiler {
namespace {

std::string read(std::string const& path) {
  std::ifstream file(path);
  std::string text(std::istreambuf_iterator<char>(file), {});
  if (!file.is_open() || file.bad())
    throw std::runtime_error(path + ": cannot be read, expected a model file");
  return text;
}

}  // namespace

void compile(std::vector<std::string> const& modelFiles, std::filesystem::path const& out) {
  std::vector<File> files;
  for (std::string const& path : modelFiles) files.push_back(parse(path, read(path)));
  emit(check(std::move(files)), out);
}

}  // namespace ModelCompiler
