// How views tell their clients of changes.
#include <gmock/gmock.h>

#include <functional>

#include "hw/Torvane.h"
#include "nyx/Nyx.h"
#include "nyx/Reflection.h"
#include "nyx/Testing.h"

namespace {

using namespace Hardware::Diradu;
using Nyx::AttributeId, Nyx::GenericIf, Nyx::Ptr;

// A client that notes what it hears, and may want to hear it later.
template <class T>
struct Client : T::GenericIf_ {
  using T::GenericIf_::GenericIf_;
  // The note is written before the reaction runs, so it remains even if the reaction throws. The
  // trailing space lets a test compare several calls as one string, in their order.
  void onAttribute(AttributeId id) override {
    heard += this->attributeString(id).str() + ' ';
    // Calling an empty std::function would throw, and most tests set none.
    if (reaction) reaction();
  }
  // Changes of a collection come with the key, noted as "dedoduvPortConfig[1] ". The reaction is
  // not run here, so one that changes a collection does not set itself off again.
  void onAttribute(AttributeId id, Ptr<GenericIf const> const& key) override {
    heard += this->attributeString(id).str() + '[' + key->strRep().str() + "] ";
  }
  void onNotificationException(AttributeId id) override {
    heard += "exception of " + this->attributeString(id).str() + ' ';
  }
  // One switch answers for every attribute, and a test can turn it while the view exists.
  bool isDeferred(AttributeId) override { return defers; }

