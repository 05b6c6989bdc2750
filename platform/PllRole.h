// What a DPLL device is used for.
#pragma once

#include "nyx/Integers.h"

namespace Hardware::Dpll {

constexpr U32 pllTimeSync() { return 0; }
constexpr U32 pllTimeSyncStandalone() { return 1; }
constexpr U32 pllPhy() { return 2; }

}  // namespace Hardware::Dpll
