#include "Layout.h"

#include <gtest/gtest.h>

namespace ModelCompiler {
namespace {

TEST(Layout, BreaksLongLinesLikeClangFormat) {
  struct {
    char const* line;
    char const* broken;
  } const cases[] = {
      {"  U8 hash() const { return 4 * warpCoreId_ + laneId_; }",
       "  U8 hash() const { return 4 * warpCoreId_ + laneId_; }"},
      {"  void lastDomControlStatusTimeIs(double const& value) { set(lastDomControlStatusTime_, value, 270, "
       "&NotifieeConst::onLastDomControlStatusTime); }",
       "  void lastDomControlStatusTimeIs(double const& value) {\n"
       "    set(lastDomControlStatusTime_, value, 270, &NotifieeConst::onLastDomControlStatusTime);\n"
       "  }"},
      {"  Lane(U8 txLane, U8 rxLane, bool txPolarity, bool rxPolarity, U16 preDriverCurrent, U16 "
       "driverCurrent, "
       "U16 preEmphasis) : txLane_(txLane), rxLane_(rxLane) {}",
       "  Lane(U8 txLane, U8 rxLane, bool txPolarity, bool rxPolarity, U16 preDriverCurrent, U16 "
       "driverCurrent,\n"
       "       U16 preEmphasis)\n"
       "      : txLane_(txLane), rxLane_(rxLane) {}"},
      {"Cell::Cell(U32 number) : Nyx::Entity(valueToStrep(number)), number_(number), "
       "reservedForIngress_(number), "
       "reservedForEgress_(number) {}",
       "Cell::Cell(U32 number)\n"
       "    : Nyx::Entity(valueToStrep(number)),\n"
       "      number_(number),\n"
       "      reservedForIngress_(number),\n"
       "      reservedForEgress_(number) {}"},
      {"Nyx::Ptr<MmuIngressWatermarkStatus> "
       "DedoduvQueueStatus::ingressPersistentWatermarkStatus(Lumo::IntfId intf) "
       "const;",
       "Nyx::Ptr<MmuIngressWatermarkStatus> DedoduvQueueStatus::ingressPersistentWatermarkStatus(\n"
       "    Lumo::IntfId intf) const;"},
      {"  U32 systemEgressReserved() const { return read(l2ControlEgressReserved_ + "
       "unusedPortEgressReserved_ + "
       "egressPriorityCpuQReserved_ + egressRegularCpuQReserved_); }",
       "  U32 systemEgressReserved() const {\n"
       "    return read(l2ControlEgressReserved_ + unusedPortEgressReserved_ + egressPriorityCpuQReserved_ "
       "+\n"
       "                egressRegularCpuQReserved_);\n"
       "  }"},
      {"enum Reason : U32 { disableReasonNone, disableReasonDown, disableReasonFlap, disableReasonForceDown, "
       "disableReasonConfigDown };",
       "enum Reason : U32 {\n"
       "  disableReasonNone,\n"
       "  disableReasonDown,\n"
       "  disableReasonFlap,\n"
       "  disableReasonForceDown,\n"
       "  disableReasonConfigDown\n"
       "};"},
      {"  using DedoduvFabricPortConfigCollection = Nyx::RbTreeMap<DedoduvPortId, "
       "Nyx::Owned<DedoduvFabricPortConfig>>;",
       "  using DedoduvFabricPortConfigCollection =\n"
       "      Nyx::RbTreeMap<DedoduvPortId, Nyx::Owned<DedoduvFabricPortConfig>>;"},
      {"  // The medium and the speed for which one lane's tuning applies, told in so many words that they "
       "do not fit into one line.",
       "  // The medium and the speed for which one lane's tuning applies, told in so many words that they "
       "do not fit\n"
       "  // into one line."},
      {"  U8 index() const { return index_; }  // counted from the nearest door, whichever one the "
       "technician came "
       "in by",
       "  // counted from the nearest door, whichever one the technician came in by\n"
       "  U8 index() const { return index_; }"},
  };
  for (auto const& [line, broken] : cases) EXPECT_EQ(laidOut(line), std::string(broken) + "\n");
}

}  // namespace
}  // namespace ModelCompiler
