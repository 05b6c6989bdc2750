// The items that records of an attribute log consist of. Numbers go in network byte order.
#pragma once

#include <bit>
#include <cstring>
#include <memory>

#include "nyx/Error.h"
#include "nyx/String.h"

namespace Nyx {

// A record that is not what it should be, or one that no log can hold.
class AttrLogRecordException : public Exception {
  using Exception::Exception;
};

template <class Number>
Number networkOrder(Number bits) {
  if constexpr (std::endian::native == std::endian::big) return bits;
  if constexpr (sizeof bits == 2) return __builtin_bswap16(bits);
  if constexpr (sizeof bits == 4) return __builtin_bswap32(bits);
  if constexpr (sizeof bits == 8) return __builtin_bswap64(bits);
  return bits;
}

template <class Number>
void store(Number bits, char* to) {
  bits = networkOrder(bits);
  std::memcpy(to, &bits, sizeof bits);
}

template <class Number>
Number load(char const* from) {
  Number bits;
  std::memcpy(&bits, from, sizeof bits);
  return networkOrder(bits);
}

template <class T>
concept LogNumber = std::is_arithmetic_v<T>;

template <LogNumber T>
using BitsOf =
    std::conditional_t<sizeof(T) == 1, U8,
                       std::conditional_t<sizeof(T) == 2, U16, std::conditional_t<sizeof(T) == 4, U32, U64>>>;

// Bytes that wait: added at the end, taken from the start.
class ByteQueue {
 public:
  char* data() const { return from_; }
  std::size_t size() const { return std::size_t(to_ - from_); }
  // Room behind the last byte, up to the limit. What is written there counts once it is added.
  char* end() const { return to_; }
  char* limit() const { return limit_; }
  // Makes room for so many bytes, the first of which have been written already.
  void makeRoom(std::size_t size, std::size_t written = 0);
  void add(std::size_t size) { to_ += size; }
  void take(std::size_t size) {
    from_ += size;
    if (from_ != to_) return;
    if (capacity() > kLarge && std::size_t(to_ - bytes_.get()) <= kLarge)
      *this = {};  // gives back what a long record has taken, but not while they come in runs
    else
      from_ = to_ = bytes_.get();
  }

 private:
  // Most queues stay small. One that does not takes plenty at once: what is never written to costs nothing.
  static constexpr std::size_t kSmall = 4 << 10, kLarge = 1 << 20;
  std::size_t capacity() const { return std::size_t(limit_ - bytes_.get()); }

  std::unique_ptr<char[]> bytes_;
  char *from_ = nullptr, *to_ = nullptr, *limit_ = nullptr;
};

// Writes items behind the end of a queue.
class ItemWriter {
 public:
  template <LogNumber T>
  void put(T value) {
    store(std::bit_cast<BitsOf<T>>(value), next(sizeof value));
  }
  void put(CountedString const& text) {
    put(U32(text.size()));
    putBytes(text);
  }
  void putBytes(std::string_view bytes) { std::memcpy(next(bytes.size()), bytes.data(), bytes.size()); }

 protected:
  char* next(std::size_t size) {
    if (std::size_t(queue_.limit() - at_) < size) makeRoom(size);
    return std::exchange(at_, at_ + size);
  }
  void makeRoom(std::size_t size);

  ByteQueue queue_;
  char* at_ = nullptr;  // behind what does not count yet
};

// Reads items up to the end that it was given, never beyond.
class ItemReader {
 public:
  ItemReader(char const* from, char const* end) : at_(from), end_(end) {}

  template <LogNumber T>
  T next() {
    auto const bits = load<BitsOf<T>>(nextBytes(sizeof(T)));
    if constexpr (std::is_same_v<T, bool>)
      return bits != 0;
    else
      return std::bit_cast<T>(bits);
  }
  template <class T>
  requires std::is_base_of_v<CountedString, T> T next() {
    U32 const size = next<U32>();
    return std::string_view(nextBytes(size), size);
  }
  char const* nextBytes(std::size_t size) {
    if (size > left()) throw AttrLogRecordException("a record ends within an item");
    return std::exchange(at_, at_ + size);
  }
  std::size_t left() const { return std::size_t(end_ - at_); }
  char const* position() const { return at_; }
  void skipTo(char const* at) { nextBytes(std::size_t(at - at_)); }  // never back

 protected:
  char const* at_;
  char const* end_;
};

}  // namespace Nyx
