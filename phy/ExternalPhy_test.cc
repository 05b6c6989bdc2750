// What the driver reports of an external PHY, to reactors and to peers.
#include <gmock/gmock.h>

#include "nyx/log/Testing.h"
#include "phy/HwPhyDiradu.h"

namespace Hardware::Phy {
namespace {

using Nyx::Ptr;
using testing::ElementsAre;

// TwoEnds is a base, so the connection is there before the lane is made and until after it is
// gone.
struct MirroredBcm84328 : testing::Test, Nyx::Testing::TwoEnds {
  MirroredBcm84328() {
    readings.offsetMoIs(-7);
    readings.vgaBiasReducedIs("low");
    lane->lineSideParamsIs(readings);
    lane->qsfpStatusIs("qsfp", nullptr);
    lane->mode40GwcStatusIs("serdes", mdioClause45, nullptr, nullptr, 0);
    agent->join(lane);
    // Without this the peer would have received nothing yet, and there would be no copy to fetch.
    drain();
    copy = copyOf(lane);
  }

  BcmCommonStatusParams readings;
  Ptr<Bcm84328Status> lane = new Bcm84328Status("lane", mdioClause45, nullptr, nullptr, 0), copy;
};

TEST_F(MirroredBcm84328, TellsOfTheReadingsOfASideOnceAnyOfThemDiffers) {
  auto const reactor = Nyx::Testing::record(copy);
  readings.vgaBiasReducedIs("high");
  // Sends the same readings twice, with a drain after each. A single drain at the end could hide a
  // second note by merging the two.
  for (int time = 0; time < 2; ++time) {
    lane->lineSideParamsIs(readings);
    drain();
  }
  EXPECT_THAT(reactor->heard(), ElementsAre("lineSideParams"));
  EXPECT_EQ(copy->lineSideParams(), readings);
  // The side that was not set still has its default readings, so the two sides do not share a
  // value.
  EXPECT_EQ(copy->systemSideParams(), BcmCommonStatusParams());
}

// Its children go first, and whoever hears of that may read and even hold it.
TEST_F(MirroredBcm84328, IsWholeForReactorsAndPeersWhenItEnds) {
  struct Reader : Bcm84328Status::Notifiee {
    void onQsfpStatus() override { read("qsfpStatus"); }
    void onMode40GwcStatus() override { read("mode40GwcStatus"); }
    void onZeroReferences() override { read("the end"); }
    void read(std::string const& heardOf) {
      // Holding the lane at this point must neither revive it nor end it twice, and the readings
      // must still be "low" in all three calls.
      Ptr<Bcm84328Status> const held = notifier();
      heard.push_back(heardOf + ", " + held->lineSideParams().vgaBiasReduced().str());
    }
    std::vector<std::string> heard;
  };
  auto const reader = Nyx::Testing::watch<Reader>(lane);
  // Drops the last Ptr. The end is told first, then the loss of the two children, with the lane
  // readable throughout.
  lane = nullptr;
  EXPECT_THAT(reader->heard, ElementsAre("the end, low", "qsfpStatus, low", "mode40GwcStatus, low"));

  drain();
  EXPECT_TRUE(arrivals->entities().empty());
  // The copy lives on through the fixture's Ptr and is still whole: it has both children that the
  // original lost while ending.
  EXPECT_TRUE(copy->qsfpStatus() && copy->mode40GwcStatus());
}

// A register that changes before each record does not keep those behind it from the peer.
TEST(MirroredBcm84740, GetsEachRegisterThroughASlowConnection) {
  Nyx::Testing::TwoEnds ends({.capacity = 1, .isDeferred = true, .alwaysDefer = true});
  Ptr<Bcm84740Status> const lane = new Bcm84740Status("lane", mdioClause45, nullptr, nullptr, 0);
  ends.agent->join(lane);
  ends.drain();
  lane->rxAlarmIs(1);
  lane->anLPPauseIs(2);
  // Three registers wait and three rounds are run, so nothing is left over for a revision that
  // pushes itself forward.
  for (U16 revision = 1; revision <= 3; ++revision) {
    lane->firmwareRevIs(revision);
    // The agent has to run before the driver, which can take in just what has been sent.
    ends.agent->run();
    ends.driver->run();
  }
  Ptr<Bcm84740Status> const copy = ends.copyOf(lane);
  // The value from the first round. 2 and 3 have not arrived, as the other two registers had their
  // turn before them.
  EXPECT_EQ(copy->firmwareRev(), 1);
  EXPECT_EQ(copy->rxAlarm(), 1);
  EXPECT_EQ(copy->anLPPause(), 2);
}

}  // namespace
}  // namespace Hardware::Phy
