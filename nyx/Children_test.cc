// Owned entities: created, created again, replaced, let go, and what happens when their owner ends.
#include <gmock/gmock.h>

#include <functional>

#include "hw/Torvane.h"
#include "inventory/InvDiradu.h"
#include "nyx/Mutators.h"
#include "nyx/Tables.h"
#include "nyx/Testing.h"

namespace Nyx {
namespace {

using namespace Hardware::Diradu;
using Environment::Temperature::TempSensorConfig;
using testing::ElementsAre;
using testing::IsEmpty;
using Testing::record;
using Testing::watch;

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();

// Returns the message of the expected exception, or "no error" if none came. An exception of
// another type goes through and fails the test.
template <class Exception, class Action>
std::string errorOf(Action action) {
  try {
    action();
  } catch (Exception const& error) {
    return error.what();
  }
  return "no error";
}

// Only where an owner holds a child is the place of that.
template <class T>
constexpr bool canBeMoved = requires(T& child, Entity* parent) {
  // A setter that is missing or out of reach makes the expression false instead of stopping the
  // compiler, so the assertion below can demand that neither call compiles.
  child.parentIs(parent);
}
|| requires(T& child) { child.parentAttrIdIs(0); };
static_assert(!canBeMoved<DedoduvPortConfig>);

class Children : public testing::Test {
 protected:
  // A lane with these arguments, and everything else 0.
  Ptr<DedoduvSerdesConfig> laneIs(U8 rxLane, U16 preDriverCurrent, U16 forceTap) {
    // The key is the same each time, so another call creates the same lane again instead of a
    // second one.
    return port_->serdesConfigIs(DedoduvSerdesId(3, 1), 0, rxLane, false, false, 0, preDriverCurrent, 0, 0, 0,
                                 false, 0, 0, 0, forceTap);
  }
  Ptr<Fru::PciHam> hamIs(Name name, U32 size, bool terminate) {
    return chip_->hamIs(name, 0, size, "file", "device", "dir", Inventory::PciAddress(), Inventory::PciId(),
                        terminate);
  }

