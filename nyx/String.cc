/*
 * Keeps the parts of counted strings that need not be inline: making the shared block, freeing it,
 * and hashing with a cached result.
 */
#include "nyx/String.h"

#include <cstring>
#include <new>
#include <ostream>

#include "nyx/Error.h"

namespace Nyx {

CountedString::CountedString(std::string_view text) {
  if (text.empty()) return;
  // One allocation holds the header, the characters right behind it and a closing NUL.
  shared_ = new (::operator new(sizeof(Shared) + text.size() + 1)) Shared{{}, {}, text.size()};
  std::memcpy(shared_->characters(), text.data(), text.size());
  shared_->characters()[text.size()] = 0;
  shared_->references.inc(hasThreads());
}

static std::string_view characters(char const* text) {
  if (!text) throwRangeException("a text is needed, and null was given");
  return text;
}
CountedString::CountedString(char const* text) : CountedString(characters(text)) {}

void CountedString::release() { ::operator delete(shared_); }

U32 CountedString::hash() const {
  U32 hash = 2166136261;  // FNV-1a: the same in every process
  if (!shared_) return hash;
  // Zero stands for not yet computed. Threads may race here, but all of them store the same
  // number.
  if (U32 const known = shared_->hash.load(std::memory_order_relaxed)) return known;
  for (char c : std::string_view(*this)) hash = (hash ^ U8(c)) * 16777619;
  shared_->hash.store(hash, std::memory_order_relaxed);
  return hash;
}

std::ostream& operator<<(std::ostream& to, CountedString const& text) { return to << std::string_view(text); }

}  // namespace Nyx
