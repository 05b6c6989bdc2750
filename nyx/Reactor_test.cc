// Reactors: whom they watch, when they are told, and what they may do meanwhile.
#include <gmock/gmock.h>
#include <pthread.h>

#include <functional>

#include "hw/Torvane.h"
#include "nyx/Testing.h"
#include "phy/HwPhyDiradu.h"

namespace Nyx {
namespace {

using namespace Hardware::Diradu;
using testing::ElementsAre;
using testing::IsEmpty;
using Testing::record;
using Testing::watch;

using Events = std::vector<std::string>;

// Writes its name down when the lanes of a port mode change, and then does what it is there for.
class Actor : public DedoduvPortSerdes::Notifiee {
 public:
  Actor(Events& events, std::string name, std::function<void()> action = {})
      : events_(events), name_(name), action_(action) {}
  void onSerdes(DedoduvSerdesId) override {
    // The name goes in before the action runs, so what the action sets off is listed behind it.
    events_.push_back(name_);
    if (action_) action_();
  }
  // Returns normally, which lets the telling go on with the next reactor; an override that throws
  // ends it.
  void onNotificationException(AttributeId id) override {
    events_.push_back(name_ + " has thrown at " + std::to_string(id));
  }

 protected:
  ~Actor() override { events_.push_back(name_ + " ends"); }

 private:
  // Written to until the actor's destructor has run, so the list has to outlive the actor.
  Events& events_;
  std::string name_;
  std::function<void()> action_;
};

class Dispatch : public testing::Test {
 protected:
  // The caller has to keep the pointer: registration does not hold a reactor, and one that is let
  // go of ends at once.
  Ptr<Actor> add(std::string name, std::function<void()> action = {}) {
    return registered(Ptr(new Actor(events_, name, action)));
  }
  template <class Reactor>
  Ptr<Reactor> registered(Ptr<Reactor> reactor) {
    reactor->notifierIs(port_);
    reactor->isRegisteredNotifieeIs(true);
    return reactor;
  }
  // What the reactors do about one change.
  Events change() {
    events_.clear();
    // Flips the lane, so each call is a real change whatever the one before has left.
    port_->serdesIs(DedoduvSerdesId(), !port_->serdes(DedoduvSerdesId()));
    // Leaves events_ empty, so a test can look there for what happens after the change. When
    // serdesIs() throws, this is not reached and the events stay in events_.
    return std::exchange(events_, {});
  }