  // Must stay before port_, which is created through it: members are initialised in the order of
  // their declaration.
  Ptr<DedoduvConfig> const chip_ = new DedoduvConfig("chip/0");
  Ptr<DedoduvPortConfig> const port_ = chip_->dedoduvPortConfigIs(DedoduvPortId(5), 3);
};

// A class that looks after what its mutators do.
struct CountsRemovals : DedoduvPortConfigBase {
  using DedoduvPortConfigBase::DedoduvPortConfigBase;
  // Both overloads count, and each calls its counterpart in the base class directly. If the base
  // led one to the other through a virtual call, one removal would count twice.
  Ptr<DedoduvPortSerdes> portSerdesDel(DedoduvPortMode mode) override {
    ++removals;
    return DedoduvPortConfigBase::portSerdesDel(mode);
  }
  Ptr<DedoduvPortSerdes> portSerdesDel(PortSerdesCollection::Iterator const& at) override {
    ++removals;
    return DedoduvPortConfigBase::portSerdesDel(at);
  }
  int removals = 0;
};

TEST(Mutators, WhoOverridesThemMeetsEachRemovalOnce) {
  Ptr<CountsRemovals> const port = new CountsRemovals(DedoduvPortId(5), 3);
  for (auto mode : {portModeEt10G, portModeEt20G, portModeEt40G, portModeEt100G}) port->portSerdesIs(mode);
  port->portSerdesDel(portModeEt10G);
  EXPECT_EQ(port->removals, 1);
  port->portSerdesDel(port->portSerdes().begin());
  EXPECT_EQ(port->removals, 2);
  port->portSerdesDelAll();
  // Two elements were left, and each passed through an overridden deleter once: 2 + 2 = 4.
  EXPECT_EQ(port->removals, 4);
  EXPECT_EQ(port->portSerdes().count(), 0u);
}

TEST_F(Children, KnowTheirPlace) {
  EXPECT_EQ(port_->parent(), chip_);
  EXPECT_EQ(port_->parentAttrId(), 267u);
  EXPECT_EQ(port_->portId(), DedoduvPortId(5));
  EXPECT_EQ(port_->warpCore(), 3);
  EXPECT_EQ(chip_->dedoduvPortConfig(DedoduvPortId(5)), port_);
}

TEST_F(Children, AreNamedAfterTheirKeyUnlessTheyHaveNoName) {
  // The key 7 becomes the name "7", and a key that is a text is taken as it is. A port has a key
  // but no name, hence the empty string below.
  EXPECT_EQ(chip_->dedoduvTempSensorConfigIs(Hardware::SensorId(7), nullptr)->name(), "7");
  EXPECT_EQ(chip_->dedoduvPortLedConfigIs("led", DedoduvPortId(), DedoduvPortId(), DedoduvPortId())->name(),
            "led");
  EXPECT_EQ(port_->name(), "");
}

TEST_F(Children, CreatedAgainAreTheSame) {
  Ptr<TempSensorConfig> environment = new TempSensorConfig("environment");
  auto const reactor = record(chip_);
  U32 const version = chip_->version();
  auto const sensor = chip_->dedoduvTempSensorConfigIs(Hardware::SensorId(7), environment);
  EXPECT_EQ(chip_->dedoduvTempSensorConfigIs(Hardware::SensorId(7), environment), sensor);
  // The creation and its repetition count one each, although reactors hear of the first alone. To
  // compare the argument, the sensor is read once and the chip not at all.
  EXPECT_EQ(chip_->version(), version + 2);
  EXPECT_EQ(chip_->accesses(), 0u);
  EXPECT_EQ(sensor->accesses(), 1u) << "one argument was compared";
  EXPECT_THAT(reactor->heard(), ElementsAre("dedoduvTempSensorConfig[7]"));
}

TEST_F(Children, CreatedAgainWithAnotherArgumentAreRefused) {
  Ptr<TempSensorConfig> environment = new TempSensorConfig("environment");
  auto const sensor = chip_->dedoduvTempSensorConfigIs(Hardware::SensorId(7), environment);
  U32 const version = chip_->version();
  EXPECT_EQ(
      errorOf<NameInUseException>([&] { chip_->dedoduvTempSensorConfigIs(Hardware::SensorId(7), nullptr); }),
      "Reinstantiating the entity with name '7' where constructor parameter attribute "
      "_tempSensorEnvConfig has a different value of None than the current value of 'environment' not "
      "allowed");
  // A refused creation leaves all as it was: the same child with its old argument, and a version
  // that does not count the attempt.
  EXPECT_EQ(chip_->dedoduvTempSensorConfig(Hardware::SensorId(7)), sensor);
  EXPECT_EQ(sensor->tempSensorEnvConfig(), environment);
  EXPECT_EQ(chip_->version(), version);
}

// One attempt to create the lane again: three arguments, then what is expected. error is the end
// of the message without its common beginning, and accesses are those of the attempt alone.
struct AnotherLane {
  U8 rxLane;
  U16 preDriverCurrent, forceTap;
  char const* error;
  U16 preDriverCurrentAfter;
  U32 accesses;
};

TEST_F(Children, CreatedAgainTakeTheirChangeableArgumentsUpToTheFirstThatIsRefused) {
  std::string const intro = "Reinstantiating the entity with name '' where constructor parameter attribute _";
  // The arguments are compared in their order, and changeable ones are taken over on the way. The
  // second row stops at rxLane, before preDriverCurrent, which stays 20; the third has already set
  // 30 when forceTap is refused, and 30 remains.
  AnotherLane const lanes[] = {
      {1, 20, 1, "no error", 20, 10},
      {2, 30, 1, "rxLane has a different value of 2 than the current value of 1 not allowed", 20, 3},
      {1, 30, 9, "forceTap has a different value of 9 than the current value of 1 not allowed", 30, 11},
  };
  auto const lane = laneIs(1, 10, 1);
  auto const laneReactor = record(lane), portReactor = record(port_);
  for (AnotherLane const& another : lanes) {
    SCOPED_TRACE(another.error);
    // The count is taken first, so the read of preDriverCurrent next to it adds 1, which the check
    // of accesses below allows for.
    U32 const accesses = lane->accesses(), before = lane->preDriverCurrent();
    std::string const error = errorOf<NameInUseException>(
        [&] { laneIs(another.rxLane, another.preDriverCurrent, another.forceTap); });
    EXPECT_EQ(error, (error == another.error ? "" : intro) + another.error);
    EXPECT_EQ(lane->accesses(), accesses + 1 + another.accesses);
    EXPECT_EQ(lane->preDriverCurrent(), another.preDriverCurrentAfter);
    // The bool serves as the length: one "preDriverCurrent" if the value changed, otherwise an
    // empty list.
    std::vector<std::string> const told(another.preDriverCurrentAfter != before, "preDriverCurrent");
    EXPECT_EQ(laneReactor->heard(), told);
  }
  EXPECT_THAT(portReactor->heard(), IsEmpty());
  EXPECT_EQ(port_->version(), 2u) << "the creation and the one that was not refused";
}

TEST_F(Children, HeldInBoxesAreNeverCompared) {
  auto const reactor = record(port_);
  auto const tuning = port_->tomahawkTuningIs(portCopperModeEt10G, 1, 2, true, true, 3, 4, 5, 6, 7, 8);
  // All arguments but the key differ, yet nothing is refused or taken over: txLane stays 1 and
  // post3Tap 8. Both calls count in the version, and only the creation is heard.
  EXPECT_EQ(port_->tomahawkTuningIs(portCopperModeEt10G, 0, 0, false, false, 0, 0, 0, 0, 0, 0), tuning);
  EXPECT_EQ(tuning->txLane(), 1);
  EXPECT_EQ(tuning->post3Tap(), 8);
  EXPECT_EQ(port_->version(), 2u);
  EXPECT_THAT(reactor->heard(), ElementsAre("tomahawkTuning['portCopperModeEt10G']"));
}

TEST_F(Children, ASingleChildIsReplacedByOneWithOtherArguments) {
  auto const reactor = record(chip_);
  U32 version = chip_->version();
  auto const first = hamIs("ham", 16, true);
  EXPECT_EQ(first->parentAttrId(), 260u);
  EXPECT_EQ(chip_->version(), version += 1);
  EXPECT_EQ(hamIs("ham", 16, true), first);
  EXPECT_EQ(chip_->version(), version += 1);
  EXPECT_EQ(first->accesses(), 8u);
  EXPECT_THAT(reactor->heard(), ElementsAre("ham"));

  auto const second = hamIs("ham", 17, false);
  // A replacement counts twice in the version, where a repeated creation counts once.
  EXPECT_EQ(chip_->version(), version += 2);
  EXPECT_EQ(first->accesses(), 16u) << "all arguments are compared";
  EXPECT_EQ(first->parent(), nullptr);
  EXPECT_EQ(chip_->ham(), second);
  EXPECT_EQ(second->parent(), chip_);
  // heard() gives what came since the last call, so this is the replacement alone.
  EXPECT_THAT(reactor->heard(), ElementsAre("ham"));
  // Only the name differs, and that is enough for a replacement.
  EXPECT_NE(hamIs("other", 17, false), second);

  auto const third = chip_->ham();
  version = chip_->version();
  EXPECT_EQ(chip_->hamDel(), third);
  EXPECT_EQ(chip_->hamDel(), nullptr);
  EXPECT_EQ(third->parent(), nullptr);
  EXPECT_EQ(chip_->version(), version + 1);
  // One is the replacement by "other", the next the first hamDel; the second hamDel found nothing,
  // so it neither counted in the version nor was heard.
  EXPECT_THAT(reactor->heard(), ElementsAre("ham", "ham"));
}

TEST_F(Children, HaveNoParentOnceTheyAreOut) {
  auto const removed = chip_->dedoduvLedProcConfigIs(1);
  EXPECT_EQ(chip_->dedoduvLedProcConfigDel(1), removed);
  EXPECT_EQ(removed->parent(), nullptr);
  EXPECT_EQ(chip_->dedoduvLedProcConfigDel(1), nullptr);

  auto const replaced = chip_->dedoduvLedProcConfigIs(2);
  auto const reactor = record(chip_);
  U32 const version = chip_->version(), stamp = chip_->dedoduvLedProcConfig().stamp();
  // Unlike dedoduvLedProcConfigIs, this puts a fresh entity under a key that is taken, and does so
  // silently: the old one loses its parent, while version and stamp stay and reactors hear
  // nothing.
  auto const inItsPlace = chip_->newDedoduvLedProcConfig(2);
  EXPECT_EQ(replaced->parent(), nullptr);
  EXPECT_EQ(inItsPlace->parent(), chip_);
  EXPECT_EQ(chip_->version(), version);
  EXPECT_EQ(chip_->dedoduvLedProcConfig().stamp(), stamp);
  EXPECT_THAT(reactor->heard(), IsEmpty());

  chip_->dedoduvLedProcConfigIs(3);
  chip_->dedoduvLedProcConfigDelAll();
  EXPECT_EQ(inItsPlace->parent(), nullptr);
  EXPECT_THAT(reactor->heard(),
              ElementsAre("dedoduvLedProcConfig[3]", "dedoduvLedProcConfig[2]", "dedoduvLedProcConfig[3]"));
}

TEST_F(Children, AreNeverKeyedByNaN) {
  Units::Meters const nan(kNaN);
  auto const present = chip_->serdesSignalParamsMapIs(Units::Meters(1), Units::Meters(2), {});
  U32 const version = chip_->version();
  // Creating throws, whereas looking up and deleting just find nothing.
  EXPECT_THROW(chip_->serdesSignalParamsMapIs(nan, Units::Meters(2), {}), RangeException);
  EXPECT_THROW(chip_->newSerdesSignalParamsMap(nan, Units::Meters(2), {}), RangeException);
  EXPECT_EQ(chip_->serdesSignalParamsMap(nan), nullptr);
  EXPECT_EQ(chip_->serdesSignalParamsMapDel(nan), nullptr);
  EXPECT_EQ(chip_->version(), version);
  EXPECT_EQ(present->parent(), chip_);
}

TEST_F(Children, MayGoWhileTheirReactorsHearOfThem) {
  struct Remover : DedoduvConfig::Notifiee {
    // Called for the creation too, so the port is deleted before the call that made it returns.
    void onDedoduvPortConfig(DedoduvPortId port) override { notifier()->dedoduvPortConfigDel(port); }
  };
  auto const remover = watch<Remover>(chip_);
  // The returned pointer keeps the entity alive, though its owner has already let it go.
  EXPECT_EQ(chip_->dedoduvPortConfigIs(DedoduvPortId(6), 0)->parent(), nullptr);
  for (int port = 10; port < 20; ++port) chip_->newDedoduvPortConfig(DedoduvPortId(port), 0);
  // The reactor deletes while dedoduvPortConfigDelAll is at work, which therefore must cope with a
  // collection that changes under it.
  chip_->dedoduvPortConfigDelAll();
  EXPECT_EQ(chip_->dedoduvPortConfig().count(), 0u);
}

// An entity whose constructor may throw.
class Fragile : public Entity {
 public:
  explicit Fragile(U32 number) : number_(number) {
    // C++ then destroys the finished base and frees the memory, so no Fragile comes into being.
    if (number == 13) throw std::bad_alloc();
  }
  static NyxType const nyxType;
  NyxType const* fwkType() const override { return &nyxType; }

