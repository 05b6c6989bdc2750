// mirror [HISTORIES [FIRST-SEED]]
//
// Plays random histories of mirrored trees on all cores. A history that fails is shortened and told.
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <thread>

#include "nyx/log/mirror/World.h"

using namespace Nyx;
using namespace Nyx::Mirror;

namespace {

constexpr unsigned kSecondsForOne = 10;

// A history may crash or never end, so each is played in a process of its own.
bool fails(History const& history) {
  pid_t const child = fork();
  if (!child) {
    (void)!std::freopen("/dev/null", "w", stderr);
    alarm(kSecondsForOne);
    _exit(!failureOf(history).empty());
  }
  int status = 0;
  waitpid(child, &status, 0);
  return status != 0;
}

// Leaves out steps as long as it still fails.
History shortened(History history) {
  for (std::size_t size = history.steps.size() / 2 + 1; size > 0; size /= 2)
    for (std::size_t at = 0; at + size <= history.steps.size();) {
      History less = history;
      less.steps.erase(less.steps.begin() + at, less.steps.begin() + at + size);
      if (fails(less))
        history = less;
      else
        ++at;
    }
  return history;
}

void tell(History const& history) {
  pid_t const child = fork();
  if (!child) {
    alarm(kSecondsForOne);
    int lines = 0;
    std::string const failure = failureOf(history, [&](std::string const& line) {
      if (++lines < 500) std::puts(line.c_str()), std::fflush(stdout);
    });
    std::puts(failure.c_str());
    std::fflush(stdout);
    _exit(0);
  }
  int status = 0;
  waitpid(child, &status, 0);
  if (WIFSIGNALED(status)) std::printf("%s\n", WTERMSIG(status) == SIGALRM ? "it never ends" : "it crashes");
}

// A history follows from its seed alone, so that a failure can be played again.
bool playsTheSameAgain(U64 seed) {
  std::string told[2];
  for (std::string& text : told)
    failureOf(historyOf(seed), [&](std::string const& line) { text += line + '\n'; });
  if (told[0] == told[1]) return true;
  std::printf("History %llu is another one each time.\n", (unsigned long long)seed);
  return false;
}

}  // namespace

int main(int argc, char** argv) {
  U64 const histories = argc > 1 ? std::strtoull(argv[1], nullptr, 10) : 10000;
  U64 const first = argc > 2 ? std::strtoull(argv[2], nullptr, 10) : 1;
  unsigned const workers = std::max(1u, std::thread::hardware_concurrency());

  // Each worker notes what it plays, so that a crash leaves its seed behind.
  auto* const playing = static_cast<U64*>(
      mmap(nullptr, workers * sizeof(U64), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  std::vector<pid_t> children;
  for (unsigned i = 0; i < workers; ++i) {
    children.push_back(fork());
    if (children.back()) continue;
    for (U64 seed = first + i; seed < first + histories; seed += workers) {
      playing[i] = seed;
      alarm(kSecondsForOne);
      if (!failureOf(historyOf(seed)).empty()) _exit(1);
    }
    _exit(0);
  }
  std::optional<U64> failed;
  for (unsigned i = 0; i < workers; ++i) {
    int status = 0;
    waitpid(children[i], &status, 0);
    if (status) failed = playing[i];
  }
  if (!failed) {
    bool isSame = true;
    for (U64 seed = first; seed < first + std::min<U64>(histories, 300); ++seed)
      isSame &= playsTheSameAgain(seed);
    return !isSame;
  }
  tell(shortened(historyOf(*failed)));
  std::printf("This was history %llu, without the steps that do not matter.\n", (unsigned long long)*failed);
  return 1;
}
