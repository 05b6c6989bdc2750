/*
 * Draws the random number, one per process, that decides where adapter tables place their ids.
 */
#include "nyx/log/AdapterTable.h"

#include <random>

namespace Nyx {

U64 AdapterTable::secretOfProcess() {
  static U64 const secret = [] {
    std::random_device random;
    // Being odd, it loses no bits when multiplied modulo 2^64.
    return U64(random()) << 32 | random() | 1;
  }();
  return secret;
}

}  // namespace Nyx
