// What callers and reactors of the generated classes rely on: the types of arguments and results. All of it
// is checked by the compiler.
#include "hw/Torvane.h"
#include "hw/TorvaneMountState.h"
#include "types/HwDbgCounterDiradu.h"

namespace Hardware::Diradu {
namespace {

using namespace ZezuduZeduded;
using Nyx::Name, Nyx::Ptr, Nyx::String;

// Chooses among the functions of one name, and does not compile when none is of the type F.
template <class F>
constexpr bool has(F) {
  return true;
}

// Small things travel by value, all others by constant reference.
static_assert(has<void (DedoduvConfig::*)(String)>(&DedoduvConfig::hwRevIs));
static_assert(has<void (DedoduvConfig::*)(SchanAccel::FapId)>(&DedoduvConfig::fapIdIs));
static_assert(has<void (DedoduvConfig::*)(DiraduModel)>(&DedoduvConfig::modelIs));
static_assert(has<void (DedoduvConfig::*)(Ptr<Fru::Gpo> const&)>(&DedoduvConfig::resetIs));
static_assert(
    has<void (DedoduvConfig::*)(Ptr<Dpll::PllStatus const> const&)>(&DedoduvConfig::pllClockTsStatusIs));
static_assert(has<void (Config::*)(double const&)>(&Config::counterPollPeriodIs));
static_assert(
    has<void (DedoduvSerdesConfig::*)(Units::Meters const&)>(&DedoduvSerdesConfig::txSignalLengthIs));
static_assert(has<void (DedoduvTempSensorConfig::*)(Units::Celsius const&)>(
    &DedoduvTempSensorConfig::sensorOverrideTempIs));
static_assert(
    has<void (DedoduvLedProcStatus::*)(DedoduvPortLedBits const&)>(&DedoduvLedProcStatus::bitstreamIs));
static_assert(has<void (DbgCounterBase::*)(U64 const&)>(&DbgCounterBase::valInc));

// Owned entities are made from their constructor's arguments, without a name that follows from the key.
static_assert(has<Ptr<Fru::PciHam> (DedoduvConfig::*)(Name, U32, U32, String, Name, String,
                                                      Inventory::PciAddress const&, Inventory::PciId, bool)>(
    &DedoduvConfig::hamIs));
static_assert(has<Ptr<DedoduvTempSensorConfig> (DedoduvConfig::*)(
                  SensorId, Ptr<Environment::Temperature::TempSensorConfig> const&)>(
    &DedoduvConfig::dedoduvTempSensorConfigIs));
static_assert(has<Ptr<SerdesSignalParamsByLen> (DedoduvConfig::*)(Units::Meters const&, Units::Meters const&,
                                                                  SerdesSignalParams const&)>(
    &DedoduvConfig::newSerdesSignalParamsMap));
static_assert(
    has<Ptr<DedoduvMmuUnitStatus> (DedoduvMmuStatus::*)(DedoduvMmuKey)>(&DedoduvMmuStatus::mmuUnitStatusDel));
static_assert(has<Ptr<Config> (*)(Name)>(&configFactory));
static_assert(has<Ptr<MountState> (*)(Name)>(&MountState::MountStateIs));

// Elements of collections.
static_assert(has<void (DedoduvStatus::*)(Lumo::IntfId, ModId)>(&DedoduvStatus::fabricIntfToPeerModIdIs));
static_assert(has<ModId (DedoduvStatus::*)(Lumo::IntfId) const>(&DedoduvStatus::fabricIntfToPeerModId));
static_assert(
    has<void (DedoduvPortConfig::*)(Ptr<Phy::PhyDiraduConfig> const&)>(&DedoduvPortConfig::phyConfigIs));
static_assert(has<Ptr<Phy::PhyDiraduConfig> (DedoduvPortConfig::*)(U8)>(&DedoduvPortConfig::phyConfigDel));
static_assert(
    has<void (DedoduvPortLedConfig::*)(String, Ptr<Fru::Gpo> const&)>(&DedoduvPortLedConfig::ledColorGposIs));
static_assert(has<U32 (MmuIngressWatermarkStatus::*)(U8)>(&MmuIngressWatermarkStatus::sharedCellsDel));

// Only gauges count down.
static_assert(has<U32 (DedoduvMmuHwConfig::*)(U32)>(&DedoduvMmuHwConfig::clearWatermarkReqIdInc));
template <class T>
concept CountsDown = requires(T& config) {
  config.clearWatermarkReqIdDec(1);
};
static_assert(!CountsDown<DedoduvMmuHwConfig>);
static_assert(has<U32 (DedoduvMmuUnitStatus::*)(U32)>(&DedoduvMmuUnitStatus::egressFabricQReservedDec));
static_assert(has<U16 (MmuProfileStatus::*)(U16, U16)>(&MmuProfileStatus::numPortsDec));

// A getter gives a copy of a value, so a change of what it gives would be lost.
template <class Value>
concept Changes = requires(Value&& value) {
  std::forward<Value>(value).alphaIs(alpha2);
};
static_assert(Changes<MmuQueueConfig&> && !Changes<MmuQueueConfig>);

// What has no storage is a constant of the class or a function.
static_assert(DedoduvPortId::null == 0xffff && Status::vorpReniceIncrement == 5);
static_assert(std::string_view(DedoduvMmuConfig::profileNameDefault) == "Velmar-Default");
static_assert(has<U16 (DedoduvMmuUnitStatus::*)() const>(&DedoduvMmuUnitStatus::totalEtherPorts));

struct Reactor : DedoduvFabricPortConfig::Notifiee {
  void onPortSerdes(DedoduvPortMode) override {}
  void onPortSerdesnyxImmediate() override {}
  void onPortSerdes() override {}
  void onUnit() override {}
};
struct LengthReactor : DedoduvConfig::NotifieeConst {
  void onSerdesSignalParamsMap(Units::Meters const&) override {}
  void onHam() override {}
};

// The mutators of a type that others derive from can be overridden.
struct PortConfig : DedoduvFabricPortConfig {
  void intfNameIs(String value) override { DedoduvFabricPortConfig::intfNameIs(value); }
  Ptr<DedoduvPortSerdes> portSerdesIs(DedoduvPortMode mode) override {
    return DedoduvPortConfigBase::portSerdesIs(mode);
  }
};

}  // namespace
}  // namespace Hardware::Diradu
