// Directories of PHYs, as the agent fills them and as the driver gets them.
#include <gmock/gmock.h>

#include "nyx/log/Testing.h"
#include "nyx/log/TreeTesting.h"
#include "phy/HwPhyDiradu.h"

namespace Hardware::Phy {
namespace {

using Nyx::AttrLog, Nyx::Name, Nyx::Ptr;
using Nyx::Testing::record, Nyx::Testing::TwoEnds;
using testing::IsEmpty;

// ---- The directory of 10GBASE-T PHYs, which has the descriptors of their MDIO access too

Ptr<MdioOtep::OtepDesc> otepIs(Ptr<Bcm10GBaseTConfigDir> const& dir, Name const& name,
                               Ptr<Mdio::Device> const& device, U8 port) {
  return dir->otepDescIs(name, device, KimboAccelId(1), Mdio::BusId(2), Mdio::PortAddr(port),
                         MdioClient::Clause(), KimboAgentId(3));
}

// The PHYs have to wait, since they go out first.
TEST(Bcm10GBaseTConfigDir, ArrivesWithPhysThatReferToItsDescriptors) {
  for (std::size_t const capacity : {1, 100'000})  // one record at a time, and everything at once
    for (bool const isDeferred : {false, true}) {
      TwoEnds ends({.capacity = capacity, .isDeferred = isDeferred});
      Ptr<Bcm10GBaseTConfigDir> const dir = bcm10GBaseTConfigDirFactory("phys");
      for (U8 const port : {1, 2}) {
        Name const name = std::to_string(port);
        dir->phyConfigIs(name, otepIs(dir, name, nullptr, port), "", "", port, 0, 0, false, 0, 0, 0);
      }
      ends.agent->join(dir);
      ends.drain();
      Ptr<Bcm10GBaseTConfigDir> const copy = ends.copyOf(dir);
      EXPECT_EQ(mirroredText(copy), mirroredText(dir));
      ASSERT_EQ(copy->phyConfig().count(), 2u);
      for (auto const& [name, phy] : copy->phyConfig()) EXPECT_EQ(phy->otepDesc(), copy->otepDesc(name));
    }
}

TEST(Bcm10GBaseTConfigDir, MovesADescriptorToAnotherPortButNeverToAnotherDevice) {
  Ptr<Mdio::Device> const one = new Mdio::Device("one"), other = new Mdio::Device("other");
  struct {
    Ptr<Mdio::Device> before, after;
    bool isTaken;
  } const cases[] = {
      {one, one, true}, {{}, {}, true}, {one, other, false}, {one, {}, false}, {{}, one, false}};
  for (auto const& [before, after, isTaken] : cases) {
    SCOPED_TRACE(valueToStrep(before).str() + " to " + valueToStrep(after).str());
    TwoEnds ends;
    Ptr<Bcm10GBaseTConfigDir> const dir = bcm10GBaseTConfigDirFactory("phys");
    Ptr<MdioOtep::OtepDesc> const otep = otepIs(dir, "otep", before, 1);
    ends.agent->join(dir);
    ends.agent->join(one);
    ends.drain();
    Ptr<MdioOtep::OtepDesc> const copy = ends.copyOf(otep);
    auto const here = record(dir), atDriver = record(ends.copyOf(dir));
    if (isTaken)
      EXPECT_EQ(otepIs(dir, "otep", after, 2), otep);
    else
      EXPECT_THROW(otepIs(dir, "otep", after, 2), Nyx::NameInUseException);
    ends.drain();
    EXPECT_EQ(copy->portAddr(), Mdio::PortAddr(isTaken ? 2 : 1));
    EXPECT_EQ(ends.copyOf(dir)->otepDesc("otep"), copy);
    EXPECT_THAT(here->heard(), IsEmpty());
    EXPECT_THAT(atDriver->heard(), IsEmpty());
  }
}

// ---- Directories of PHYs that are owned elsewhere

// Of either model, with nothing but a name.
template <class Dir>
auto phyIs(Ptr<Dir> const& dir, Name const& name) {
  return dir->phyConfigIs(name, nullptr, "", "", 0, 0, 0, 0, false, nullptr, false, false, 0, 0, 0, 0, 0, 0);
}

TEST(BcmExtPhyConfigPtrDir, ListsPhysOfBothModels) {
  TwoEnds ends;
  Ptr<BcmExtPhyConfigPtrDir> const list = bcmExtPhyConfigPtrDirFactory("all");
  Ptr<Bcm84740ConfigDir> const first = bcm84740ConfigDirFactory("first");
  Ptr<Bcm84328ConfigDir> const second = bcm84328ConfigDirFactory("second");
  Ptr<BcmExtPhyConfig> const a = phyIs(first, "a"), b = phyIs(second, "b"), otherA = phyIs(second, "a");
  list->phyConfigIs(a);
  list->phyConfigIs(b);
  ends.agent->join(list);
  ends.agent->join(first);
  ends.drain();
  Ptr<BcmExtPhyConfigPtrDir> const copy = ends.copyOf(list);
  EXPECT_EQ(copy->phyConfig("a"), ends.copyOf(a));
  EXPECT_EQ(copy->phyConfig().count(), 1u) << "the driver does not know the other one yet";
  ends.agent->join(second);
  ends.drain();
  EXPECT_EQ(copy->phyConfig("b"), ends.copyOf(b));
  EXPECT_EQ(copy->phyConfig().count(), 2u);

  list->phyConfigIs(otherA);  // takes the place of the one with its name
  ends.drain();
  EXPECT_EQ(copy->phyConfig("a"), ends.copyOf(otherA));
  EXPECT_EQ(copy->phyConfig().count(), 2u);

  second->phyConfigDelAll();  // but they stay in the list
  ends.drain();
  for (auto const& each : {list, copy}) {
    ASSERT_TRUE(each->phyConfig("b"));
    EXPECT_FALSE(each->phyConfig("b")->parent());
  }
  list->phyConfigDel("b");
  ends.drain();
  EXPECT_FALSE(copy->phyConfig("b"));
}

// ---- A directory that the driver has already

struct RestartedAgent : testing::Test {
  // A new process of the agent mirrors PHYs with these names and lanes.
  void start(std::initializer_list<std::pair<char const*, U8>> phys) {
    agent = new AttrLog, driver = new AttrLog(arrivals);
    AttrLog::connect(agent, driver);
    dir = wc40ConfigDirFactory("phys");
    for (auto const& [name, lane] : phys) dir->phyConfigIs(name, nullptr, "", "", lane);
    agent->join(dir);
  }
  void drain() { Nyx::Testing::drain(agent, driver); }
  Ptr<Wc40ConfigDir> copy() const { return arrivals->entity<Wc40ConfigDir>("phys"); }

  Ptr<Nyx::Dir> const arrivals = new Nyx::Dir;
  Ptr<AttrLog> agent, driver;
  Ptr<Wc40ConfigDir> dir;
};

TEST_F(RestartedAgent, FindsThePhysThatHaveNotChanged) {
  start({{"same", 1}, {"moved", 2}, {"gone", 3}});
  drain();
  Ptr<Wc40ConfigDir> const before = copy();
  Ptr<Wc40Config> const same = before->phyConfig("same"), moved = before->phyConfig("moved");

  start({{"same", 1}, {"moved", 5}, {"new", 4}});
  auto const atAgent = record(dir);
  drain();
  EXPECT_EQ(copy(), before);
  EXPECT_EQ(copy()->phyConfig("same"), same);
  EXPECT_NE(copy()->phyConfig("moved"), moved);
  EXPECT_EQ(mirroredText(copy()), mirroredText(dir));
  EXPECT_THAT(atAgent->heard(), IsEmpty());
}

TEST_F(RestartedAgent, GetsBackWhatTheDriverDoesNotLetGo) {
  struct Keeper : Wc40ConfigDir::Notifiee {
    void onPhyConfig(Name phy) override {
      if (!notifier()->phyConfig(phy)) notifier()->phyConfigIs(phy, nullptr, "", "", 9);
    }
  };
  start({{"kept", 3}});
  drain();
  auto const keeper = Nyx::Testing::watch<Keeper>(copy());
  start({});
  drain();
  ASSERT_TRUE(dir->phyConfig("kept"));
  EXPECT_EQ(dir->phyConfig("kept")->lane(), 9);
  EXPECT_EQ(mirroredText(copy()), mirroredText(dir));
}

}  // namespace
}  // namespace Hardware::Phy
