// Configurations of chips and of their sensors, as drivers and generic clients see them.
#include <gmock/gmock.h>

#include "hw/Torvane.h"
#include "nyx/Reflection.h"
#include "nyx/log/Testing.h"

namespace Hardware::Diradu {
namespace {

using Nyx::GenericIf, Nyx::Ptr, Nyx::ValueView;
using Nyx::Testing::record;
using Op = GenericIf::AttributeOp;

TEST(ChipConfig, StartsWithWhatIsNotZero) {
  Ptr<DedoduvConfig> const chip = dedoduvConfigFactory("chip");
  EXPECT_EQ(chip->fapId(), SchanAccel::FapId(128));
  EXPECT_EQ(chip->unusedPhyMdioAddr(), 255);
  EXPECT_TRUE(chip->pciHotpluggable());

  Ptr<DedoduvTempSensorConfig> const sensor = chip->dedoduvTempSensorConfigIs(SensorId(1), nullptr);
  EXPECT_EQ(sensor->lowestReasonableTemp(), Units::Celsius(-40));
  EXPECT_EQ(sensor->highestReasonableTemp(), Units::Celsius(140));
  EXPECT_EQ(sensor->sensorOverrideTemp(), Units::Celsius(80));
}

struct MirroredChip : testing::Test, Nyx::Testing::TwoEnds {
  // The chip is declared below but is initialized before this body runs. After the drain its copy
  // exists, so tests can call copyOf at once.
  MirroredChip() {
    agent->join(chip);
    drain();
  }
  Ptr<DedoduvConfig> const chip = dedoduvConfigFactory("chip");
};

TEST_F(MirroredChip, MayLoseItsFapIdAgain) {
  // The null id comes second on purpose: the copy then holds 5 and must go back to null, which
  // shows that null is sent like any other value.
  for (SchanAccel::FapId const id : {SchanAccel::FapId(5), SchanAccel::FapId(SchanAccel::FapId::null)}) {
    chip->fapIdIs(id);
    drain();
    EXPECT_EQ(copyOf(chip)->fapId(), id);
  }
}

// The arguments of a descriptor of that size.
Ptr<GenericIf> hamOf(U32 size) {
  using Nyx::Name, Nyx::String;
  // Types and order are those of the parameters of DedoduvConfig::hamIs. The size is the third,
  // and the only one that varies between the steps below.
  return new GenericIf::List_({new ValueView(Name("ham")), new ValueView(U32(0)), new ValueView(size),
                               new ValueView(String("file")), new ValueView(Name("device")),
                               new ValueView(String("dir")), new ValueView(Inventory::PciAddress(1, 2, 3, 4)),
                               new ValueView(Inventory::PciId(5, 6)), new ValueView(true)});
}

TEST_F(MirroredChip, HasOneHamWhichIsReplacedWhenItChanges) {
  struct {
    char const* what;
    Op::OpId op;
    Ptr<GenericIf> arguments;
    // By how much the chip's own version rises in the step. A replacement counts two, as much as a
    // deletion and a first setting together; setting equal arguments still counts one, though
    // nobody is told.
    U32 versions;
    bool isTold;
    // The size at the copy after the step, where 0 stands for no ham at all.
    U32 size;
  } const steps[] = {
      {"first", Op::set, hamOf(16), 1, true, 16},     {"equal", Op::set, hamOf(16), 1, false, 16},
      {"changed", Op::set, hamOf(32), 2, true, 32},   {"deleted", Op::remove, {}, 1, true, 0},
      {"deleted again", Op::remove, {}, 0, false, 0},
  };
  Ptr<GenericIf> const view = Nyx::NyxType::genericIf(chip.get(), false);
  Ptr<DedoduvConfig> const copy = copyOf(chip);
  // Both ends are recorded from before the first step, since a reactor at the driver must hear the
  // same as one beside the original.
  auto const here = record(chip), atDriver = record(copy);
  for (auto const& step : steps) {
    SCOPED_TRACE(step.what);
    U32 const version = chip->version();
    // Holding the old ham keeps it alive, so a new one cannot get the same address and the
    // comparison of pointers below is reliable.
    Ptr<Fru::PciHam> const before = copy->ham();
    view->attributeOp({view->attributeId("ham"), step.op}, {}, step.arguments);
    drain();
    EXPECT_EQ(chip->version(), version + step.versions);
    // The bool serves as a count: true gives a list with one "ham", false an empty one. A
    // replacement is thus told once, not as a deletion and a creation.
    std::vector<std::string> const told(step.isTold, "ham");
    EXPECT_EQ(here->heard(), told);
    EXPECT_EQ(atDriver->heard(), told);
    EXPECT_EQ(copy->ham() != before, step.isTold);
    EXPECT_EQ(copy->ham() ? copy->ham()->size() : 0, step.size);
  }
}

// A chip names its sensors after their ids, at the driver too; a sensor of nobody keeps the name that it got.
TEST_F(MirroredChip, NamesItsSensors) {
  // Both sensors have the id 7, so only the way in which they were made can explain their
  // different names.
  Ptr<DedoduvTempSensorConfig> const own = chip->dedoduvTempSensorConfigIs(SensorId(7), nullptr);
  Ptr<DedoduvTempSensorConfig> const other = dedoduvTempSensorConfigFactory("ambient", SensorId(7), nullptr);
  // The chip does not own this one, so joining the chip has not brought it along.
  agent->join(other);
  drain();
  EXPECT_EQ(copyOf(own)->name(), "7");
  EXPECT_EQ(copyOf(other)->name(), "ambient");
  EXPECT_EQ(copyOf(other)->id(), SensorId(7));
}

}  // namespace
}  // namespace Hardware::Diradu
