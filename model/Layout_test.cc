/*
 * Feeds single lines of generated C++ to laidOut() and compares the whole result, margins and line
 * ends included. A table pairs each line with the lines it becomes, and one loop runs through it.
 * Adjacent string literals are joined by C++, so only a written \n starts a new line in an
 * expected text.
 */
#include "Layout.h"

#include <gtest/gtest.h>

namespace ModelCompiler {
namespace {

// The rows go through the cases of laidOut(): a line that fits, a statement in braces,
// initializers, an opening bracket as the last resort, a body that must be wrapped again, a list
// of enumerators, a value behind '=', a text full of characters that look like code, a comment and
// a remark. A change in the order of those cases may show up in a row that seems to be about
// something else.
TEST(Layout, BreaksLongLinesWhereTheyReadWell) {
  struct {
    // One line with its margin and no line break at its end.
    char const* line;
    char const* broken;
  } const cases[] = {
      {"  U8 hash() const { return 4 * warpCoreId_ + laneId_; }",
       "  U8 hash() const { return 4 * warpCoreId_ + laneId_; }\n"},
      {"  void lastDomControlStatusTimeIs(double const& value) { set(lastDomControlStatusTime_, value, 270, "
       "&NotifieeConst::onLastDomControlStatusTime); }",
       "  void lastDomControlStatusTimeIs(double const& value) {\n"
       "    set(lastDomControlStatusTime_, value, 270, &NotifieeConst::onLastDomControlStatusTime);\n"
       "  }\n"},
      {"  Lane(U8 txLane, U8 rxLane, bool txPolarity, bool rxPolarity, U16 preDriverCurrent, U16 "
       "driverCurrent, U16 preEmphasis) : txLane_(txLane), rxLane_(rxLane) {}",
       "  Lane(U8 txLane, U8 rxLane, bool txPolarity, bool rxPolarity, U16 preDriverCurrent, U16 "
       "driverCurrent,\n"
       "      U16 preEmphasis)\n"
       "      : txLane_(txLane), rxLane_(rxLane) {}\n"},
      {"Nyx::Ptr<MmuIngressWatermarkStatus> "
       "DedoduvQueueStatus::ingressPersistentWatermarkStatus(Lumo::IntfId intf) const;",
       "Nyx::Ptr<MmuIngressWatermarkStatus> DedoduvQueueStatus::ingressPersistentWatermarkStatus(\n"
       "    Lumo::IntfId intf) const;\n"},
      {"  U32 systemEgressReserved() const { return read(l2ControlEgressReserved_ + "
       "unusedPortEgressReserved_ + egressPriorityCpuQReserved_ + egressRegularCpuQReserved_); }",
       "  U32 systemEgressReserved() const {\n"
       "    return read(l2ControlEgressReserved_ + unusedPortEgressReserved_ + egressPriorityCpuQReserved_ "
       "+\n"
       "        egressRegularCpuQReserved_);\n"
       "  }\n"},
      {"enum Reason : U32 { disableReasonNone, disableReasonDown, disableReasonFlap, disableReasonForceDown, "
       "disableReasonConfigDown, disableReasonOther };",
       "enum Reason : U32 {\n"
       "  disableReasonNone, disableReasonDown, disableReasonFlap, disableReasonForceDown, "
       "disableReasonConfigDown,\n"
       "  disableReasonOther\n"
       "};\n"},
      {"  using DedoduvFabricPortConfigCollection = Nyx::RbTreeMap<DedoduvPortId, "
       "Nyx::Owned<DedoduvFabricPortConfig>>;",
       "  using DedoduvFabricPortConfigCollection =\n"
       "      Nyx::RbTreeMap<DedoduvPortId, Nyx::Owned<DedoduvFabricPortConfig>>;\n"},
      {"  static constexpr char greeting[] = \"a text, which is long, and has  // commas, { brackets, } and "
       "+ signs, but no place for a break\";",
       "  static constexpr char greeting[] =\n"
       "      \"a text, which is long, and has  // commas, { brackets, } and + signs, but no place for a "
       "break\";\n"},
      {"  // The medium and the speed for which one lane's tuning applies, told in so many words that they "
       "do not fit into one line.",
       "  // The medium and the speed for which one lane's tuning applies, told in so many words that they "
       "do not fit\n"
       "  // into one line.\n"},
      {"  U8 index() const { return index_; }  // counted from the nearest door, whichever one the "
       "technician came in by",
       "  // counted from the nearest door, whichever one the technician came in by\n"
       "  U8 index() const { return index_; }\n"},
  };
  // laidOut() ends the last line with a break even where the input has none, hence the \n that
  // closes each expected text. EXPECT_EQ goes on after a difference, so one run shows every row
  // that fails.
  for (auto const& [line, broken] : cases) EXPECT_EQ(laidOut(line), broken);
}

}  // namespace
}  // namespace ModelCompiler
