// Help for tests: records of an attribute log in the terms of a peer, not in those of the code that writes
// them.
#pragma once

#include <gtest/gtest.h>

#include <bit>
#include <iomanip>
#include <ostream>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "nyx/Integers.h"

namespace Nyx::Testing {

struct Record {
  U64 entity;
  S32 attribute;  // negative for a removal
  bool isOpen;    // the header does not state the body's length
  U32 length;
  U32 kind;
  std::string body;

  bool operator==(Record const&) const = default;
  friend void PrintTo(Record const& r, std::ostream* to) {
    *to << '{' << r.entity << ", " << r.attribute << ", " << r.isOpen << ", " << r.length << ", " << std::hex
        << r.kind << std::dec << "}";
    if (r.body.size() > 200) *to << ' ' << r.body.size() << " bytes:";
    for (U8 byte : r.body.substr(0, 200))
      *to << ' ' << std::hex << std::setw(2) << std::setfill('0') << +byte;
    *to << std::dec;
  }
};
using Records = std::vector<Record>;

// What bodies consist of. Numbers with their first byte first; texts behind their length.
template <class T>
std::string item(T value) {
  if constexpr (std::is_convertible_v<T, std::string_view>) {
    return item(U32(std::string_view(value).size())).append(value);
  } else if constexpr (std::is_same_v<T, double>) {
    return item(std::bit_cast<U64>(value));
  } else {
    std::string bytes;
    for (int shift = 8 * sizeof value; shift;) bytes += char(U64(value) >> (shift -= 8));
    return bytes;
  }
}
template <class... T>
std::string items(T const&... values) {
  return (item(values) + ... + "");
}

// Takes the bytes of a log apart.
inline Records recordsIn(std::string_view bytes) {
  auto const number = [&](int size) {
    U64 value = 0;
    for (; size--; bytes.remove_prefix(1)) value = value << 8 | U8(bytes[0]);
    return value;
  };
  Records all;
  while (!bytes.empty()) {
    std::size_t const size = number(4), next = bytes.size() - size;
    Record r;
    r.entity = number(8);
    r.attribute = number(4);
    r.isOpen = number(1);
    r.length = number(4);
    r.kind = number(4);
    EXPECT_EQ(number(1), 0u) << "the header's last byte";
    EXPECT_EQ(number(1), 1u) << "the token before the body";
    r.body = bytes.substr(0, bytes.size() - next - 1);
    bytes.remove_prefix(r.body.size());
    EXPECT_EQ(number(1), 3u) << "the token behind the body";
    all.push_back(r);
  }
  return all;
}

inline std::string bytesOf(Record const& r) {
  std::string const rest =
      items(r.entity, r.attribute, r.isOpen, r.length, r.kind, U8(0), U8(1)) + r.body + item(U8(3));
  return item(U32(rest.size())) + rest;
}

// Records by their header. The body's length stands in it only for plain numbers of up to 32 bits, signed
// 32-bit ones excepted.
inline Record sized(U64 entity, S32 attribute, std::string const& body) {
  return {entity, attribute, false, U32(body.size()), 0, body};
}
inline Record open(U64 entity, S32 attribute, std::string const& body) {
  return {entity, attribute, true, 0, 0, body};
}
inline Record created(U64 entity, S32 attribute, std::string const& body) {
  return {entity, attribute, true, 0, 0x97, body};
}
inline Record joined(char const* type, std::string const& arguments) {
  return open(1, 0x88, items(U8(1), type) + arguments);
}
inline std::string piece(std::string const& text, bool isLast = true) { return item(isLast) + text; }

inline Record marker(U64 entity, S32 attribute, U32 kind) { return {entity, attribute, true, 0, kind, ""}; }
constexpr U32 kBegin = 0x100, kAbort = 0x101, kEnd = 0x102;

}  // namespace Nyx::Testing
