// What the classes of the model are made of.
#pragma once

#include <limits>

#include "nyx/Entity.h"
#include "nyx/Error.h"
#include "nyx/Hash.h"
#include "nyx/Text.h"

namespace Nyx {

struct StreamBogon {};  // tells the constructor that reads a log from the others

template <class T>
class ValueView;
template <class T, class BaseView>
class ObjectView;

// Refuses a number that is out of bounds before it is narrowed.
inline U64 within(U64 value, U64 lowest, U64 highest, char const* error) {
  if (value < lowest || value > highest) throwRangeException(error);
  return value;
}

template <class T>
void parse(String8::IteratorConst& it, String8::IteratorConst const& end, T& value) {
  TextReader from(it, end);
  T::nyxType.operations.parse(T::nyxType, &value, from);
}

template <class T>
void read(NboAttrLog::In& from, T& value) {
  T::nyxType.operations.read(T::nyxType, &value, from);
}

}  // namespace Nyx
