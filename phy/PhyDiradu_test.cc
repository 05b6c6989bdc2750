// What the PHYs of all models have beyond those of the platform.
#include <gmock/gmock.h>

#include "nyx/log/Testing.h"
#include "phy/HwPhyDiradu.h"

namespace Hardware::Phy {
namespace {

using Nyx::Ptr;
using Nyx::Testing::watch;

TEST(PhyDiraduStatus, TellsItsFirmwareRevisionOnlyToReactorsThatKnowIt) {
  struct PlatformReactor : PhyStatus::Notifiee {
    void onPhyRev() override { heard += "phyRev "; }
    std::string heard;
  };
  struct Reactor : PhyDiraduStatus::Notifiee {
    void onPhyRev() override { heard += "phyRev "; }
    void onFirmwareRev() override {
      heard += "firmwareRev ";
      throw std::runtime_error("no");
    }
    void onNotificationException(Nyx::AttributeId id) override { heard += std::to_string(id) + ' '; }
    std::string heard;
  };
  Ptr<Wc40Status> const status = new Wc40Status("phy", mdioClause45, nullptr, nullptr, 0);
  auto const platform = watch<PlatformReactor>(status);
  auto const reactor = watch<Reactor>(status);
  status->firmwareRevIs(0);
  status->firmwareRevIs(7);
  status->phyRevIs(2);
  EXPECT_EQ(platform->heard, "phyRev ");
  EXPECT_EQ(reactor->heard, "firmwareRev 387 phyRev ");
}

TEST(PhyDiraduStatus, ReachesTheDriverOnceItsConfigurationHas) {
  Nyx::Testing::TwoEnds ends;
  Ptr<Wc40Config> const config = new Wc40Config("config", nullptr, "api", "blob", 5);
  Ptr<Wc40Status> const status = new Wc40Status("status", mdioClause45, config, nullptr, 5);
  ends.agent->join(status);
  ends.drain();
  EXPECT_FALSE(ends.copyOf(status));

  ends.agent->join(config);
  ends.drain();
  Ptr<Wc40Status> const copy = ends.copyOf(status);
  ASSERT_TRUE(copy);
  EXPECT_EQ(copy->phyConfig(), ends.copyOf(config));
  EXPECT_EQ(copy->phyConfig()->minBlobVersion(), "blob");
  EXPECT_EQ(copy->mdioClause(), mdioClause45);
  EXPECT_EQ(copy->lane(), 5);
}

}  // namespace
}  // namespace Hardware::Phy
