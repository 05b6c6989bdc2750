// Runs a fuzz target on mutations of its corpus, the same ones each time: fuzz_... [RUNS [FIRST]]
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstring>
#include <new>
#include <random>

#include "nyx/log/fuzz/Target.h"

namespace {

constexpr std::size_t kMostBytes = 64 * 1024;        // of an input
constexpr std::size_t kMostAllocated = 1024 * 1024;  // at once
constexpr unsigned kMostSeconds = 20;                // for one input

unsigned long run = 0;
std::minstd_rand engine;
std::size_t below(std::size_t count) { return engine() % count; }

void tellRun(int signal) {
  dprintf(STDERR_FILENO, "Run %lu fails%s\n", run, signal == SIGALRM ? ": it does not end" : "");
  std::signal(signal, SIG_DFL);
  std::raise(signal);
}

std::string input(std::vector<std::string> const& all) {
  std::string bytes = all[run % all.size()];
  if (run < all.size()) return bytes;  // each one as it is first
  std::size_t size = bytes.size();
  bytes.resize(kMostBytes);
  auto* const data = reinterpret_cast<std::uint8_t*>(bytes.data());
  for (std::size_t times = 1 + below(4); times--;)
    size = LLVMFuzzerCustomMutator(data, size, kMostBytes, engine());
  return bytes.substr(0, size);
}

}  // namespace

std::size_t LLVMFuzzerMutate(std::uint8_t* data, std::size_t size, std::size_t most) {
  static constexpr std::uint8_t kBounds[] = {0, 1, 2, 0x7f, 0x80, 0xfe, 0xff};
  std::size_t const at = below(size + 1), rest = size - at;
  std::size_t const length = std::min(rest, 1 + below(8));
  switch (below(5)) {
    case 0:
      std::memmove(data + at, data + at + length, rest - length);
      return size - length;
    case 1:
      if (size + length > most) return size;
      std::memmove(data + at + length, data + at, rest);
      return size + length;
    case 2:
      std::fill_n(data + at, length, kBounds[below(std::size(kBounds))]);
      return size;
    case 3:
      if (length) data[at] += below(2) ? 1 : -1;
      return size;
    default:
      if (length) data[at] ^= 1 << below(8);
      return size;
  }
}

// An input gets no more memory at once than it can have use for.
[[gnu::noinline]] void* operator new(std::size_t size) {
  if (run && size > kMostAllocated) std::abort();
  if (void* const place = std::malloc(size)) return place;
  throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* place) noexcept { std::free(place); }
[[gnu::noinline]] void operator delete(void* place, std::size_t) noexcept { std::free(place); }

// The sanitizers abort, so that the run is told.
extern "C" char const* __asan_default_options() {
  return "abort_on_error=1:handle_segv=2:alloc_dealloc_mismatch=0";
}
extern "C" char const* __ubsan_default_options() { return "abort_on_error=1:print_stacktrace=1"; }

int main(int argc, char** argv) {
  std::vector<std::string> const& all = corpus();
  for (int signal : {SIGABRT, SIGSEGV, SIGALRM}) std::signal(signal, tellRun);
  unsigned long const runs = argc > 1 ? std::strtoul(argv[1], nullptr, 10) : 2000;
  unsigned long const first = argc > 2 ? std::strtoul(argv[2], nullptr, 10) : 0;
  for (run = first; run < first + runs; ++run) {
    engine.seed(run + 1);
    std::string const bytes = input(all);
    std::vector<std::uint8_t> const exact(bytes.begin(), bytes.end());  // for the sanitizer to see its end
    alarm(kMostSeconds);
    LLVMFuzzerTestOneInput(exact.data(), exact.size());
  }
}
