/*
 * Turns a checked model into C++ text on disk: for each model file a header, a source with
 * definitions and a source with tables, and at the end one Modules.cc that lists the modules. A
 * file's types are first cut into runs that share a namespace, in the model's definition order,
 * and the generated parts walk these runs. Text is built from paragraphs that end with an empty
 * line; the helpers drop empty paragraphs and namespaces, so callers can add them without checks.
 * A file whose text has not changed is left alone.
 */
#include "Emit.h"

#include <algorithm>
#include <fstream>
#include <iterator>
#include <set>

#include "Code.h"
#include "Cpp.h"
#include "Layout.h"

namespace ModelCompiler {
namespace {

using Types = std::vector<Type const*>;

// Below the folder that everything is written to, also for a file named from the root.
std::string headerOf(File const& file) {
  // Dropping the root matters because joining a folder with an absolute path discards the folder.
  // A file /m/Car.x becomes m/Car.h.
  return std::filesystem::path(file.path).relative_path().replace_extension(".h").generic_string();
}

// The set sorts the headers and removes duplicates, so the output does not depend on the order in
// the model.
std::string includes(std::set<std::string> const& headers) {
  std::string text;
  for (std::string const& header : headers) text += "#include \"" + header + "\"\n";
  return text;
}

// What the header of a file needs.
std::set<std::string> headersFor(File const& file) {
  // An extern value is written by hand in a header beside this one: for m/Car.h and a type Color
  // that is m/Color.h.
  std::set<std::string> headers = {"nyx/Model.h"};
  for (File const* used : file.uses) headers.insert(headerOf(*used));
  for (auto const& type : file.types)
    if (type->kind == Type::Kind::externValue)
      headers.insert(
          std::filesystem::path(headerOf(file)).replace_filename(type->name + ".h").generic_string());
  return headers;
}

// Code stands in paragraphs, each with an empty line behind it.
std::string paragraph(std::string const& code) { return code.empty() ? "" : code + "\n"; }

// The paragraphs end with an empty line already, so the closing brace follows directly. The result
// is a paragraph again.
std::string inNamespace(std::string const& name, std::string const& paragraphs) {
  if (name.empty() || paragraphs.empty()) return paragraphs;
  return paragraph("namespace " + name + " {\n\n" + paragraphs + "}  // namespace " + name + "\n");
}

// The types of a file in parts that each lie in one namespace.
std::vector<Types> byNamespace(Model const& model, File const& file) {
  // Only neighbours are joined: types in namespaces A, B, A give three parts, since merging the
  // two A would break the definition order. No part is empty, which callers rely on when they take
  // front().
  std::vector<Types> parts;
  for (Type const* type : model.definitionOrder) {
    if (type->file != &file) continue;
    if (parts.empty() || parts.back().front()->nameSpace != type->nameSpace) parts.emplace_back();
    parts.back().push_back(type);
  }
  return parts;
}

// Entities may refer to others that stand below them.
std::string forwardDeclarations(std::vector<Types> const& parts) {
  std::set<Type const*> declared;
  std::string text;
  for (Types const& part : parts)
    for (Type const* type : part) {
      // Entered before its members are looked at, so a type that refers to itself needs no forward
      // declaration. A type is declared ahead only if it has not come up yet, and only once, as
      // the second insertion fails.
      declared.insert(type);
      for (Member const& m : type->members)
        if (m.holdsEntities() && m.type->file == type->file && declared.insert(m.type.type).second)
          text += inNamespace(m.type->nameSpace, paragraph("class " + m.type->name + ";\n"));
    }
  return text;
}

std::string declarations(Types const& types) {
  // Lookups are gathered apart and follow the part's classes, because they return type objects
  // that those classes declare.
  std::string text, lookups;
  bool hasValues = false;
  for (Type const* type : types) {
    text += paragraph(declaration(*type));
    lookups += tableLookup(*type);
    for (Type const* enumeration : type->nested) lookups += tableLookup(*enumeration);
    // One value is enough for the using line, which stands once for each part.
    hasValues |= type->isValue();
  }
  if (!lookups.empty())
    text += paragraph("// How generic code finds the types of the enumerations.\n" + lookups);
  if (hasValues)
    text += paragraph("using Nyx::operator<<, Nyx::sequenceToValue, Nyx::stringValue, Nyx::valueToStrep;\n");
  return text;
}

// Runs definitions or tables over the types. Where the function returns nothing for a whole part,
// inside stays empty and the namespace is not written.
template <class Code>
std::string eachType(std::vector<Types> const& parts, Code code) {
  std::string text;
  for (Types const& part : parts) {
    std::string inside;
    for (Type const* type : part) inside += paragraph(code(*type));
    text += inNamespace(part.front()->nameSpace, inside);
  }
  return text;
}

std::string typeObjects(std::string const& array, Types const& types) {
  // C++ has no arrays of length zero, so none is written and moduleTable puts {} in its place.
  if (types.empty()) return "";
  std::string objects;
  for (Type const* t : types) objects += (objects.empty() ? "&" : ", &") + typeObject(*t, Type());
  return "static constexpr Nyx::NyxType const* " + array + "[] = {" + objects + "};\n";
}

// What the framework's list of modules refers to. A file may be called like a word of C++ or a macro: none of
// these ends with a '_'.
std::string moduleTable(File const& file) {
  Types types, fetched;
  for (auto const& t : file.types) types.push_back(t.get());
  for (TypeName const& t : file.fetch) fetched.push_back(t.type);
  // The extern declaration before the definition is needed: a const object at namespace scope
  // would otherwise be local to its source, and Modules.cc could not refer to it.
  return typeObjects("kTypes", types) + typeObjects("kFetched", fetched) +
         filled(R"(
namespace Nyx::Modules {
extern Module const {name}_;
constinit Module const {name}_{"{name}", {types}, {fetched}};
}  // namespace Nyx::Modules
)",
                {{"name", file.name},
                 {"types", types.empty() ? "{}" : "kTypes"},
                 {"fetched", fetched.empty() ? "{}" : "kFetched"}});
}

constexpr char kModuleList[] = R"(
// Generated from the list of all model files.
#include "nyx/NyxType.h"

namespace Nyx {

namespace Modules {
extern Module const Framework, GenericAccess;
{declarations}
}  // namespace Modules

// The framework's own types, then the modules of the model files, as they were listed.
static constexpr Module const* kAll[] = {
    &Modules::Framework,
    &Modules::GenericAccess,
    {addresses}
};
constinit std::span<Module const* const> const kModules = kAll;

// For whoever looks into the library's file: readelf -p .nyx.type
[[gnu::section(".nyx.type"), gnu::used, gnu::retain]] static constexpr char kTypeNames[] =
    {typeNames};

}  // namespace Nyx
)";

