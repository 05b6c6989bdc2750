// A peer is told when a tree has arrived whole.
#include <gtest/gtest.h>

#include "hw/Torvane.h"
#include "inventory/InvDiradu.h"
#include "nyx/log/Testing.h"
#include "phy/HwPhyDiradu.h"

using namespace Hardware::Diradu;
using Nyx::Ptr, Nyx::AttrLog, Nyx::Dir, Nyx::Entity, Nyx::StreamAdapter;

namespace {

// An agent that connects again and again.
struct Whole : testing::Test {
  struct Listener : Dir::NotifieeConst {
    explicit Listener(int& told) : told(told) {}
    void onWhole(Ptr<Entity> const&) override { ++told; }
    int& told;
  };

  // Makes new logs, while arrivals and chip stay, so copies from an earlier connection may still
  // be there.
  void connect(AttrLog::Options options = {}) {
    agent = new AttrLog({}, options);
    driver = new AttrLog(arrivals);
    AttrLog::connect(agent, driver);
  }
  // The same over a link that brings only so many bytes with each carry().
  void connectSlowly(AttrLog::Options options) {
    agent = new AttrLog({}, options);
    driver = new AttrLog(arrivals);
  }
  bool carry(std::size_t bytes) {
    agent->run();
    // This is a copy, taken before sent() lets the log give up those bytes. What the driver writes
    // is not carried back.
    std::string const some(agent->output().substr(0, bytes));
    agent->sent(some.size());
    driver->received(some);
    driver->run();
    return !some.empty();
  }
  int timesTold() {
    Nyx::Testing::drain(agent, driver);
    return std::exchange(told, 0);
  }
  // The copy may stem from an earlier connection, so that it exists proves nothing; the driver's
  // present log decides.
  bool isWhole() const {
    Ptr<DedoduvConfig> const copy = arrivals->entity<DedoduvConfig>("chip");
    return copy && driver->isWhole(*copy);
  }

