#include "types/HwDbgCounterDiradu.h"

#include "types/CounterMask.h"

namespace Hardware::Diradu {

U64 DbgCounterBase::mask() const { return counterMask(width_); }

// The hardware counter may have wrapped since the snapshot.
void DbgCounterBase::increment(U64 const& newVal, Quo::Counters::IntfSnapshot const& snapshot) {
  valInc((newVal - snapshot.value(kreelIndex_)) & mask());
}

}  // namespace Hardware::Diradu
