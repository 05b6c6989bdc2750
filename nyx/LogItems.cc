#include "nyx/LogItems.h"

#include <algorithm>

namespace Nyx {

void ByteQueue::makeRoom(std::size_t size, std::size_t written) {
  if (std::size_t(limit_ - to_) >= size) return;
  // Most queues stay small. One that does not takes plenty at once: what is never written to costs nothing.
  constexpr std::size_t kSmall = 4 << 10, kLarge = 1 << 20;
  std::size_t const used = this->size(), needed = used + size;
  std::size_t const before = limit_ - bytes_.get();
  std::size_t capacity = before;
  if (before < needed)
    capacity = std::max({2 * before, needed, before ? kLarge : kSmall});
  else if (before > kLarge && needed <= kLarge && ++timesAsked_ % 16 == 0)  // long records may come in runs
    capacity = kLarge;
  if (capacity != before) {
    std::unique_ptr<char[]> bytes(new char[capacity]);
    if (used + written) std::memcpy(bytes.get(), from_, used + written);
    bytes_ = std::move(bytes);
  } else {
    std::memmove(bytes_.get(), from_, used + written);
  }
  from_ = bytes_.get();
  to_ = from_ + used;
  limit_ = from_ + capacity;
  start_ = capacity > kLarge ? limit_ : from_;
}

void ItemWriter::makeRoom(std::size_t size) {
  std::size_t const written = at_ - queue_.end();
  queue_.makeRoom(written + size, written);
  at_ = queue_.end() + written;
}

}  // namespace Nyx
