#include "nyx/LogItems.h"

#include <algorithm>

namespace Nyx {

void ByteQueue::makeRoom(std::size_t size, std::size_t written) {
  if (std::size_t(limit_ - to_) >= size) return;
  std::size_t const used = this->size();
  std::size_t const capacity = limit_ - bytes_.get();
  if (capacity < used + size) {
    // Most queues stay small. One that does not takes plenty at once: what is never written to costs nothing.
    constexpr std::size_t kSmall = 4 << 10, kLarge = 1 << 20;
    std::size_t const larger = std::max({2 * capacity, used + size, capacity ? kLarge : kSmall});
    std::unique_ptr<char[]> bytes(new char[larger]);
    if (used + written) std::memcpy(bytes.get(), from_, used + written);
    bytes_ = std::move(bytes);
    limit_ = bytes_.get() + larger;
  } else {
    std::memmove(bytes_.get(), from_, used + written);
  }
  from_ = bytes_.get();
  to_ = from_ + used;
}

void ItemWriter::makeRoom(std::size_t size) {
  std::size_t const written = at_ - queue_.end();
  queue_.makeRoom(written + size, written);
  at_ = queue_.end() + written;
}

}  // namespace Nyx
