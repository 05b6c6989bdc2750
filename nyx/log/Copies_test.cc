// Copies go on for as long as they can: when their entity comes back to the log, and after a reconnect.
#include <gmock/gmock.h>

#include "hw/Torvane.h"
#include "inventory/InvDiradu.h"
#include "mmu/DiraduMmu.h"
#include "nyx/log/Testing.h"
#include "nyx/log/TreeTesting.h"
#include "phy/HwPhyDiradu.h"

using namespace Hardware::Diradu;
using Environment::Temperature::TempSensorConfig;
using Hardware::Phy::Wc40Config, Hardware::Phy::Wc40ConfigPtrDir, Hardware::Phy::Wc40Status,
    Hardware::Phy::Wc40StatusDir;
using Nyx::Ptr, Nyx::AttrLog, Nyx::Dir, Nyx::Entity, Nyx::Name, Nyx::StreamAdapter;

namespace {

// Two processes that both join things, and may connect again.
struct Connected : testing::Test {
  // One process of the pair. The directory outlives the log: a new connection replaces `log`
  // alone, so copies that came over the old one stay in `arrivals` and can be taken up again.
  struct End {
    Ptr<Dir> arrivals = new Dir;
    Ptr<AttrLog> log;
  };

  Connected() { connect(); }
  // Both logs are replaced but the directories are kept. The new logs know of no entity, so a test
  // that calls this again has to join its roots again. Options go to the agent's log alone; the
  // driver's log gets the defaults.
  void connect(AttrLog::Options ofAgent = {}) {
    agent.log = new AttrLog(agent.arrivals, std::move(ofAgent));
    driver.log = new AttrLog(driver.arrivals);
    AttrLog::connect(agent.log, driver.log);
  }
  void drain() { Nyx::Testing::drain(agent.log, driver.log); }
  // What the other end has of an entity; null when it has nothing.
  template <class T>
  Ptr<T> copyOf(Ptr<T> const& entity) const {
    // The ids of one entity in the two logs differ in their lowest bit: what is 6 in one log is 7
    // in the other, and the same step leads back. The agent's log is asked first, and the first
    // log that has an adapter for the entity decides. The cast is unchecked, so the copy has to be
    // of the type T of the entity that was passed.
    for (auto const& [here, there] : {std::pair(&agent, &driver), std::pair(&driver, &agent)})
      if (StreamAdapter const* const adapter = here->log->adapter(*entity))
        return static_cast<T*>(there->log->entity(adapter->entityId() ^ 1));
    return nullptr;
  }

