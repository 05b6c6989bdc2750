// The hash of a key: what the key itself declares, else its number.
#pragma once

#include "nyx/Integers.h"

namespace Nyx {

template <class T>
U32 hashOf(T const& key) {
  if constexpr (requires { key.hash(); })
    return U32(key.hash());
  else
    return U32(key);
}

constexpr U32 bitReverse(U32 bits) {
  bits = (bits >> 1 & 0x55555555) | (bits & 0x55555555) << 1;
  bits = (bits >> 2 & 0x33333333) | (bits & 0x33333333) << 2;
  bits = (bits >> 4 & 0x0f0f0f0f) | (bits & 0x0f0f0f0f) << 4;
  return __builtin_bswap32(bits);
}

}  // namespace Nyx
