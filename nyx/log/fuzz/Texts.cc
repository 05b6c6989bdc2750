// Texts that may mean anything, behind the name of the type that they are read as. What is refused leaves the
// value alone, and what is read prints as a text that reads as the same.
#include <cstring>
#include <random>
#include <string_view>

#include "hw/Torvane.h"
#include "nyx/Dir.h"
#include "nyx/log/fuzz/Target.h"

using namespace Nyx;
using namespace std::literals;

namespace {

// What the texts of references lead to.
Dir const& entities() {
  // The names match the reference texts in corpus(): "it's" has a quote that must be escaped
  // there, and the port is number 5.
  static Ptr<Dir> const dir = [] {
    Ptr<Dir> const dir = new Dir;
    Ptr<Hardware::Diradu::Config> const config = Hardware::Diradu::configFactory("sys");
    config->dedoduvConfigIs("it's")->dedoduvPortConfigIs(Hardware::Diradu::DedoduvPortId(5), 3);
    dir->entityIs(config);
    return dir;
  }();
  return *dir;
}

}  // namespace

std::vector<std::string> const& corpus() {
  static std::vector<std::string> const all = [] {
    std::vector<std::string> texts;
    // Gives each type that can print a start: its full name, a line end and its default value as
    // text.
    for (Module const* module : kModules)
      for (NyxType const* type : module->types)
        if (type->operations.print) texts.push_back(type->fullName() + '\n' + printed(Value(*type)));
    for (char const* text :
         {"Nyx::String\n\"it's\\n\\x41 \\\\ \\\"quoted\\\"\"", "double\n-1.5e-300", "double\nnan",
          "U64\n18446744073709551615", "S64\n-9223372036854775808", "Hardware::Diradu::Config\n'sys'",
          "Hardware::Diradu::DedoduvPortConfig\n'sys'.dedoduvConfig['it\\'s'].dedoduvPortConfig[5]"})
      texts.emplace_back(text);
    return texts;
  }();
  return all;
}

int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size) {
  // Called for its effect: the tree has to exist before a reference is parsed.
  entities();
  std::string_view const input(reinterpret_cast<char const*>(data), size);
  // Without a line end the whole input is the name and the text is empty. "U64\n7" gives a name of
  // 3 bytes and a text that starts at 4.
  std::size_t const nameSize = std::min(input.find('\n'), size);
  NyxType const* const type = NyxType::type(input.substr(0, nameSize));
  if (!type || !type->operations.parse) return 0;
  String8 const text = input.substr(std::min(nameSize + 1, size));

  Value value(*type);
  std::string const before = printed(value);
  try {
    // Only a RangeException counts as a refusal; anything else that is thrown escapes and ends the
    // run.
    parseWhole(*type, value.get(), text);
  } catch (RangeException const&) {
    require(printed(value) == before, "a refused text has changed the value", text.str());
    return 0;
  }
  std::string const once = printed(value);
  // Outside the try, so a printed text that is refused also ends the run. Texts are compared
  // rather than values, since nan does not equal itself.
  parseWhole(*type, value.get(), once);
  require(printed(value) == once, "a printed value does not read back", once);
  return 0;
}

// Words that belong to the notation come and go.
std::size_t LLVMFuzzerCustomMutator(std::uint8_t* data, std::size_t size, std::size_t most, unsigned seed) {
  // The zero byte needs its sv suffix, or its view would be empty.
  static constexpr std::string_view kWords[] = {
      "Value(", "'",          "\"", "\\", "\\x",  "** {",  "}",    "})",         ")",   ", ",
      ": ",     "[",          "]",  ".",  "None", "True",  "-",    "e308",       "inf", "nan",
      "0",      "9999999999", " ",  "\n", "\0"sv, "value", "name", "Nyx::Name\n"};
  std::minstd_rand engine(seed);
  auto const below = [&](std::size_t count) { return engine() % count; };
  std::string_view const word = kWords[below(std::size(kWords))];
  if (below(2) || size + word.size() > most) return LLVMFuzzerMutate(data, size, most);
  // May be the very end. With 5 bytes and a word of 2 at 3, bytes 3 and 4 move to 5 and 6, and the
  // size becomes 7.
  std::size_t const at = below(size + 1);
  std::memmove(data + at + word.size(), data + at, size - at);
  std::memcpy(data + at, word.data(), word.size());
  return size + word.size();
}
