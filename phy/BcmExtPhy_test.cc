// External PHYs: the transceivers that they drive, and what the driver reports of them.
#include <gmock/gmock.h>

#include "nyx/log/Testing.h"
#include "phy/HwPhyDiradu.h"

namespace Hardware::Phy {
namespace {

using Nyx::Ptr;
using testing::ElementsAre;

// The two ends are a base class, so they exist before the members below and outlast them. The
// status is built from the config and has to stay behind it.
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
  // The controller is held back. The pins refer to it, so the other end gets the config without
  // them rather than with a controller that is null.
  agent->join(config);
  agent->join(interrupt);
  drain();
  EXPECT_FALSE(copyOf(config)->qsfpConfig());

  // Nothing is set again on the pins: the arrival of the controller alone brings the waiting
  // child.
  agent->join(controller);
  drain();
  Ptr<Pins> const copy = copyOf(config)->qsfpConfig();
  ASSERT_TRUE(copy);
  // References lead to the copies at the other end, not to the originals. The pins keep their
  // roles: gpio0 resets, modAbs shows presence and intL interrupts.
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
  // Both rounds use the name "serdes", so the second one replaces the first under the status and
  // in the directory.
  for (U8 const lane : {1, 2}) {  // another lane makes another serdes
    warpcores->phyStatusIs(status->mode40GwcStatusIs("serdes", mdioClause45, config, nullptr, lane));
    drain();
    Ptr<Wc40Status> const copy = copyOf(status)->mode40GwcStatus();
    EXPECT_EQ(copy->lane(), lane);
    EXPECT_EQ(copy->phyConfig(), copyOf(config));
    // The peer must have one object that is reached both ways. In the second round this would fail
    // if the directory still led to the serdes of lane 1.
    EXPECT_EQ(copyOf(warpcores)->phyStatus("serdes"), copy);
  }
}

// ---- Readings

struct MirroredBcm84328 : testing::Test, Nyx::Testing::TwoEnds {
  // The lane is filled before it joins and the copy fetched after the drain, so a test starts with
  // both ends alike and none of this reaches a reactor that it adds.
  MirroredBcm84328() {
    readings.offsetMoIs(-7);
    readings.vgaBiasReducedIs("low");
    lane->lineSideParamsIs(readings);
    lane->qsfpStatusIs("qsfp", nullptr);
    lane->mode40GwcStatusIs("serdes", mdioClause45, nullptr, nullptr, 0);
    agent->join(lane);
    drain();
    copy = copyOf(lane);
  }

  BcmCommonStatusParams readings;
  // The copy starts as null and is filled in the constructor. The lane is not const, since one
  // test lets it end.
  Ptr<Bcm84328Status> lane = new Bcm84328Status("lane", mdioClause45, nullptr, nullptr, 0), copy;
};

TEST_F(MirroredBcm84328, TellsOfTheReadingsOfASideOnceAnyOfThemDiffers) {
  // Listens at the receiving end, so a note means that the change has passed the connection.
  auto const reactor = Nyx::Testing::record(copy);
  readings.vgaBiasReducedIs("high");
  // The first round changes one field from "low" to "high" and is told once, for the whole side.
  // The second sets equal readings and adds nothing.
  for (int time = 0; time < 2; ++time) {
    lane->lineSideParamsIs(readings);
    drain();
  }
  EXPECT_THAT(reactor->heard(), ElementsAre("lineSideParams"));
  EXPECT_EQ(copy->lineSideParams(), readings);
  EXPECT_EQ(copy->systemSideParams(), BcmCommonStatusParams());
}

// Its children go first, and whoever hears of that may read and even hold it.
TEST_F(MirroredBcm84328, IsWholeForReactorsAndPeersWhenItEnds) {
  struct Reader : Bcm84328Status::Notifiee {
    void onQsfpStatus() override { read("qsfpStatus"); }
    void onMode40GwcStatus() override { read("mode40GwcStatus"); }
    void onZeroReferences() override { read("the end"); }
    void read(std::string const& heardOf) {
      // Takes a new Ptr while the lane is ending and drops it again. The count that falls back to
      // zero must not start a second end.
      Ptr<Bcm84328Status> const held = notifier();
      heard.push_back(heardOf + ", " + held->lineSideParams().vgaBiasReduced().str());
    }
    std::vector<std::string> heard;
  };
  auto const reader = Nyx::Testing::watch<Reader>(lane);
  lane = nullptr;
  EXPECT_THAT(reader->heard, ElementsAre("the end, low", "qsfpStatus, low", "mode40GwcStatus, low"));

  drain();
  // The peer lets go of the lane, but the test's own Ptr keeps the copy. That the children
  // vanished one by one at the origin is not passed on to it as changes.
  EXPECT_TRUE(arrivals->entities().empty());
  EXPECT_TRUE(copy->qsfpStatus() && copy->mode40GwcStatus());
}

// A register that changes before each record does not keep those behind it from the peer.
TEST(MirroredBcm84740, GetsEachRegisterThroughASlowConnection) {
  // With room for a single record, a round carries one register, and three are waiting.
  Nyx::Testing::TwoEnds ends({.capacity = 1, .isDeferred = true, .alwaysDefer = true});
  Ptr<Bcm84740Status> const lane = new Bcm84740Status("lane", mdioClause45, nullptr, nullptr, 0);
  ends.agent->join(lane);
  ends.drain();
  lane->rxAlarmIs(1);
  lane->anLPPauseIs(2);
  for (U16 revision = 1; revision <= 3; ++revision) {
    // The revision goes out first, as 1. Its later values 2 and 3 line up behind the two other
    // registers, which take the second and third rounds. Were a changed register to keep its place
    // in front, the copy would end with 3 and two zeros.
    lane->firmwareRevIs(revision);
    ends.agent->run();
    ends.driver->run();
  }
  Ptr<Bcm84740Status> const copy = ends.copyOf(lane);
  EXPECT_EQ(copy->firmwareRev(), 1);
  EXPECT_EQ(copy->rxAlarm(), 1);
  EXPECT_EQ(copy->anLPPause(), 2);
}

}  // namespace
}  // namespace Hardware::Phy