  End agent, driver;
};

// ---- What comes back to a log

TEST_F(Connected, ReferencesLeadToWhatComesBack) {
  Ptr<Fru::Gpo> const gpo = new Fru::Gpo("gpo");
  Ptr<TempSensorConfig> const temperature = new TempSensorConfig("temperature");
  Ptr<Wc40Config> const phy = new Wc40Config("phy", nullptr, "", "", 3);
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  Ptr<Wc40ConfigPtrDir> const phys = new Wc40ConfigPtrDir("phys");
  // The references to the targets are of different kinds: an attribute (`reset`), an entry in a
  // collection (`ledColorGpos`), an argument given when a child is made (the sensor's
  // configuration), and an entry in a directory of pointers (`phys`).
  chip->resetIs(gpo);
  auto const led = chip->dedoduvPortLedConfigIs("led", DedoduvPortId(1), DedoduvPortId(1), DedoduvPortId(1));
  led->ledColorGposIs("red", gpo);
  auto const sensor = chip->dedoduvTempSensorConfigIs(Hardware::SensorId(1), temperature);
  phys->phyConfigIs(phy);
  std::vector<Ptr<Entity>> const targets = {gpo, temperature, phy};
  for (Ptr<Entity> const& target : targets) agent.log->join(target);
  agent.log->join(chip);
  agent.log->join(phys);
  drain();
  // A reference in the other direction: this chip belongs to the driver and refers to the driver's
  // copy, so the agent's copy of it has to refer to the agent's own `gpo`.
  Ptr<DedoduvConfig> const drivers = new DedoduvConfig("driver's");
  drivers->resetIs(copyOf(gpo));  // of the other end
  driver.log->join(drivers);
  drain();

  for (Ptr<Entity> const& target : targets) {
    // Each target leaves and comes back by itself, with a drain after each step. The driver has
    // then really lost the copy before the target returns, which makes this another case than a
    // leave and join that are sent together.
    agent.log->leave(target);
    drain();
    EXPECT_FALSE(copyOf(target));
    agent.log->join(target);
    drain();
    ASSERT_TRUE(copyOf(target));
  }
  EXPECT_EQ(copyOf(chip)->reset(), copyOf(gpo));
  EXPECT_EQ(copyOf(led)->ledColorGpos("red"), copyOf(gpo));
  EXPECT_EQ(copyOf(sensor)->tempSensorEnvConfig(), copyOf(temperature));
  EXPECT_EQ(copyOf(phys)->phyConfig("phy"), copyOf(phy));
  EXPECT_EQ(drivers->reset(), copyOf(gpo));
  // For an entity of the driver, copyOf() finds no adapter in a different role: it gives the
  // agent's copy, whose reference is the original `gpo` and not a copy of it.
  EXPECT_EQ(copyOf(drivers)->reset(), gpo);
}

// The chip has left with all its ports.
TEST_F(Connected, AReferenceToWhatIsInNoTreeAnyMoreIsNull) {
  Ptr<Config> const config = configFactory("sys");
  Ptr<DedoduvConfig> const chip = config->dedoduvConfigIs("chip");
  Ptr<DedoduvPortConfig> const port = chip->dedoduvPortConfigIs(DedoduvPortId(1), 0);
  Ptr<Fru::Gpo> const gpo = new Fru::Gpo("gpo");
  Ptr<Inventory::Bcm10GBaseTPhy> const phy = new Inventory::Bcm10GBaseTPhy("phy", 1);
  phy->xcvrSlotIs(gpo);
  for (Ptr<Entity> const& root : std::vector<Ptr<Entity>>{config, gpo, phy}) agent.log->join(root);
  drain();
  EXPECT_EQ(copyOf(phy)->xcvrSlot(), copyOf(gpo));
  // `port` is still held here, so the next line refers to a living entity, but one that has no
  // place in a joined tree. The copy must then give up its old value `gpo` and become null;
  // keeping the old value would show a reference that the agent no longer has.
  config->dedoduvConfigDel("chip");
  phy->xcvrSlotIs(port);
  drain();
  EXPECT_FALSE(copyOf(phy)->xcvrSlot());
}

// The driver has put the reference there, but the tree is the agent's.
TEST_F(Connected, AReferenceThatIsRemovedWhileItsTargetComesBackStaysAway) {
  Ptr<Wc40ConfigPtrDir> const phys = new Wc40ConfigPtrDir("phys");
  Ptr<Wc40Config> const phy = new Wc40Config("phy", nullptr, "", "", 3);
  agent.log->join(phys);
  driver.log->join(phy);
  drain();
  // The write is made on the driver's copy of the directory and refers to the driver's own `phy`.
  // The drain carries it to the agent, whose `phys` then holds a reference to its copy of `phy`.
  copyOf(phys)->phyConfigIs(phy);
  drain();
  driver.log->leave(phy);
  driver.log->join(phy);
  // Running the driver's log alone puts the leave and the join on their way before the agent has
  // read them. The agent then deletes the reference, and reading afterwards that the target has
  // come back must not restore it at either end.
  driver.log->run();
  phys->phyConfigDel("phy");
  drain();
  EXPECT_FALSE(phys->phyConfig("phy"));
  EXPECT_FALSE(copyOf(phys)->phyConfig("phy"));
}

// Nobody but an authority takes it back.
TEST_F(Connected, AReferenceInATreeOfThePeerWaitsForItsTarget) {
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  agent.log->join(chip);
  drain();
  // Not joined yet, so the driver can't say what `reset` leads to. The driver's own value has to
  // stay as it was set until the join below, and the agent gets its copy of `gpo` after that.
  Ptr<Fru::Gpo> const gpo = new Fru::Gpo("gpo");
  copyOf(chip)->resetIs(gpo);
  drain();
  EXPECT_EQ(copyOf(chip)->reset(), gpo);
  driver.log->join(gpo);
  drain();
  ASSERT_TRUE(chip->reset());
  EXPECT_EQ(chip->reset(), copyOf(gpo));
}

// A child that is deleted from its owner and joined afterwards goes on with the copy it had. The
// port still refers to it meanwhile, and that reference must lead to the same copy when the child
// is a root.
TEST_F(Connected, AChildThatBecomesARootKeepsWhoRefersToIt) {
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  Ptr<Wc40Config> phy;
  Ptr<Hardware::Phy::Wc40ConfigDir> const owner = new Hardware::Phy::Wc40ConfigDir("owner");
  Ptr<DedoduvPortConfig> const port = chip->dedoduvPortConfigIs(DedoduvPortId(1), 2);
  phy = owner->phyConfigIs("phy", nullptr, "", "", 3);
  port->phyConfigIs(phy);
  for (Ptr<Entity> const& root : std::vector<Ptr<Entity>>{owner, chip}) agent.log->join(root);
  drain();
  // Held across the removal, so the comparisons below are with an object that is still alive and
  // not with a new one that happens to have the same address.
  Ptr<Entity> const copy = copyOf(phy);
  owner->phyConfigDel("phy");
  drain();
  agent.log->join(phy);
  drain();
  EXPECT_EQ(copyOf(phy), copy);
  // The port lists its PHYs by number: 3 is the last argument that `phy` was made with.
  EXPECT_EQ(copyOf(port)->phyConfig(3), copy);
}

// The peer may hear of the new root first, and take it from its old owner.
TEST_F(Connected, TheOwnerOfAChildThatBecomesARootMayEnd) {
  struct Listener : Hardware::Phy::Wc40ConfigDir::Notifiee {
    explicit Listener(Ptr<Dir> arrivals) : arrivals(std::move(arrivals)) {}
    // Removes the owner's copy from the driver's directory from within the notification about its
    // child, so the owner may end while the log is still applying the change.
    void onPhyConfig(Name) override { arrivals->entityDel(notifier()); }
    Ptr<Dir> arrivals;
  };
  Ptr<Hardware::Phy::Wc40ConfigDir> const owner = new Hardware::Phy::Wc40ConfigDir("owner");
  Ptr<Wc40Config> const phy = owner->phyConfigIs("phy", nullptr, "", "", 3);
  agent.log->join(owner);
  drain();
  auto const listener = Nyx::Testing::watch<Listener>(copyOf(owner), driver.arrivals);
  StreamAdapter& adapter = *agent.log->adapter(*owner);
  // The owner's adapter now keeps its changes back, so the removal of `phy` is not told at once
  // and the join of `phy` can overtake it. The other flags have to be kept, hence the `or` with
  // the present ones.
  adapter.flagsIs(adapter.flags() | StreamAdapter::deferred | StreamAdapter::alwaysDefer);
  owner->phyConfigDel("phy");
  agent.log->join(phy);
  drain();
  // The listener has taken the owner's copy out, so what remains is the copy of `phy`, which must
  // now stand in the directory as a root of its own.
  EXPECT_THAT(driver.arrivals->entities(), testing::ElementsAre(Ptr<Entity>(copyOf(phy))));
}

// Two children with the same name and arguments are still two entities. The driver keeps the copy
// of the first, and the second must not take it over when the owner returns, or the reference in
// `phys`, which is to the first, would lead to the second.
TEST_F(Connected, AChildThatIsReplacedWhileItsOwnerIsOffTheLogIsAnotherOne) {
  Ptr<Hardware::Phy::Wc40ConfigDir> const owner = new Hardware::Phy::Wc40ConfigDir("owner");
  Ptr<Wc40ConfigPtrDir> const phys = new Wc40ConfigPtrDir("phys");
  Ptr<Wc40Config> const old = owner->phyConfigIs("phy", nullptr, "", "", 3);
  phys->phyConfigIs(old);
  agent.log->join(owner);
  agent.log->join(phys);
  drain();
  // Both copies are held, so they live on at the driver after the owner has left. A wrong match
  // would be possible with these old objects; without them there would be nothing to confuse.
  Ptr<Entity> const copy = copyOf(old), keptByTheDriver = copyOf(owner);

  agent.log->leave(owner);
  drain();
  owner->phyConfigDel("phy");
  // Same name, same arguments, but another entity than `old`. This happens while the owner is off
  // the log, so no removal of `old` can be told for it.
  Ptr<Wc40Config> const present = owner->phyConfigIs("phy", nullptr, "", "", 3);
  agent.log->join(owner);
  drain();
  EXPECT_EQ(copyOf(phys)->phyConfig("phy"), copy);
  EXPECT_NE(copyOf(present), copy);
  EXPECT_EQ(copyOf(owner)->phyConfig("phy"), copyOf(present));
}

// What the agent's children refer to is off the log when these are made, so the driver gets null first.
TEST_F(Connected, WhoWatchesAnOwnerHearsOfConstantReferencesThatArriveLater) {
  using namespace ZezuduZeduded;
  struct Sensors : DedoduvConfig::Notifiee {
    void onDedoduvTempSensorConfig(Hardware::SensorId id) override {
      // Notes what the reference is at the moment of the notification. A later look at the copy
      // would show the final value and miss that the watcher was told twice.
      heard.push_back(notifier()->dedoduvTempSensorConfig(id)->tempSensorEnvConfig());
    }
    std::vector<Ptr<Entity const>> heard;
  };
  struct Status : MmuStatusDir::Notifiee {
    void onDedoduvMmuStatus() override { heard.push_back(notifier()->dedoduvMmuStatus()->config()); }
    std::vector<Ptr<Entity const>> heard;
  };
  Ptr<TempSensorConfig> const temperature = new TempSensorConfig("temperature");
  Ptr<DedoduvMmuConfig> const config = new DedoduvMmuConfig("config");
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  Ptr<MmuStatusDir> const dir = new MmuStatusDir("dir");
  // The targets belong to the driver and what refers to them belongs to the agent. What the
  // watchers hear on the driver's side are therefore the driver's originals, not copies.
  driver.log->join(temperature);
  driver.log->join(config);
  agent.log->join(chip);
  agent.log->join(dir);
  drain();
  auto const sensors = Nyx::Testing::watch<Sensors>(copyOf(chip));
  auto const status = Nyx::Testing::watch<Status>(copyOf(dir));
  // These keep the agent's copies alive after the driver has taken the originals off the log, so
  // the agent can still make children that refer to them.
  Ptr<TempSensorConfig> const agentsTemperature = copyOf(temperature);
  Ptr<DedoduvMmuConfig> const agentsConfig = copyOf(config);

  driver.log->leave(temperature);
  driver.log->leave(config);
  drain();
  chip->dedoduvTempSensorConfigIs(Hardware::SensorId(1), agentsTemperature);
  dir->dedoduvMmuStatusIs("status", agentsConfig);
  drain();
  driver.log->join(temperature);
  driver.log->join(config);
  drain();
  // Null when the child is made, then the target once it is back. A constant reference can't be
  // set on a present child, yet whoever watches its owner must hear a second time, now with the
  // right value.
  EXPECT_THAT(sensors->heard, testing::ElementsAre(nullptr, temperature));
  EXPECT_THAT(status->heard, testing::ElementsAre(nullptr, config));
}

// The driver makes a root of its own from the copy of one that has left the log.
TEST_F(Connected, ReferencesFollowACopyThatBecomesARootOfThePeer) {
  using Hardware::Phy::DiraduQsfpPlusConfig, Hardware::XcvrController::QsfpPlusControllerConfig;
  Ptr<QsfpPlusControllerConfig> const controller = new QsfpPlusControllerConfig("controller");
  auto const pin = DiraduQsfpPlusConfig::noPin;
  Ptr<DiraduQsfpPlusConfig> const module = new DiraduQsfpPlusConfig("module", controller, pin, pin, pin);
  agent.log->join(controller);
  agent.log->join(module);
  drain();
  // The copy is held here so that it outlives the leave. The driver then joins it, which makes it
  // an entity of the driver with a copy of its own at the agent.
  Ptr<QsfpPlusControllerConfig> const drivers = copyOf(controller);
  agent.log->leave(controller);
  drain();
  driver.log->join(drivers);
  drain();
  agent.log->join(controller);
  drain();
  // The agent's `controller` gets a fresh copy, since its old one is the driver's now. The module
  // keeps to the old copy at the driver, and the agent's own `module` changes over from
  // `controller` to its copy of what the driver joined.
  EXPECT_NE(copyOf(controller), drivers);
  EXPECT_EQ(copyOf(module)->controllerConfig(), drivers);
  EXPECT_EQ(module->controllerConfig(), copyOf(drivers));
}

// What the peer tells once more for a constant reference does not bring back old values.
TEST_F(Connected, WhatRefersToACopyThatBecomesARootKeepsItsValues) {
  Ptr<Hardware::Phy::Wc40ConfigDir> const configs = new Hardware::Phy::Wc40ConfigDir("configs");
  Ptr<Wc40Config> const config = configs->phyConfigIs("phy", nullptr, "", "", 3);
  Ptr<Wc40StatusDir> const dir = new Wc40StatusDir("dir");
  Ptr<Wc40Status> const status = dir->phyStatusIs("phy", Hardware::Phy::mdioClause45, config, nullptr, 3);
  agent.log->join(configs);
  agent.log->join(dir);
  drain();
  // Keeps the copy alive once its directory has lost it, so the driver has something to join.
  Ptr<Wc40Config> const copy = copyOf(config);
  configs->phyConfigDel("phy");
  drain();
  driver.log->join(copy);
  // The driver's retelling of the status is on its way but not yet read when the agent sets 7. It
  // carries the value from before, so applying it as it stands would undo the 7 at the agent.
  driver.log->run();
  status->firmwareRevIs(7);
  drain();
  EXPECT_EQ(status->firmwareRev(), 7u);
  EXPECT_EQ(copyOf(status)->firmwareRev(), 7u);
}

// The agent tells of the statuses again while the driver, who has been handed them, writes into them.
TEST_F(Connected, WhatRefersToAnEntityThatComesBackKeepsThePeersValues) {
  using Hardware::Phy::mdioClause45;
  Ptr<Wc40Config> const config = new Wc40Config("phy", nullptr, "", "", 3);
  auto const phy = Ptr(new Hardware::Phy::Bcm84740Status("phy", mdioClause45, nullptr, nullptr, 3));
  Ptr<Wc40StatusDir> const dir = new Wc40StatusDir("dir");
  // Three places where an entity can stand, each with a constant reference to `config`: a root,
  // the single child of another entity, and a member of a collection.
  Ptr<Wc40Status> const statuses[] = {new Wc40Status("root", mdioClause45, config, nullptr, 3),
                                      phy->mode40GwcStatusIs("child", mdioClause45, config, nullptr, 3),
                                      dir->phyStatusIs("one of many", mdioClause45, config, nullptr, 3)};
  for (Ptr<Entity> const& root : std::vector<Ptr<Entity>>{config, phy, dir, statuses[0]})
    agent.log->join(root);
  drain();
  agent.log->leave(config);
  drain();
  agent.log->join(config);
  // One run of the agent puts the retelling of the statuses on its way. The driver sets 7 before
  // it has read that, so what it reads next is older than what it holds, and the 7 has to win at
  // both ends.
  agent.log->run();
  for (Ptr<Wc40Status> const& status : statuses) copyOf(status)->firmwareRevIs(7);
  drain();
  for (Ptr<Wc40Status> const& status : statuses) {
    EXPECT_EQ(status->firmwareRev(), 7u);
    EXPECT_EQ(copyOf(status)->firmwareRev(), 7u);
    EXPECT_EQ(copyOf(status)->phyConfig(), copyOf(config));
  }
}

TEST_F(Connected, TheStateOfAnEntityHasThatOfItsChildren) {
  using Hardware::Phy::mdioClause45;
  auto const phy = Ptr(new Hardware::Phy::Bcm84740Status("phy", mdioClause45, nullptr, nullptr, 3));
  Ptr<Wc40StatusDir> const dir = new Wc40StatusDir("dir");
  Ptr<Wc40Status> const children[] = {phy->mode40GwcStatusIs("child", mdioClause45, nullptr, nullptr, 3),
                                      dir->phyStatusIs("one of many", mdioClause45, nullptr, nullptr, 3)};
  agent.log->join(phy);
  agent.log->join(dir);
  drain();
  for (Ptr<Wc40Status> const& child : children) {
    Ptr<Nyx::StreamAdapter> const adapter = agent.log->adapter(*child);
    // While the child's adapter is inactive, the change to 7 goes by untold. Then the parent's
    // adapter, and not the child's, is asked to tell its state again, so the 7 can get to the
    // driver only as part of the parent's state.
    adapter->hasNotificationActiveIs(false);
    child->firmwareRevIs(7);
    adapter->hasNotificationActiveIs(true);
    agent.log->adapter(*child->parent())->doThis();
    drain();
    EXPECT_EQ(copyOf(child)->firmwareRev(), 7u);
  }
}

TEST_F(Connected, AChildKeepsItsValuesWhenThePeerTellsAllOfItsOwnerAgain) {
  Ptr<Wc40StatusDir> const dir = new Wc40StatusDir("dir");
  Ptr<Wc40Status> const status = dir->phyStatusIs("phy", Hardware::Phy::mdioClause45, nullptr, nullptr, 3);
  agent.log->join(dir);
  drain();
  // The driver tells the whole directory, with the old value of the child, and that is still
  // unread when the agent sets 7. The older word of the peer must not replace the newer value.
  driver.log->adapter(*copyOf(dir))->doThis();
  driver.log->run();
  status->firmwareRevIs(7);
  drain();
  EXPECT_EQ(status->firmwareRev(), 7u);
  EXPECT_EQ(copyOf(status)->firmwareRev(), 7u);
}

// The driver tells of the status again, since what it refers to is a root of the driver now.
TEST_F(Connected, AChildThatIsToldAgainWhileItIsDeletedIsGone) {
  Ptr<Wc40Config> const config = new Wc40Config("phy", nullptr, "", "", 3);
  Ptr<Wc40StatusDir> const dir = new Wc40StatusDir("dir");
  // The constant reference to `config` is what makes the driver tell of this child again: once
  // `config` has left and the driver has joined its own copy of it, the reference has a new
  // meaning.
  dir->phyStatusIs("phy", Hardware::Phy::mdioClause45, config, nullptr, 3);
  agent.log->join(config);
  agent.log->join(dir);
  drain();
  Ptr<Wc40Config> const drivers = copyOf(config);
  agent.log->leave(config);
  drain();
  driver.log->join(drivers);
  // The retelling is under way when the agent deletes the child. Read after the deletion, it must
  // not make the child anew, neither in the agent's directory nor in the copy.
  driver.log->run();
  dir->phyStatusDel("phy");
  drain();
  EXPECT_EQ(dir->phyStatus().count(), 0u);
  EXPECT_EQ(copyOf(dir)->phyStatus().count(), 0u);
}

// The driver's status refers to a copy of the agent's configuration. It is told in full while that
// configuration is off the log, so the agent reads a reference that leads nowhere for the moment.
// When the configuration is back, the agent's copy of the status must refer to the original again.
TEST_F(Connected, AReferenceThatIsToldWhileItsTargetIsAwayFollowsIt) {
  Ptr<Wc40Config> const config = new Wc40Config("phy", nullptr, "", "", 3);
  agent.log->join(config);
  drain();
  Ptr<Wc40Status> const status =
      new Wc40Status("phy", Hardware::Phy::mdioClause45, copyOf(config), nullptr, 3);
  driver.log->join(status);
  drain();
  agent.log->leave(config);
  drain();
  // Makes the driver tell of the status now, between the leave and the join. Without this the
  // agent would have been told of the reference just once, when its target was present.
  driver.log->adapter(*status)->doSerializeOrphan();
  drain();
  agent.log->join(config);
  drain();
  EXPECT_EQ(copyOf(status)->phyConfig(), config);
}

TEST_F(Connected, AReferenceHearsThatWhatItWaitsForHasLeftWithItsOwner) {
  Ptr<Inventory::Bcm10GBaseTPhy> const phy = new Inventory::Bcm10GBaseTPhy("phy", 1);
  Ptr<Fru::Gpo> const former = new Fru::Gpo("former");
  phy->xcvrSlotIs(former);
  agent.log->join(former);
  agent.log->join(phy);
  // This tree is on no log, so a reference into it can't be told. The next change of `xcvrSlot`
  // has to wait for it.
  Ptr<Config> const notJoined = configFactory("sys");
  Ptr<DedoduvConfig> const chip = notJoined->dedoduvConfigIs("chip");
  drain();
  phy->xcvrSlotIs(chip->dedoduvLedProcConfigIs(1));
  drain();
  // While the new target might still be joined, the driver keeps the last value it was told. It is
  // not set to null in between.
  EXPECT_EQ(copyOf(phy)->xcvrSlot(), copyOf(former));
  // Nobody touches `phy` here. That the target has lost its place in a tree is enough: the
  // reference has nothing left to wait for, so the driver must now hear null.
  notJoined->dedoduvConfigDel("chip");
  drain();
  EXPECT_FALSE(copyOf(phy)->xcvrSlot());
}

// The status is about to be told of again, since its configuration has come back.
TEST_F(Connected, ARootThatLeavesAndComesBackWhileTheLogIsFullIsThere) {
  // Takes the place of the connection that the constructor made, with the smallest log here, so
  // what there is to tell does not fit in at once and has to wait its turn.
  connect({.capacity = 1});
  Ptr<Wc40Config> const config = new Wc40Config("phy", nullptr, "", "", 3);
  Ptr<Wc40Status> const status = new Wc40Status("phy", Hardware::Phy::mdioClause45, config, nullptr, 3);
  for (Ptr<Entity> const& root : std::vector<Ptr<Entity>>{config, status}) agent.log->join(root);
  drain();
  agent.log->leave(config);
  drain();
  agent.log->join(config);
  agent.log->run();
  // No drain between the leave and the join: both meet a retelling of the same status that may
  // still be waiting. Whatever order they go out in, the driver must end with the status, and have
  // it as a root in its directory.
  agent.log->leave(status);
  agent.log->join(status);
  drain();
  ASSERT_TRUE(copyOf(status));
  EXPECT_TRUE(driver.arrivals->has(*copyOf(status)));
}

// The driver has made one there too, and left it as it was when the agent's came.
TEST_F(Connected, ABoxedChildBecomesARootThoughThePeerHasAnotherInItsPlace) {
  using Units::Meters;
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  agent.log->join(chip);
  drain();
  Ptr<DedoduvConfig> const copy = copyOf(chip);
  // Both ends make an entry for the same key before either has read of the other's: the driver's
  // ends at 2, the agent's at 3. This makes it possible to tell by `maxLen` whose entry a copy is.
  copy->serdesSignalParamsMapIs(Meters(1), Meters(2), {});
  Ptr<SerdesSignalParamsByLen> const params = chip->serdesSignalParamsMapIs(Meters(1), Meters(3), {});
  driver.log->run();
  StreamAdapter& adapter = *agent.log->adapter(*chip);
  // Keeps back the removal from the chip, so the join of `params` may reach the driver while an
  // entry for the same key is still in its chip.
  adapter.flagsIs(adapter.flags() | StreamAdapter::deferred | StreamAdapter::alwaysDefer);
  chip->serdesSignalParamsMapDel(Meters(1));
  agent.log->join(params);
  drain();
  ASSERT_TRUE(copyOf(params));
  EXPECT_EQ(copyOf(params)->maxLen(), Meters(3));
  // A root has no parent. Had the driver's entry for this key been taken for the copy, it would
  // stand below the chip and end at 2 instead of 3.
  EXPECT_FALSE(copyOf(params)->parent());
}

// ---- After a reconnect

// The driver's status of a PHY refers to the agent's configuration of it, whoever connects first.
TEST_F(Connected, AStatusGoesOnWithTheConfigurationThatItRefersTo) {
  Ptr<Wc40Config> const config = new Wc40Config("phy", nullptr, "", "", 3);
  agent.log->join(config);
  drain();
  Ptr<Wc40Status> const status =
      new Wc40Status("phy", Hardware::Phy::mdioClause45, copyOf(config), nullptr, 3);
  Ptr<Wc40StatusDir> const dir = new Wc40StatusDir("dir");
  Ptr<Wc40Status> const child =
      dir->phyStatusIs("phy", Hardware::Phy::mdioClause45, copyOf(config), nullptr, 3);
  // The directory and the root status have to be joined anew after each connect(), because the
  // driver's new log knows nothing of them.
  auto const joinStatus = [&] {
    driver.log->join(dir);
    driver.log->join(status);
  };
  joinStatus();
  drain();
  // The recorders are attached to the agent's copies once, before the first reconnect. They can
  // hear the changes below only if each new connection goes on with these same copies.
  auto const root = Nyx::Testing::record(copyOf(status)), below = Nyx::Testing::record(copyOf(child));

  for (bool const isDriverFirst : {true, false}) {
    connect();
    if (isDriverFirst) {
      joinStatus();
      drain();
      agent.log->join(config);
    } else {
      agent.log->join(config);
      drain();
      joinStatus();
    }
    drain();
    // The reconnect tells the same values again, and that must not look like a change. The second
    // round also needs heard() to start afresh on each call, since the first round has already
    // seen a `firmwareRev`.
    EXPECT_THAT(root->heard(), testing::IsEmpty());
    EXPECT_THAT(below->heard(), testing::IsEmpty());
    // One more than the present value, so it is a real change in both rounds; a fixed number would
    // change nothing the second time.
    for (Ptr<Wc40Status> const& each : {status, child}) each->firmwareRevIs(each->firmwareRev() + 1);
    drain();
    EXPECT_THAT(root->heard(), testing::ElementsAre("firmwareRev"));
    EXPECT_THAT(below->heard(), testing::ElementsAre("firmwareRev"));
  }
}

// The peer hears of no reference to what has left its tree.
TEST_F(Connected, AStatusGoesOnThoughItsConfigurationHasGone) {
  Ptr<Hardware::Phy::Wc40ConfigDir> const configs = new Hardware::Phy::Wc40ConfigDir("configs");
  Ptr<Wc40Config> const config = configs->phyConfigIs("phy", nullptr, "", "", 3);
  agent.log->join(configs);
  drain();
  Ptr<Wc40StatusDir> const dir = new Wc40StatusDir("dir");
  auto const child = dir->phyStatusIs("phy", Hardware::Phy::mdioClause45, copyOf(config), nullptr, 3);
  Ptr<Wc40Status> const root = new Wc40Status("phy", Hardware::Phy::mdioClause45, copyOf(config), nullptr, 3);
  std::vector<Ptr<Entity>> const statuses = {dir, root, child};
  driver.log->join(dir);
  driver.log->join(root);
  drain();
  // The driver's statuses still refer to its copy of this configuration, which now has no place in
  // the agent's tree. The reconnect therefore meets constant references that can't be resolved.
  configs->phyConfigDel("phy");
  drain();
  // Held over the reconnect, so the comparison below shows that the old objects are used again,
  // even though one argument they were made with can't be told any more.
  std::vector<Ptr<Entity>> copies;
  for (Ptr<Entity> const& status : statuses) copies.push_back(copyOf(status));
  connect();
  driver.log->join(dir);
  driver.log->join(root);
  drain();
  for (std::size_t i = 0; i < copies.size(); ++i) EXPECT_EQ(copyOf(statuses[i]), copies[i]) << i;
  EXPECT_FALSE(copyOf(root)->phyConfig());
  EXPECT_FALSE(copyOf(child)->phyConfig());
}

// The peer has removed its copy of the configuration before it hears of the status.
TEST_F(Connected, AReferenceLeadsToWhatComesBackThoughThePeerHadLostIt) {
  Ptr<Hardware::Phy::Wc40ConfigDir> const configs = new Hardware::Phy::Wc40ConfigDir("configs");
  Ptr<Wc40Config> const config = configs->phyConfigIs("phy", nullptr, "", "", 3);
  agent.log->join(configs);
  drain();
  Ptr<Wc40Status> const status = new Wc40Status("phy", Hardware::Phy::mdioClause45, config, nullptr, 3);
  agent.log->join(status);
  // The status, with its reference to `config`, is already on its way when the driver deletes its
  // copy of `config`. The driver then reads a reference to something it no longer has.
  agent.log->run();
  copyOf(configs)->phyConfigDel("phy");
  agent.log->leave(configs);
  drain();
  // The driver gets `config` anew with its directory. The status that was waiting for it has to be
  // connected with this new copy, without being told again by a change of its own.
  agent.log->join(configs);
  drain();
  ASSERT_TRUE(copyOf(config));
  EXPECT_EQ(copyOf(status)->phyConfig(), copyOf(config));
}

// The peer has still an old child in the place of the one that has waited.
TEST_F(Connected, AChildIsNotFilledWithWhatAnOldOneHeld) {
  using namespace ZezuduZeduded;
  Ptr<DedoduvMmuConfig> const notJoined = new DedoduvMmuConfig("config");
  Ptr<MmuStatusDir> const dir = new MmuStatusDir("dir");
  // What the driver's old child holds: 2. It is this number that must not turn up in a child that
  // is made later.
  dir->dedoduvMmuStatusIs("mmu", nullptr)->numXpeIs(2);
  agent.log->join(dir);
  drain();
  connect();
  // The child now refers to a configuration that is on no log, so the agent can't tell of it,
  // while the driver still has its former `mmu` from the old connection.
  dir->dedoduvMmuStatusIs("mmu", notJoined);
  agent.log->join(dir);
  drain();
  // With null instead, the child can be told. The copy is compared with the agent's own value
  // below, so it has to be right whatever a new child starts with.
  Ptr<DedoduvMmuStatus> const status = dir->dedoduvMmuStatusIs("mmu", nullptr);
  drain();
  EXPECT_EQ(copyOf(status)->numXpe(), status->numXpe());
}

// The same for a root, which the peer has let go of.
TEST_F(Connected, AReferenceLeadsToARootThatComesBackThoughThePeerHadLostIt) {
  Ptr<Fru::Gpo> const gpo = new Fru::Gpo("gpo");
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  agent.log->join(gpo);
  agent.log->join(chip);
  drain();
  // The driver drops its copy while the agent has `gpo` on the log as before. The reference that
  // is set next can then lead to nothing at the driver, and is null there.
  driver.arrivals->entityDel(copyOf(gpo));
  chip->resetIs(gpo);
  drain();
  EXPECT_FALSE(copyOf(chip)->reset());
  // Leaving and joining makes the agent tell `gpo` as a new root. The reference in `chip` was not
  // set again, so the driver itself must remember what it was to lead to.
  agent.log->leave(gpo);
  agent.log->join(gpo);
  drain();
  ASSERT_TRUE(copyOf(gpo));
  EXPECT_EQ(copyOf(chip)->reset(), copyOf(gpo));
}

// Ports have no names: each goes on with the copy that has its number.
TEST_F(Connected, UnnamedRootsAreToldApartByTheirArguments) {
  std::vector<Ptr<DedoduvPortConfig>> ports;
  for (U16 id : {1, 2, 3}) ports.push_back(new DedoduvPortConfig(DedoduvPortId(id), 0));
  for (auto const& port : ports) agent.log->join(port);
  drain();
  std::unordered_map<Ptr<DedoduvPortConfig>, Ptr<DedoduvPortConfig>> copies;
  for (auto const& port : ports) copies[port] = copyOf(port);
  connect();
  // Joined in the opposite order, 3, 2, 1, so a match by position would give port 1 the copy of
  // port 3. The count below also shows that no further copies were made.
  std::reverse(ports.begin(), ports.end());
  for (auto const& port : ports) agent.log->join(port);
  drain();
  for (auto const& port : ports) EXPECT_EQ(copyOf(port), copies[port]);
  EXPECT_EQ(driver.arrivals->entities().size(), 3u);
}

// The driver has put an entity of its own into the directory where copies arrive, with the same
// name as the one the agent joins. It must not be taken for an old copy: then the agent's state
// would be written over it, and `complete`, which is set on the driver's alone, could be lost.
TEST_F(Connected, WhatAnEndHasPutIntoItsDirectoryIsNobodysCopy) {
  Ptr<Config> const own = configFactory("sys");
  own->completeIs(true);
  driver.arrivals->entityIs(own);
  Ptr<Config> const agents = configFactory("sys");
  agent.log->join(agents);
  drain();
  EXPECT_NE(copyOf(agents), own);
  EXPECT_TRUE(own->complete());
}

// So the peer's next copy is not taken for an old one when the connection ends.
TEST_F(Connected, WhatAnEndHasMadeItsOwnIsNobodysCopy) {
  Ptr<Config> const config = configFactory("sys");
  agent.log->join(config);
  drain();
  Ptr<Config> const own = copyOf(config);
  // Takes the copy off the driver's log by hand; the join that follows makes it an entity of the
  // driver. It still has the name `sys` and still came from this peer, so nothing but this step
  // tells it from a copy that was left behind.
  own->nyxNboAttrLogSaDel(&driver.log->out());
  driver.log->join(own);
  Ptr<Config> copy;
  for (int connection : {1, 2}) {
    SCOPED_TRACE(connection);
    connect();
    agent.log->join(config);
    drain();
    EXPECT_NE(copyOf(config), own);
    // Holds the copy of the round before and puts in the present one. In the first round `last` is
    // null and nothing is compared; in the second the agent's entity must have got the same copy
    // again.
    Ptr<Config> const last = std::exchange(copy, copyOf(config));
    EXPECT_TRUE(!last || last == copy);
  }
}

// Here the connection ends first, so `own` is a copy that waits to be used again. The driver joins
// it before the agent brings its entity back, and from then on it is no longer free to be taken
// up: the agent's entity needs another copy.
TEST_F(Connected, ALeftCopyThatAnEndMakesItsOwnIsNobodysCopyAnyMore) {
  Ptr<Config> const config = configFactory("sys");
  agent.log->join(config);
  drain();
  Ptr<Config> const own = copyOf(config);
  connect();
  driver.log->join(own);
  agent.log->join(config);
  drain();
  ASSERT_TRUE(copyOf(config));
  EXPECT_NE(copyOf(config), own);
}

// Two drivers report into one directory of the agent.
struct Drivers : testing::Test {
  // One connection: `here` is the log at the agent, `there` the one at the driver. Giving both up
  // ends the connection, which is what assigning `{}` or leaving the scope does below.
  struct Driver {
    Ptr<AttrLog> here, there;
    Ptr<Entity> status;
  };
  // The default status is made anew for each call, with the same name `sys` each time. The name of
  // the entity can't tell two drivers apart then, so that is left to `peerName`. The drain makes
  // sure that the copy is there on return.
  Driver connected(Name const& name, Ptr<Entity> const& status = configFactory("sys")) {
    Driver driver{new AttrLog(arrivals, {.peerName = name}), new AttrLog, status};
    AttrLog::connect(driver.here, driver.there);
    driver.there->join(driver.status);
    drain(driver);
    return driver;
  }
  static void drain(Driver& driver) { Nyx::Testing::drain(driver.here, driver.there); }
  // Needs a connection that has been drained and brings one root, as connected() does; on an empty
  // log there is no front to take.
  static Entity* copy(Driver const& driver) { return driver.here->entities().front(); }

