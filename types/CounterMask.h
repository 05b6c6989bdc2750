// The bits that a hardware counter of some width can show.
#pragma once

#include "nyx/Integers.h"

namespace Hardware::Diradu {

inline U64 counterMask(U8 width) { return width < 64 ? (1ull << width) - 1 : ~0ull; }

}  // namespace Hardware::Diradu
