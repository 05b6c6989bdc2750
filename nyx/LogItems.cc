#include "nyx/LogItems.h"

#include <algorithm>

namespace Nyx {

// What waits is moved again only once about as much has been added, so a byte costs the same in any queue.
void ByteQueue::makeRoom(std::size_t size, std::size_t written) {
  if (std::size_t(limit_ - to_) >= size) return;
  std::size_t const used = this->size();
  if (capacity() < 2 * used + size) {
    std::size_t const larger = std::max(2 * (used + size), bytes_ ? kLarge : kSmall);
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
