// The readings of an interface's hardware counters at one moment.
#pragma once

#include <array>

#include "platform/Values.h"

namespace Quo::Counters {

class IntfSnapshot {
 public:
  U64 value(CounterIndex index) const { return values_[index.value()]; }
  void valueIs(CounterIndex index, U64 const& value) & { values_[index.value()] = value; }
  bool operator==(IntfSnapshot const&) const = default;

  static Nyx::NyxType const nyxType;
  static Nyx::NyxType const* _fwkType() { return &nyxType; }
  using GenericIf_ = Nyx::ValueView<IntfSnapshot>;

 private:
  std::array<U64, CounterIndex::max + 1> values_{};
};

}  // namespace Quo::Counters
