// What the root of the inventory holds beside the switch chips: external PHYs and port groups.
#include <gmock/gmock.h>

#include "inventory/InvDiradu.h"
#include "nyx/log/Testing.h"
#include "nyx/log/TreeTesting.h"

namespace Inventory {
namespace {

using Nyx::Ptr;

// Each test gets an inventory of its own, and nothing is connected until a test makes a TwoEnds
// and joins the inventory to it.
struct DiraduInventory : testing::Test {
  using Phy = Bcm84740Phy;
  // A PHY with these arguments; all others are always the same.
  Ptr<Phy> phyIs(Ptr<Gpo> const& reset, U16 preEmphasis, Phy::QsfpPin irqPin) {
    // The name is always "phy", so a second call within a test meets the PHY of the first one. It
    // either gets that PHY back or is refused.
    return inventory->bcm84740PhyIs("phy", reset, nullptr, 1, 2, 3, nullptr, true, false, 4, 5, preEmphasis,
                                    7, 8, 9, Phy::gpio0, Phy::modAbs, irqPin);
  }

  Ptr<DiraduDir> const inventory = diraduDirFactory("inventory");
  Ptr<Gpo> const gpo = new Gpo("gpo");
};

TEST_F(DiraduInventory, KeepsAPhyThatIsCreatedAgainOtherwise) {
  Ptr<Phy> const phy = phyIs(gpo, 6, Phy::intL);
  // The first case differs in two arguments, 60 for 6 and noPin for intL, and the refusal names
  // the pre-emphasis, which comes first in the constructor. The last case passes another Gpo of
  // the same name, so references are compared by object and not by name.
  struct {
    Ptr<Gpo> reset;
    U16 preEmphasis;
    Phy::QsfpPin irqPin;
    char const* refusal;
  } const cases[] = {
      {gpo, 60, Phy::noPin, "_preEmphasis has a different value of 60 than the current value of 6 "},
      {gpo, 6, Phy::noPin, "_xcvrIrqPin has a different value of 'noPin' than the current value of 'intL' "},
      {new Gpo("gpo"), 6, Phy::intL,
       "_reset has a different value of 'gpo' than the current value of 'gpo' "},
  };
  for (auto const& other : cases)
    EXPECT_THAT([&] { phyIs(other.reset, other.preEmphasis, other.irqPin); },
                testing::ThrowsMessage<Nyx::NameInUseException>(testing::HasSubstr(other.refusal)));
  // The arguments of the first call still give the same object, so the refused calls have neither
  // replaced nor changed it.
  EXPECT_EQ(phyIs(gpo, 6, Phy::intL), phy);
}

TEST_F(DiraduInventory, IsMirroredWithAllBelowIt) {
  Nyx::Testing::TwoEnds ends;
  Ptr<Phy> const phy = phyIs(gpo, 6, Phy::intL);
  phy->laneParameterIs(3, BcmPhySerdesParameters(2, 3, false, true, 4, 5, 6, 7, 8, 9));
  phy->xcvrControllerIs("controller");
  phy->txConnectionIs(5);
  Ptr<Bcm10GBaseTPhy> const copper = inventory->bcm10GBaseTPhyIs("copper", 4);
  copper->xcvrSlotIs(phy);  // any entity will do
  copper->tempSensorIs(Hardware::SensorId(7));
  copper->mdioDeviceIs("device", Hardware::Mdio::PortAddr(3));
  inventory->bcm54282PhyIs("gigabit", 5)->mdiPairMapIs(6);
  Ptr<PortList> const ports = inventory->portGroupListIs("group")->groupsIs("list");
  ports->portsIs(5, true);
  ports->portsIs(6, false);
  inventory->portGroupDefaultIs("group", "list");
  ends.agent->join(inventory);
  // The PHY refers to the Gpo as its reset, but the Gpo does not hang below the inventory and
  // needs a join of its own.
  ends.agent->join(gpo);
  ends.drain();
  EXPECT_EQ(mirroredText(ends.copyOf(inventory)), mirroredText(inventory));

  // The second round sends single changes to a tree that the peer already has: deletions, new
  // values and a reference that moves from the PHY to the Gpo.
  phy->laneParameterDel(3);
  phy->txConnectionIs(6);
  copper->xcvrSlotIs(gpo);
  copper->tempSensorDel(Hardware::SensorId(7));
  ports->portsIs(5, false);
  inventory->portGroupDefaultDel("group");
  ends.drain();
  EXPECT_EQ(mirroredText(ends.copyOf(inventory)), mirroredText(inventory));
}

// A peer may be older than this end, and not know all of them.
TEST_F(DiraduInventory, IsMirroredWithPinsThatThePeerDoesNotKnow) {
  Nyx::Testing::TwoEnds ends;
  // The pin is given by a bare number. Without a reset there is no Gpo to join.
  Ptr<Phy> const phy = phyIs(nullptr, 6, Phy::QsfpPin(7));
  ends.agent->join(inventory);
  ends.drain();
  ASSERT_TRUE(ends.copyOf(phy));
  // The copy keeps the number 7 as it came, and the receiving end counts one unknown enumerator.
  EXPECT_EQ(ends.copyOf(phy)->xcvrIrqPin(), 7u);
  EXPECT_EQ(ends.driver->unknownEnums(), 1u);
}

}  // namespace
}  // namespace Inventory
