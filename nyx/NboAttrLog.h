// The two ends of an attribute log.
#pragma once

#include "nyx/LogItems.h"
#include "nyx/NyxType.h"

namespace Nyx {

struct StreamBogon {};  // tells the constructor that reads a log from the others

namespace NboAttrLog {

class Out : public PtrInterface, public ItemWriter {};

class In : public PtrInterface, public ItemReader {
  using ItemReader::ItemReader;
};

template <class T>
Ptr<Out> const& operator<<(Ptr<Out> const& to, T const& value) {
  typeOf<T>().operations.write(typeOf<T>(), &value, *to);
  return to;
}

}  // namespace NboAttrLog
}  // namespace Nyx
