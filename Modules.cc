// The modules of the library in the order in which they start: first the framework's and the platform's,
// since the others build on them. The framework asks for this list, so a static library keeps all modules
// too.
#include "nyx/NyxType.h"

namespace Nyx {

namespace Modules {
extern Module const Framework, Values, Counters, Hardware, Fru, Inventory, Phy, ZezuduZeduded;
extern Module const Torvane, HwPhyDiradu, HwCounterDiradu, HwDbgCounterDiradu, TorvaneTypes, InvDiradu,
    InvDpll, DiraduMmu, TorvaneMountState;
}  // namespace Modules

static constexpr Module const* kAll[] = {
    &Modules::Framework,
    &Modules::Values,
    &Modules::Counters,
    &Modules::Hardware,
    &Modules::Fru,
    &Modules::Inventory,
    &Modules::Phy,
    &Modules::ZezuduZeduded,
    &Modules::Torvane,
    &Modules::HwPhyDiradu,
    &Modules::HwCounterDiradu,
    &Modules::HwDbgCounterDiradu,
    &Modules::TorvaneTypes,
    &Modules::InvDiradu,
    &Modules::InvDpll,
    &Modules::DiraduMmu,
    &Modules::TorvaneMountState,
};
constinit std::span<Module const* const> const kModules = kAll;

}  // namespace Nyx
