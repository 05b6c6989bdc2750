#include "nyx/LogItems.h"

#include <algorithm>

namespace Nyx {

void ByteQueue::makeRoom(std::size_t size, std::size_t written) {
  if (room() >= size) return;
  std::size_t const used = this->size();
  if (capacity_ < used + size) {
    std::size_t const capacity = std::max<std::size_t>({2 * capacity_, used + size, 4096});
    std::unique_ptr<char[]> larger(new char[capacity]);
    if (used + written) std::memcpy(larger.get(), data(), used + written);
    bytes_ = std::move(larger);
    capacity_ = capacity;
  } else {
    std::memmove(bytes_.get(), data(), used + written);
  }
  from_ = 0;
  to_ = used;
}

}  // namespace Nyx
