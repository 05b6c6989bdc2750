/*
 * Refuses clock devices whose PLL role does not fit their place on the chip. A clock that is not
 * set passes, and the first one that does not fit raises a range exception with its attribute and
 * role.
 */
#include "inventory/InvDiradu.h"

#include "platform/PllRole.h"

namespace Inventory {
namespace {

[[noreturn]] void refuse(char const* attribute, SmbDpll const& clock) {
  Nyx::throwRangeException(attribute + (" with pllRole " + std::to_string(clock.pllRole())) + " not allowed");
}

}  // namespace

void Dedoduv::handlePllClock() {
  using namespace Hardware::Dpll;
  if (pllClockTs() && pllClockTs()->pllRole() != pllTimeSync() &&
      pllClockTs()->pllRole() != pllTimeSyncStandalone())
    refuse("pllClockTs", *pllClockTs());
  if (pllClockPhy() && pllClockPhy()->pllRole() != pllPhy()) refuse("pllClockPhy", *pllClockPhy());
}

}  // namespace Inventory
