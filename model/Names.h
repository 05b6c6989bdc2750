#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "Model.h"

namespace ModelCompiler {

// Finds types by name as C++ does: the innermost scope that knows a name's first word decides.
class Names {
 public:
  // Makes the builtin types and knows them.
  explicit Names(std::vector<std::unique_ptr<Type>>& builtins);

  // False when there is such a type already.
  bool add(Type const& type);
  bool isNameSpace(std::string const& name) const { return nameSpaces_.count(name) > 0; }

  Type const* find(std::string const& name, std::string nameSpace) const;
  // The same from inside a class, whose bases are resolved.
  Type const* find(std::string const& name, Type const& user) const;

  Type const* counted() const { return counted_; }
  Type const* entity() const { return entity_; }

 private:
  std::map<std::string, Type const*> types_;
  std::set<std::string> nameSpaces_;
  Type const* counted_ = nullptr;  // Nyx::PtrInterface, the root of all classes with identity
  Type const* entity_ = nullptr;   // Nyx::Entity
};

}  // namespace ModelCompiler
