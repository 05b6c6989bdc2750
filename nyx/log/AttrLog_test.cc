/*
 * Exercises the logs from outside, mostly with two ends in one process: a test joins entities on
 * the agent's log, drains both, and compares them with the copies in the driver's directory. The
 * first tests do so through the public calls alone. The Hooks tests call the entities' and
 * adapters' own entry points, also with odd flags, null or adapters that have ended. The rest is
 * about texts that are cut off half way and about changes that cannot be sent, where callbacks end
 * the entity or the log in the middle of a call.
 */
#include "nyx/AttrLog.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "hw/Torvane.h"
#include "hw/TorvaneMountState.h"
#include "nyx/log/RecordTesting.h"
#include "nyx/log/Testing.h"
#include "phy/HwPhyDiradu.h"

using namespace Hardware::Diradu;
using Hardware::Phy::Wc40Config;
using Nyx::Ptr, Nyx::AttrLog, Nyx::StreamAdapter, Nyx::NboAttrLog::Out;

namespace {

// The fixture for tests that do with the default ends. Those that need a small capacity or a
// callback make a Nyx::Testing::TwoEnds of their own.
struct TwoEnds : testing::Test, Nyx::Testing::TwoEnds {};

TEST_F(TwoEnds, MirrorAConfiguration) {
  Ptr<Config> config = configFactory("sys");
  config->fruNameIs("Linecard3");
  auto chip = config->dedoduvConfigIs("chip/0");
  chip->unitIs(7);
  auto port = chip->dedoduvPortConfigIs(DedoduvPortId(5), 3);
  port->intfNameIs("Ethernet5");
  port->portSerdesIs(portModeEt40G)->serdesIs(DedoduvSerdesId(3, 1), true);
  agent->join(config);
  drain();

  Ptr<Config> copy = arrivals->entity<Config>("sys");
  ASSERT_TRUE(copy);
  EXPECT_EQ(copy->fruName(), "Linecard3");
  ASSERT_TRUE(copy->dedoduvConfig("chip/0"));
  EXPECT_EQ(copy->dedoduvConfig("chip/0")->unit(), 7);
  Ptr<DedoduvPortConfig> copiedPort = copy->dedoduvConfig("chip/0")->dedoduvPortConfig(DedoduvPortId(5));
  ASSERT_TRUE(copiedPort);
  EXPECT_EQ(copiedPort->intfName(), "Ethernet5");
  EXPECT_TRUE(copiedPort->portSerdes(portModeEt40G)->serdes(DedoduvSerdesId(3, 1)));

  // The two ends change different things before the same drain, so each change has to cross to the
  // other side.
  chip->dedoduvPortConfigDel(DedoduvPortId(5));
  copy->cardTypeIs("fixed");
  drain();
  EXPECT_FALSE(copy->dedoduvConfig("chip/0")->dedoduvPortConfig(DedoduvPortId(5)));
  EXPECT_EQ(config->cardType(), "fixed");
  // Leaving takes the copy out of the directory, though the original lives on here.
  agent->leave(config);
  drain();
  EXPECT_TRUE(arrivals->entities().empty());
}

// Goes through three states of the log: the root still waits for its turn, it has been sent, or a
// change to it is pending. In each of them the entities must end as soon as the test lets go of
// them.
TEST_F(TwoEnds, KeepNoEntityAlive) {
  enum { joined, sent, changed };
  for (auto const state : {joined, sent, changed}) {
    SCOPED_TRACE(state);
    Ptr<DedoduvConfig> chip = new DedoduvConfig("chip/0");
    for (U16 id : {1, 2}) chip->dedoduvPortConfigIs(DedoduvPortId(id), 3);
    agent->join(chip);
    if (state >= sent) drain();
    // Null in the first state, since nothing has been drained yet. The last check of the loop
    // allows for that.
    Ptr<DedoduvConfig> const copy = copyOf(chip);
    // 1 << 20 is 1048576 characters, four times the default capacity of 256 * 1024, so a large
    // text is pending when the entity ends.
    if (state == changed) chip->dedoduvPortConfig(DedoduvPortId(2))->intfNameIs(std::string(1 << 20, 'x'));

    auto const port = Nyx::Testing::record(chip->dedoduvPortConfig(DedoduvPortId(1)));
    chip->dedoduvPortConfigDel(DedoduvPortId(1));
    // Heard before any further run(): a log that held the port would delay this.
    EXPECT_THAT(port->heard(), testing::Contains("the end"));
    auto const ended = Nyx::Testing::record(chip);
    chip = nullptr;
    EXPECT_THAT(ended->heard(), testing::Contains("the end"));
    drain();
    EXPECT_TRUE(arrivals->entities().empty());
    // The directory and the driver's log have let go too, so the test's own pointer is the only
    // one left.
    EXPECT_EQ(copy ? copy->references() : 1, 1u);
  }
}

// What comes and goes takes no memory, nor does it keep the rest from the peer.
TEST(APeerThatHardlyReads, HearsOfWhatIsThere) {
  // With a capacity of 1, hasRoom() is true only while the output is empty: any waiting byte plus
  // 1000 exceeds it. So the sender is nearly always behind.
  Nyx::Testing::TwoEnds ends({.capacity = 1, .maxMessageSize = 1000});
  Ptr<DedoduvStatus> const status = new DedoduvStatus("chip");
  // Touches two collections, one of children and one of plain values, so both ways of keeping
  // track of changes are covered.
  auto const add = [&](U16 id) {
    status->dedoduvPortStatusIs(DedoduvPortId(id));
    status->numPortsInFabricTrunkToPeerModIs(id, id);
  };
  auto const remove = [&](U16 id) {
    status->dedoduvPortStatusDel(DedoduvPortId(id));
    status->numPortsInFabricTrunkToPeerModDel(id);
  };
  for (U16 id = 0; id < 6; ++id) add(id);
  ends.agent->join(status);
  ends.drain();
  Ptr<DedoduvStatus> const copy = ends.copyOf(status);
  remove(0);
  status->unitIs(7);
  for (U16 id = 10; id < 50000; ++id) {
    add(id), remove(id);
    // The ends run only at ids that 100 divides, so about a hundred elements have come and gone
    // between two runs.
    if (id % 100) continue;
    ends.agent->run();
    ends.driver->run();
    Nyx::FlowOut const& flow = *ends.agent->adapter(*status)->flowOut();
    // A log that noted each of these elements would have some 200 entries by now, for two
    // collections, and more with each round.
    ASSERT_LT(flow.changed.size() + flow.owed.size(), 100u);
  }
  EXPECT_EQ(copy->unit(), 7);
  // Ids 0 to 5 were there at first and 0 was removed. That leaves 1 to 5, and nothing of those
  // that only passed through.
  EXPECT_EQ(copy->dedoduvPortStatus().count(), 5u);
  EXPECT_EQ(copy->numPortsInFabricTrunkToPeerMod().count(), 5u);
}

// ---- An entity's own way to its adapters

// An adapter serves one entity for good.
static_assert(!std::is_convertible_v<StreamAdapter*, Nyx::Entity::NotifieeConst*>);

TEST_F(TwoEnds, MirrorAChildThatHasBecomeARoot) {
  Ptr<DedoduvConfig> chip = new DedoduvConfig("chip/0");
  agent->join(chip);
  drain();
  Ptr<Fru::PciHam> ham = chip->hamIs("ham", 0, 0, "", "", "", {}, {}, false);
  // Takes the entity out of its tree, so that it has no parent and join() accepts it.
  chip->hamDel();
  agent->join(ham);
  chip->bcmaccelHamIs(ham);  // waits until the peer knows it
  drain();
  ASSERT_TRUE(copyOf(ham));
  EXPECT_EQ(copyOf(chip)->bcmaccelHam(), copyOf(ham));
}

// Starts with a configuration that is already on both logs. The constructor's body runs after the
// initializers below, so config exists when it is joined, while copy can only be looked up after
// the drain.
struct Hooks : TwoEnds {
  Hooks() {
    agent->join(config);
    drain();
    copy = arrivals->entity<Config>("sys");
  }
  Ptr<Out> const agentOut = &agent->out(), driverOut = &driver->out();
  Ptr<Config> const config = configFactory("sys");
  Ptr<Config> copy;
};

TEST_F(Hooks, FindTheAdapterOnALog) {
  EXPECT_EQ(config->nyxNboAttrLogSa(agentOut), agent->adapter(*config));
  EXPECT_EQ(config->nyxNboAttrLogSa(driverOut), nullptr);
  EXPECT_EQ(config->nyxNboAttrLogSa(nullptr), nullptr);
  Ptr<AttrLog> const further = new AttrLog;
  Ptr<Out> const furtherOut = &further->out();
  // Puts the copy on a second log besides the driver's, as a relay would, so it has two adapters
  // to tell apart.
  Ptr<StreamAdapter> const onFurther = copy->nyxNboAttrLogSaIs(0, 1, furtherOut, nullptr);
  // The lookup is not symmetric: given the adapter on the further log it finds the driver's, but
  // given the driver's it finds none.
  EXPECT_EQ(copy->nyxNboAttrLogSaForMsgChannel(onFurther), driver->adapter(*copy));
  EXPECT_EQ(copy->nyxNboAttrLogSaForMsgChannel(driver->adapter(*copy)), nullptr);
  EXPECT_TRUE(copy->nyxHasAttrLogInterface());
}

// Follows one entity through the hooks alone, without join() or leave(): put on the log muted,
// unmuted, and taken off.
TEST_F(Hooks, PutAnEntityOnALogAndTakeItOff) {
  Ptr<MountState> const mount = mountStateFactory("mount");
  Ptr<StreamAdapter> const adapter =
      mount->nyxNboAttrLogSaIs(StreamAdapter::mutedByOwner | StreamAdapter::deferred, 1, agentOut, nullptr);
  drain();
  EXPECT_TRUE(adapter->flags() & StreamAdapter::deferred);
  ASSERT_TRUE(arrivals->entity<MountState>("mount"));
  mount->supportsFecIs(true);
  drain();
  // Muting holds back later changes, not the entity itself, which has arrived.
  EXPECT_FALSE(arrivals->entity<MountState>("mount")->supportsFec());

  // A second call for the same log changes the flags of the adapter that is there. The change that
  // was held back then goes out without being made again.
  EXPECT_EQ(mount->nyxNboAttrLogSaIs(0, 1, agentOut, nullptr), adapter);
  drain();
  EXPECT_TRUE(arrivals->entity<MountState>("mount")->supportsFec());

  EXPECT_EQ(mount->nyxNboAttrLogSaDel(agentOut), adapter);
  // The adapter is ended, and only the test's pointer keeps it. The calls below must bear that:
  // the second removal finds nothing, and serializing does nothing harmful.
  EXPECT_EQ(adapter->entity(), nullptr);
  EXPECT_EQ(mount->nyxNboAttrLogSaDel(agentOut), nullptr);
  adapter->doSerializeOrphan();
  drain();
  EXPECT_FALSE(arrivals->entity<MountState>("mount"));
}

// Such as those that a reactor has read while a record was being applied. One of them keeps a change back.
TEST_F(Hooks, TakeAnyFlags) {
  Ptr<Config> const other = configFactory("other");
  other->nyxNboAttrLogSaIs(StreamAdapter::reactorActive, 1, agentOut, nullptr);
  drain();
  // This is the change that the flag may keep back, so nothing is expected of it. The two after it
  // must arrive.
  other->swappableIs(true);
  other->dedoduvConfigIs("chip");
  other->completeIs(true);
  drain();
  EXPECT_TRUE(copyOf(other)->dedoduvConfig("chip"));
  EXPECT_TRUE(copyOf(other)->complete());
}

// What changes within a pass does not wait for room, so no application may set the bit of one.
TEST(AFullLog, StaysSoWhateverFlagsAnAdapterIsGiven) {
  Nyx::Testing::TwoEnds ends({.capacity = 200, .maxMessageSize = 100});
  Ptr<Config> const config = configFactory("sys");
  ends.agent->join(config);
  ends.drain();
  StreamAdapter& adapter = *ends.agent->adapter(*config);
  // Sets a bit that belongs to the sending pass from outside. If it were taken as it is, the
  // changes below would go out without asking for room.
  adapter.flagsIs(adapter.flags() | StreamAdapter::flowOutRunning);
  // Flips the value each time, so that none of the hundred calls is without a change.
  for (int i = 0; i < 100; ++i) config->completeIs(!config->complete());
  // With 100 bytes waiting, 100 + 100 still fits the capacity of 200; beyond that hasRoom() is
  // false. The bound leaves space for the record that crosses the line.
  EXPECT_LT(ends.agent->output().size(), 300u);
}

TEST_F(Hooks, KeepOneChangeBack) {
  StreamAdapter& adapter = *agent->adapter(*config);
  // The flag holds for one change of this end: complete is kept back, cardType after it goes out.
  // What the peer writes meanwhile still arrives.
  adapter.flagsIs(adapter.flags() | StreamAdapter::reactorActive);
  config->completeIs(true);
  config->cardTypeIs("fixed");
  copy->fruNameIs("Linecard3");
  drain();
  EXPECT_FALSE(copy->complete());
  EXPECT_EQ(copy->cardType(), "fixed");
  EXPECT_EQ(config->fruName(), "Linecard3");
}

TEST_F(Hooks, GiveAChildThatIsToldAgainTheFlagsOfItsOwner) {
  Ptr<DedoduvConfig> const chip = config->dedoduvConfigIs("chip");
  // Mutes the child only. Telling it again through its owner's type replaces these flags by those
  // of the owner, which is not muted, so the unit gets through.
  agent->adapter(*chip)->notificationFlagsIs(StreamAdapter::mutedByOwner);
  Config::_fwkType()->childAttrLogIs(*config->fwkType()->attribute("dedoduvConfig"), chip, agentOut);
  chip->unitIs(7);
  drain();
  EXPECT_EQ(copyOf(chip)->unit(), 7);
}

// The flags of a child may be set while a transfer of its collection is running.
TEST_F(Hooks, KeepNoChildThatAnApplicationSetsFlagsOf) {
  config->dedoduvConfigIs("chip");
  drain();
  constexpr Nyx::AttributeId kChips = 258;
  StreamAdapter& adapter = *driver->adapter(*copy);
  // Between begin and end the peer tells which children there are, and what it has not named by
  // the end is removed. Setting flags in between must not count as naming the chip.
  adapter.handleAttrTransaction(kChips, Nyx::NboAttrLog::Marker::begin);
  copy->dedoduvConfig("chip")->nyxNboAttrLogSaIs(0, 1, driverOut, nullptr);
  adapter.handleAttrTransaction(kChips, Nyx::NboAttrLog::Marker::end);
  EXPECT_FALSE(copy->dedoduvConfig("chip"));
}

TEST_F(Hooks, RefuseNull) {
  Ptr<Config> const nobody;
  // ValidPtr refuses null before the functions are entered, hence the same message from each call.
  std::function<void()> const calls[] = {
      [&] { agent->join(nobody); },
      [&] { agent->leave(nobody); },
      [&] { AttrLog::connect(agent, nullptr); },
      [&] { AttrLog::connect(nullptr, agent); },
  };
  for (auto const& call : calls)
    EXPECT_THAT(call, testing::ThrowsMessage<Nyx::RangeException>("null ValidPtr"));
  // The agent has a peer already, and a log serves only one.
  EXPECT_THROW(AttrLog::connect(agent, new AttrLog), Nyx::RangeException);
  // A directory has no parent, but it is of a type that no log can mirror.
  EXPECT_THROW(agent->join(new Nyx::Dir), Nyx::RangeException);
  EXPECT_THROW(agent->sent(1), Nyx::RangeException) << "what write() has returned for an error, say";
  // Such a notification does not say which element has changed, so nothing may be written for it.
  agent->adapter(*config)->doNotification(258);  // a collection, without a key
  EXPECT_FALSE(agent->hasOutput());
}

TEST_F(Hooks, RefuseWhatIsNoLog) {
  EXPECT_THAT([&] { config->nyxNboAttrLogSaIs(0, 1, nullptr, nullptr); },
              testing::ThrowsMessage<Nyx::RangeException>("null ValidPtr"));
  // The log lives only until the end of this statement, while the pointer keeps its Out. That one
  // then leads to no log any more.
  Ptr<Out> const ended = &Ptr(new AttrLog)->out();
  EXPECT_EQ(config->nyxNboAttrLogSa(ended), nullptr);
  EXPECT_THROW(config->nyxNboAttrLogSaIs(0, 1, ended, nullptr), Nyx::RangeException);
}

// Nobody but the log holds an adapter that is called here.
TEST(AReactor, MayEndTheAdapterThatIsCalled) {
  using Nyx::NboAttrLog::In, Nyx::NboAttrLog::Marker, Nyx::Testing::item, Nyx::Testing::items;
  struct Reactor : Config::Notifiee {
    void onDedoduvConfig(Nyx::Name) override {
      // Replaced by a call that does nothing before it runs, since one transfer may report several
      // chips and the ending should happen once.
      std::exchange(act, [] {})();
    }
    void onComplete() override { act(); }
    std::function<void()> act;
  };
  // Hands the content of an attribute straight to the adapter, without a frame, a log's run() or
  // anything else that would hold the adapter meanwhile.
  auto const tell = [](StreamAdapter& adapter, char const* attribute, std::string_view record) {
    In in(record.data(), record.data() + record.size());
    adapter.handleAttrDeserialization(Config::nyxType.attribute(attribute)->id, in);
  };
  std::function<void(StreamAdapter&)> const calls[] = {
      [&](StreamAdapter& adapter) { tell(adapter, "complete", item(true)); },
      [&](StreamAdapter& adapter) { tell(adapter, "dedoduvConfig", items("c", U64(84))); },
      [&](StreamAdapter& adapter) {
        // Nothing is told between the two markers, so the end removes chips a and b, and that
        // wakes the reactor in the middle of the call.
        for (Marker const marker : {Marker::begin, Marker::end}) adapter.handleAttrTransaction(258, marker);
      },
  };
  for (auto const& call : calls)
    for (bool const endsEntity : {false, true}) {
      Ptr<Config> config = configFactory("sys");
      for (char const* chip : {"a", "b"}) config->dedoduvConfigIs(chip);
      Ptr<AttrLog> log = new AttrLog;
      log->join(config);
      log->run();
      auto const reactor = Nyx::Testing::watch<Reactor>(config);
      // Each pointer is the only one to its object, so setting it to null ends the entity or the
      // log while the adapter is still at work.
      reactor->act = [&] { endsEntity ? void(config = nullptr) : void(log = nullptr); };
      call(*log->adapter(*config));
      // Exactly one of the two must have ended, which also shows that the reactor was called.
      EXPECT_NE(!config, !log);
    }
}

TEST_F(Hooks, OfAnAdapterThatIsHeldDoNothingOnceTheLogOrTheEntityHasEnded) {
  Ptr<DedoduvConfig> chip = dedoduvConfigFactory("chip");
  chip->dedoduvPortConfigIs(DedoduvPortId(1), 0);
  agent->join(chip);
  drain();
  // One adapter of the sending and one of the receiving end. Both outlive their entities, since
  // the test holds them.
  Ptr<StreamAdapter> const held[] = {agent->adapter(*chip), driver->adapter(*copyOf(chip))};
  chip = nullptr;
  drain();
  for (Ptr<StreamAdapter> const& adapter : held) {
    adapter->nyxInstantiateSerialize();
    adapter->doSerializeOrphan();
    // Tries the calls for each attribute of the type, whatever its kind. There is nothing to
    // compare: the test passes when none of them throws or touches what has gone.
    DedoduvConfig::nyxType.eachAttribute([&](Nyx::NyxAttr const& a) {
      for (auto const marker : {Nyx::NboAttrLog::Marker::begin, Nyx::NboAttrLog::Marker::end})
        adapter->handleAttrTransaction(a.id, marker);
      char const zeros[64]{};
      Nyx::NboAttrLog::In in(zeros, std::end(zeros));
      adapter->handleAttrDeserialization(a.id, in);
      adapter->doNotification(a.id);
    });
  }
}

// ---- Long texts

// A part of it has arrived.
struct TextUnderWay : testing::Test, Nyx::Testing::TwoEnds {
  // A text of 200 characters does not fit a message of 64, so it goes in pieces. With so little
  // capacity, one run of each end carries only a part of it.
  TextUnderWay() : Nyx::Testing::TwoEnds({.capacity = 64, .maxMessageSize = 64}) {
    agent->join(config);
    drain();
    copy = copyOf(chip);
    chip->hwRevIs(std::string(200, 'x'));
    agent->run();
    driver->run();
  }
  Ptr<Config> const config = configFactory("sys");
  Ptr<DedoduvConfig> const chip = config->dedoduvConfigIs("chip");
  Ptr<DedoduvConfig> copy;
};

// The peer keeps its copy, and its part of the text.
TEST_F(TextUnderWay, StartsAgainWhenItsEntityComesBackToTheLog) {
  Ptr<Out> const out = &agent->out();
  // Off the log and on again without a drain between, so the sender forgets how far it was while
  // the receiver still has the beginning. The text must not be appended to that.
  chip->nyxNboAttrLogSaDel(out);
  chip->nyxNboAttrLogSaIs(0, 1, out, nullptr);
  drain();
  EXPECT_EQ(copy->hwRev(), chip->hwRev());
}

// The peer may have lost its part.
TEST_F(TextUnderWay, StartsAgainWhenItsEntityIsSentAsAWhole) {
  // Makes the receiver drop its part without the sender knowing. Going on from where the sender
  // was would then yield a text without its beginning.
  driver->adapter(*copy)->handleAttrTransaction(chip->fwkType()->attribute("hwRev")->id,
                                                Nyx::NboAttrLog::Marker::abort);
  agent->adapter(*chip)->doThis();
  drain();
  EXPECT_EQ(copy->hwRev(), chip->hwRev());
}

TEST_F(TextUnderWay, GivesWayToWhatThePeerWrites) {
  // Written while the rest of the longer text is still to come. The remaining pieces must not
  // replace the newer value at either end.
  copy->hwRevIs("newer");
  drain();
  EXPECT_EQ(chip->hwRev(), "newer");
  EXPECT_EQ(copy->hwRev(), "newer");
}

// ---- Changes that are not sent

TEST(Unsent, ChangesMayEndTheEntity) {
  Ptr<MountState> mount = mountStateFactory("mount");
  AttrLog::Options options;
  // Drops the only pointer to the entity, so it ends inside its own mutator below. The read-only
  // flag is what makes the change unsent.
  options.onUnsent = [&](Nyx::Entity const&, Nyx::AttributeId) { mount = nullptr; };
  Nyx::Testing::TwoEnds ends(options);
  ends.agent->join(mount);
  ends.drain();
  StreamAdapter& adapter = *ends.agent->adapter(*mount);
  adapter.flagsIs(adapter.flags() | StreamAdapter::readOnly);
  auto const reactor = Nyx::Testing::record(mount);
  mount->supportsFecIs(true);
  EXPECT_EQ(mount, nullptr);
  // The change itself is not heard, since the entity was gone before its reactors had their turn.
  EXPECT_THAT(reactor->heard(), testing::ElementsAre("the end"));
}

TEST(Unsent, ChangesReachTheReactorsThoughTheLogEnds) {
  Ptr<MountState> const mount = mountStateFactory("mount");
  // The callback ends the log that is calling it. The entity lives on, so both reactors must still
  // hear of the change, and once each.
  Ptr<AttrLog> log = new AttrLog(nullptr, {.onUnsent = [&](auto&&...) { log = nullptr; }});
  log->join(mount);
  log->run();
  StreamAdapter& adapter = *log->adapter(*mount);
  adapter.flagsIs(adapter.flags() | StreamAdapter::readOnly);
  auto const first = Nyx::Testing::record(mount), second = Nyx::Testing::record(mount);
  mount->supportsFecIs(true);
  EXPECT_EQ(log, nullptr);
  EXPECT_THAT(first->heard(), testing::ElementsAre("supportsFec"));
  EXPECT_THAT(second->heard(), testing::ElementsAre("supportsFec"));
}

// Used as the key of an element. At 50000 it is beyond even the default maxMessageSize of 32 *
// 1024, which is 32768.
std::string const kTooLong(50000, 'k');

TEST(Unsent, ElementsMayEndWhatIsBeingSent) {
  Ptr<Config> config;
  Ptr<AttrLog> log;
  // The element is found to be too long in the middle of a pass. The callback then takes the root
  // off the log, ends the root, or ends the log.
  std::function<void()> const reactions[] = {
      [&] { log->leave(config); },
      [&] { config = nullptr; },
      [&] { log = nullptr; },
  };
  for (auto const& react : reactions) {
    int unsent = 0;
    config = configFactory("sys");
    config->dedoduvPortGroupDefaultIs(kTooLong, "value");
    log =
        new AttrLog(nullptr, {.onUnsent = [&](Nyx::Entity const&, Nyx::AttributeId) { ++unsent, react(); }});
    log->join(config);
    // Runs until there is nothing left to do. The pointer is asked first, since the last reaction
    // sets it to null within run().
    while (log && log->run()) {
    }
    EXPECT_EQ(unsent, 1);
  }
}

// Nobody but the log holds an adapter that is called here.
TEST(Unsent, ChildrenMayEndTheAdapterThatIsCalled) {
  using Hardware::Phy::Wc40ConfigDir;
  // As long as the longest record by itself, so no record that contains it can be sent.
  std::string const tooLong(Nyx::NboAttrLog::kLongestRecord, 'x');
  std::function<void(StreamAdapter&)> const calls[] = {
      [](StreamAdapter& adapter) { adapter.nyxInstantiateSerialize(); },
      [](StreamAdapter& adapter) {
        adapter.doThis();
        adapter.handleAttrFlowOut(0);
      },
  };
  for (auto const& call : calls) {
    Ptr<Wc40ConfigDir> phys = new Wc40ConfigDir("phys");
    int unsent = 0;
    Ptr<AttrLog> const log = new AttrLog(nullptr, {.onUnsent = [&](auto&&...) {
                                           // Only the second report ends the directory entity: it
                                           // has to survive phyConfigIs() so that its adapter can
                                           // be looked up for the call under test.
                                           if (++unsent == 2) phys = nullptr;
                                         }});
    log->join(phys);
    log->run();
    phys->phyConfigIs("phy", nullptr, tooLong, "", 3);
    call(*log->adapter(*phys));
    EXPECT_FALSE(phys);
  }
}

TEST(Unsent, ElementsDoNotKeepTheOthersBack) {
  Nyx::Testing::TwoEnds ends(
      {.capacity = 1024, .maxMessageSize = 256, .onUnsent = [](auto&&...) { throw 1; }});
  Ptr<Config> const config = configFactory("sys");
  config->dedoduvPortGroupDefaultIs(kTooLong, "value");
  for (int i = 0; i < 300; ++i) config->dedoduvPortGroupDefaultIs("group" + std::to_string(i), "value");
  ends.agent->join(config);
  // The callback's exception comes out of the first drain. The second one must go on where that
  // stopped and bring the 300 others.
  EXPECT_THROW(ends.drain(), int);
  ends.drain();
  EXPECT_EQ(ends.copyOf(config)->dedoduvPortGroupDefault().count(), 300u);
}

TEST(Unsent, RootsDoNotKeepTheOthersBack) {
  std::vector<Nyx::AttributeId> unsent;
  Nyx::Testing::TwoEnds ends({.onUnsent = [&](auto const&, Nyx::AttributeId id) { unsent.push_back(id); }});
  std::string const tooLong(Nyx::NboAttrLog::kLongestRecord, 'x');
  // The text is an argument that the entity is made with, so without it the root cannot arrive at
  // all. That is why 0 is reported instead of an attribute's id.
  Ptr<Wc40Config> const phy = new Wc40Config("phy", nullptr, tooLong, "", 3);
  Ptr<Config> const config = configFactory("sys");
  // Joined first, so that it stands before the other root in the queue and could hold it back.
  ends.agent->join(phy);
  ends.agent->join(config);
  ends.drain();
  EXPECT_THAT(unsent, testing::ElementsAre(0));
  EXPECT_FALSE(ends.copyOf(phy));
  EXPECT_TRUE(ends.copyOf(config));
}

}  // namespace
