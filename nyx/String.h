// Counted strings: immutable texts, shared when copied.
#pragma once

#include <sys/single_threaded.h>

#include <atomic>
#include <compare>
#include <concepts>
#include <iosfwd>
#include <string>
#include <string_view>

#include "nyx/Counted.h"

namespace Nyx {

class CountedString {
 public:
  constexpr CountedString() = default;
  CountedString(std::string_view text);
  CountedString(char const* text);  // null is an error
  CountedString(std::nullptr_t) = delete;
  CountedString(std::string const& text) : CountedString(std::string_view(text)) {}
  CountedString(CountedString const& other) : shared_(other.shared_) {
    if (shared_) shared_->references.inc(hasThreads());
  }
  CountedString(CountedString&& other) noexcept : shared_(std::exchange(other.shared_, nullptr)) {}
  ~CountedString() {
    if (shared_ && shared_->references.dec(hasThreads()) == 0) release();
  }
  CountedString& operator=(CountedString other) noexcept {
    std::swap(shared_, other.shared_);
    return *this;
  }

  char const* data() const { return shared_ ? shared_->characters() : ""; }  // ends with a NUL
  std::size_t size() const { return shared_ ? shared_->size : 0; }
  bool empty() const { return !shared_; }
  char const* begin() const { return data(); }
  char const* end() const { return data() + size(); }
  operator std::string_view() const { return {data(), size()}; }
  std::string str() const { return {data(), size()}; }

  bool operator==(CountedString const& other) const {
    return shared_ == other.shared_ || std::string_view(*this) == std::string_view(other);
  }
  std::strong_ordering operator<=>(CountedString const& other) const {
    if (shared_ == other.shared_) return std::strong_ordering::equal;
    return std::string_view(*this) <=> std::string_view(other);
  }
  // A view and a string convert to one another, so without these neither conversion would win.
  bool operator==(std::same_as<std::string_view> auto other) const {
    return std::string_view(*this) == other;
  }
  auto operator<=>(std::same_as<std::string_view> auto other) const {
    return std::string_view(*this) <=> other;
  }
  U32 hash() const;

 private:
  struct Shared {
    ReferenceCount references;
    std::atomic<U32> hash = 0;  // once somebody has asked for it
    std::size_t size;
    char* characters() { return reinterpret_cast<char*>(this + 1); }
  };
  // Texts are values: threads may copy the same one, a constant for instance.
  static bool hasThreads() { return !__libc_single_threaded; }
  void release();
  Shared* shared_ = nullptr;  // null for the empty text
};

std::ostream& operator<<(std::ostream&, CountedString const&);

// Names and strings are two types: neither passes for the other in generic access.
class String8 : public CountedString {
 public:
  using IteratorConst = char const*;
  using CountedString::CountedString;
};

class Name : public CountedString {
 public:
  using CountedString::CountedString;
  static NyxType const* _fwkType();
};

using String = String8;

}  // namespace Nyx
