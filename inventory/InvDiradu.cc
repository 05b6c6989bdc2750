#include "inventory/InvDiradu.h"

#include "platform/PllRole.h"

namespace Inventory {

void Dedoduv::handlePllClock() {
  using namespace Hardware::Dpll;
  if (pllClockTs() && pllClockTs()->pllRole() != pllTimeSync() &&
      pllClockTs()->pllRole() != pllTimeSyncStandalone())
    Nyx::throwRangeException("pllClockTs refers to a DPLL that is not for time synchronisation");
  if (pllClockPhy() && pllClockPhy()->pllRole() != pllPhy())
    Nyx::throwRangeException("pllClockPhy refers to a DPLL that is not for PHYs");
}

}  // namespace Inventory
