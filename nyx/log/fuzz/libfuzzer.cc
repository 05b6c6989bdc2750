// Gives libFuzzer the corpus of a target: it goes into the folders that are named on the command line.
//
//   cmake -G Ninja -S . -B build-fuzz -DBUILD_TESTING=ON -DDIRADU_FUZZ=ON -DCMAKE_CXX_COMPILER=clang++
//   cmake --build build-fuzz --target fuzz_records
//   mkdir inputs && build-fuzz/fuzz_records -max_total_time=3600 inputs
#include <filesystem>
#include <fstream>

#include "nyx/log/fuzz/Target.h"

extern "C" int LLVMFuzzerInitialize(int* argc, char*** argv) {
  for (int i = 1; i < *argc; ++i) {
    std::filesystem::path const folder = (*argv)[i];
    if (!std::filesystem::is_directory(folder)) continue;
    for (std::size_t n = 0; n < corpus().size(); ++n)
      std::ofstream(folder / ("corpus" + std::to_string(n)), std::ios::binary) << corpus()[n];
  }
  return 0;
}
