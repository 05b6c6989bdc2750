// How C++ spells the model's types, values and formulas. `user` is the type whose code names them.
#pragma once

#include <string>

#include "Model.h"
#include "Template.h"

namespace ModelCompiler {

std::string capitalized(std::string name);
std::string uncapitalized(std::string name);
std::string commentLines(std::string const& comment);

// Code of the same namespace outside the type's class.
Type outside(Type const& type);

std::string cppName(Type const& type, Type const& user);
// The constant that is the type's object.
std::string typeObject(Type const& type, Type const& user);
// Small numbers, enumerations, texts and small values made of these travel by value.
std::string cppParameter(Type const& type, Type const& user);
// Entities travel as counted pointers.
std::string cppValue(Member const& member, Type const& user);

// A default, a bound or a constant; empty where there is none.
std::string cppConstant(Expression const& value, Type const& user);

// Parameters as a declaration writes them, "U8 txLane, U8 rxLane", and as a call does, "txLane, rxLane".
struct ParameterList {
  std::string declared, names;

  void add(std::string const& type, std::string const& name);
};
ParameterList constructorParameters(Type const& type, Type const& user);
// What stands behind the constructor's parameters: " : Base(txLane), rxLane_(rxLane)".
std::string initializers(Type const& type);

// What templates say about a member:
//   x, X                the name, and the same with a capital
//   C, id               the class that declares it, the attribute's id
//   T                   its type: of the value, entity or element
//   Value, Parameter    the same as getters return it and as functions take it
//   Field, initial      the type of the field behind it, and what that starts as
//   Key, key            type and name of the parameter that selects an element
//   parameters, names   what creates or sets a child or an element, or what a function takes
//   Result              what that returns
//   expression          the value of a constant, the formula of a derived value
//   virtual, const, reaction, remark   empty where there is none
Words wordsOf(Member const& member, Type const& user);

}  // namespace ModelCompiler