  // Empties the notes as it returns them, so that the next check sees just what came in between.
  std::string takeHeard() { return std::exchange(heard, {}); }
  std::string heard;
  std::function<void()> reaction;
  bool defers = false;
};

struct ViewNotification : testing::Test {
  using Chip = Client<DedoduvConfig>;
  DedoduvPortId const one{1}, two{2};
  // Has to stand before the client, which is built from it.
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  // Not const like the members before it, because some tests let go of the view on purpose.
  Ptr<Chip> client = new Chip(chip);
};

TEST_F(ViewNotification, ComesFromTheBirthOfTheViewOnWhileItIsOn) {
  chip->unitIs(1);
  // Setting the value that is already there tells nobody. Adding and deleting a port are told
  // alike, by the same key.
  chip->unitIs(1);
  chip->dedoduvPortConfigIs(one, 0);
  chip->dedoduvPortConfigDel(one);
  EXPECT_EQ(client->takeHeard(), "unit dedoduvPortConfig[1] dedoduvPortConfig[1] ");
  // What changes in the meantime is not made up for later: of the values 2 and 3, just the second
  // is told.
  client->hasNotificationActiveIs(false);
  chip->unitIs(2);
  client->hasNotificationActiveIs(true);
  chip->unitIs(3);
  EXPECT_EQ(client->takeHeard(), "unit ");
}

TEST_F(ViewNotification, LeavesAViewAloneUntilItIsHeld) {
  struct Eager : Chip {
    explicit Eager(Ptr<DedoduvConfig> const& chip) : Chip(chip) {
      // No Ptr holds the view during its constructor. A temporary one made for a notification
      // would take the count from 0 to 1 and back, and so delete the object before it is complete.
      // Changes, replays and iterators must therefore do without one here.
      chip->unitIs(1);
      replay();
      for (auto port = attributeIteratorConst(attributeId("dedoduvPortConfig")); port; ++port) ++ports;
    }
    int ports = 0;
  };
  chip->dedoduvPortConfigIs(one, 0);
  Ptr<Eager> const eager = new Eager(chip);
  EXPECT_EQ(eager->references(), 1u);
  EXPECT_EQ(eager->ports, 1);
  // If the change in the constructor had been told besides the replay, this would be longer than
  // what the replay below gives.
  std::string const heardAtFirst = eager->takeHeard();
  eager->replay();
  EXPECT_EQ(eager->takeHeard(), heardAtFirst);  // nothing but the replay
  chip->unitIs(2);
  EXPECT_EQ(eager->takeHeard(), "unit ");
}

TEST_F(ViewNotification, FollowsTheViewToAnotherEntity) {
  Ptr<DedoduvConfig> const other = new DedoduvConfig("other");
  client->notifierIs(other);
  EXPECT_EQ(client->obj(), other.get());
  chip->unitIs(1);
  EXPECT_EQ(client->takeHeard(), "");
  other->unitIs(1);
  EXPECT_EQ(client->takeHeard(), "unit ");
  // An entity of another type leaves the view with no object, and it does not fall back to the one
  // it had: changes of `other` are no longer heard.
  client->notifierIs(new DedoduvPortConfig(one, 2));
  EXPECT_EQ(client->obj(), nullptr);
  other->unitIs(2);
  EXPECT_EQ(client->takeHeard(), "");
}

TEST_F(ViewNotification, GivesKeysTheConstnessOfTheView) {
  struct KeyHolder : DedoduvConfig::GenericIf_ {
    using GenericIf_::GenericIf_;
    void onAttribute(AttributeId, Ptr<GenericIf const> const& key) override { isKeyConst = key->isConst(); }
    bool isKeyConst = false;
  };
  for (bool isConst : {true, false}) {
    Ptr<KeyHolder> const holder = new KeyHolder(chip, isConst);
    // Deleting first makes the addition a real one in the second round as well, when the port is
    // still there from the first.
    chip->dedoduvPortConfigDel(one);
    chip->dedoduvPortConfigIs(one, 0);
    EXPECT_EQ(holder->isKeyConst, isConst);
  }
}

TEST_F(ViewNotification, OfWhatWasHeldBackEndsWithTheLastHolderOfTheView) {
  int told = 0;
  client->defers = true;
  // The first call replays, and the replay's first call drops the last Ptr while two rounds of
  // telling are still under way. The view has to outlast both, yet neither may go on to another
  // attribute. That is why exactly 2 calls are counted, although unit and hwRev both waited.
  client->reaction = [&] {
    ++told;
    if (told == 1) return client->replay();  // the next one comes from within this one
    client = nullptr;
  };
  chip->unitIs(1);
  chip->hwRevIs("B");
  client->handleNotification();
  EXPECT_EQ(client, nullptr);
  EXPECT_EQ(told, 2);
}

TEST_F(ViewNotification, ReachesTheNextClientWhenOneThrows) {
  Ptr<Chip> const other = new Chip(chip);
  // The exception goes to the client that threw it, as a second note, and does not come out of
  // unitIs.
  client->reaction = [] { throw std::runtime_error("no"); };
  chip->unitIs(1);
  EXPECT_EQ(client->takeHeard(), "unit exception of unit ");
  EXPECT_EQ(other->takeHeard(), "unit ");
}

TEST_F(ViewNotification, SurvivesTheEndOfTheView) {
  Ptr<Chip> other = new Chip(chip);
  // Both views end while the chip is still telling its clients, whichever is told first. The
  // second change must find neither of them.
  client->reaction = [&] {
    client = nullptr;
    other = nullptr;
  };
  chip->unitIs(1);
  chip->unitIs(2);
  EXPECT_EQ(client, nullptr);
}

TEST_F(ViewNotification, AViewMayEndWithTheEntityThatItLeaves) {
  // Holds a reference to the test's own variable, and empties it when the old entity ends.
  struct Cleaner : DedoduvConfig::Notifiee {
    explicit Cleaner(Ptr<GenericIf>& view) : view(view) {}
    void onZeroReferences() override { view = nullptr; }
    Ptr<GenericIf>& view;
  };
  Ptr<DedoduvConfig> old = new DedoduvConfig("old");
  Ptr<GenericIf> view = Nyx::NyxType::genericIf(old.get(), false);
  auto const cleaner = Nyx::Testing::watch<Cleaner>(old, view);
  // The view still keeps the old entity alive, so nothing ends yet.
  old = nullptr;
  // Leaving the entity releases it, the cleaner hears of its end and drops the last Ptr to the
  // view. All this happens inside a call on that same view, which must get through to its return.
  view->notifierIs(chip);
  EXPECT_EQ(view, nullptr);
}

TEST_F(ViewNotification, WaitsForClientsThatDefer) {
  client->defers = true;
  chip->dedoduvPortConfigIs(one, 0);
  EXPECT_EQ(client->takeHeard(), "");
  client->handleNotification();
  EXPECT_EQ(client->takeHeard(), "dedoduvPortConfig[1] ");
  // Telling uses up what waited, so a second call has nothing to say.
  client->handleNotification();
  EXPECT_EQ(client->takeHeard(), "");

  // More changes of a collection come as one.
  chip->dedoduvPortConfigIs(one, 0);
  // Hundreds of changes leave one note without a key. A client that defers must then look through
  // the whole collection, as it cannot learn which entries changed.
  for (int i = 0; i < 300; ++i) chip->dedoduvPortConfigDel(two), chip->dedoduvPortConfigIs(two, 0);
  client->handleNotification();
  EXPECT_EQ(client->takeHeard(), "dedoduvPortConfig ");
}

TEST_F(ViewNotification, KeepsWhatAClientChangesWhileItIsToldForTheNextTime) {
  client->defers = true;
  // The port is added while the view is telling of unit. It waits for the next call, so a client
  // that keeps changing things cannot hold up the current one without end.
  client->reaction = [&] { chip->dedoduvPortConfigIs(one, 0); };
  chip->unitIs(1);
  client->handleNotification();
  EXPECT_EQ(client->takeHeard(), "unit ");
  client->handleNotification();
  EXPECT_EQ(client->takeHeard(), "dedoduvPortConfig[1] ");
}

TEST_F(ViewNotification, OfWhatWasHeldBackEndsWhenTheViewLeavesTheEntity) {
  client->defers = true;
  chip->unitIs(1);
  // Leaving the entity discards what waited.
  client->objIs(nullptr);
  client->handleNotification();
  EXPECT_EQ(client->takeHeard(), "");

  client->objIs(chip.get());
  // Two attributes wait, and the first one told makes the view leave. The pattern accepts exactly
  // one name, whichever comes first, and the second call shows that the other was dropped and not
  // put off.
  client->reaction = [&] { client->objIs(nullptr); };
  chip->unitIs(2);
  chip->hwRevIs("B");
  client->handleNotification();
  client->handleNotification();
  EXPECT_THAT(client->takeHeard(), testing::MatchesRegex("[a-zA-Z]+ "));
}

TEST_F(ViewNotification, TellsOfNothingAgainThatAReplayHasToldOf) {
  client->defers = true;
  chip->unitIs(1);
  // The replay has already told of the current value, so the waiting note of unit is discarded
  // with it.
  client->replay();
  EXPECT_THAT(client->takeHeard(), testing::HasSubstr("unit "));
  client->handleNotification();
  EXPECT_EQ(client->takeHeard(), "");
}

TEST_F(ViewNotification, TellsOfAllSingleAttributesOnceSeveralWaited) {
  Ptr<DedoduvTempSensorConfig> const sensor =
      new DedoduvTempSensorConfig("sensor", Hardware::SensorId(1), nullptr);
  Ptr<Client<DedoduvTempSensorConfig>> const other = new Client<DedoduvTempSensorConfig>(sensor);
  other->defers = true;
  // With two single attributes waiting, the client is told of the unchanged ones too, such as
  // lowestReasonableTemp. It must not take a call as proof of a change.
  sensor->sensorOverrideEnableIs(true);
  sensor->sensorOverrideTempIs(Units::Celsius(1));
  other->handleNotification();
  EXPECT_THAT(other->takeHeard(),
              testing::StartsWith(
                  "lowestReasonableTemp highestReasonableTemp sensorOverrideEnable sensorOverrideTemp "));

  client->defers = true;
  chip->dedoduvPortConfigIs(one, 0);
  chip->dedoduvFabricPortConfigIs(two, 0);
  // One change of a collection keeps its key, while two of the other come without one. ledReset
  // follows although nothing here has set it.
  chip->dedoduvFabricPortConfigDel(two);
  client->handleNotification();
  std::string const heard = client->takeHeard();
  EXPECT_NE(heard.find("dedoduvPortConfig[1] dedoduvFabricPortConfig ledReset"), heard.npos) << heard;
}

TEST_F(ViewNotification, ReplaysEverythingBasesFirst) {
  Ptr<DedoduvFabricPortConfig> const port = new DedoduvFabricPortConfig(one, 2);
  Ptr<Client<DedoduvFabricPortConfig>> const other = new Client<DedoduvFabricPortConfig>(port);
  other->reaction = [&] {
    // Throws an int, so the replay may not count on std::exception. The condition holds just after
    // the first note, and the replay then goes on with portSerdes.
    if (other->heard == "intfName ") throw 1;
  };
  other->replay();
  std::string const heard = other->takeHeard();
  // The type's record lists name and portId before intfName, but the replay does not tell of them.
  EXPECT_THAT(heard, testing::StartsWith("intfName exception of intfName portSerdes "));
  EXPECT_THAT(heard, testing::HasSubstr(" unit peerUnit peerModelName peerHardwareRev driverCurrentRetry "
                                        "peerIntfName connected disabled "));
}

TEST_F(ViewNotification, IsOfAttributesThatTheViewShows) {
  Ptr<DedoduvPortConfig> const port = new DedoduvPortConfig(one, 2);
  Ptr<Client<DedoduvPortConfigBase>> const base = new Client<DedoduvPortConfigBase>(port);
  // The port is of a derived type and the view of its base, which does not show this attribute, so
  // its change is not told.
  port->xcvrLaneIs(1);
  port->intfNameIs("Et1");
  EXPECT_EQ(base->takeHeard(), "intfName ");
}

}  // namespace
