// Counted strings: immutable texts, shared when copied.
#pragma once

#include <sys/single_threaded.h>

#include <compare>
#include <concepts>
#include <iosfwd>
#include <string>
#include <string_view>

#include "nyx/Counted.h"

namespace Nyx {

class Text {
 public:
  constexpr Text() = default;
  Text(std::string_view text);
  Text(char const* text);  // null is an error
  Text(std::nullptr_t) = delete;
  Text(std::string const& text) : Text(std::string_view(text)) {}
  Text(Text const& other) : shared_(other.shared_) {
    if (shared_) shared_->references.inc(hasThreads());
  }
  Text(Text&& other) noexcept : shared_(std::exchange(other.shared_, nullptr)) {}
  ~Text() {
    if (shared_ && shared_->references.dec(hasThreads()) == 0) release();
  }
  Text& operator=(Text other) noexcept {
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

  bool operator==(Text const& other) const {
    return shared_ == other.shared_ || std::string_view(*this) == std::string_view(other);
  }
  std::strong_ordering operator<=>(Text const& other) const {
    return std::string_view(*this) <=> std::string_view(other);
  }
  // A view converts to a Text, and a Text to a view, so neither would win.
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
    std::size_t size;
    char* characters() { return reinterpret_cast<char*>(this + 1); }
  };
  // Texts are values: threads may copy the same one, a constant for instance.
  static bool hasThreads() { return !__libc_single_threaded; }
  void release();
  Shared* shared_ = nullptr;  // null for the empty text
};

std::ostream& operator<<(std::ostream&, Text const&);

// Names and strings are two types: neither passes for the other in generic access.
class String8 : public Text {
 public:
  using IteratorConst = char const*;
  using Text::Text;
};

class Name : public Text {
 public:
  using Text::Text;
  static NyxType const* _fwkType();
};

using String = String8;

}  // namespace Nyx
