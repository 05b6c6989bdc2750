// External PHYs, and the QSFP+ transceivers that they drive.
#include <gtest/gtest.h>

#include "nyx/log/Testing.h"
#include "phy/HwPhyDiradu.h"

namespace Hardware::Phy {
namespace {

using Nyx::Ptr;

struct MirroredExtPhy : testing::Test, Nyx::Testing::TwoEnds {
  Ptr<BcmExtPhyConfig> const config =
      new Bcm84740Config("phy", nullptr, "", "", 1, 0, 0, 0, false, nullptr, false, false, 0, 0, 0, 0, 0, 0);
  Ptr<BcmExtPhyStatus> const status = new Bcm84740Status("phy", mdioClause45, config, nullptr, 1);
};

TEST_F(MirroredExtPhy, KnowsThePinsOfItsTransceiverOnceTheDriverHasTheController) {
  using Pins = DiraduQsfpPlusConfig;
  Ptr<XcvrController::QsfpPlusControllerConfig> const controller =
      new XcvrController::QsfpPlusControllerConfig("controller");
  Ptr<Vix::InterruptBlockBit> const interrupt = new Vix::InterruptBlockBit("interrupt");
  Ptr<Pins> const pins = config->qsfpConfigIs("pins", controller, Pins::gpio0, Pins::modAbs, Pins::intL);
  pins->interruptBlockBitIs(interrupt);
  agent->join(config);
  agent->join(interrupt);
  drain();
  EXPECT_FALSE(copyOf(config)->qsfpConfig());

  agent->join(controller);
  drain();
  Ptr<Pins> const copy = copyOf(config)->qsfpConfig();
  ASSERT_TRUE(copy);
  EXPECT_EQ(copy->controllerConfig(), copyOf(controller));
  EXPECT_EQ(copy->interruptBlockBit(), copyOf(interrupt));
  EXPECT_EQ(copy->xcvrResetPin(), Pins::gpio0);
  EXPECT_EQ(copy->xcvrPresencePin(), Pins::modAbs);
  EXPECT_EQ(copy->xcvrIrqPin(), Pins::intL);
}

// The serdes that a PHY uses in 40G mode is a Warpcore like any other.
TEST_F(MirroredExtPhy, HasASerdesThatCanBeListedWithOthers) {
  Ptr<Wc40StatusPtrDir> const warpcores = wc40StatusPtrDirFactory("warpcores");
  for (auto const& root : std::initializer_list<Ptr<Nyx::Entity>>{warpcores, config, status})
    agent->join(root);
  for (U8 const lane : {1, 2}) {  // another lane makes another serdes
    warpcores->phyStatusIs(status->mode40GwcStatusIs("serdes", mdioClause45, config, nullptr, lane));
    drain();
    Ptr<Wc40Status> const copy = copyOf(status)->mode40GwcStatus();
    EXPECT_EQ(copy->lane(), lane);
    EXPECT_EQ(copy->phyConfig(), copyOf(config));
    EXPECT_EQ(copyOf(warpcores)->phyStatus("serdes"), copy);
  }
}

}  // namespace
}  // namespace Hardware::Phy
