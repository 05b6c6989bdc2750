// The model compiler from files to files.
#include "Compile.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <set>
#include <stdexcept>

namespace ModelCompiler {
namespace {

namespace fs = std::filesystem;

// A folder of its own as the current one, with a module `base` and a module `user` that needs it.
class Compile : public testing::Test {
 protected:
  // Clears first, since a run that broke off may have left files under the same name. The models
  // have relative paths because the messages under test repeat the path as given.
  Compile() {
    fs::remove_all(folder_);
    fs::create_directories(folder_);
    fs::current_path(folder_);
    write("base.model", "value Length { arg U8 metres }");
    write("user.model", "entity Cable { attr Length length attr U8 colour }");
  }
  // Goes back before removing the folder; otherwise the process would stand in a folder that is
  // gone, and current_path() would fail for the next test.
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
    // Sets what is there back by an hour, so a file written now differs clearly even where file
    // times are coarse. On the first run there is no folder yet, and each file counts as written.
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
  // Set before the constructor's body changes the current path, so it still holds the old one.
  fs::path const before_ = fs::current_path();
  fs::path const folder_ = fs::temp_directory_path() / ("Compile_test." + std::to_string(getpid()));
};

TEST_F(Compile, WritesOnlyWhatHasChanged) {
  using Files = std::set<std::string>;
  EXPECT_EQ(compiled(), (Files{"Modules.cc", "base.h", "base.cc", "baseTables.cc", "user.h", "user.cc",
                               "userTables.cc"}));
  EXPECT_EQ(compiled(), Files{});
  write("user.model", "entity Cable { attr Length length attr U8 colour = 3 }");
  // The default only turns the start value of colour from 0 into 3.
  EXPECT_EQ(compiled(), Files{"user.h"});
  write("base.model", "value Length { arg U16 metres }");
  // Length grows from one octet to two, still within the four that travel by value, so the code of
  // its user stays the same.
  EXPECT_EQ(compiled(), (Files{"base.h", "baseTables.cc"}));
}

TEST_F(Compile, WritesNothingForAWrongModel) {
  write("user.model", "// Cables.\n\nentity Cable {\n  attr width   // in metres\n}");
  // Had the program no error, a build would go on with the code of the last model.
  EXPECT_NE(std::system("'" NYX_MODEL "' --out out base.model user.model 2>errors"), 0);
  EXPECT_EQ(read("errors"),
            "user.model:4: unexpected 'width', expected a type, such as U32, bool or String\n");
  EXPECT_THROW(compile({"base.model", "missing.model"}, "out"), std::runtime_error);
  // An empty file can be read, so this error comes from a later step than that of the missing
  // file.
  write("two-words.model", "");
  EXPECT_THROW(compile({"two-words.model"}, "out"), std::runtime_error);
  EXPECT_THROW(compile({"base.model", "./base.model"}, "out"), std::runtime_error);
  // Stands last so that it covers all the failed runs above.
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
  // The line breaks belong to what is expected: they pin each comment to its declaration. A short
  // remark stays behind the getter, and a long one moves above it.
  for (char const* expected :
       {"// Cables of the data centre.\n// Generated from user.model.\n",
        "\n// Runs from rack to rack.\nclass Cable ",
        "\n  // Without the plugs.\n  Length length() const { return read(length_); }\n",
        "\n  U8 colour() const { return read(colour_); }  // of the jacket\n",
        "\n  // counted from the door, whichever one the technician came in by\n"
        "  U8 numberOfTheRackAtItsFirstEnd() const "})
    EXPECT_NE(header.find(expected), header.npos) << expected << "is not in\n" << header;
}

}  // namespace
}  // namespace ModelCompiler
