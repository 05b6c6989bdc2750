#include "nyx/log/AdapterTable.h"

#include <random>

namespace Nyx {

// It begins like the golden ratio, which spreads ids that follow one another. What comes behind is random.
U64 AdapterTable::factorOfProcess() {
  static U64 const factor = 0x9e3779b97f4a7c15 ^ U64(std::random_device()()) << 8;
  return factor;
}

}  // namespace Nyx
