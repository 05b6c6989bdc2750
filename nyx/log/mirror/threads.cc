// threads [HISTORIES]
//
// Plays random histories of mirrored trees in several threads of one process, each of which has trees and
// logs of its own. Built with -DDIRADU_SANITIZE=thread, it tells what they share after all.
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <thread>

#include "nyx/Dir.h"
#include "nyx/Reflection.h"
#include "nyx/log/mirror/World.h"

using namespace Nyx;

namespace {

Name const kRoot = "root";  // threads may share texts
constexpr int kThreads = 4;

// What no history does: finds an entity by its text and looks at it through a view.
std::string failureOfAccess() {
  Ptr<Dir> const dir = new Dir(kRoot);
  Ptr<Entity> const root = dir->newEntity("Hardware::Diradu::Config", kRoot);
  String8 const text = NyxType::genericIf(root.get(), true)->strRep();
  return strepToValue<Ptr<Entity>>(text) == root ? "" : text.str() + " leads to another entity";
}

}  // namespace

int main(int argc, char** argv) {
  U64 const histories = argc > 1 ? std::strtoull(argv[1], nullptr, 10) : 2000;
  std::atomic<U64> last = 0;
  std::atomic<bool> hasFailed = false;
  auto const play = [&] {
    for (U64 seed = ++last; seed <= histories && !hasFailed; seed = ++last) {
      std::string failure = failureOfAccess();
      if (failure.empty()) failure = Mirror::failureOf(Mirror::historyOf(seed));
      if (failure.empty()) continue;
      hasFailed = true;
      std::printf("%s\nThis was history %llu.\n", failure.c_str(), seed);
    }
  };
  std::vector<std::thread> threads;
  for (int i = 0; i < kThreads; ++i) threads.emplace_back(play);
  for (std::thread& thread : threads) thread.join();
  return hasFailed;
}
