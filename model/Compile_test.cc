// The model compiler from files to files.
#include "Compile.h"

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <set>

namespace ModelCompiler {
namespace {

namespace fs = std::filesystem;

// A folder of its own as the current one, with a module `base` and a module `user` that needs it.
class Compile : public testing::Test {
 protected:
  Compile() {
    fs::remove_all(folder_);
    fs::create_directories(folder_);
    fs::current_path(folder_);
    write("base.model", "value Length { arg U8 metres }");
    write("user.model", "entity Cable { attr Length length attr U8 colour }");
  }
  ~Compile() override {
    fs::current_path(before_);
    fs::remove_all(folder_);
  }

  static void write(std::string const& file, std::string const& text) { std::ofstream(file) << text; }
  static std::string read(std::string const& file) {
    std::ifstream stream(file);
    return std::string(std::istreambuf_iterator<char>(stream), {});
  }

  // The files that a run has written.
  static std::set<std::string> compiled() {
    fs::file_time_type const past = fs::file_time_type::clock::now() - std::chrono::hours(1);
    if (fs::exists("out"))
      for (auto const& file : fs::directory_iterator("out")) fs::last_write_time(file, past);
    compile({"base.model", "user.model"}, "out");
    std::set<std::string> written;
    for (auto const& file : fs::directory_iterator("out"))
      if (fs::last_write_time(file) > past) written.insert(file.path().filename());
    return written;
  }

 private:
  fs::path const before_ = fs::current_path();
  fs::path const folder_ = fs::temp_directory_path() / ("Compile_test." + std::to_string(getpid()));
};

TEST_F(Compile, WritesOnlyWhatHasChanged) {
  using Files = std::set<std::string>;
  EXPECT_EQ(compiled(), (Files{"Modules.cc", "base.h", "base.cc", "baseTables.cc", "user.h", "user.cc",
                               "userTables.cc"}));
  EXPECT_EQ(compiled(), Files{});
  write("user.model", "entity Cable { attr Length length attr U8 colour = 3 }");
  EXPECT_EQ(compiled(), Files{"user.h"});
  write("base.model", "value Length { arg U16 metres }");
  EXPECT_EQ(compiled(), (Files{"base.h", "baseTables.cc"}));
}

TEST_F(Compile, WritesNothingForAWrongModel) {
  write("user.model", "entity Cable { attr Width width }");
  EXPECT_THROW(compile({"base.model", "user.model"}, "out"), std::runtime_error);
  EXPECT_THROW(compile({"base.model", "missing.model"}, "out"), std::runtime_error);
  write("two-words.model", "");
  EXPECT_THROW(compile({"two-words.model"}, "out"), std::runtime_error);
  EXPECT_THROW(compile({"base.model", "./base.model"}, "out"), std::runtime_error);
  EXPECT_FALSE(fs::exists("out"));
}

TEST_F(Compile, WritesCommentsWhereTheyAreRead) {
  write("user.model", R"(// Cables of the data centre.

// Runs from rack to rack.
entity Cable {
  // Without the plugs.
  attr Length length
  attr U8 colour   // of the jacket
  attr U8 numberOfTheRackAtItsFirstEnd   // counted from the door, whichever one the technician came in by
})");
  compile({"base.model", "user.model"}, "out");
  std::string const header = read("out/user.h");
  for (char const* expected :
       {"// Cables of the data centre.\n// Generated from user.model.\n",
        "\n// Runs from rack to rack.\nclass Cable ",
        "\n  // Without the plugs.\n  Length length() const { return read(length_); }\n",
        "\n  U8 colour() const { return read(colour_); }  // of the jacket\n",
        "\n  // counted from the door, whichever one the technician came in by\n"
        "  U8 numberOfTheRackAtItsFirstEnd() const "})
    EXPECT_NE(header.find(expected), header.npos) << expected << "is not in\n" << header;
}

// All that can be written, with names that the generated code and the framework use themselves.
constexpr char kEveryNotation[] = R"(
namespace Odd
enum Kind { none, value, element }
value Pair ordered { arg U8 first arg U8 second derived fixed U16 hash = 2 * first + second field Kind kind = element }
value Texts open { arg String a arg Name b hidden field U64 c const String d = "d" func bool isEmpty() }
value Longer : Texts { arg settable bool e = true }
value Small : S16
value Length : double = -inf ordered
value Label : String ordered
value Bounded : U32 from low = low { const U32 low = 7 }
counted Plain { arg Pair pair counter U8 count attr Small small = -3 }
entity Middle named { arg settable Length length = 1.5 arg ref Later link }
entity Owner : Middle named key Name factory creator {
  enum Mode { on, off }
  arg Mode mode
  attr Mode field = off
  attr Texts element
  attr U8 changeable
  attr U8 setChild then check
  func void check()
  func Mode next(Mode mode, Pair pair)
  counter U64 key
  gauge S8 at
  attr U64 all = 18446744073709551615
  attr S64 least = -9223372036854775808
  child Later later
  ref const Later argument
  children Later laters by value default
  boxed children Later boxes by value tree
  refs Later refs by value tree
  values Pair pairs by first
  map modes [Mode] Mode
  map texts [Label] Texts
  refmap entities [Pair] Nyx::Entity tree
  gauges sums [U8] S64
  array slots [U8] double
  alias settable Mode alias = field
  derived S32 difference = changeable - key @450
  const Kind type = none
}
entity Later { arg U8 value ref Owner owner child Later later }
)";

TEST_F(Compile, WritesWhatACppCompilerTakes) {
  write("odd.model", kEveryNotation);
  write("empty.model", "");
  compile({"odd.model", "empty.model"}, "out");
  write("all.cc", "#include \"odd.cc\"\n#include \"oddTables.cc\"\n#include \"emptyTables.cc\"\n");
  std::string const command = CXX_COMPILER
      " -std=c++20 -Wall -Wextra -Wconversion -Wno-sign-conversion -Werror -fsyntax-only"
      " -Iout -I" MODEL_SOURCE_DIR;
  EXPECT_EQ(std::system((command + " all.cc").c_str()), 0);
}

}  // namespace
}  // namespace ModelCompiler
