// The items that records of an attribute log consist of. Numbers go in network byte order.
#pragma once

#include <bit>
#include <cstring>
#include <vector>

#include "nyx/Error.h"
#include "nyx/String.h"

namespace Nyx {

// A record that cannot be read or, while it is written, has to be begun once more.
class AttrLogRecordException : public Exception {
  using Exception::Exception;
};

template <class Number>
Number networkOrder(Number value) {
  static_assert(std::endian::native == std::endian::little);
  if constexpr (sizeof value == 2) return __builtin_bswap16(value);
  if constexpr (sizeof value == 4) return __builtin_bswap32(value);
  if constexpr (sizeof value == 8) return __builtin_bswap64(value);
  return value;
}

class ItemWriter {
 public:
  template <class Number>
  requires std::is_arithmetic_v<Number>
  void put(Number value) {
    if constexpr (std::is_same_v<Number, double>) {
      put(std::bit_cast<U64>(value));
    } else {
      std::make_unsigned_t<std::conditional_t<std::is_same_v<Number, bool>, U8, Number>> bits = value;
      bits = networkOrder(bits);
      append(&bits, sizeof bits);
    }
  }
  void put(Text const& text) {
    put(U32(text.size()));
    append(text.data(), text.size());
  }

 protected:
  void append(void const* from, std::size_t size) {
    char const* bytes = static_cast<char const*>(from);
    bytes_.insert(bytes_.end(), bytes, bytes + size);
  }
  std::vector<char> bytes_;
};

// Reads items up to the end that it was given, never beyond.
class ItemReader {
 public:
  ItemReader(char const* from, char const* end) : at_(from), end_(end) {}

  template <class Number>
  requires std::is_arithmetic_v<Number> Number next() {
    if constexpr (std::is_same_v<Number, double>) {
      return std::bit_cast<double>(next<U64>());
    } else if constexpr (std::is_same_v<Number, bool>) {
      return next<U8>() != 0;
    } else {
      std::make_unsigned_t<Number> bits;
      std::memcpy(&bits, take(sizeof bits), sizeof bits);
      return Number(networkOrder(bits));
    }
  }
  template <class T>
  requires std::is_base_of_v<Text, T> T next() {
    U32 const size = next<U32>();
    return std::string_view(take(size), size);
  }
  std::size_t left() const { return end_ - at_; }

 private:
  char const* take(std::size_t size) {
    if (size > left()) throw AttrLogRecordException("a record ends within an item");
    return std::exchange(at_, at_ + size);
  }
  char const* at_;
  char const* end_;
};

}  // namespace Nyx