  Ptr<Dir> const arrivals = new Dir;
};

// Both connections end, and the two copies are left in the shared directory under the same name.
// Each driver has to find the one it had by its peer name.
TEST_F(Drivers, FindTheirOwnCopiesWhenBothStartAgain) {
  Ptr<Entity> first, second;
  {
    Driver const a = connected("a"), b = connected("b");
    first = copy(a), second = copy(b);
  }
  // In the opposite order to the first time, so handing out the old copies by their order of
  // arrival would swap them.
  Driver const b = connected("b"), a = connected("a");
  EXPECT_EQ(copy(a), first);
  EXPECT_EQ(copy(b), second);
  EXPECT_EQ(arrivals->entities().size(), 2u);
}

// Only one that has a name is known again while its old connection lasts.
TEST_F(Drivers, LeaveOneCopyWhenTheyConnectBeforeTheOldConnectionEnds) {
  for (Name const& name : {Name("a"), Name()}) {
    Driver old = connected(name);
    Ptr<Entity> const first = copy(old);
    Driver const next = connected(name);
    // With a name, the new connection takes over the copy at once and the old log is broken off.
    // Without one, the two may be different drivers, so the old log goes on and the new one gets a
    // copy of its own.
    EXPECT_EQ(copy(next) == first.get(), !name.empty());
    EXPECT_EQ(old.here->isBroken(), !name.empty());
    // When the old connection ends, one copy is left in either case: the shared one, or, without
    // names, that of `next`, which has brought the same tree again.
    old = {};
    EXPECT_THAT(arrivals->entities(), testing::ElementsAre(Ptr<Entity>(copy(next))));
    arrivals->entityDel(copy(next));
  }
}

// Ports have no names, so their numbers tell them apart.
TEST_F(Drivers, LeaveUnnamedTreesThatTheNextConnectionHasNotBroughtAgain) {
  Driver old = connected({}, new DedoduvPortConfig(DedoduvPortId(1), 0));
  Driver const next = connected({}, new DedoduvPortConfig(DedoduvPortId(2), 0));
  // The old connection ends, but `next` has brought port 2 and not port 1. Port 1 therefore has no
  // successor and stays, so two are left.
  old = {};
  EXPECT_EQ(arrivals->entities().size(), 2u);
}

// As after a change of its own process: a driver that carries out what it is told has to know whether it
// could.
TEST_F(Connected, AReactorHearsThatItsOwnChangeHasFailed) {
  struct Hardware : DedoduvConfig::Notifiee {
    void onHwRev() override {
      if (notifier()->hwRev() == "none") throw std::string("no such revision");
    }
    void onUnit() override { throw std::string("no such unit"); }
    // Lets the error out to whoever made the change, instead of ending it at the reactor. The
    // other `onNotificationException` overrides in these tests do the same.
    void onNotificationException(Nyx::AttributeId) override { throw; }
  };
  struct Driver : DedoduvConfig::Notifiee {
    void onHwRev() override {
      if (!change) return;
      try {
        // The change is taken out before it is carried out. One of the cases sets `hwRev` from
        // within onHwRev(), which notifies this reactor again; it then finds nothing to do and
        // returns, where it would otherwise start over.
        std::exchange(change, {})();
      } catch (std::string const& error) {
        heard = error;
      }
    }
    std::function<void()> change;
    std::string heard;
  };
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip"), other = new DedoduvConfig("other");
  agent.log->join(chip);
  drain();
  Ptr<DedoduvConfig> const copy = copyOf(chip);
  auto const hardware = Nyx::Testing::watch<Hardware>(copy),
             otherHardware = Nyx::Testing::watch<Hardware>(other);
  auto const reactor = Nyx::Testing::watch<Driver>(copy);
  // A change can fail at another entity, at another attribute of the same one, at the very
  // attribute that is being told, or after the reactor has moved to another entity. `heard` is not
  // cleared between them, but the expected errors alternate, so an old one can't pass for a new
  // one.
  struct {
    std::function<void()> change;
    char const* error;
  } const cases[] = {
      {[&] { other->hwRevIs("none"); }, "no such revision"},
      {[&] { copy->unitIs(7); }, "no such unit"},
      {[&] { copy->hwRevIs("none"); }, "no such revision"},
      {[&] { reactor->notifierIs(other), copy->unitIs(8); }, "no such unit"},
  };
  for (auto const& [change, error] : cases) {
    reactor->change = change;
    // One more letter each time, so the value differs from the present one and the driver is
    // notified in each case.
    chip->hwRevIs(chip->hwRev().str() + "B");
    drain();
    EXPECT_EQ(reactor->heard, error);
  }
}

TEST_F(Connected, AnErrorOfAReactorIsNoRefusalThoughAnotherReactorLetsTheLogRun) {
  struct Thrower : DedoduvConfig::Notifiee {
    void onHwRev() override { throw Nyx::RangeException("no such revision"); }
    void onNotificationException(Nyx::AttributeId) override { throw; }
  };
  struct Runner : DedoduvConfig::Notifiee {
    explicit Runner(AttrLog& log) : log(log) {}
    // Runs the driver's log from within a notification. The change of `hwRev` is applied in there
    // and Thrower's error comes out of this inner run, which is where it has to be caught.
    void onUnit() override { EXPECT_THROW(log.run(), Nyx::RangeException); }
    AttrLog& log;
  };
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  agent.log->join(chip);
  drain();
  Ptr<DedoduvConfig> const copy = copyOf(chip);
  auto const thrower = Nyx::Testing::watch<Thrower>(copy);
  auto const runner = Nyx::Testing::watch<Runner>(copy, *driver.log);
  chip->hwRevIs("B");
  // Nothing has been read by the driver yet: the change waits for Runner, who is set off by the
  // next line.
  agent.log->run();
  copy->unitIs(7);
  // RangeException is thrown by a reactor, after the entity has taken the value. The log must not
  // read it as a refusal by the entity and put the old value back.
  EXPECT_EQ(copy->hwRev(), "B");
}

// One record, the end of a transfer, removes all ports.
TEST_F(Connected, AnErrorThatAReactorLetsOutComesOutOnceAllIsApplied) {
  struct Thrower : DedoduvConfig::Notifiee {
    void onDedoduvPortConfig(DedoduvPortId) override { throw 1; }
    void onNotificationException(Nyx::AttributeId) override { throw; }
  };
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  for (U16 port : {1, 2, 3}) chip->dedoduvPortConfigIs(DedoduvPortId(port), 0);
  agent.log->join(chip);
  drain();
  Ptr<DedoduvConfig> const copy = copyOf(chip);
  connect();
  auto const thrower = Nyx::Testing::watch<Thrower>(copy);
  // Done before the chip is joined to the new log, so no removal is told one by one. The driver
  // still has three ports from the old connection and finds out by what the new transfer lacks.
  chip->dedoduvPortConfigDelAll();
  agent.log->join(chip);
  agent.log->run();
  // Thrower fails at each port, and yet the ports must all be gone when an error comes out. The
  // drain at the end shows that the log can go on after it.
  EXPECT_THROW(driver.log->run(), int);
  EXPECT_EQ(copy->dedoduvPortConfig().count(), 0u);
  drain();
}

TEST_F(Connected, AReactorMayLetOutAnErrorWithTheLastReferenceToACopy) {
  struct Ender : DedoduvConfig::Notifiee {
    explicit Ender(Dir& arrivals) : arrivals(arrivals) {}
    void onUnit() override {
      arrivals.entityDel(notifier());
      throw 1;
    }
    void onNotificationException(Nyx::AttributeId) override { throw; }
    Dir& arrivals;
  };
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  agent.log->join(chip);
  drain();
  // The copy is not held by a variable here, so the directory's reference is the last lasting one.
  // Once the reactor has deleted it there, nothing but the log that is at work may keep the copy
  // alive until the error is out.
  auto const ender = Nyx::Testing::watch<Ender>(copyOf(chip), *driver.arrivals);
  chip->unitIs(7);
  EXPECT_THROW(driver.log->run(), int);
  // The reactor doesn't keep what it watches alive: its notifier is null once the copy has ended.
  EXPECT_EQ(ender->notifier(), nullptr);
  drain();
}

TEST_F(Drivers, EndThoughAReactorThrows) {
  struct Thrower : Dir::NotifieeConst {
    void onEntity(Ptr<Entity> const& entity) override {
      // Throws when an entity is removed, not when one arrives, so connecting works and each end
      // of a connection meets the error.
      if (!notifier()->has(*entity)) throw 1;
    }
    void onNotificationException(Nyx::AttributeId) override { throw; }
  };
  auto const thrower = Nyx::Testing::watch<Thrower>(arrivals);
  Driver old = connected({}), next = connected({});
  // The copy of `old` is removed here, as `next` has brought the same tree. The reactor's error
  // must not come out of this end, nor keep the copy in the directory.
  old = {};
  EXPECT_THAT(arrivals->entities(), testing::ElementsAre(Ptr<Entity>(copy(next))));
  // A direct removal does let the error out to the caller, but the entity is gone all the same:
  // the last connection finds the directory empty and leaves one copy in it.
  EXPECT_THROW(arrivals->entityDel(copy(next)), int);
  Driver const last = connected({});
  EXPECT_THAT(arrivals->entities(), testing::ElementsAre(Ptr<Entity>(copy(last))));
}

TEST_F(Connected, WhatAPeerHasSaidArrivesThoughItHasEnded) {
  struct Listener : Config::Notifiee {
    explicit Listener(End& peer) : peer(peer) {}
    // Ends the agent's log while the driver is still at work on what that log has told.
    void onComplete() override { peer.log = nullptr; }
    End& peer;
  };
  Ptr<Config> const config = configFactory("sys");
  agent.log->join(config);
  drain();
  Ptr<Config> const copy = copyOf(config);
  auto const listener = Nyx::Testing::watch<Listener>(copy, agent);
  // Both changes are made before the driver reads. Handling the first ends the agent's log, and
  // the second must still be applied.
  config->completeIs(true);
  config->fruNameIs("last");
  driver.log->run();
  EXPECT_EQ(copy->fruName(), "last");
  // A log whose peer has ended can't be given another one; a new connection needs a new log.
  EXPECT_THROW(AttrLog::connect(new AttrLog, driver.log), Nyx::RangeException);
}

// The driver allows no current above 7, whoever sets it.
TEST_F(Connected, WhatAReactorMakesOfTheArgumentsOfAnOldCopyIsTold) {
  struct Limit : DedoduvSerdesConfig::Notifiee {
    void onPreDriverCurrent() override {
      // Setting 7 notifies this reactor once more, but 7 is not above 7, so it stops there.
      if (notifier()->preDriverCurrent() > 7) notifier()->preDriverCurrentIs(7);
    }
  };
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  auto const lane = chip->serdesConfigIs({1, 1}, 0, 0, false, false, 0, 5, 0, 0, 0, false, 0, 0, 0, 0);
  agent.log->join(chip);
  drain();
  Ptr<DedoduvConfig> const copy = copyOf(chip);
  auto const limit = Nyx::Testing::watch<Limit>(copyOf(lane));
  // The old copy is taken up again in two ways: after a leave and join on the same log, and on a
  // new one.
  for (bool const isNewLog : {false, true}) {
    SCOPED_TRACE(isNewLog);
    if (isNewLog)
      connect();
    else
      agent.log->leave(chip);
    drain();
    // Set while the chip is off the log, so the 9 arrives with the arguments of the lane and not
    // as a change. The reactor makes 7 of it while the copy is being brought up to date, and the
    // agent must hear of that; otherwise it would go on with 9.
    lane->preDriverCurrentIs(9);
    agent.log->join(chip);
    drain();
    EXPECT_EQ(copyOf(lane), limit->notifier());
    EXPECT_EQ(copyOf(lane)->preDriverCurrent(), 7);
    EXPECT_EQ(lane->preDriverCurrent(), 7);
  }
}

// The driver takes no lane with a current above 7.
TEST_F(Connected, AChildThatAReactorRemovesForItsNewArgumentsIsGone) {
  struct Limit : DedoduvSerdesConfig::Notifiee {
    void onPreDriverCurrent() override {
      // Deletes the very lane whose notification is running, while the log is still bringing it up
      // to date.
      if (notifier()->preDriverCurrent() > 7) chip->serdesConfigDel({1, 1});
    }
    Ptr<DedoduvConfig> chip;
  };
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  auto const lane = chip->serdesConfigIs({1, 1}, 0, 0, false, false, 0, 5, 0, 0, 0, false, 0, 0, 0, 0);
  agent.log->join(chip);
  drain();
  auto const limit = Nyx::Testing::watch<Limit>(copyOf(lane));
  // Set before the chip comes back, as the reactor needs it then. It also keeps the driver's copy
  // of the chip alive while the chip is off the log.
  limit->chip = copyOf(chip);
  agent.log->leave(chip);
  drain();
  lane->preDriverCurrentIs(9);
  agent.log->join(chip);
  drain();
  EXPECT_FALSE(limit->chip->serdesConfig({1, 1}));
  // The removal has to get back to the agent too, though it happened while the agent's own word
  // about the lane was being applied.
  EXPECT_FALSE(chip->serdesConfig({1, 1}));
}

// ---- Children that are filled before anybody hears of them

TEST_F(Connected, ChildrenArriveWithWhatTheyHold) {
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  agent.log->join(chip);
  drain();
  StreamAdapter& adapter = *agent.log->adapter(*chip);
  Ptr<Nyx::NboAttrLog::Out> const out = &agent.log->out();
  // Each `make` brings about a port that holds `here`, though the value was set at a time when
  // nobody could be told of it as a change.
  struct {
    char const* what;
    std::function<void(DedoduvPortId)> make;
  } const cases[] = {
      {"filled, then told of",
       [&](DedoduvPortId id) {
         chip->newDedoduvPortConfig(id, 0)->intfNameIs("here");
         chip->dedoduvPortConfigNotify(id);
       }},
      {"in the place of another",
       [&](DedoduvPortId id) {
         chip->dedoduvPortConfigIs(id, 0)->intfNameIs("old");
         chip->newDedoduvPortConfig(id, 0)->intfNameIs("here");
         chip->dedoduvPortConfigNotify(id);
       }},
      {"made while its parent was mute",
       [&](DedoduvPortId id) {
         // The flags are put back as they were, so muting lasts for the making of the port and no
         // longer. The notification afterwards is what brings the port and its value to the
         // driver.
         U32 const flags = adapter.flags();
         adapter.flagsIs(flags | StreamAdapter::mutedByOwner);
         chip->dedoduvPortConfigIs(id, 0)->intfNameIs("here");
         adapter.flagsIs(flags);
         chip->dedoduvPortConfigNotify(id);
       }},
      {"taken off the log and put back",
       [&](DedoduvPortId id) {
         Ptr<DedoduvPortConfig> const port = chip->dedoduvPortConfigIs(id, 0);
         drain();
         // The driver has the port already, with no value. The name is set while the port is off
         // the log, so putting it back has to tell its state and not just go on with later
         // changes.
         port->nyxNboAttrLogSaDel(out);
         port->intfNameIs("here");
         port->nyxNboAttrLogSaIs(0, 1, out, nullptr);
       }},
  };
  U16 id = 0;
  for (auto const& [what, make] : cases) {
    DedoduvPortId const port(++id);
    make(port);
    drain();
    ASSERT_TRUE(copyOf(chip)->dedoduvPortConfig(port)) << what;
    EXPECT_EQ(copyOf(chip)->dedoduvPortConfig(port)->intfName(), "here") << what;
    // A later change shows that the port is on the log for good and was not just told of once.
    chip->dedoduvPortConfig(port)->intfNameIs("changed");
    drain();
    EXPECT_EQ(copyOf(chip)->dedoduvPortConfig(port)->intfName(), "changed") << what;
  }
}

// The peer leaves a present one as it is.
TEST_F(Connected, AChildWithoutAttributesArrivesInThePlaceOfAnother) {
  using Units::Meters;
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  agent.log->join(chip);
  for (double const most : {2, 3}) {
    // The second round makes an entry in the place of the first, for the same key. It has nothing
    // but its arguments, so if the driver kept its present entry, 2 would stay where 3 is
    // expected.
    chip->newSerdesSignalParamsMap(Meters(1), Meters(most), {});
    chip->serdesSignalParamsMapNotify(Meters(1));
    drain();
    EXPECT_EQ(copyOf(chip)->serdesSignalParamsMap(Meters(1))->maxLen(), Meters(most));
  }
}

// What refers to the old one must not lead to the new one, which looks the same.
TEST_F(Connected, AChildThatIsMadeInThePlaceOfAnotherIsAnotherOne) {
  using Units::Meters;
  Ptr<DedoduvConfig> chip;
  DedoduvPortId const port(1);
  // The lambdas take `chip` by reference, so they work on the chip that each round makes anew.
  struct {
    char const* what;
    std::function<Ptr<Entity>()> make;
    std::function<void()> tell;
  } const kinds[] = {
      {"plain", [&] { return chip->newDedoduvPortConfig(port, 0); },
       [&] { chip->dedoduvPortConfigNotify(port); }},
      {"boxed", [&] { return chip->newSerdesSignalParamsMap(Meters(1), Meters(2), {}); },
       [&] { chip->serdesSignalParamsMapNotify(Meters(1)); }},
  };
  enum Told { atOnce, later, never };
  for (auto const& [what, make, tell] : kinds)
    for (std::size_t const capacity : {1, 100000})
      for (bool const isArriving : {false, true})
        for (Told const told : {atOnce, later, never}) {
          SCOPED_TRACE(testing::Message() << what << ' ' << capacity << ' ' << isArriving << ' ' << told);
          connect({.capacity = capacity});
          chip = new DedoduvConfig("chip");
          Ptr<Inventory::Bcm10GBaseTPhy> const phy = new Inventory::Bcm10GBaseTPhy("phy", 1);
          Ptr<Entity> const old = make();
          phy->xcvrSlotIs(old);
          agent.log->join(chip);
          agent.log->join(phy);
          while (!copyOf(old)) agent.log->run(), driver.log->run();
          // The loop above stops as soon as the driver has the old child. With `isArriving` the
          // rest of the transfer may still be under way when the child is replaced.
          if (!isArriving) drain();
          Ptr<Entity> const copyOfOld = copyOf(old);

          Ptr<Entity> const present = make();
          // `never` is a case of its own: nobody is told of the new child, and it still has to
          // arrive in the place of the old one.
          if (told == atOnce) tell();
          drain();
          if (told == later) tell();
          drain();
          Ptr<Entity> const copy = copyOf(present);
          ASSERT_TRUE(copy);
          EXPECT_EQ(copy->parent(), copyOf(chip));
          EXPECT_NE(copy, copyOfOld);
          // The old copy must be out of the tree and not be reused for the new child. The phy
          // still refers to the old child, so its copy must not lead to the new one either.
          EXPECT_FALSE(copyOfOld->parent());
          EXPECT_NE(copyOf(phy)->xcvrSlot(), copy);
        }
}

// ---- The authority for its own entities

TEST_F(Connected, AnAuthorityGivesItsOwnStateBack) {
  connect({.isAuthority = true});
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  chip->unitIs(7);
  chip->hwRevIs("B1");
  auto const port = chip->dedoduvPortConfigIs(DedoduvPortId(1), 2);
  port->intfNameIs("Ethernet1");
  auto const lane = chip->serdesConfigIs({1, 1}, 0, 0, false, false, 0, 5, 0, 0, 0, false, 0, 0, 0, 0);
  chip->dedoduvPortLedConfigIs("led", DedoduvPortId(1), DedoduvPortId(1), DedoduvPortId(1));
  chip->dedoduvTempSensorConfigIs(Hardware::SensorId(1), nullptr);
  agent.log->join(chip);
  drain();
  Ptr<DedoduvConfig> const copy = copyOf(chip);
  std::string const before = treeText(std::vector{chip}, Nyx::placeInTree);

  // The agent never hears of these.
  Ptr<Fru::Gpo> const gpo = new Fru::Gpo("gpo");
  Ptr<Wc40Config> const phy = new Wc40Config("phy", nullptr, "", "", 3);
  Ptr<TempSensorConfig> const temperature = new TempSensorConfig("temperature");
  // Each of these changes the driver's copy in some way that the authority has not asked for:
  // values, children made, deleted or replaced, and references to entities that the agent can't
  // resolve.
  std::function<void()> const writes[] = {
      [&] { copy->unitIs(8); },
      [&] { copy->hwRevIs("C"); },
      [&] {
        copy->serdesConfig({1, 1})->preDriverCurrentIs(6);
      },
      [&] { copy->dedoduvPortConfigIs(DedoduvPortId(2), 3)->intfNameIs("new"); },
      [&] { copy->dedoduvPortConfigDel(DedoduvPortId(1)); },
      [&] {
        copy->dedoduvPortConfigDel(DedoduvPortId(1));
        // The port is back under the same number but made with 9 instead of 2, so it is not enough
        // to see that a port 1 exists.
        copy->dedoduvPortConfigIs(DedoduvPortId(1), 9)->intfNameIs("other");
      },
      [&] { copy->resetIs(gpo); },
      [&] { copy->dedoduvPortLedConfig("led")->ledColorGposIs("red", gpo); },
      [&] { copy->dedoduvPortConfig(DedoduvPortId(1))->phyConfigIs(phy); },
      [&] { copy->dedoduvTempSensorConfigIs(Hardware::SensorId(2), temperature); },
      [&] {
        copy->dedoduvTempSensorConfigDel(Hardware::SensorId(1));
        copy->dedoduvTempSensorConfigIs(Hardware::SensorId(1), temperature);
      },
      [&] { driver.log->adapter(*copy)->doThis(); },
  };
  for (auto const& write : writes) {
    write();
    drain();
    // The authority's tree is the same as before and the copy is back in that state. The next
    // write depends on it: it uses port 1, which an earlier one has deleted.
    EXPECT_EQ(treeText(std::vector{chip}, Nyx::placeInTree), before);
    EXPECT_EQ(treeText(std::vector{copy}, Nyx::placeInTree), before);
  }
  Ptr<Config> const status = configFactory("sys");
  driver.log->join(status);
  status->completeIs(true);
  drain();
  EXPECT_TRUE(copyOf(status)->complete());  // the driver's own word counts
}

// The authority tells all of its tree again, and the peer deletes children there meanwhile.
TEST(Authority, GivesBackAChildWithAllThatIsBelowIt) {
  using Hardware::Phy::mdioClause45;
  // The number of turns decides how much of the retelling the driver has read when it deletes,
  // from nothing at 0 turns onwards. The small log and messages spread the tree over several
  // turns.
  for (int turns = 0; turns < 12; ++turns) {
    Nyx::Testing::TwoEnds ends({.capacity = 100, .maxMessageSize = 100, .isAuthority = true});
    Ptr<Hardware::Phy::Bcm84740StatusDir> const dir = new Hardware::Phy::Bcm84740StatusDir("dir");
    for (char const* name : {"a0", "a1", "a2", "a3", "a4", "z"})
      dir->phyStatusIs(name, mdioClause45, nullptr, nullptr, 3)
          ->mode40GwcStatusIs("child", mdioClause45, nullptr, nullptr, 3)
          ->tenGBaseTDebugStateIs("below");
    ends.agent->join(dir);
    ends.drain();
    ends.agent->adapter(*dir)->doThis();
    for (int i = 0; i < turns; ++i) ends.agent->run(), ends.driver->run();
    // Deletes a child of each phy and with it what is below, while the loop goes over the phys
    // themselves, whose collection stays as it is.
    for (auto const& [name, phy] : ends.copyOf(dir)->phyStatus()) phy->mode40GwcStatusDel();
    ends.drain();
    EXPECT_EQ(mirroredText(ends.copyOf(dir)), mirroredText(dir)) << turns;
  }
}

// The authority has told of the child again before it hears that the peer has deleted that.
TEST(Authority, GivesBackAChildWhileWhatThatRefersToComesAndGoes) {
  Ptr<Dir> const arrivals = new Dir;
  Ptr<AttrLog> const authority = new AttrLog({}, {.isAuthority = true}),
                     peer = new AttrLog(arrivals, {.isDeferred = true, .alwaysDefer = true});
  AttrLog::connect(authority, peer);
  Ptr<Interface::EthPhyIntfStatus> const port = new Interface::EthPhyIntfStatus("Ethernet1");
  Ptr<Wc40StatusDir> const dir = new Wc40StatusDir("dir");
  dir->phyStatusIs("phy", Hardware::Phy::mdioClause45, nullptr, port, 3)->anegDebugStateIs("below");
  authority->join(port);
  authority->join(dir);
  Nyx::Testing::drain(authority, peer);
  // The status refers to `port`, so its return makes the authority tell of the status again. This
  // is sent but not read when the peer deletes the status, and then the same happens once more.
  // The deletion must not win over any of it.
  authority->leave(port);
  authority->join(port);
  authority->run();
  arrivals->entity<Wc40StatusDir>("dir")->phyStatusDel("phy");
  authority->leave(port);
  authority->join(port);
  Nyx::Testing::drain(authority, peer);
  EXPECT_EQ(mirroredText(arrivals->entity<Wc40StatusDir>("dir")), mirroredText(dir));
}

// A peer that keeps changes back for now, and one that is mute and never tells them.
constexpr U32 kSaysNothing[] = {StreamAdapter::deferred | StreamAdapter::alwaysDefer, StreamAdapter::muted};

TEST(Authority, AlsoDecidesAboutWhatThePeerHasNotTold) {
  using Units::Meters;
  for (U32 const saysNothing : kSaysNothing) {
    SCOPED_TRACE(saysNothing);
    Nyx::Testing::TwoEnds ends({.isAuthority = true});
    Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
    ends.agent->join(chip);
    ends.drain();
    Ptr<DedoduvConfig> const copy = ends.copyOf(chip);
    StreamAdapter& adapter = *ends.driver->adapter(*copy);
    // Set on the driver's adapter: the authority can't learn of the driver's entry, as far as the
    // driver has not told it.
    adapter.flagsIs(adapter.flags() | saysNothing);
    copy->serdesSignalParamsMapIs(Meters(1), Meters(2), {});
    chip->serdesSignalParamsMapIs(Meters(1), Meters(3), {});
    ends.drain();
    // The driver had already an entry for this key, ending at 2. The authority's must replace it
    // even though the authority doesn't know that there is one.
    EXPECT_EQ(copy->serdesSignalParamsMap(Meters(1))->maxLen(), Meters(3));
  }
}

TEST(Authority, RemembersLittleOfAPeerThatDoesNotRead) {
  Nyx::Testing::TwoEnds ends({.capacity = 4000, .maxMessageSize = 1000, .isAuthority = true});
  Ptr<DedoduvStatus> const status = new DedoduvStatus("chip");
  ends.agent->join(status);
  ends.drain();
  Ptr<DedoduvStatus> const copy = ends.copyOf(status);
  StreamAdapter& adapter = *ends.agent->adapter(*status);
  for (bool isWhole : {false, true}) {
    SCOPED_TRACE(isWhole);
    // The driver writes twice for each of 4999 ids and its log is not run in this loop, so answers
    // to it pile up. Remembering each write would come to nearly 10000 entries.
    for (U16 id = 1; id < 5000; ++id) {
      copy->numPortsInFabricTrunkToPeerModIs(id, 1);
      copy->dedoduvPortStatusIs(DedoduvPortId(id));
      ends.agent->run();
      if (isWhole && id == 100) adapter.doThis();  // the log is full
    }
    // Looked at before the drain, while the driver is still behind. However little is remembered,
    // the drain has to remove all that the driver has added.
    EXPECT_LE(adapter.flowOut()->changed.size() + adapter.flowOut()->owed.size(), 1001u);
    ends.drain();
    EXPECT_EQ(copy->numPortsInFabricTrunkToPeerMod().count(), 0u);
    EXPECT_EQ(copy->dedoduvPortStatus().count(), 0u);
  }
}

// What a status refers to has left the authority's tree, so it refers to nothing.
TEST(Authority, RefersToNothingThatThePeerTakesForItself) {
  Nyx::Testing::TwoEnds ends({.isAuthority = true});
  Ptr<Hardware::Phy::Wc40ConfigDir> const configs = new Hardware::Phy::Wc40ConfigDir("configs");
  Ptr<Wc40Config> const config = configs->phyConfigIs("phy", nullptr, "", "", 3);
  Ptr<Wc40Status> const status = new Wc40Status("phy", Hardware::Phy::mdioClause45, config, nullptr, 3);
  ends.agent->join(configs);
  ends.agent->join(status);
  ends.drain();
  Ptr<Wc40Config> const taken = ends.copyOf(config);
  configs->phyConfigDel("phy");
  ends.drain();
  // The copy becomes an entity of the driver. Without an authority, references would follow it
  // there; here the agent's `status` keeps its `config`, and the driver's copy of the status
  // refers to nothing.
  ends.driver->join(taken);
  ends.drain();
  EXPECT_FALSE(ends.copyOf(status)->phyConfig());
  EXPECT_EQ(status->phyConfig(), config);
}

// It cannot tell of its own one yet.
TEST(Authority, RemovesWhatThePeerMakesInThePlaceOfAChildThatWaits) {
  Nyx::Testing::TwoEnds ends({.isAuthority = true});
  Ptr<Wc40Config> const phy = new Wc40Config("phy", nullptr, "", "", 3);
  Ptr<Wc40StatusDir> const dir = new Wc40StatusDir("dir");
  dir->phyStatusIs("phy", Hardware::Phy::mdioClause45, phy, nullptr, 3);
  ends.agent->join(dir);
  ends.drain();
  Ptr<Wc40StatusDir> const copy = ends.copyOf(dir);
  // Lane 9 tells the driver's child from the authority's, which has lane 3 and waits because `phy`
  // is not joined. The driver's must go although there is nothing to put in its place yet.
  copy->phyStatusIs("phy", Hardware::Phy::mdioClause45, nullptr, nullptr, 9);
  ends.drain();
  EXPECT_FALSE(copy->phyStatus("phy"));
  ends.agent->join(phy);
  ends.drain();
  ASSERT_TRUE(copy->phyStatus("phy"));
  EXPECT_EQ(copy->phyStatus("phy")->lane(), 3);
}

// The peer has replaced what the status refers to, and gets it back before it has said so.
TEST(Authority, GivesReferencesBackThoughThePeerHasNotToldThatItLostThem) {
  using namespace ZezuduZeduded;
  // The driver puts in either a configuration of another name or a new one of the same name. The
  // second looks like what the authority has, but is another entity than the one that the driver
  // deleted.
  for (U32 const saysNothing : kSaysNothing)
    for (char const* const last : {"other", "config"}) {
      SCOPED_TRACE(last + std::to_string(saysNothing));
      Nyx::Testing::TwoEnds ends({.isAuthority = true});
      Ptr<MmuConfigDir> const dir = new MmuConfigDir("dir");
      Ptr<DedoduvMmuConfig> const config = dir->dedoduvMmuConfigIs("config");
      ends.agent->join(dir);
      ends.drain();
      Ptr<MmuConfigDir> const copy = ends.copyOf(dir);
      StreamAdapter& adapter = *ends.driver->adapter(*copy);
      adapter.flagsIs(adapter.flags() | saysNothing);
      copy->dedoduvMmuConfigDel();
      copy->dedoduvMmuConfigIs(last);
      Ptr<DedoduvMmuStatus> const status = new DedoduvMmuStatus("status", config);
      ends.agent->join(status);
      // Makes the authority tell its directory again, after the status. The driver reads the
      // reference and its target while it has still something else in that place, and must end
      // with the reference on the copy of `config`.
      ends.agent->adapter(*dir)->doThis();
      ends.drain();
      EXPECT_EQ(ends.copyOf(status)->config(), ends.copyOf(config));
    }
}

}  // namespace