// The names of a module's types, the last one first, but nested ones behind all others.
std::string typeNames(File const& file) {
  // Types A, B and then a nested N come out as B, A, N. Each name is a literal of its own that
  // ends in a written \0; the compiler joins the neighbouring literals into one array.
  std::string names, nested;
  for (auto type = file.types.rbegin(); type != file.types.rend(); ++type)
    ((*type)->enclosing ? nested : names) += '"' + (*type)->qualifiedName + "\\0\"\n";
  return names + nested;
}

// All modules in the order in which they start. The framework asks for this list, so a static library keeps
// every module too.
std::string moduleList(Model const& model) {
  Words words;
  for (File const& file : model.files) {
    std::string const name = file.name;
    words["declarations"] += "extern Module const " + name + "_;\n";
    words["addresses"] += "&Modules::" + name + "_,\n";
    // Files without a module name still appear in the list of modules, but add no type names.
    if (!file.module.empty()) words["typeNames"] += typeNames(file);
  }
  // Without any name the generated array would have no initializer and would not compile.
  if (words["typeNames"].empty()) words["typeNames"] = "\"\"";
  return filled(kModuleList, words);
}

void writeIfChanged(std::filesystem::path const& path, std::string const& text) {
  std::ifstream old(path);
  // Leaves the time of an unchanged file as it was, so that build tools do not compile its users
  // again.
  if (old && std::string(std::istreambuf_iterator<char>(old), {}) == text) return;
  std::filesystem::create_directories(path.parent_path());
  std::ofstream file(path);
  file << text;
  // Closed before the test, because buffered text may fail to reach the disk only now.
  file.close();
  if (!file) throw std::runtime_error(path.string() + ": cannot be written");
}

// The three files of a module.
void emitFile(Model const& model, File const& file, std::filesystem::path const& out) {
  std::vector<Types> const parts = byNamespace(model, file);
  std::string const origin = "// Generated from " + file.path + ".\n";
  std::string const header = headerOf(file);
  // The last paragraph's empty line is cut off, so the file ends with a single newline. With the
  // ending Tables.cc, m/Car.h becomes m/CarTables.cc.
  auto write = [&](std::string const& end, std::string const& paragraphs) {
    writeIfChanged(out / std::filesystem::path(header).replace_extension().concat(end),
                   laidOut(paragraphs.substr(0, paragraphs.size() - 1)));
  };
  std::string allDeclarations;
  for (Types const& part : parts) allDeclarations += inNamespace(part.front()->nameSpace, declarations(part));
  // Forward declarations must follow the includes and precede the classes that refer to them.
  write(".h", commentLines(file.comment) + origin +
                  "// nyx/Model.h tells what all types have in common.\n#pragma once\n\n" +
                  paragraph(includes(headersFor(file))) + forwardDeclarations(parts) + allDeclarations);
  // Two calls, as a single set would sort the two headers; this way the file's own header comes
  // first.
  write(".cc", origin + paragraph(includes({header})) + paragraph(includes({"nyx/Mutators.h"})) +
                   eachType(parts, definitions));
  // The module table follows the namespaces of the model, since it opens Nyx::Modules itself.
  write("Tables.cc", origin + paragraph(includes({header, "nyx/Tables.h", "nyx/reflection/GenericIf.h"})) +
                         eachType(parts, tables) + paragraph(moduleTable(file)));
}

}  // namespace

void emit(Model const& model, std::filesystem::path const& out) {
  for (File const& file : model.files) emitFile(model, file, out);
  writeIfChanged(out / "Modules.cc", moduleList(model));
}

}  // namespace ModelCompiler
