// Configurations of ports, as the driver and generic clients see them.
#include <gmock/gmock.h>

#include "hw/Torvane.h"
#include "nyx/Reflection.h"
#include "nyx/log/Testing.h"
#include "phy/HwPhyDiradu.h"

namespace Hardware::Diradu {
namespace {

using Nyx::GenericIf, Nyx::Ptr;
using Nyx::Testing::watch;

TEST(SerdesConfig, StartsWithSignalLengthsOfZero) {
  Ptr<DedoduvSerdesConfig> const lane =
      new DedoduvSerdesConfig({3, 1}, 0, 0, false, false, 0, 0, 0, 0, 0, false, 0, 0, 0, 0);
  EXPECT_EQ(lane->txSignalLength(), Units::Meters(0));
  EXPECT_EQ(lane->rxSignalLength(), Units::Meters(0));
}

struct MirroredPort : testing::Test, Nyx::Testing::TwoEnds {
  // The port already exists when the chip is joined, but nothing is drained here. Each test drains
  // by itself once it has set up what should arrive first.
  MirroredPort() { agent->join(chip); }

  // Must stay ahead of the port, which is made from it; members are initialized in the order of
  // their declaration.
  Ptr<DedoduvConfig> const chip = dedoduvConfigFactory("chip");
  Ptr<DedoduvPortConfig> const port = chip->dedoduvPortConfigIs(DedoduvPortId(5), 3);
};

TEST_F(MirroredPort, RefersToAPhyOnceTheDriverHasThat) {
  Ptr<Phy::Wc40ConfigDir> const phys = Phy::wc40ConfigDirFactory("phys");
  // The last argument, 2, is the key under which the port's collection holds this phy, as the
  // lookup at the end shows.
  Ptr<Phy::Wc40Config> const phy = phys->phyConfigIs("phy", nullptr, "", "", 2);
  // The reference is set before the lane and the group, so the test also shows that a missing
  // target does not stop what was set after it.
  port->phyConfigIs(phy);
  port->serdesConfigIs({3, 1}, 0, 0, false, false, 0, 0, 0, 0, 0, false, 0, 0, 0, 0);
  port->portGroupIs("group");
  drain();
  Ptr<DedoduvPortConfig> const copy = copyOf(port);
  EXPECT_EQ(copy->portGroup(), "group");
  EXPECT_TRUE(copy->serdesConfig({3, 1}));
  // An element whose target is missing is not in the collection at all, rather than there with a
  // null value.
  EXPECT_EQ(copy->phyConfig().count(), 0u);

  agent->join(phys);
  drain();
  // Without this check two nulls would compare equal in the next line, and the test would pass
  // with no phy at the driver.
  ASSERT_TRUE(copyOf(phy));
  EXPECT_EQ(copy->phyConfig(2), copyOf(phy));
}

TEST_F(MirroredPort, HasItsUnitUnderTheNameModIdToo) {
  // Both reactors watch the same copy, one through the base class and one through the derived
  // class. The name reaches both, the unit only the second.
  struct BaseReactor : DedoduvPortConfigBase::Notifiee {
    void onIntfName() override { heard += "intfName "; }
    std::string heard;
  };
  struct FabricReactor : DedoduvFabricPortConfig::Notifiee {
    void onIntfName() override { heard += "intfName "; }
    void onUnit() override { heard += "unit "; }
    std::string heard;
  };
  Ptr<DedoduvFabricPortConfig> const fabricPort = chip->dedoduvFabricPortConfigIs(DedoduvPortId(1), 2);
  drain();
  Ptr<DedoduvFabricPortConfig> const copy = copyOf(fabricPort);
  auto const base = watch<BaseReactor>(copy);
  auto const fabric = watch<FabricReactor>(copy);

  Ptr<GenericIf> const view = Nyx::NyxType::genericIf(fabricPort.get(), false);
  // The unit starts as 2. Setting 7 under the other name must change unit() and call onUnit, as
  // there is only one value behind both names.
  view->attributeOp({view->attributeId("modId"), GenericIf::AttributeOp::set}, {},
                    new Nyx::ValueView<U16>(7));
  fabricPort->intfNameIs("Fabric1");
  drain();
  EXPECT_EQ(copy->unit(), 7);
  EXPECT_EQ(base->heard, "intfName ");
  // The hooks run in the order in which the changes were made: first the unit, then the name.
  EXPECT_EQ(fabric->heard, "unit intfName ");
}

}  // namespace
}  // namespace Hardware::Diradu
