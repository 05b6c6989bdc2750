// Changes that the memory does not suffice for.
#include <gtest/gtest.h>

#include <cstdlib>
#include <new>

#include "hw/Torvane.h"
#include "nyx/log/Testing.h"

static std::size_t mostBytes = -1;  // that can be had at once

// Not inlined, so that the compiler does not compare them with malloc().
[[gnu::noinline]] void* operator new(std::size_t size) {
  void* const memory = size <= mostBytes ? std::malloc(size) : nullptr;
  if (!memory) throw std::bad_alloc();
  return memory;
}
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }

namespace {

using namespace Hardware::Diradu;
using Nyx::Ptr;

// The log cannot grow any more, then nothing at all can be had. Either way nobody loses a change unheard.
TEST(WithoutMemory, AChangeGoesLaterOrSomebodyIsTold) {
  Nyx::AttributeId unsent = 0;
  Nyx::Testing::TwoEnds ends({.onUnsent = [&](Nyx::Entity const&, Nyx::AttributeId id) { unsent = id; }});
  Ptr<Config> const config = configFactory("sys");
  ends.agent->join(config);
  ends.drain();
  Nyx::String const text = std::string(300000, 'x');

  mostBytes = 1000;
  config->fruNameIs(text);
  mostBytes = -1;
  EXPECT_EQ(unsent, 0u);
  ends.drain();
  EXPECT_EQ(ends.copyOf(config)->fruName(), text);

  mostBytes = 0;
  config->cardTypeIs(text);
  mostBytes = -1;
  EXPECT_EQ(unsent, 262u);
}

}  // namespace
