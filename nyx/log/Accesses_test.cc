// An attribute log reads entities like anybody else, so it counts in their access counters.
#include <gtest/gtest.h>

#include "hw/Torvane.h"
#include "nyx/log/Testing.h"

namespace Nyx {
namespace {

using namespace Hardware::Diradu;

// The agent joins chip and gpo, and the drain leaves the log settled before a test starts to
// count.
struct Mirrored : Testing::TwoEnds {
  Mirrored() {
    agent->join(chip);
    agent->join(gpo);
    drain();
  }
  void leaveChangesToPasses() {
    for (Entity const* entity : std::initializer_list<Entity const*>{chip.get(), led.get()}) {
      // Adapters are looked up without a check for null, so this needs the join in the
      // constructor. The other flags stay as they are.
      StreamAdapter& adapter = *agent->adapter(*entity);
      adapter.flagsIs(adapter.flags() | StreamAdapter::deferred | StreamAdapter::alwaysDefer);
    }
  }

  Ptr<Fru::Gpo> gpo = new Fru::Gpo("gpo");
  Ptr<DedoduvConfig> chip = new DedoduvConfig("chip");
  // Must be declared behind chip, whose child it is, as members are initialized in order of
  // declaration.
  Ptr<DedoduvPortLedConfig> led =
      chip->dedoduvPortLedConfigIs("led", DedoduvPortId(1), DedoduvPortId(1), DedoduvPortId(1));
};

TEST(AccessesByALog, AreCountedForEachKindOfChange) {
  struct Change {
    char const* what;
    std::function<void(Mirrored&)> make;
    // Accesses expected on this side without and with deferring, then on the peer's copies, where
    // both modes must agree.
    U32 atOnce, later, atPeer;
  };
  // The order matters: all changes of a mode run on the same entities, a removal needs the
  // addition before it, and letting go of the chip comes last.
  Change const changes[] = {
      {"value", [](Mirrored& m) { m.chip->unitIs(7); }, 1, 1, 0},
      {"text", [](Mirrored& m) { m.chip->hwRevIs("1.0"); }, 1, 1, 0},
      {"reference", [](Mirrored& m) { m.chip->resetIs(m.gpo); }, 1, 1, 0},
      {"element", [](Mirrored& m) { m.led->ledColorBitsIs("red", 5); }, 0, 1, 0},
      {"element removed", [](Mirrored& m) { m.led->ledColorBitsDel("red"); }, 0, 1, 0},
      {"reference by key", [](Mirrored& m) { m.led->ledColorGposIs("red", m.gpo); }, 1, 2, 2},
      {"reference by key removed", [](Mirrored& m) { m.led->ledColorGposDel("red"); }, 1, 2, 1},
      {"child by key", [](Mirrored& m) { m.chip->dedoduvLedProcConfigIs(1); }, 1, 2, 2},
      {"child by key told again", [](Mirrored& m) { m.chip->dedoduvLedProcConfigNotify(1); }, 1, 2, 2},
      {"child by key removed", [](Mirrored& m) { m.chip->dedoduvLedProcConfigDel(1); }, 1, 2, 1},
      {"child", [](Mirrored& m) { m.chip->hamIs("ham", 0, 0, "", "", "", {}, {}, false); }, 1, 2, 1},
      {"child removed", [](Mirrored& m) { m.chip->hamDel(); }, 1, 2, 1},
      {"child and children let go", [](Mirrored& m) { m.agent->leave(m.chip); }, 2, 2, 2},
  };
  for (bool const isLater : {false, true}) {
    Mirrored m;
    if (isLater) m.leaveChangesToPasses();
    // The copies are held from before the first change, so their counters can still be read after
    // the chip has been let go.
    Ptr<DedoduvConfig> const chip = m.copyOf(m.chip);
    Ptr<DedoduvPortLedConfig> const led = m.copyOf(m.led);
    for (Change const& change : changes) {
      // Counters only grow here, so each case compares differences. Chip and led are added up
      // because a change may touch either: "reference by key" costs 1 at once, 2 when deferred and
      // 2 at the peer.
      U32 const here = m.chip->accesses() + m.led->accesses(), atPeer = chip->accesses() + led->accesses();
      change.make(m);
      m.drain();
      EXPECT_EQ(m.chip->accesses() + m.led->accesses() - here, isLater ? change.later : change.atOnce)
          << change.what << (isLater ? ", deferred" : "");
      EXPECT_EQ(chip->accesses() + led->accesses() - atPeer, change.atPeer) << change.what;
    }
  }
}

}  // namespace
}  // namespace Nyx
