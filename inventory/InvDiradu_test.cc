#include "inventory/InvDiradu.h"

#include <gtest/gtest.h>

#include "platform/PllRole.h"

namespace Inventory {
namespace {

// A chip with a reactor on its PLL clocks, and a DPLL for each role.
struct PllClocks : testing::Test {
  struct Listener : Dedoduv::NotifieeConst {
    std::string heard;
    void onPllClockTs() override { heard += "ts "; }
    void onPllClockPhy() override { heard += "phy "; }
  };

  PllClocks() {
    listener->notifierIs(chip);
    listener->isRegisteredNotifieeIs(true);
  }

  Nyx::Ptr<Dedoduv> chip = new Dedoduv("Dedoduv0");
  Nyx::Ptr<Listener> listener = new Listener;
  Nyx::Ptr<SmbDpll const> timeSync = new SmbDpll("timeSync", Hardware::Dpll::pllTimeSync());
  Nyx::Ptr<SmbDpll const> standalone = new SmbDpll("standalone", Hardware::Dpll::pllTimeSyncStandalone());
  Nyx::Ptr<SmbDpll const> phy = new SmbDpll("phy", Hardware::Dpll::pllPhy());
};

TEST_F(PllClocks, TakeDevicesOfTheirRole) {
  chip->pllClockTsIs(timeSync);
  chip->pllClockTsIs(standalone);
  chip->pllClockPhyIs(phy);
  chip->pllClockTsIs(nullptr);
  EXPECT_EQ(listener->heard, "ts ts phy ts ");
  EXPECT_EQ(chip->pllClockPhy(), phy);
}

TEST_F(PllClocks, RefuseOthersAndKeepWhatTheyHave) {
  chip->pllClockTsIs(standalone);
  U32 const version = chip->version();
  EXPECT_THROW(chip->pllClockTsIs(phy), Nyx::RangeException);
  EXPECT_THROW(chip->pllClockPhyIs(timeSync), Nyx::RangeException);
  EXPECT_EQ(chip->pllClockTs(), standalone);
  EXPECT_EQ(chip->pllClockPhy(), nullptr);
  EXPECT_EQ(chip->version(), version + 2);
  EXPECT_EQ(listener->heard, "ts ");
  EXPECT_EQ(phy->references(), 1u);
}

TEST_F(PllClocks, CountTheReadsOfTheirCheck) {
  chip->handlePllClock();
  EXPECT_EQ(chip->accesses(), 2u);
  chip->pllClockTsIs(standalone);
  chip->pllClockPhyIs(phy);
  U32 const before = chip->accesses(), beforeTs = standalone->accesses(), beforePhy = phy->accesses();
  chip->handlePllClock();
  EXPECT_EQ(chip->accesses() - before, 5u);
  EXPECT_EQ(standalone->accesses() - beforeTs, 2u);
  EXPECT_EQ(phy->accesses() - beforePhy, 1u);
}

TEST(BcmPhySerdesParameters, IsSetFieldByField) {
  BcmPhySerdesParameters parameters(1, 2, true, false, 3, 4, 5, 6, 7, 8);
  parameters.physicalLaneIs(2);
  parameters.xlauiPreEmphasisIs(9);
  EXPECT_EQ(parameters, BcmPhySerdesParameters(2, 2, true, false, 3, 4, 5, 6, 7, 9));
  EXPECT_LT(parameters, BcmPhySerdesParameters(2, 2, true, true, 0, 0, 0, 0, 0, 0));
}

}  // namespace
}  // namespace Inventory
