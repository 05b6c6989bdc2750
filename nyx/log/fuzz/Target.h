// What a fuzz target consists of. main.cc runs some mutations of its corpus, always the same ones; libFuzzer
// goes on for as long as one likes.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

// Inputs as they come in real life, to start from.
std::vector<std::string> const& corpus();

extern "C" {
int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size);
// Changes an input in ways that suit the target. Returns its new size.
std::size_t LLVMFuzzerCustomMutator(std::uint8_t* data, std::size_t size, std::size_t most, unsigned seed);
// Changes bytes, whatever they mean.
std::size_t LLVMFuzzerMutate(std::uint8_t* data, std::size_t size, std::size_t most);
}

// The library has done what it never should.
inline void require(bool isSo, char const* what, std::string const& detail = {}) {
  if (isSo) return;
  std::fprintf(stderr, "%s\n%s\n", what, detail.c_str());
  std::abort();
}
