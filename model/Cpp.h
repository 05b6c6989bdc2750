// How the model's types, values and formulas are written in C++.
#pragma once

#include <string>

#include "Model.h"

namespace ModelCompiler {

std::string capitalized(std::string name);
std::string uncapitalized(std::string name);

// A type's name as code of that namespace writes it.
std::string cppName(Type const& type, std::string const& nameSpace);

// Whether arguments of the type travel by value: small numbers, enumerations, texts, and small values made of
// these.
bool isPassedByValue(Type const& type);

// The expression as code of `user` writes it, without a conversion to the type that it is meant for.
std::string cppExpression(Expression const& expression, Type const& user);

// Replaces each {word} by what it stands for, leaves other braces alone, and breaks long lines behind a
// comma.
struct Word {
  std::string word, meaning;
};
std::string fill(std::string text, std::vector<Word> const& words);

std::string commentLines(std::string const& comment, std::string const& indent);

}  // namespace ModelCompiler