  int told = 0;
  Ptr<Dir> const arrivals = new Dir;
  Ptr<Listener> const listener = Nyx::Testing::watch<Listener>(arrivals, told);
  Ptr<AttrLog> agent, driver;
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
};

TEST_F(Whole, IsToldOnceForEachJoin) {
  // They run in this order on one chip: the second needs the connection of the first. The last
  // mutes the root, and Turns::sendWhole() tells nothing of a silent root until it may speak
  // again.
  std::function<void()> const joins[] = {
      [&] { connect(), agent->join(chip); },
      [&] { agent->leave(chip), agent->join(chip); },
      [&] { connect(), agent->join(chip); },
      [&] {
        connect();
        chip->nyxNboAttrLogSaIs(StreamAdapter::mutedByOwner, 1, &agent->out(), nullptr);
        EXPECT_EQ(timesTold(), 0);
        chip->nyxNboAttrLogSaIs(0, 1, &agent->out(), nullptr);
      },
  };
  for (auto const& join : joins) {
    join();
    EXPECT_EQ(timesTold(), 1);
    EXPECT_TRUE(isWhole());
    // Turns::wantWhole() passes over a root that is whole already, so neither a change nor
    // doThis() may tell of it again.
    chip->unitIs(chip->unit() + 1);
    agent->adapter(*chip)->doThis();
    EXPECT_EQ(timesTold(), 0);
    EXPECT_TRUE(isWhole());
  }
  connect();
  EXPECT_FALSE(isWhole());
}

// Each time the peer reads less than what changes, and another entity is joined.
TEST_F(Whole, IsToldToAPeerThatIsAlwaysBehind) {
  for (U16 id = 0; id < 100; ++id) chip->dedoduvPortConfigIs(DedoduvPortId(id), 0);
  Ptr<Hardware::Phy::Wc40ConfigDir> const phys = new Hardware::Phy::Wc40ConfigDir("phys");
  connect({.capacity = 2000, .maxMessageSize = 500});
  agent->join(chip);
  agent->join(phys);
  std::vector<Ptr<Fru::Gpo>> gpos;
  int rounds = 0;
  for (; !isWhole() && rounds < 1000; ++rounds) {
    // Roots that come during a round of Turns wait for the next one, so a new root each time
    // cannot put off the end for ever.
    agent->join(gpos.emplace_back(new Fru::Gpo("")));
    for (auto const& [id, port] : chip->dedoduvPortConfig()) port->intfNameIs(std::to_string(rounds));
    for (auto const& [id, port] : chip->dedoduvPortConfig()) {
      // The PHY configuration is made anew under its old name, so the port comes to refer to an
      // entity that did not exist when the tree set out. The tree need not wait for such later
      // references.
      Nyx::Name const name = std::to_string(id.value());
      phys->phyConfigDel(name);
      port->phyConfigIs(phys->phyConfigIs(name, nullptr, "", "", 0));
    }
    driver->run();
    agent->run();
  }
  EXPECT_LT(rounds, 500);
  EXPECT_EQ(arrivals->entity<DedoduvConfig>("chip")->dedoduvPortConfig().count(), 100u);
}

// Each round the peer reads a part of what has changed since the last one.
TEST_F(Whole, IsToldWhateverChangesAllTheTime) {
  auto const leds = Ptr(new DedoduvLedProcStatus(1));
  for (U32 index = 0; index < 100; ++index) leds->bitstreamIs(DedoduvPortLedBits(index, 0));
  Ptr<Config> const config = configFactory("sys");
  std::vector<Ptr<Fru::Gpo>> gpos(50);
  for (Ptr<Fru::Gpo>& gpo : gpos) gpo = new Fru::Gpo("gpo");
  struct {
    char const* what;
    Ptr<Entity> root;
    std::function<void(int round)> change;
  } const cases[] = {
      {"elements come behind all others, and the first ones go", leds,
       [&](int round) {
         // The table keeps 100 entries and moves on by 50: 0 to 99 at first, 50 to 149 after round
         // 0, 100 to 199 after round 1. A pass that goes by key would find new ones behind its
         // place each time, so the end cannot depend on reaching the last.
         for (U32 index = 50 * round; index < 50u * (round + 1); ++index) {
           leds->bitstreamDel(index);
           leds->bitstreamIs(DedoduvPortLedBits(100 + index, 0));
         }
       }},
      {"texts that take several rounds", config,
       [&](int round) {
         // The text is longer than the log's capacity of 2000 and changes while it is on its way.
         // Round 0 gives a, round 25 z and round 26 a again, so successive rounds differ.
         config->fruNameIs(std::string(3000, 'a' + round % 26));
         config->dedoduvPortGroupDefaultIs("group", std::string(3000, 'a' + round % 26));
       }},
      {"children are made anew", chip,
       [&](int round) {
         for (U16 id = 0; id < 50; ++id) {
           chip->dedoduvPortConfigDel(DedoduvPortId(id));
           chip->dedoduvPortConfigIs(DedoduvPortId(id), 0)->intfNameIs(std::to_string(round));
         }
       }},
      {"other roots come and go", config,
       [&](int) {
         for (Ptr<Fru::Gpo> const& gpo : gpos) {
           agent->leave(gpo);
           agent->join(gpo);
         }
       }},
  };
  for (auto const& [what, root, change] : cases) {
    connect({.capacity = 2000, .maxMessageSize = 500, .isDeferred = true, .alwaysDefer = true});
    // What round 0 makes is there before the join; the later rounds meet the tree on its way.
    change(0);
    agent->join(root);
    told = 0;
    for (int round = 1; !told && round < 1000; ++round) {
      agent->run();
      driver->run();
      change(round);
    }
    EXPECT_EQ(told, 1) << what;
  }
  Ptr<Config> const copy = arrivals->entity<Config>("sys");
  EXPECT_EQ(copy->fruName().size(), 3000u);
  EXPECT_EQ(copy->dedoduvPortGroupDefault("group").size(), 3000u);
}

// What else there is to send takes no more than half of the way.
TEST_F(Whole, IsToldInTime) {
  auto const newChip = [](char const* name, U16 ports) {
    Ptr<DedoduvConfig> const made = new DedoduvConfig(name);
    for (U16 id = 0; id < ports; ++id) made->dedoduvPortConfigIs(DedoduvPortId(id), 0)->intfNameIs("port");
    return made;
  };
  Ptr<DedoduvConfig> const small = newChip("chip", 200), large = newChip("large", 10000);
  Ptr<Config> const config = configFactory("sys");
  auto const rounds = [&](std::function<void(int round)> const& change) {
    connectSlowly({.capacity = 20000, .maxMessageSize = 5000});
    agent->join(config);
    agent->run();
    agent->join(small);
    int round = 0;
    // The round is raised before each carry(), so the result is how many carries it took.
    // isWhole() looks for the name chip, so large does not count.
    while (!isWhole() && ++round < 1000) {
      change(round);
      carry(2000);
    }
    return round;
  };
  int const alone = rounds([](int) {});
  // large has 50 times the ports of small. Turns::runPass() owes the needed ones as many bytes as
  // another has written, so the time should about double, and 2.5 leaves a margin: if alone were
  // 20, 49 would pass and 50 would not.
  EXPECT_LT(rounds([&](int round) { round == 5 ? agent->join(large) : void(); }), 2.5 * alone);
  // Each round changes 4000 bytes and carries 2000, so config does not run out of things to send.
  EXPECT_LT(rounds([&](int round) { config->fruNameIs(std::string(4000, 'a' + round % 26)); }), 2.5 * alone);
}

// Many PHYs refer to the same port, and all are joined while a chip is on its way. Where the log is full by
// then depends on that.
TEST_F(Whole, IsToldWithWhatWasJoinedTogether) {
  struct Listener : Dir::NotifieeConst {
    void onWhole(Ptr<Entity> const& entity) override {
      auto const phy = Nyx::dynamicCast<Inventory::Bcm10GBaseTPhy>(entity);
      // A PHY without its slot has been called whole before the peer knew what it refers to.
      if (phy && !phy->xcvrSlot()) ++missing;
    }
    int missing = 0;
  };
  auto const other = Nyx::Testing::watch<Listener>(arrivals);
  // One more port each time shifts the point where the log is full, so that it falls at different
  // places among the PHYs.
  for (U16 port = 0; port < 60; ++port) {
    chip->dedoduvPortConfigIs(DedoduvPortId(port), 0)->intfNameIs("port");
    connectSlowly({.capacity = 1200, .maxMessageSize = 500});
    agent->join(chip);
    carry(300);
    Ptr<Config> const config = configFactory("sys");
    std::vector<Ptr<Inventory::Bcm10GBaseTPhy>> phys(60);
    for (auto& phy : phys) {
      phy = new Inventory::Bcm10GBaseTPhy("phy", 1);
      // The slot is a port in the tree of config, not in that of the chip joined above. config is
      // joined after all 60 PHYs, so what they refer to comes last.
      phy->xcvrSlotIs(config->dedoduvConfigIs("chip")->dedoduvPortConfigIs(DedoduvPortId(1), 0));
      agent->join(phy);
    }
    agent->join(config);
    while (carry(300)) {
    }
    while (!arrivals->entities().empty()) arrivals->entityDel(arrivals->entities().front());
  }
  EXPECT_EQ(other->missing, 0);
}

// The peer cannot make the statuses before it knows the configuration, which comes last: as a root, while
// others go, or with the tree that it stands in. Two PHYs refer to the first and the last status.
TEST_F(Whole, IsToldWithWhatHasWaited) {
  struct Listener : Dir::NotifieeConst {
    void onWhole(Ptr<Entity> const& entity) override {
      if (auto const phy = Nyx::dynamicCast<Inventory::Bcm10GBaseTPhy>(entity))
        hasSlot.push_back(phy->xcvrSlot() != nullptr);
    }
    std::vector<bool> hasSlot;
  };
  using namespace Hardware::Phy;
  auto const other = Nyx::Testing::watch<Listener>(arrivals);
  Ptr<Wc40ConfigDir> const configs = new Wc40ConfigDir("configs");
  Ptr<Wc40Config> const root = new Wc40Config("config", nullptr, "", "", 3);
  for (Ptr<Wc40Config> const& config : {root, configs->phyConfigIs("config", nullptr, "", "", 3)}) {
    connect();
    std::vector<Ptr<Fru::Gpo>> others(100);
    for (auto& gpo : others) agent->join(gpo = new Fru::Gpo(""));
    Nyx::Testing::drain(agent, driver);

    std::vector<Ptr<Wc40Status>> statuses(100);
    // config is an argument of their creation, so Turns::sendRoot() cannot announce them before it
    // can refer to config. It lets them wait and goes on with other roots.
    for (auto& status : statuses)
      agent->join(status = new Wc40Status("status", mdioClause45, config, nullptr, 3));
    Ptr<Inventory::Bcm10GBaseTPhy> phys[2];
    for (auto& phy : phys) agent->join(phy = new Inventory::Bcm10GBaseTPhy("phy", 1));
    phys[0]->xcvrSlotIs(statuses.front());
    phys[1]->xcvrSlotIs(statuses.back());
    agent->join(config == root ? Ptr<Entity>(root) : configs);
    others.clear();
    Nyx::Testing::drain(agent, driver);
    // There must be two reports, one for each PHY and both with a slot. The exchange empties the
    // list for the second case.
    EXPECT_EQ(std::exchange(other->hasSlot, {}), std::vector(2, true)) << config->fullName();
  }
}

// Nothing is on its way any more that would wipe out what the peer writes there.
TEST_F(Whole, MayBeChangedByThePeerFromThenOn) {
  for (U16 id = 0; id < 100; ++id) chip->dedoduvPortConfigIs(DedoduvPortId(id), 0)->intfNameIs("agent");
  connect({.capacity = 2000, .maxMessageSize = 500});
  agent->join(chip);
  while (!isWhole()) agent->run(), driver->run();
  // Written as soon as the tree is whole. An older name still on its way would overwrite this in
  // the copy, and drain() would bring that to light.
  for (auto const& [id, port] : arrivals->entity<DedoduvConfig>("chip")->dedoduvPortConfig())
    port->intfNameIs("driver");
  Nyx::Testing::drain(agent, driver);
  // The names must also have reached the agent's own chip, not just stayed in the copy.
  for (auto const& root : {chip, arrivals->entity<DedoduvConfig>("chip")})
    for (auto const& [id, port] : root->dedoduvPortConfig()) EXPECT_EQ(port->intfName(), "driver");
}

}  // namespace
