// Chips and what belongs to them, as the platform describes them and agents see them.
#include "inventory/InvDiradu.h"

#include <gmock/gmock.h>

#include "nyx/Reflection.h"
#include "nyx/log/Testing.h"
#include "nyx/log/TreeTesting.h"
#include "platform/PllRole.h"

namespace Inventory {
namespace {

using namespace Hardware::Diradu;
using Nyx::Ptr, Nyx::Testing::TwoEnds, testing::ElementsAre, testing::IsEmpty;

// Also through a log that is full after each record.
TEST(Chip, IsMirroredWithItsPortsLedsAndLanes) {
  // The small capacity takes the same steps through a log that has no room for a second record, so
  // both the first state and the later changes have to wait for space.
  for (std::size_t const capacity : {256 * 1024, 1}) {
    SCOPED_TRACE(capacity);
    Ptr<Dedoduv> const chip = new Dedoduv("chip");
    chip->modelNameIs("model");
    chip->connectionIs(7);
    Ptr<DedoduvPort> const port =
        chip->portIs(DedoduvPortId(1), nullptr, "xcvr", 0, 1, 2, 3, true, false, 4, 5, 6);
    port->serdesParameterIs(2, {});
    port->txConnectionIs(8);
    Ptr<DedoduvPortSerdes> const lanes = port->portSerdesIs(portModeEt40G);
    lanes->serdesIs(DedoduvSerdesId(0, 1), true);
    chip->fabricPortIs(DedoduvPortId(2), 1, "Fabric1", 0, "model", "rev", true)->connectorIs(9);
    chip->internalPortIs(DedoduvPortId(3), 2, "Internal1", 0, "model", "rev", true);
    chip->portLedIs("led", DedoduvPortId(1), DedoduvPortId(1), DedoduvPortId(0))->ledColorBitsIs("green", 5);
    chip->ledProcIs(0)->hexFileNameIs("led.hex");
    chip->serdesListIs({DedoduvSerdesId(0, 1), {}});
    chip->serdesSignalParamsMapIs(Units::Meters(1), Units::Meters(3), {1, 2, 3});
    chip->tempSensorIs(Hardware::SensorId(4));

    TwoEnds ends({.capacity = capacity});
    // The chip is complete before it is joined, so the first drain carries a whole tree, while the
    // one further down carries only changes.
    ends.agent->join(chip);
    ends.drain();
    EXPECT_EQ(mirroredText(ends.copyOf(chip)), mirroredText(chip));

    chip->pciIdIs(PciId(1, 2));
    // The fabric port goes together with the connector that was set on it, and the copy must lose
    // both.
    chip->fabricPortDel(DedoduvPortId(2));
    port->txConnectionIs(10);
    lanes->serdesIs(DedoduvSerdesId(0, 2), true);
    ends.drain();
    EXPECT_EQ(mirroredText(ends.copyOf(chip)), mirroredText(chip));
  }
}

// A port's tuning stays as it was made, so new taps come with a new one.
TEST(Port, GetsNewTapsThoughTheLogIsFull) {
  Ptr<Dedoduv> const chip = new Dedoduv("chip");
  Ptr<DedoduvPort> const port =
      chip->portIs(DedoduvPortId(1), nullptr, "", 0, 0, 0, 0, false, false, 0, 0, 0);
  // Only the pre-tap differs between calls, and the tuning mode, which is the key, stays the same.
  auto const tune = [&](U16 preTap) {
    port->tomahawkTuningIs(SerdesTuningMode(0), 0, 0, false, false, 0, preTap, 0, 0, 0, 0);
  };
  TwoEnds ends({.capacity = 1});
  ends.agent->join(chip);
  tune(1);
  ends.drain();
  // This change takes the only place in the log, so the deletion and the new tuning under the same
  // key both happen while the log is full.
  chip->unitIs(1);
  port->tomahawkTuningDel(SerdesTuningMode(0));
  tune(2);
  ends.drain();
  // The peer had the tuning with tap 1 from the first drain. A 1 here would mean that it kept the
  // old object under the unchanged key.
  EXPECT_EQ(ends.copyOf(port)->tomahawkTuning(SerdesTuningMode(0))->preTap(), 2);
}

// A chip, and a DPLL for each role.
struct PllClocks : testing::Test {
  using Clock = Ptr<SmbDpll const>;
  Ptr<Dedoduv> const chip = new Dedoduv("chip");
  // The recorder notes the name of each attribute that the chip reports as changed. Reading it
  // with heard() also empties it.
  Ptr<Nyx::Testing::Recorder> const reactor = Nyx::Testing::record(chip);
  Clock const timeSync = new SmbDpll("timeSync", Hardware::Dpll::pllTimeSync());
  Clock const standalone = new SmbDpll("standalone", Hardware::Dpll::pllTimeSyncStandalone());
  Clock const phy = new SmbDpll("phy", Hardware::Dpll::pllPhy());
};

TEST_F(PllClocks, TakeDevicesOfTheirRole) {
  chip->pllClockTsIs(timeSync);
  chip->pllClockTsIs(standalone);
  chip->pllClockPhyIs(phy);
  chip->pllClockTsIs(nullptr);
  // Taking a clock away is reported like setting one, so the null at the end gives the third
  // pllClockTs.
  EXPECT_THAT(reactor->heard(), ElementsAre("pllClockTs", "pllClockTs", "pllClockPhy", "pllClockTs"));
  EXPECT_EQ(chip->pllClockPhy(), phy);
}

TEST_F(PllClocks, RefuseOthersAndKeepWhatTheyHave) {
  chip->pllClockTsIs(standalone);
  // Drops the report of the valid clock, so that the last line of the test hears only what the
  // refused calls cause.
  reactor->heard();
  struct {
    // A pointer to the setter lets one table cover both attributes.
    void (Dedoduv::*set)(Clock const&);
    Clock clock;
    char const* refusal;
  } const cases[] = {
      {&Dedoduv::pllClockTsIs, phy, "pllClockTs with pllRole 2 not allowed"},
      {&Dedoduv::pllClockTsIs, phy, "pllClockTs with pllRole 2 not allowed"},  // not taken for what is there
      {&Dedoduv::pllClockPhyIs, timeSync, "pllClockPhy with pllRole 0 not allowed"},
      {&Dedoduv::pllClockPhyIs, standalone, "pllClockPhy with pllRole 1 not allowed"},
  };
  for (auto const& wrong : cases) {
    EXPECT_THAT([&] { (*chip.*wrong.set)(wrong.clock); },
                testing::ThrowsMessage<Nyx::RangeException>(wrong.refusal));
    EXPECT_EQ(chip->pllClockTs(), standalone);
    EXPECT_EQ(chip->pllClockPhy(), nullptr);
  }
  // The valid set counts as 1 and each of the four refused ones counts too, which makes 5,
  // although no value changed and nobody was told.
  EXPECT_EQ(chip->version(), 1 + std::size(cases));
  EXPECT_THAT(reactor->heard(), IsEmpty());
}

// Anybody may ask for the check, also by a view that changes nothing.
TEST_F(PllClocks, CountTheReadsOfTheirCheck) {
  Ptr<Nyx::GenericIf> const view = Nyx::NyxType::genericIf(chip.get(), true);
  auto const check = [&] {
    view->attributeOp({view->attributeId("handlePllClock")}, new Nyx::GenericIf::List_);
  };
  check();
  // With both clocks null, each condition ends at its first read, so there is one read for each of
  // the two attributes.
  EXPECT_EQ(chip->accesses(), 2u);
  chip->pllClockTsIs(standalone);
  chip->pllClockPhyIs(phy);
  // Setting the clocks runs the check as well, so the counts are taken afresh and only differences
  // are compared.
  U32 const before = chip->accesses(), beforeTs = standalone->accesses(), beforePhy = phy->accesses();
  check();
  // The check reads pllClockTs three times, for null and for two roles, and pllClockPhy twice. The
  // standalone clock fails the first role comparison and is asked again, so its role is read
  // twice, and that of the PHY clock once.
  EXPECT_EQ(chip->accesses() - before, 5u);
  EXPECT_EQ(standalone->accesses() - beforeTs, 2u);
  EXPECT_EQ(phy->accesses() - beforePhy, 1u);
}

TEST(BcmPhySerdesParameters, IsSetFieldByField) {
  BcmPhySerdesParameters parameters(1, 2, true, false, 3, 4, 5, 6, 7, 8);
  parameters.physicalLaneIs(2);
  parameters.xlauiPreEmphasisIs(9);
  // Only the first argument, from 1 to 2, and the last, from 8 to 9, differ from the parameters
  // made above.
  EXPECT_EQ(parameters, BcmPhySerdesParameters(2, 2, true, false, 3, 4, 5, 6, 7, 9));
  // The first three fields are equal and the fourth decides, false before true. The larger numbers
  // behind it no longer matter.
  EXPECT_LT(parameters, BcmPhySerdesParameters(2, 2, true, true, 0, 0, 0, 0, 0, 0));
}

}  // namespace
}  // namespace Inventory
