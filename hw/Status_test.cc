// What the driver reports of chips, ports and sensors, as its peers see it.
#include <gtest/gtest.h>

#include "hw/Torvane.h"
#include "nyx/log/Testing.h"
#include "nyx/log/TreeTesting.h"
#include "phy/HwPhyDiradu.h"

namespace Hardware::Diradu {
namespace {

using Nyx::Ptr;
using ZezuduZeduded::ModId;

// The tests share one pattern: change objects at the agent's end, call drain(), then compare
// copyOf(x) at the other end with x. Nothing may be expected of a copy before drain().
struct MirroredStatus : testing::Test, Nyx::Testing::TwoEnds {
  // The chip is declared below but is made before this body runs, so it can be joined here. What
  // hangs below it travels with it and needs no join of its own.
  MirroredStatus() { agent->join(chip); }

  Ptr<DedoduvStatus> const chip = dedoduvStatusFactory("chip");
};

TEST_F(MirroredStatus, TellsOfPorts) {
  Ptr<DedoduvPortStatus> const port = chip->dedoduvPortStatusIs(DedoduvPortId(5));
  port->activeSerdesIs({3, 1}, true);
  port->counterIs(Counter(1, inErrors, Quo::Counters::CounterIndex(7), 64, "errors"));
  port->mode100GConfiguredIs(true);
  port->loopbackModeIs(Interface::loopbackModeOn);
  Ptr<DedoduvFabricPortStatus> const fabricPort = chip->dedoduvFabricPortStatusIs(DedoduvPortId(5));
  fabricPort->portModeIs(portModeHg40G);
  fabricPort->disableReasonIs(disableReasonFlap);
  fabricPort->linkUpIs(true);
  Lumo::IntfId const fabric1("Fabric1");
  chip->numPortsInFabricTrunkToPeerModIs(7, 4);
  chip->fabricIntfToPeerModIdIs(fabric1, ModId(7));
  chip->fabricIntfToPeerIntfIs(fabric1, Lumo::IntfId("Fabric9"));
  drain();
  // Comparing the text of the whole tree covers each attribute set above, so an attribute that
  // gets lost on the way shows here.
  EXPECT_EQ(mirroredText(copyOf(chip)), mirroredText(chip));

  // The counter's reading is no argument of its constructor.
  Counter counter = port->counter(inErrors);
  // All 64 bits are set, so a reading that is cut or takes a sign on the way would differ.
  counter.valIs(~0ull);
  port->counterIs(counter);
  fabricPort->counterIs(counter);
  chip->fabricIntfToPeerModIdDel(fabric1);
  drain();
  EXPECT_EQ(copyOf(port)->counter(inErrors).val(), ~0ull);
  EXPECT_EQ(copyOf(fabricPort)->counter(inErrors), counter);
  // After the deletion, the copy answers for the missing interface with the null id, not with the
  // 7 from before.
  EXPECT_EQ(copyOf(chip)->fabricIntfToPeerModId(fabric1), ModId(ModId::null));
}

TEST_F(MirroredStatus, RefersToThePhysOfAPortByTheirLanes) {
  Ptr<DedoduvPortStatus> const port = chip->dedoduvPortStatusIs(DedoduvPortId(5));
  // Both PHYs differ only in their name. The 2 at the end is the lane by which the port finds them
  // below.
  Ptr<Phy::PhyDiraduStatus> const first = new Phy::Wc40Status("first", Phy::mdioClause22, {}, {}, 2);
  Ptr<Phy::PhyDiraduStatus> const second = new Phy::Wc40Status("second", Phy::mdioClause22, {}, {}, 2);
  for (auto const& phy : {first, second}) {
    port->phyStatusIs(phy);
    agent->join(phy);
    drain();
    // In the second round the new PHY takes the place of the first under lane 2, so the count
    // stays at 1.
    EXPECT_EQ(copyOf(port)->phyStatus().count(), 1u);
    EXPECT_EQ(copyOf(port)->phyStatus(2), copyOf(phy));
  }
}

// A sensor never changes, so its creation is all that is sent of it.
TEST_F(MirroredStatus, TellsOfSensorsOnceTheEnvironmentHasThem) {
  using Environment::Temperature::TempSensorStatus;
  Ptr<TempSensorStatus> const reading = new TempSensorStatus("reading");
  Ptr<DedoduvTempSensorStatus> const sensor = chip->dedoduvTempSensorStatusIs(SensorId(7), reading);
  Ptr<DedoduvTempSensorStatus> const free = dedoduvTempSensorStatusFactory("ambient", SensorId(7), reading);
  agent->join(free);
  drain();
  // The reading has not been joined yet, so the peer has neither sensor, whether it hangs below
  // the chip or is a root itself.
  EXPECT_EQ(copyOf(chip)->dedoduvTempSensorStatus().count(), 0u);
  EXPECT_FALSE(copyOf(free));

  agent->join(reading);
  drain();
  // The copies are dereferenced next, so the test has to stop here if one is missing.
  ASSERT_TRUE(copyOf(sensor) && copyOf(free));
  EXPECT_EQ(copyOf(sensor)->name(), "7");
  EXPECT_EQ(copyOf(free)->name(), "ambient");
  for (auto const& copy : {copyOf(sensor), copyOf(free)})
    EXPECT_EQ(copy->tempSensorEnvStatus(), copyOf(reading));
}

}  // namespace
}  // namespace Hardware::Diradu