  Events events_;
  Ptr<DedoduvPortSerdes> const port_ = new DedoduvPortSerdes(portModeEt40G);
};

// ---- Binding

TEST(Binding, TellsAReactorThatIsBoundAndRegisteredInEitherOrder) {
  Ptr<DedoduvConfig> chip = new DedoduvConfig("chip"), other = new DedoduvConfig("other");
  Ptr<Testing::Recorder> reactor = new Testing::Recorder;
  reactor->notifierIs(chip);
  EXPECT_EQ(reactor->name(), "chip");
  chip->unitIs(1);
  EXPECT_THAT(reactor->heard(), IsEmpty());
  reactor->isRegisteredNotifieeIs(true);
  chip->unitIs(2);
  EXPECT_THAT(reactor->heard(), ElementsAre("unit"));

  // Unbinding leaves the registration as it is, so the next entity is heard without registering
  // again.
  reactor->notifierIs(nullptr);
  EXPECT_EQ(reactor->name(), "");
  reactor->notifierIs(other);
  chip->unitIs(3);
  EXPECT_THAT(reactor->heard(), IsEmpty());
  other->unitIs(3);
  EXPECT_THAT(reactor->heard(), ElementsAre("unit")) << "it has stayed registered";
}

TEST(Binding, KeepsTheEntityUnlessTheReactorIsWeak) {
  Ptr<DedoduvConfig> chip = new DedoduvConfig("chip");
  Ptr<Testing::Recorder> reactor = new Testing::Recorder;
  reactor->notifierIs(chip);
  EXPECT_EQ(chip->references(), 2u);
  reactor->isWeakReferenceIs(true);
  EXPECT_EQ(chip->references(), 1u);
  // Takes the count back to 2, so the 1 below shows that a reactor gives its reference back when
  // it ends.
  reactor->isWeakReferenceIs(false);
  reactor = nullptr;
  EXPECT_EQ(chip->references(), 1u);

  reactor = new Testing::Recorder;
  reactor->notifierIs(chip);
  reactor->isRegisteredNotifieeIs(true);
  // Now the reactor alone keeps the chip, and unbinding it below ends the chip.
  chip = nullptr;
  EXPECT_EQ(reactor->name(), "chip");
  reactor->notifierIs(nullptr);
  EXPECT_THAT(reactor->heard(), IsEmpty()) << "it left before the entity ended";
}

struct PortReactor : DedoduvPortConfig::Notifiee {
  int heard = 0;
  void onIntfName() override { ++heard; }
  void onXcvrLane() override { ++heard; }
};

TEST(Binding, NeedsAnEntityOfTheReactorsHierarchy) {
  Ptr<DedoduvPortConfig> port = new DedoduvPortConfig(DedoduvPortId(1), 0);
  Ptr<DedoduvConfig> chip = new DedoduvConfig("chip");
  auto const reactor = watch<PortReactor>(port);
  // Goes through Ptr<Entity> because a Ptr<DedoduvConfig> would not compile here. The misfit shows
  // at run time and also takes the reactor off the port that it watched before.
  reactor->notifierIs(Ptr<Entity>(chip));
  EXPECT_EQ(reactor->name(), "") << "it watches nothing";
  port->xcvrLaneIs(1);
  EXPECT_EQ(reactor->heard, 0);

  // A port of another kind shares the base, and what that declares.
  Ptr<DedoduvFabricPortConfig> fabricPort = new DedoduvFabricPortConfig(DedoduvPortId(2), 0);
  reactor->notifierIs(fabricPort);
  // The reactor is bound all the same and hears of what the base declares. A handler that uses
  // notifier() has to reckon with null in this case.
  EXPECT_EQ(reactor->notifier(), nullptr) << "as the kind that it is for";
  fabricPort->intfNameIs("Fabric1");
  EXPECT_EQ(reactor->heard, 1);
}

// A pointer that can never fit would unbind the reactor without a word.
template <class Reactor, class Pointer>
constexpr bool isBoundBy = requires(Reactor& reactor, Pointer const& pointer) {
  reactor.notifierIs(pointer);
};
// Pointers to a base are taken since the object behind them may fit; whether it does is decided at
// run time.
static_assert(isBoundBy<PortReactor, Ptr<DedoduvPortConfig>> && isBoundBy<PortReactor, std::nullptr_t> &&
              isBoundBy<PortReactor, Ptr<Entity const>> && isBoundBy<PortReactor, Nyx::PtrInterface*> &&
              isBoundBy<PortReactor, Ptr<DedoduvPortConfigBase>> &&
              isBoundBy<PortReactor, DedoduvFabricPortConfig const*>);
static_assert(!isBoundBy<PortReactor, Ptr<DedoduvConfig>> && !isBoundBy<PortReactor, DedoduvConfig const*> &&
              !isBoundBy<PortReactor, ValidPtr<Hardware::Phy::TscfConfig>>);

TEST(Binding, TellsAnAttributeOnlyToReactorsOfTheTypeThatDeclaresIt) {
  using namespace Hardware::Phy;
  struct Bcm84328Reactor : Bcm84328Status::Notifiee {
    int heard = 0;
    void onPmdStatus() override { ++heard; }
    void onBcmDetailsValid() override { ++heard; }
  };
  struct Bcm84740Reactor : Bcm84740Status::Notifiee {
    int heard = 0;
    void onPmdStatus() override { ++heard; }
    void onBcmDetailsValid() override { ++heard; }
  };
  Ptr<Bcm84740Status> phy = new Bcm84740Status("phy", mdioClause45, nullptr, nullptr, 0);
  auto const sibling = watch<Bcm84328Reactor>(phy);
  auto const own = watch<Bcm84740Reactor>(phy);
  // Both classes have a pmdStatus, but these are two attributes: a reactor for the sibling class
  // is not told of this one. The bcmDetailsValid set below is one attribute that reaches both.
  phy->pmdStatusIs(1);
  EXPECT_EQ(sibling->heard, 0);
  EXPECT_EQ(own->heard, 1);
  phy->bcmDetailsValidIs(true);
  EXPECT_EQ(sibling->heard, 1);
  EXPECT_EQ(own->heard, 2);
}

// ---- Telling

TEST_F(Dispatch, GoesInTheOrderOfRegistrationWithStreamAdaptersFirst) {
  struct Adapter : Actor {
    using Actor::Actor;
    bool isStreamAdapter() const override { return true; }
  };
  auto const p1 = add("p1");
  auto const s1 = registered(Ptr(new Adapter(events_, "s1")));
  auto const p2 = add("p2");
  auto const s2 = registered(Ptr(new Adapter(events_, "s2")));
  // Stream adapters go in at the front, so the latest of them comes first; the others go in at the
  // end.
  EXPECT_THAT(change(), ElementsAre("s2", "s1", "p1", "p2"));

  p1->isRegisteredNotifieeIs(false);
  EXPECT_THAT(change(), ElementsAre("s2", "s1", "p2"));
  p1->isRegisteredNotifieeIs(true);
  EXPECT_THAT(change(), ElementsAre("s2", "s1", "p2", "p1"));
  for (Ptr<Actor> const& reactor : {p2, Ptr<Actor>(s1)}) reactor->hasNotificationActiveIs(false);
  EXPECT_THAT(change(), ElementsAre("s2", "p1"));
  // Switching on puts a reactor in line anew. From s2, p1 the return of p2 makes s2, p1, p2, and
  // that of s1 then makes s1, s2, p1, p2.
  for (Ptr<Actor> const& reactor : {p2, Ptr<Actor>(s1)}) reactor->hasNotificationActiveIs(true);
  EXPECT_THAT(change(), ElementsAre("s1", "s2", "p1", "p2"));
}

TEST_F(Dispatch, SwitchingNotificationOnRegistersNobody) {
  auto const reactor = add("reactor");
  reactor->isRegisteredNotifieeIs(false);
  reactor->hasNotificationActiveIs(false);
  reactor->hasNotificationActiveIs(true);
  EXPECT_THAT(change(), IsEmpty());
}

TEST_F(Dispatch, ReachesAnyNumberOfReactors) {
  std::vector<Ptr<Actor>> reactors;
  Events names;
  for (int i = 0; i < 100; ++i) {
    reactors.push_back(add(names.emplace_back(std::to_string(i))));
    // Tells after each addition, so that every count from 1 to 100 is tried, not just the last.
    EXPECT_EQ(change(), names);
  }
}

TEST_F(Dispatch, NeedsNoMoreStackForManyReactors) {
  std::vector<Ptr<Actor>> reactors;
  for (int i = 0; i < 20'000; ++i) reactors.push_back(add("reactor"));
  pthread_attr_t smallStack;
  pthread_attr_init(&smallStack);
  // 128 KiB for 20,000 reactors is less than 7 bytes for each, so a telling that took a stack
  // frame per reactor would overflow. The size can be set only for a new thread, hence the thread.
  pthread_attr_setstacksize(&smallStack, 128 * 1024);
  auto const change = [](void* port) -> void* {
    static_cast<DedoduvPortSerdes*>(port)->serdesIs(DedoduvSerdesId(), true);
    return nullptr;
  };
  pthread_t thread;
  ASSERT_EQ(pthread_create(&thread, &smallStack, change, port_.get()), 0);
  // events_ may be read only after this, as the other thread writes to it until it ends.
  pthread_join(thread, nullptr);
  EXPECT_EQ(events_.size(), reactors.size());
}

TEST_F(Dispatch, ReachesThoseThatWereRegisteredWhenItBegan) {
  Ptr<Actor> late, leaving;
  auto const first = add("first", [&] {
    if (!late) late = add("late");
    // The reactor is still held, so it hears of the change under way although it is no longer
    // registered. A reactor that is let go of, as in the next test, does not.
    leaving->isRegisteredNotifieeIs(false);
  });
  leaving = add("leaving");
  EXPECT_THAT(change(), ElementsAre("first", "leaving"));
  EXPECT_THAT(change(), ElementsAre("first", "late"));
}

TEST_F(Dispatch, PassesOverReactorsThatNobodyHoldsAnyMore) {
  Ptr<Actor> first, doomed;
  first = add("first", [&] { doomed = nullptr; });
  doomed = add("doomed");
  auto const last = add("last", [&] { first = nullptr; });
  // doomed ends before its turn and is passed over. first has had its turn when last lets go of
  // it, so just its end is still to come.
  EXPECT_THAT(change(), ElementsAre("first", "doomed ends", "last", "first ends"));
}

TEST_F(Dispatch, LeavesOutWhomAReactorHasLetGoOfOrTakenToAnotherEntity) {
  Ptr<Actor> doomed, moved;
  Ptr<DedoduvPortSerdes> const other = new DedoduvPortSerdes(portModeEt10G);
  auto const first = add("first", [&] {
    // The change made below tells this reactor again; doomed is null by then, and that stops the
    // recursion.
    if (!doomed) return;
    doomed = nullptr;
    moved->notifierIs(other);
    port_->serdesIs(DedoduvSerdesId(0, 1), true);
  });
  doomed = add("doomed");
  moved = add("moved");
  auto const last = add("last");
  // The inner change reaches first and last, then the outer one goes on with last. Neither reaches
  // moved, which watches the other entity by now.
  EXPECT_THAT(change(), ElementsAre("first", "doomed ends", "first", "last", "last"));
}

TEST_F(Dispatch, LeavesOutAReactorThatHasLetGoOfItself) {
  Ptr<Actor> leaving;
  leaving = add("leaving", [&] {
    // Drops the last pointer while the action still runs. The change that follows must not call
    // the reactor again, so its name is expected once.
    leaving = nullptr;
    port_->serdesIs(DedoduvSerdesId(0, 1), true);
  });
  EXPECT_THAT(change(), ElementsAre("leaving", "leaving ends"));
}

TEST_F(Dispatch, LeavesOutAReactorThatIsLetGoOfForAChangeOfItsOwn) {
  Ptr<Actor> worker;
  bool isWorking = false;
  auto const manager = add("manager", [&] {
    // False for the outer change, as the manager comes first in line. In the change that the
    // worker makes, it drops the worker in the middle of that one's action.
    if (isWorking) worker = nullptr;
  });
  worker = add("worker", [&] {
    isWorking = true;
    port_->serdesIs(DedoduvSerdesId(0, 1), true);
  });
  EXPECT_THAT(change(), ElementsAre("manager", "worker", "manager", "worker ends"));
}

TEST_F(Dispatch, LetsAReactorHandOutPointersToItselfAsItEnds) {
  struct Session : Actor {
    using Actor::Actor;
    // The temporary pointer takes a reference and gives it back while the object is being
    // destroyed. That must not start a second destruction: the end is expected once.
    ~Session() override { EXPECT_EQ(Ptr<Session>(this)->name(), ""); }
  };
  Ptr<Session> session = new Session(events_, "session");
  session = nullptr;
  EXPECT_THAT(events_, ElementsAre("session ends"));
}

TEST(Reactor, IsNotToldByAnEntityThatHasEndedMeanwhile) {
  struct Ender : DedoduvConfig::Notifiee {
    void onUnit() override { *last = nullptr; }
    Ptr<DedoduvConfig>* last = nullptr;
  };
  struct Reader : DedoduvConfig::Notifiee {
    // Reads from the entity itself, so being told after its end would matter. The order of the
    // watch() calls below puts one reader before the end and one behind it.
    void onUnit() override { units.push_back(notifier()->unit()); }
    std::vector<U16> units;
  };
  Ptr<DedoduvConfig> chip = new DedoduvConfig("chip");
  auto const before = watch<Reader>(chip);
  auto const ender = watch<Ender>(chip);
  auto const behind = watch<Reader>(chip);
  ender->last = &chip;
  chip->unitIs(7);
  EXPECT_EQ(chip, nullptr);
  EXPECT_THAT(before->units, ElementsAre(7));
  EXPECT_THAT(behind->units, IsEmpty());
}

TEST(Reactor, MayLetOutAnErrorWithTheLastReferenceToItsEntity) {
  struct Ender : DedoduvConfig::Notifiee {
    void onUnit() override {
      *last = nullptr;
      throw 1;
    }
    // Throws the caught error on, which works because the call comes while that error is being
    // handled. So the int reaches the caller of unitIs(), though the entity is gone by then.
    void onNotificationException(AttributeId) override { throw; }
    Ptr<DedoduvConfig>* last = nullptr;
  };
  Ptr<DedoduvConfig> chip = new DedoduvConfig("chip");
  auto const ender = watch<Ender>(chip);
  ender->last = &chip;
  EXPECT_THROW(chip->unitIs(7), int);
  EXPECT_EQ(chip, nullptr);
}

TEST_F(Dispatch, LetsAReactorEndItselfOrGoToAnotherEntity) {
  Ptr<Actor> ending, moving;
  Ptr<DedoduvPortSerdes> const other = new DedoduvPortSerdes(portModeEt10G);
  ending = add("ending", [&] { ending = nullptr; });
  // The reactor stays registered while it moves, so the other entity's change below reaches it.
  moving = add("moving", [&] { moving->notifierIs(other); });
  auto const last = add("last");
  EXPECT_THAT(change(), ElementsAre("ending", "ending ends", "moving", "last"));
  EXPECT_THAT(change(), ElementsAre("last"));
  other->serdesIs(DedoduvSerdesId(), true);
  EXPECT_THAT(events_, ElementsAre("moving"));
}

TEST_F(Dispatch, OfAChangeMadeByAReactorComesInBetween) {
  // The inner change calls this action again, but the lane is true by then. Setting it once more
  // is no change and tells nobody, so the recursion ends and the version is 2.
  auto const first = add("first", [&] { port_->serdesIs(DedoduvSerdesId(0, 1), true); });
  auto const second = add("second");
  EXPECT_THAT(change(), ElementsAre("first", "first", "second", "second"));
  EXPECT_EQ(port_->version(), 2u);
}

TEST_F(Dispatch, GoesOnWhenAReactorThrows) {
  // Throws a plain string pointer, as the telling must cope with errors of any type.
  auto const thrower = add("thrower", [] { throw "anything"; });
  auto const other = add("other");
  EXPECT_THAT(change(), ElementsAre("thrower", "thrower has thrown at 259", "other"));
  // An error in a reactor does not undo the change: the value stands and is counted once.
  EXPECT_TRUE(port_->serdes(DedoduvSerdesId()));
  EXPECT_EQ(port_->version(), 1u);
}

TEST_F(Dispatch, EndsWithTheErrorOfAReactorThatThrowsWhenToldOfItsException) {
  struct Thrower : Actor {
    using Actor::Actor;
    void onNotificationException(AttributeId) override { throw std::runtime_error("enough"); }
  };
  Ptr<Actor> doomed;
  auto const thrower = registered(Ptr(new Thrower(events_, "thrower", [&] {
    doomed = nullptr;
    throw "anything";
  })));
  doomed = add("doomed");
  auto const last = add("last");
  EXPECT_THROW(change(), std::runtime_error);
  // last is not told, since the second error ends the telling. The list is still in events_
  // because change() was left before it could empty it.
  EXPECT_THAT(events_, ElementsAre("thrower", "doomed ends"));
  EXPECT_EQ(port_->version(), 1u);
  // The one reference is the test's own pointer; a higher count would mean that the broken-off
  // telling still holds the reactor.
  EXPECT_EQ(thrower->references(), 1u);
  EXPECT_EQ(last->references(), 1u);
}

TEST_F(Dispatch, PassesOverReactorsThatAreNotWhole) {
  // Changes the entity as it comes and goes.
  struct Busy : Actor {
    Busy(Events& events, DedoduvPortSerdes& port) : Actor(events, "busy"), port(port) {
      notifierIs(&port);
      isRegisteredNotifieeIs(true);
      // Registered already, but no Ptr holds the object yet, so this change must pass it over.
      port.serdesIs(DedoduvSerdesId(0, 1), true);
    }
    ~Busy() override {
      // Binds again even if the test has unbound the reactor; as it is still registered, it would
      // be in line for the change below. Just other may hear of that one.
      notifierIs(&port);
      // Also takes back the lane that the constructor has set, so the next round's constructor
      // makes a real change again.
      port.serdesDel(DedoduvSerdesId(0, 1));
    }
    DedoduvPortSerdes& port;
  };
  auto const other = add("other");
  for (bool const isBound : {true, false}) {
    Ptr<Busy> busy = new Busy(events_, *port_);
    EXPECT_THAT(change(), ElementsAre("other", "busy"));
    // One round ends a reactor that is still bound, the other one that binds anew in its
    // destructor.
    if (!isBound) busy->notifierIs(nullptr);
    busy = nullptr;
    EXPECT_THAT(events_, ElementsAre("other", "busy ends"));
  }
}

TEST(ZeroReferences, AreToldOnceToEachReactorEvenIfSomeThrow) {
  struct Thrower : DedoduvConfig::Notifiee {
    AttributeId thrownAt = 0;
    void onZeroReferences() override { throw 1; }
    void onNotificationException(AttributeId id) override { thrownAt = id; }
  };
  Ptr<DedoduvConfig> chip = new DedoduvConfig("chip");
  // Comes before there are reactors, so the one telling expected below belongs to the change back
  // to false.
  chip->zeroReferencesIs(true);
  auto const thrower = watch<Thrower>(chip);
  // Watches after the thrower, so it hears of the end only if the telling goes on past the error.
  auto const reactor = record(chip);
  chip->zeroReferencesIs(false);
  EXPECT_EQ(thrower->thrownAt, 5u);
  EXPECT_THAT(reactor->heard(), ElementsAre("the end"));
}

}  // namespace
}  // namespace Nyx
