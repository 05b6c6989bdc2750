// Attributes of entities: what a getter reads, what a mutator changes, counts and tells.
#include "nyx/Entity.h"

#include <gmock/gmock.h>

#include "hw/Torvane.h"
#include "inventory/InvDiradu.h"
#include "mmu/DiraduMmu.h"
#include "nyx/NboAttrLog.h"
#include "nyx/Testing.h"
#include "phy/HwPhyDiradu.h"
#include "platform/PllRole.h"

namespace Nyx {
namespace {

using namespace Hardware::Diradu;
using testing::ElementsAre;
using testing::IsEmpty;
using Testing::record;
using Testing::watch;

// NaN compares unequal to everything, itself included, which the test of counterPollPeriod relies
// on.
constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();

// A new entity reads 0 for its version and its accesses. The accesses are checked before the other
// getters run, because reading an attribute can itself count as an access.
TEST(Entity, StartsWithItsDefaultsAndNothingCounted) {
  Ptr<DedoduvConfig> chip = new DedoduvConfig("chip/0");
  EXPECT_EQ(chip->version(), 0u);
  EXPECT_EQ(chip->accesses(), 0u);
  EXPECT_EQ(chip->parent(), nullptr);
  EXPECT_EQ(chip->name(), "chip/0");
  EXPECT_EQ(chip->unusedPhyMdioAddr(), 255);
  EXPECT_EQ(chip->dedoduvPortConfig().count(), 0u);
  // This constructor takes a port mode and no name, so the name reads as an empty text.
  Ptr<DedoduvPortSerdes> unnamed = new DedoduvPortSerdes(portModeEt10G);
  EXPECT_EQ(unnamed->name(), "");
}

// The version counts changes and the accesses count reads of attributes. Setting unit and chipName
// once each gives version 2, and repeating both with equal values adds nothing. Asking for the
// version is no access, but unit() is one.
TEST(Entity, SettingAnotherValueCountsAndTells) {
  Ptr<DedoduvConfig> chip = new DedoduvConfig("chip/0");
  auto const reactor = record(chip);
  chip->unitIs(3);
  chip->chipNameIs("Dedoduv");
  EXPECT_THAT(reactor->heard(), ElementsAre("unit", "chipName"));
  chip->unitIs(3);
  chip->chipNameIs("Dedoduv");
  // heard() hands over what came since it was last called, so the two names checked above are gone
  // by now.
  EXPECT_THAT(reactor->heard(), IsEmpty());
  EXPECT_EQ(chip->version(), 2u);
  EXPECT_EQ(chip->accesses(), 0u);
  EXPECT_EQ(chip->unit(), 3);
  EXPECT_EQ(chip->accesses(), 1u);
}

// A null pointer variable of type char const* still compiles as a text and is refused only when
// the call runs. A literal nullptr is already stopped by the compiler, which the static_assert
// holds fast.
TEST(Entity, TakesNoNullForAText) {
  Ptr<DedoduvConfig> chip = new DedoduvConfig("chip/0");
  char const* const missing = nullptr;
  EXPECT_THAT([&] { chip->chipNameIs(missing); },
              testing::ThrowsMessage<RangeException>("a text is needed, and null was given"));
  static_assert(!std::is_convertible_v<std::nullptr_t, String8> &&
                !std::is_convertible_v<std::nullptr_t, Name>);
}

// A text is a four-byte length, highest byte first, and then its characters. Both entities are
// made from the same reader, which moves on: the first takes the seven bytes of "led", the second
// the four bytes left, which give 5.
TEST(Entity, IsMadeFromARecordOfItsArguments) {
  char const record[] = {0, 0, 0, 3, 'l', 'e', 'd', 0, 0, 0, 5};
  NboAttrLog::In in(std::begin(record), std::end(record));
  EXPECT_EQ(DedoduvLedStatus::nyxType.newEntity(in)->name(), "led");
  EXPECT_EQ(dynamicCast<DedoduvLedProcConfig>(DedoduvLedProcConfig::nyxType.newEntity(in))->num(), 5u);
}

// A reference that cannot be resolved becomes null instead of an error, and its bytes are still
// consumed. Otherwise the fields behind it, "a" and lane 4, would be read from the wrong place.
TEST(Entity, IsMadeFromARecordWithoutALogWhereReferencesAreNull) {
  char const record[] = {0, 0, 0, 3, 'p', 'h', 'y', 0, 0, 0,   0,
                         0, 0, 0, 9,  // refers to what only a log knows
                         0, 0, 0, 1, 'a', 0,   0,   0, 1, 'b', 4};
  NboAttrLog::In in(std::begin(record), std::end(record));
  auto const phy = dynamicCast<Hardware::Phy::TscfConfig>(Hardware::Phy::TscfConfig::nyxType.newEntity(in));
  EXPECT_EQ(phy->otepDesc(), nullptr);
  EXPECT_EQ(phy->api(), "a");
  EXPECT_EQ(phy->lane(), 4);
}

// Walks the types of all modules in kModules, so a type added there is covered without a change
// here. An entity type that has no make function is refused just like a type that is no entity.
TEST(Entity, IsMadeOfNoOtherType) {
  NboAttrLog::In nothing(nullptr, nullptr);
  for (Module const* module : kModules)
    for (NyxType const* type : module->types) {
      if (type->kind == TypeKind::entity && type->make) continue;
      EXPECT_THROW(type->newEntity(nothing), RangeException) << type->fullName();
    }
}

// A setter skips a value equal to the old one, and NaN never is. Each of the two calls therefore
// counts and tells, even though the same constant is passed.
TEST(Entity, NaNIsAlwaysAnotherValue) {
  Ptr<Config> config = configFactory("sys");
  auto const reactor = record(config);
  config->counterPollPeriodIs(kNaN);
  config->counterPollPeriodIs(kNaN);
  EXPECT_THAT(reactor->heard(), ElementsAre("counterPollPeriod", "counterPollPeriod"));
  EXPECT_EQ(config->version(), 2u);
}

// The counter is 16 bits wide and wraps: 0 - 1 gives 0xffff, and 0xffff + 3 gives 2. Adding 0
// tells nobody but still counts as an access, hence 3 accesses for three calls. Only the plain
// setter raises the version.
TEST(Entity, CountersAddWithoutAnotherVersion) {
  Ptr<ZezuduZeduded::MmuProfileStatus> profile = new ZezuduZeduded::MmuProfileStatus("profile");
  auto const reactor = record(profile);
  EXPECT_EQ(profile->allPgGrantedPerPortDec(1), 0xffff);
  EXPECT_EQ(profile->allPgGrantedPerPortInc(3), 2);
  EXPECT_THAT(reactor->heard(), ElementsAre("allPgGrantedPerPort", "allPgGrantedPerPort"));
  EXPECT_EQ(profile->allPgGrantedPerPortInc(0), 2);
  EXPECT_THAT(reactor->heard(), IsEmpty());
  EXPECT_EQ(profile->version(), 0u);
  EXPECT_EQ(profile->accesses(), 3u);
  profile->allPgGrantedPerPortIs(7);
  EXPECT_EQ(profile->version(), 1u);
}

// The reactor runs inside the increment, overwrites the counter and drops the Ptr that the call
// was made through. The result must still be 0 + 5 = 5 and not 100, so the sum may not be read
// back from the entity after telling.
TEST(Entity, ACounterReturnsItsOwnSumWhateverAReactorDoesToTheEntity) {
  struct Ender : ZezuduZeduded::DedoduvMmuHwConfig::Notifiee {
    void onWatermarkReqId() override {
      // If this tells the reactor again, the nested call sets 100 once more, which is an equal
      // value, and the recursion ends there.
      notifier()->watermarkReqIdIs(100);
      *last = nullptr;
    }
    // Points to the test's own variable. It is null at first and dereferenced in the reaction, so
    // it must be set before the counter changes.
    Ptr<ZezuduZeduded::DedoduvMmuHwConfig>* last = nullptr;
  };
  Ptr<ZezuduZeduded::DedoduvMmuHwConfig> config = new ZezuduZeduded::DedoduvMmuHwConfig("mmu");
  auto const ender = watch<Ender>(config);
  ender->last = &config;
  EXPECT_EQ(config->watermarkReqIdInc(5), 5u);
  EXPECT_EQ(config, nullptr);
}

TEST(Entity, ARefusedValueLeavesTheOldOne) {
  using namespace Hardware::Dpll;
  // Two Dpll entities that differ in their role: pllClockTs takes the one made with pllTimeSync()
  // and refuses the one made with pllPhy().
  Ptr<Inventory::Dedoduv> chip = new Inventory::Dedoduv("chip");
  Ptr<Inventory::SmbDpll> timeSync = new Inventory::SmbDpll("ts", pllTimeSync());
  Ptr<Inventory::SmbDpll> phy = new Inventory::SmbDpll("phy", pllPhy());
  chip->pllClockTsIs(timeSync);
  auto const reactor = record(chip);
  EXPECT_THROW(chip->pllClockTsIs(phy), RangeException);
  EXPECT_EQ(chip->pllClockTs(), timeSync);
  // One value was taken and one refused, and the version reads 2 all the same, while the reactor
  // hears nothing of the refusal. Equal versions mean no change, but a higher one does not prove a
  // change.
  EXPECT_EQ(chip->version(), 2u);
  EXPECT_THAT(reactor->heard(), IsEmpty());
}

// ---- Collections of values

TEST(ValueCollection, CountsAndTellsEachChangeWithItsKey) {
  Ptr<DedoduvPortSerdes> port = new DedoduvPortSerdes(portModeEt40G);
  auto const reactor = record(port);
  DedoduvSerdesId const lane(3, 1);
  // A change in a collection is told as the attribute's name with the key in brackets, the key in
  // the form that valueToStrep gives.
  std::string const told = "serdes[" + valueToStrep(lane).str() + "]";
  port->serdesIs(lane, true);
  port->serdesIs(lane, true);
  EXPECT_THAT(reactor->heard(), ElementsAre(told));
  // Setting false is a change of the stored value like any other: it counts and tells, here as the
  // second version.
  port->serdesIs(lane, false);
  EXPECT_THAT(reactor->heard(), ElementsAre(told));
  EXPECT_EQ(port->version(), 2u);

  port->serdesIs(lane, true);
  // The deletion tells whether there was something to delete. Setting the key and deleting it
  // raise the version from 2 to 4, and the second deletion adds nothing.
  EXPECT_TRUE(port->serdesDel(lane));
  EXPECT_FALSE(port->serdesDel(lane));
  EXPECT_THAT(reactor->heard(), ElementsAre(told, told));
  EXPECT_EQ(port->version(), 4u);
  EXPECT_EQ(port->accesses(), 0u);
  EXPECT_FALSE(port->serdes(lane));
  EXPECT_EQ(port->accesses(), 1u) << "an absent key is looked up all the same";
}

// Emptying counts and tells once for each element, not once for the whole: three insertions and
// three deletions make version 6. Emptying an empty collection changes nothing. The order of the
// deletions is left open.
TEST(ValueCollection, IsEmptiedOneByOne) {
  Ptr<Config> config = configFactory("sys");
  for (char const* key : {"a", "b", "c"}) config->dedoduvPortGroupDefaultIs(key, "");
  auto const reactor = record(config);
  config->dedoduvPortGroupDefaultDelAll();
  EXPECT_THAT(reactor->heard(),
              testing::UnorderedElementsAre("dedoduvPortGroupDefault['a']", "dedoduvPortGroupDefault['b']",
                                            "dedoduvPortGroupDefault['c']"));
  EXPECT_EQ(config->version(), 6u);
  config->dedoduvPortGroupDefaultDelAll();
  EXPECT_EQ(config->version(), 6u);
}

// An iterator survives the deletion of its element. Deleting there again finds nothing and returns
// 0, and the iterator can still be moved on.
TEST(ValueCollection, DeletesWhereAnIteratorStands) {
  Ptr<DedoduvStatus> chip = new DedoduvStatus("chip");
  for (U16 key : {1, 2}) chip->numPortsInFabricTrunkToPeerModIs(key, 10 * key);
  auto at = chip->numPortsInFabricTrunkToPeerMod().begin();
  // The order of the elements is not assumed, so the key is taken from the iterator. The value
  // follows from it: key 1 holds 10, key 2 holds 20.
  U16 const first = at.key();
  EXPECT_EQ(chip->numPortsInFabricTrunkToPeerModDel(at), 10 * first);
  EXPECT_EQ(chip->numPortsInFabricTrunkToPeerModDel(at), 0);
  // With two elements, the first step leads from the deleted one to the one that remains, the
  // second behind it.
  ++ ++at;
  EXPECT_EQ(chip->numPortsInFabricTrunkToPeerModDel(at), 0) << "past the end";
  EXPECT_EQ(chip->numPortsInFabricTrunkToPeerMod().count(), 1u);
}

// Reading or deleting an absent key gives a default value and no error. For ModId that default is
// 64, not 0, so a caller cannot take 0 as the sign of absence.
TEST(ValueCollection, AnAbsentElementIsTheDefaultOfItsType) {
  Ptr<DedoduvStatus> chip = new DedoduvStatus("chip");
  EXPECT_EQ(chip->fabricIntfToPeerModId(Lumo::IntfId("Fabric1")), ZezuduZeduded::ModId(64));
  EXPECT_EQ(chip->fabricIntfToPeerModIdDel(Lumo::IntfId("Fabric1")), ZezuduZeduded::ModId(64));
  Ptr<DedoduvFabricPortStatus> port = new DedoduvFabricPortStatus(DedoduvPortId(1));
  EXPECT_EQ(port->counter(outErrors), Counter()) << "it does not carry the key";
}

// The setter takes no key, since the value holds it: DedoduvPortLedBits(7, 1) goes under 7, and
// (7, 2) replaces it. The equal second call is skipped, so two settings and one deletion make
// version 3.
TEST(ValueCollection, FilesAValueUnderItsOwnField) {
  Ptr<DedoduvLedProcStatus> leds = new DedoduvLedProcStatus(0);
  auto const reactor = record(leds);
  leds->bitstreamIs(DedoduvPortLedBits(7, 1));
  leds->bitstreamIs(DedoduvPortLedBits(7, 1));
  leds->bitstreamIs(DedoduvPortLedBits(7, 2));
  EXPECT_EQ(leds->bitstream(7), DedoduvPortLedBits(7, 2));
  EXPECT_EQ(leds->bitstreamDel(7), DedoduvPortLedBits(7, 2));
  EXPECT_THAT(reactor->heard(), ElementsAre("bitstream[7]", "bitstream[7]", "bitstream[7]"));
  EXPECT_EQ(leds->version(), 3u);
}

// Keyed counters wrap at 16 bits as the single ones do, but do not count accesses. Adding 0 to an
// absent key creates the element without telling anybody.
TEST(KeyedCounters, AddWithoutAnotherVersionOrAccess) {
  Ptr<ZezuduZeduded::MmuProfileStatus> profile = new ZezuduZeduded::MmuProfileStatus("profile");
  auto const reactor = record(profile);
  EXPECT_EQ(profile->numPortsInc(4, 0), 0);
  EXPECT_EQ(profile->numPorts().count(), 1u) << "an absent counter is made";
  EXPECT_THAT(reactor->heard(), IsEmpty());
  EXPECT_EQ(profile->numPortsDec(4, 1), 0xffff);
  EXPECT_EQ(profile->numPortsInc(4, 3), 2);
  EXPECT_THAT(reactor->heard(), ElementsAre("numPorts[4]", "numPorts[4]"));
  EXPECT_EQ(profile->version(), 0u);
  EXPECT_EQ(profile->accesses(), 0u);
}

// ---- Dense arrays

struct ArrayStep {
  // The steps run in order on one array, so each expectation builds on the state that the steps
  // before it left.
  char const* description;
  int index, value;  // a negative value deletes
  // Expected after the step: the slots allocated, the lowest index shown, and the rise of the
  // stamp. Growth of an existing array and the writing of a slot each add 1, so a value behind the
  // end adds 2. Every deletion writes its slot, even one that holds 0 already.
  U32 size, first, stampSteps;
  // True only if the value that can be read has changed. It is also the rise of the version.
  bool isTold;
};

// The array doubles, or reaches just to the index if doubling is not enough: 7, 14, 28, then 101
// for index 100 because 56 is too small, then 202, and at last 256 instead of 404. The count
// covers the slots from the lowest index touched to the end, also those never set.
TEST(DenseArray, GrowsAndShowsItsSlotsFromTheLowestIndexSet) {
  Ptr<ZezuduZeduded::MmuIngressWatermarkStatus> status =
      new ZezuduZeduded::MmuIngressWatermarkStatus("intf", Lumo::IntfId("Ethernet1"));
  auto const& array = status->sharedCells();
  auto const reactor = record(status);
  ArrayStep const steps[] = {
      {"0 makes no array", 3, 0, 0, 0, 0, false},
      {"the first value makes it", 3, 5, 7, 3, 1, true},
      {"an equal value", 3, 5, 7, 3, 0, false},
      {"another value", 3, 6, 7, 3, 1, true},
      {"0 is a value", 3, 0, 7, 3, 1, true},
      {"a lower index", 1, 9, 7, 1, 1, true},
      {"0 behind the end only grows it", 7, 0, 14, 1, 1, false},
      {"a value behind the end", 14, 1, 28, 1, 2, true},
      {"far behind the end", 100, 1, 101, 1, 2, true},
      {"a deletion", 100, -1, 101, 1, 1, true},
      {"a deletion of a 0", 100, -1, 101, 1, 1, false},
      {"a deletion of a 0 below the first index", 0, -1, 101, 0, 1, false},
      {"a deletion behind the end", 150, -1, 202, 0, 2, false},
      {"the last index", 255, 8, 256, 0, 2, true},
  };
  for (ArrayStep const& step : steps) {
    SCOPED_TRACE(step.description);
    // Read before the step, because the checks below compare the new state with the old one.
    U32 const stamp = array.stamp(), version = status->version(), old = array.value(step.index);
    if (step.value < 0)
      EXPECT_EQ(status->sharedCellsDel(step.index), old);
    else
      status->sharedCellsIs(step.index, step.value);
    EXPECT_EQ(status->sharedCells(step.index), U32(std::max(step.value, 0)));
    EXPECT_EQ(array.size(), step.size);
    EXPECT_EQ(array.count(), step.size - step.first);
    EXPECT_EQ(array.stamp(), stamp + step.stampSteps);
    EXPECT_EQ(status->version(), version + step.isTold);
    std::string const told = "sharedCells[" + std::to_string(step.index) + "]";
    // The bool serves as the length of the vector, so it holds the text once or not at all.
    EXPECT_EQ(reactor->heard(), std::vector<std::string>(step.isTold, told));
  }
}

// Emptying an attribute without an array makes none, and neither does reading it. Deleting a
// single index does: 254 gives 256 slots, of which 254 and 255 are shown. Only the stamp rises, as
// no readable value changed.
TEST(DenseArray, ADeletionMakesAnEmptyArray) {
  Ptr<ZezuduZeduded::MmuIngressWatermarkStatus> status =
      new ZezuduZeduded::MmuIngressWatermarkStatus("intf", Lumo::IntfId("Ethernet1"));
  status->headroomCellsDelAll();
  EXPECT_EQ(status->headroomCells(5), 0);
  EXPECT_EQ(status->headroomCells().size(), 0u);
  EXPECT_EQ(status->headroomCellsDel(254), 0);
  EXPECT_EQ(status->headroomCells().size(), 256u);
  EXPECT_EQ(status->headroomCells().count(), 2u);
  EXPECT_EQ(status->headroomCells().stamp(), 1u);
  EXPECT_EQ(status->version(), 0u);
}

// The slots shown are 2 to 5: the two values set, the gap at 3 and the spare slot at 5. Emptying
// tells only of the slots that were not 0 and keeps all four.
TEST(DenseArray, KeepsItsShapeWhenEmptied) {
  Ptr<ZezuduZeduded::MmuIngressWatermarkStatus> status =
      new ZezuduZeduded::MmuIngressWatermarkStatus("intf", Lumo::IntfId("Ethernet1"));
  status->sharedCellsIs(2, 7);
  status->sharedCellsIs(4, 9);
  auto const reactor = record(status);
  std::vector<U32> shown;
  for (auto const& slot : status->sharedCells()) shown.push_back(slot.value);
  EXPECT_THAT(shown, ElementsAre(7, 0, 9, 0));
  status->sharedCellsDelAll();
  EXPECT_THAT(reactor->heard(), ElementsAre("sharedCells[2]", "sharedCells[4]"));
  EXPECT_EQ(status->sharedCells().count(), 4u);
}

// ---- References

TEST(Reference, IsSetToAnotherEntityOrNull) {
  // Null set over null is an equal value, so only the setting of gpo and its removal count.
  Ptr<DedoduvConfig> chip = new DedoduvConfig("chip/0");
  Ptr<Fru::Gpo> gpo = new Fru::Gpo("gpo");
  auto const reactor = record(chip);
  chip->resetIs(nullptr);
  chip->resetIs(gpo);
  chip->resetIs(gpo);
  EXPECT_EQ(chip->reset(), gpo);
  EXPECT_EQ(gpo->parent(), nullptr);
  // One reference is the test's own Ptr and the other the chip's. Setting the same entity twice
  // must not add a third.
  EXPECT_EQ(gpo->references(), 2u);
  chip->resetIs(nullptr);
  EXPECT_EQ(gpo->references(), 1u);
  EXPECT_THAT(reactor->heard(), ElementsAre("reset", "reset"));
  EXPECT_EQ(chip->version(), 2u);
}

// Null removes the key instead of being stored under it. Removing an absent key does nothing, so
// setting, replacing and removing make three changes.
TEST(MapOfReferences, TakesNullForARemoval) {
  Ptr<DedoduvPortLedConfig> led =
      new DedoduvPortLedConfig("led", DedoduvPortId(1), DedoduvPortId(1), DedoduvPortId(0));
  Ptr<Fru::Gpo> gpo = new Fru::Gpo("gpo"), other = new Fru::Gpo("other");
  auto const reactor = record(led);
  led->ledColorGposIs("green", nullptr);
  EXPECT_THAT(reactor->heard(), IsEmpty());
  led->ledColorGposIs("green", gpo);
  led->ledColorGposIs("green", gpo);
  led->ledColorGposIs("green", other);
  EXPECT_EQ(led->ledColorGpos("green"), other);
  led->ledColorGposIs("green", nullptr);
  EXPECT_THAT(reactor->heard(),
              ElementsAre("ledColorGpos['green']", "ledColorGpos['green']", "ledColorGpos['green']"));
  EXPECT_EQ(led->version(), 3u);
  EXPECT_EQ(led->ledColorGpos().count(), 0u);
}

// GoogleTest builds the fixture anew for each test, so every test starts with a fresh port and its
// version at 0.
class ReferenceCollection : public testing::Test {
 protected:
  // The lane is the key under which the port files the phy, so two phys with the same lane compete
  // for one place.
  static Ptr<Hardware::Phy::PhyDiraduConfig> phy(Name name, U8 lane) {
    return new Hardware::Phy::PhyDiraduConfig(name, nullptr, "", "", lane);
  }
  Ptr<DedoduvPortConfig> const port_ = dedoduvPortConfigFactory(DedoduvPortId(1), 0);
};

// Both phys have lane 2, so the second replaces the first in spite of its other name. The deletion
// returns the entity removed, or null if there was none.
TEST_F(ReferenceCollection, FilesAnEntityUnderItsOwnAttribute) {
  auto const first = phy("first", 2), second = phy("second", 2);
  auto const reactor = record(port_);
  port_->phyConfigIs(first);
  port_->phyConfigIs(first);
  port_->phyConfigIs(second);
  EXPECT_EQ(port_->phyConfig(2), second);
  EXPECT_EQ(port_->phyConfigDel(2), second);
  EXPECT_EQ(port_->phyConfigDel(2), nullptr);
  EXPECT_THAT(reactor->heard(), ElementsAre("phyConfig[2]", "phyConfig[2]", "phyConfig[2]"));
  EXPECT_EQ(port_->version(), 3u);
}

// newPhyConfig files and replaces like phyConfigIs, but raises no version and tells no reactor. It
// refuses null too.
TEST_F(ReferenceCollection, TakesAnEntityWithoutTellingAnybody) {
  auto const first = phy("first", 2), second = phy("second", 2);
  auto const reactor = record(port_);
  port_->newPhyConfig(first);
  port_->newPhyConfig(second);
  EXPECT_EQ(port_->phyConfig(2), second);
  EXPECT_EQ(port_->phyConfig().count(), 1u);
  EXPECT_THROW(port_->newPhyConfig(nullptr), RangeException);
  EXPECT_THAT(reactor->heard(), IsEmpty());
  EXPECT_EQ(port_->version(), 0u);
}

TEST_F(ReferenceCollection, RefusesNull) {
  // Caught by hand because the text is checked too. FAIL is reached only if nothing was thrown.
  try {
    port_->phyConfigIs(nullptr);
    FAIL();
  } catch (RangeException const& error) {
    EXPECT_STREQ(error.what(),
                 "null _phyConfig parameter to mutator for Hardware::Diradu::DedoduvPortConfig::phyConfig "
                 "not allowed\"");
  }
  EXPECT_EQ(port_->version(), 0u);
}

// The last Ptr is gone when the destructor runs, and a new Ptr made there takes the count up and
// back to zero. That second zero must not delete the object again.
TEST(Ptr, TakenInADestructorEndsNothingTwice) {
  struct Session : PtrInterface {
    explicit Session(int& ends) : ends(ends) {}
    ~Session() override {
      ++ends;
      // Done in the first run only, so that a second deletion would show as ends == 2 and not as
      // an endless recursion.
      if (ends == 1) Ptr<Session> const self = this;
    }
    // Refers to a variable of the test, which can still be read after the session has ended.
    int& ends;
  };
  int ends = 0;
  Ptr<Session> session = new Session(ends);
  session = nullptr;
  EXPECT_EQ(ends, 1);
}

// The check happens on construction from an empty Ptr, with the text that throwNullPtr gives.
TEST(ValidPtr, IsNeverNull) {
  Ptr<Fru::Gpo> none;
  try {
    ValidPtr<Fru::Gpo> valid(none);
    FAIL();
  } catch (RangeException const& error) {
    EXPECT_STREQ(error.what(), "null ValidPtr");
  }
}

}  // namespace
}  // namespace Nyx