 private:
  static NyxAttr const nyxAttributes[];
  U32 number_;
};
constinit NyxAttr const Fragile::nyxAttributes[] = {{.name = "number",
                                                     .id = 258,
                                                     .kind = AttrKind::value,
                                                     .traits = AttrTraits::argument,
                                                     .type = typeOf<U32>(),
                                                     .field = field<&Fragile::number_>}};
constinit NyxType const Fragile::nyxType{.kind = TypeKind::entity,
                                         .nameSpace = "",
                                         .longName = "Fragile",
                                         .operations = kReferenceOperations,
                                         .base = &Entity::nyxType,
                                         .attributes = nyxAttributes};

TEST_F(Children, StayWhenTheConstructorOfTheirSuccessorThrows) {
  Owned<Fragile> child;
  auto const set = [&](U32 number) {
    // Calls the framework directly with a child of the test's own, under the id and the
    // notification of the chip's ham.
    return setChild(*chip_, child, 260, &DedoduvConfig::NotifieeConst::onHam, number);
  };
  auto const first = set(1);
  auto const reactor = record(chip_);
  U32 const version = chip_->version();
  // 13 differs from 1, so a successor is due. It has to be complete before the old child is let
  // go, or the chip would be left with neither.
  EXPECT_THROW(set(13), std::bad_alloc);
  EXPECT_EQ(child, first);
  EXPECT_EQ(first->parent(), chip_);
  EXPECT_EQ(chip_->version(), version);
  EXPECT_THAT(reactor->heard(), IsEmpty());
}

// ---- The end of an entity

TEST(End, IsHeardWhileTheEntityIsWholeThenItsChildrenGoOneByOne) {
  Ptr<DedoduvPortConfig> port = dedoduvPortConfigFactory(DedoduvPortId(5), 0);
  port->portSerdesIs(portModeEt10G);
  port->tomahawkTuningIs(portCopperModeEt10G, 0, 0, false, false, 0, 0, 0, 0, 0, 0);
  port->serdesConfigIs(DedoduvSerdesId(), 0, 0, false, false, 0, 0, 0, 0, 0, false, 0, 0, 0, 0);
  auto const reactor = record(port);
  Ptr<DedoduvPortSerdes> const kept = port->portSerdes(portModeEt10G);
  port = nullptr;
  std::string const lane = valueToStrep(DedoduvSerdesId()).str();
  // The children go in the opposite order of their creation above, after the end itself was heard.
  EXPECT_THAT(reactor->heard(),
              ElementsAre("the end", "serdesConfig[" + lane + "]", "tomahawkTuning['portCopperModeEt10G']",
                          "portSerdes['portModeEt10G']"));
  // Another pointer lets a child outlive its owner, and then it must not point back to it.
  EXPECT_EQ(kept->parent(), nullptr);
  EXPECT_EQ(reactor->name(), "") << "it watches nothing any more";
}

TEST(End, WaitsForTheMutatorThatAReactorHasInterrupted) {
  // Lets go of the chip when anything happens to what it watches.
  struct Ender : Entity::NotifieeConst {
    explicit Ender(Ptr<DedoduvConfig>& chip) : chip(chip) {}
    // chip refers to the variable of the test, so this drops the last pointer in the midst of the
    // mutator that told the reactor.
    void nyxOnChange(AttributeId, void const*) override { chip = nullptr; }
    void onZeroReferences() override { chip = nullptr; }
    Ptr<DedoduvConfig>& chip;
  };
  auto const gpo = [] { return Ptr<Fru::Gpo>(new Fru::Gpo("gpo")); };
  auto const ham = [](DedoduvConfig& chip, U32 size) {
    return chip.hamIs("ham", 0, size, "", "", "", {}, {}, false);
  };
  auto const lane = [](DedoduvConfig& chip, U16 current) {
    return chip.serdesConfigIs(DedoduvSerdesId(), 0, 0, false, false, 0, current, 0, 0, 0, false, 0, 0, 0, 0);
  };
  std::string const laneName = "serdesConfig[" + valueToStrep(DedoduvSerdesId()).str() + "]";
  struct {
    char const* description;
    std::function<Ptr<Entity>(DedoduvConfig&)> prepare;  // returns what is watched
    std::function<void(DedoduvConfig&)> change;
    std::vector<std::string> heard;
  } const cases[] = {
      {"all elements are deleted",
       [](DedoduvConfig& chip) {
         for (U32 led : {1, 2, 3}) chip.dedoduvLedProcConfigIs(led);
         return &chip;
       },
       [](DedoduvConfig& chip) { chip.dedoduvLedProcConfigDelAll(); },
       {"dedoduvLedProcConfig[1]", "dedoduvLedProcConfig[2]", "dedoduvLedProcConfig[3]", "the end"}},
      {"a child is created again with another changeable argument",
       [&](DedoduvConfig& chip) { return lane(chip, 1); },
       [&](DedoduvConfig& chip) { lane(chip, 2); },
       {"the end", laneName}},
      {"a child is replaced",
       [&](DedoduvConfig& chip) { return ham(chip, 1); },
       [&](DedoduvConfig& chip) { ham(chip, 2); },
       {"ham", "the end", "ham"}},
      {"a reference is replaced",
       [&](DedoduvConfig& chip) {
         chip.resetIs(gpo());
         return chip.reset();
       },
       [](DedoduvConfig& chip) { chip.resetIs(nullptr); },
       {"reset", "the end"}},
  };
  for (auto const& [description, prepare, change, heard] : cases) {
    SCOPED_TRACE(description);
    Ptr<DedoduvConfig> chip = new DedoduvConfig("chip");
    // The pointer from prepare lasts only for this statement. Afterwards the chip alone holds a
    // ham or a gpo, so replacing it sets off onZeroReferences.
    auto const ender = watch<Ender>(prepare(*chip), chip);
    auto const reactor = record(chip);
    // The chip loses its last pointer during this call and may end only when the mutator is
    // through. In the first case all three removals are heard before the end; in the third the new
    // ham goes after it.
    change(*chip);
    EXPECT_EQ(chip, nullptr);
    EXPECT_EQ(reactor->heard(), heard);
  }
}

TEST(End, UnbindsWeakReactorsWhetherTheyListenOrNot) {
  Ptr<DedoduvConfig> chip = new DedoduvConfig("chip");
  Ptr<Testing::Recorder> const listening = record(chip), unregistered = record(chip), off = record(chip);
  // Neither of the two hears anything from here on, but switching off is not unbinding: off still
  // knows the name of the chip.
  unregistered->isRegisteredNotifieeIs(false);
  off->hasNotificationActiveIs(false);
  EXPECT_EQ(off->name(), "chip");
  chip = nullptr;
  for (auto const& reactor : {listening, unregistered, off}) EXPECT_EQ(reactor->name(), "");
  EXPECT_THAT(unregistered->heard(), IsEmpty());
  EXPECT_THAT(off->heard(), IsEmpty());
}

TEST(End, IsPutOffWhileAReactorKeepsTheEntity) {
  struct Keeper : DedoduvConfig::Notifiee {
    // Takes a pointer although the last one has gone, which brings the entity back, but without
    // its children.
    void onZeroReferences() override { kept = notifier(); }
    Ptr<DedoduvConfig> kept;
  };
  Ptr<DedoduvConfig> chip = new DedoduvConfig("chip");
  chip->dedoduvPortConfigIs(DedoduvPortId(1), 0);
  auto const keeper = watch<Keeper>(chip);
  chip = nullptr;
  ASSERT_TRUE(keeper->kept);
  EXPECT_EQ(keeper->kept->name(), "chip");
  EXPECT_EQ(keeper->kept->dedoduvPortConfig().count(), 0u);

  // It ends like any other when the last pointer goes.
  auto const port = keeper->kept->dedoduvPortConfigIs(DedoduvPortId(2), 0);
  // Bound after the first end, so what it hears belongs to the second.
  auto const reactor = record(keeper->kept);
  keeper->kept = nullptr;
  EXPECT_EQ(port->parent(), nullptr);
  EXPECT_THAT(reactor->heard(), ElementsAre("the end", "dedoduvPortConfig[2]"));
  EXPECT_EQ(reactor->name(), "");
}

TEST(End, ComesOnceForAnEntityThatIsHeldForAMoment) {
  struct Toucher : DedoduvConfig::Notifiee {
    // The entity is held and let go again within the call, which must not start the end anew.
    void onZeroReferences() override { Ptr<DedoduvConfig> const touched = notifier(); }
    void onDedoduvPortConfig(DedoduvPortId) override { Ptr<DedoduvConfig> const touched = notifier(); }
  };
  Ptr<DedoduvConfig> chip = new DedoduvConfig("chip");
  chip->dedoduvPortConfigIs(DedoduvPortId(1), 0);
  auto const toucher = watch<Toucher>(chip);
  auto const reactor = record(chip);
  chip = nullptr;
  EXPECT_THAT(reactor->heard(), ElementsAre("the end", "dedoduvPortConfig[1]"));
}

TEST(End, TakesChildrenThatAReactorPutsBack) {
  struct Restorer : DedoduvConfig::Notifiee {
    void onDedoduvPortConfig(DedoduvPortId port) override {
      // The port is missing only when its removal is told. Its creation here is told as well and
      // then finds it present, which ends the recursion.
      if (!notifier()->dedoduvPortConfig(port)) restored = notifier()->dedoduvPortConfigIs(port, 0);
    }
    Ptr<DedoduvPortConfig> restored;
  };
  Ptr<DedoduvConfig> chip = new DedoduvConfig("chip");
  chip->dedoduvPortConfigIs(DedoduvPortId(1), 0);
  auto const restorer = watch<Restorer>(chip);
  chip = nullptr;
  ASSERT_TRUE(restorer->restored);
  // The owner let go of the child that was put back, too; otherwise that would point to a parent
  // that is gone.
  EXPECT_EQ(restorer->restored->parent(), nullptr);
}

// Peers can make such chains.
TEST(End, OfALongChainOfReferencesNeedsNoDeepStack) {
  Ptr<Inventory::Bcm10GBaseTPhy> last;
  for (int i = 0; i < 200000; ++i) {
    Ptr<Inventory::Bcm10GBaseTPhy> const next = new Inventory::Bcm10GBaseTPhy("phy", 0);
    // Each entity holds the one before it, so the last one made holds the whole chain.
    next->xcvrSlotIs(last);
    last = next;
  }
  auto const end = record(last);
  // Ends 200000 entities, each by the release of the one that held it. One nested call per link
  // could exhaust the stack.
  last = nullptr;
  EXPECT_THAT(end->heard(), ElementsAre("the end"));
}

TEST(End, IsNotStoppedByReactorsThatThrow) {
  struct Thrower : DedoduvConfig::Notifiee {
    void onZeroReferences() override { throw 1; }
    void onDedoduvPortConfig(DedoduvPortId) override { throw 2; }
    void onNotificationException(AttributeId) override { throw 3; }
  };
  Ptr<DedoduvConfig> chip = new DedoduvConfig("chip");
  auto const port = chip->dedoduvPortConfigIs(DedoduvPortId(1), 0);
  auto const other = chip->dedoduvPortConfigIs(DedoduvPortId(2), 0);
  auto const thrower = watch<Thrower>(chip);
  chip = nullptr;
  // The throw for one child must not keep the other from leaving, nor the reactor from being
  // unbound.
  EXPECT_EQ(port->parent(), nullptr);
  EXPECT_EQ(other->parent(), nullptr);
  EXPECT_EQ(thrower->notifier(), nullptr);
}

TEST(End, CallsNobodyForValues) {
  Ptr<DedoduvPortSerdes> port = new DedoduvPortSerdes(portModeEt40G);
  port->serdesIs(DedoduvSerdesId(), true);
  auto const reactor = record(port);
  port = nullptr;
  // The lane in serdes is a value and no child, so its going is not told.
  EXPECT_THAT(reactor->heard(), ElementsAre("the end"));
}

}  // namespace
}  // namespace Nyx
