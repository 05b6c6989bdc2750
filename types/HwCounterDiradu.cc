#include "types/HwCounterDiradu.h"

#include "types/CounterMask.h"

namespace Hardware::Diradu {

U64 Counter::mask() const { return counterMask(width_); }

}  // namespace Hardware::Diradu
