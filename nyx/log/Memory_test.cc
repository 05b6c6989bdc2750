// Logs that the memory does not suffice for.
#include <gtest/gtest.h>
#include <malloc.h>

#include <cstdlib>
#include <functional>
#include <new>

#include "hw/Torvane.h"
#include "inventory/InvDiradu.h"
#include "mmu/DiraduMmu.h"
#include "nyx/log/Testing.h"
#include "nyx/log/TreeTesting.h"
#include "phy/HwPhyDiradu.h"

// Checks that logs, directories and queues give memory back, and that they recover when requests
// for it fail. The replaced operator new grants or refuses by two counters and keeps a tally of
// what is held, for the whole program. Most of the tests repeat a scene with 0, 1, 2 and more
// granted requests until some are left over, so that the failure falls on one request after the
// other. Then memory is plentiful again, the ends exchange what is still due, and the copies are
// compared with their originals.
static std::size_t mostRequests = -1;  // that are granted from now on
static std::size_t failures = -1;      // behind those
static std::size_t held = 0;           // pieces of memory
static std::size_t heldBytes = 0;

// Not inlined, so that the compiler does not compare them with malloc().
[[gnu::noinline]] void* operator new(std::size_t size) {
  // Grants are used up first, then failures, and behind those everything is granted again. With 2
  // and 1, the third request fails and the fourth succeeds. With -1 failures, the largest
  // std::size_t, practically all requests behind the grants fail.
  bool const isGranted = mostRequests ? mostRequests-- : !failures || !failures--;
  void* const memory = isGranted ? std::malloc(size) : nullptr;
  if (!memory) throw std::bad_alloc();
  ++held;
  // Counts what the allocator has really set aside, not the size asked for, since the operator
  // delete below has only the pointer to find the same number again.
  heldBytes += malloc_usable_size(memory);
  return memory;
}
[[gnu::noinline]] void operator delete(void* memory) noexcept {
  // For a null pointer both tallies stay as they are: the comparison gives 0, and so does
  // malloc_usable_size().
  held -= memory != nullptr;
  heldBytes -= malloc_usable_size(memory);
  std::free(memory);
}
[[gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept { operator delete(memory); }

namespace {

using namespace Hardware::Diradu;
using Nyx::Ptr, Nyx::AttrLog, Nyx::Dir, Nyx::Entity;

// Whether so many requests are enough for something. Those behind them fail, or only the first of them.
bool suffice(std::size_t requests, std::function<void()> const& work, std::size_t failing = -1) {
  // The caller's lambda has become a std::function before this line, so the memory for that is not
  // counted.
  mostRequests = requests;
  failures = failing;
  try {
    work();
  } catch (std::bad_alloc const&) {
  }
  failures = -1;
  // True only if a grant is left over. Work that makes 3 requests gets false for 3 and true from 4
  // on, so the loops also run it once with exactly enough. Going by the counter rather than by the
  // exception also works where the work catches std::bad_alloc itself.
  return std::exchange(mostRequests, -1);
}

TEST(Memory, IsGivenBackBehindTransfers) {
  Nyx::Testing::TwoEnds ends;
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  chip->dedoduvPortConfigIs(DedoduvPortId(1), 0);
  ends.agent->join(chip);
  ends.drain();
  // Taken behind the first exchange, so that what the logs keep for a joined chip belongs to the
  // baseline.
  std::size_t const before = held;
  ends.agent->adapter(*chip)->doThis();
  ends.drain();
  EXPECT_EQ(held, before);
}

// Each time the LED refers to the GPO by another key.
TEST(Memory, IsGivenBackWhenWhatRefersToAnEntityLeaves) {
  Nyx::Testing::TwoEnds ends;
  DedoduvPortId const port(1);
  Ptr<DedoduvPortLedConfig> const led = new DedoduvPortLedConfig("led", port, port, port);
  Ptr<Fru::Gpo> const gpo = new Fru::Gpo("gpo");
  ends.agent->join(gpo);
  auto const heldAfterwards = [&](char const* color) {
    // Leaves a single reference under the new key, so both calls build the same amount of state.
    led->ledColorGposDelAll();
    led->ledColorGposIs(color, gpo);
    ends.agent->join(led);
    ends.drain();
    ends.agent->leave(led);
    ends.drain();
    return held;
  };
  // The first round is the baseline, since it may leave behind what is made only once. Only a
  // second round that holds more counts as a loss.
  std::size_t const before = heldAfterwards("red");
  EXPECT_EQ(heldAfterwards("green"), before);
}

// In the logs, and where the directory tells copies apart.
TEST(Memory, IsGivenBackBehindLongRecords) {
  Nyx::Testing::TwoEnds ends;
  std::size_t const before = heldBytes;
  // The name takes 20 MiB and goes out in the first round only; the other rounds join short ones.
  // A single buffer kept at that length would exceed the 5 MiB allowed below.
  Ptr<Fru::Gpo> gpo = new Fru::Gpo(std::string(20 << 20, 'x'));
  for (int times = 0; times < 100; ++times) {
    ends.agent->join(gpo);
    ends.drain();
    gpo = new Fru::Gpo("short");
  }
  EXPECT_LT(heldBytes - before, 5u << 20);
}

TEST(Memory, OfAQueueIsAsLargeAsWhatWaits) {
  constexpr std::size_t kWaiting = 10 << 20, kBytes = 1000;
  Nyx::ByteQueue queue;
  std::size_t const before = heldBytes;
  for (std::size_t added = 0; added < 20 * kWaiting; added += kBytes) {
    // Once 10 MiB wait, each 1000 bytes added are preceded by 1000 taken, so the queue never
    // exceeds 10486000 bytes while 200 MiB pass through. Keeping what has been taken would break
    // the limit of 30 MiB.
    if (queue.size() >= kWaiting) queue.take(kBytes);
    queue.makeRoom(kBytes);
    queue.add(kBytes);
  }
  EXPECT_LT(heldBytes - before, 3 * kWaiting);
}

// However little of it can be noted meanwhile.
TEST(WithoutMemory, AChangeGoesLater) {
  DedoduvPortId const port(1);
  Units::Meters const meter(1);
  struct {
    char const* what;
    std::function<void(DedoduvConfig&)> change;
  } const cases[] = {
      {"a text", [](DedoduvConfig& chip) { chip.hwRevIs("B1"); }},
      {"a longer text than the log has room for",
       [text = Nyx::String(std::string(300000, 'x'))](DedoduvConfig& chip) { chip.hwRevIs(text); }},
      {"a number", [](DedoduvConfig& chip) { chip.unitIs(7); }},
      {"an argument",
       [&](DedoduvConfig& chip) {
         chip.serdesConfig({0, 1})->preDriverCurrentIs(5);
       }},
      {"a new child", [](DedoduvConfig& chip) { chip.dedoduvPortConfigIs(DedoduvPortId(2), 0); }},
      {"a child that goes", [&](DedoduvConfig& chip) { chip.dedoduvPortConfigDel(port); }},
      {"another child in its place",
       [&](DedoduvConfig& chip) {
         // If memory fails between the two calls, the chip is left without the port, and the copy
         // must then lose it too.
         chip.dedoduvPortConfigDel(port);
         chip.dedoduvPortConfigIs(port, 0);
       }},
      {"another boxed child in its place",
       [&](DedoduvConfig& chip) {
         chip.serdesSignalParamsMapDel(meter);
         chip.serdesSignalParamsMapIs(meter, Units::Meters(3), {});
       }},
  };
  for (auto const& [what, change] : cases) {
    bool wasEnough = false;
    for (std::size_t requests = 0; !wasEnough; ++requests) {
      SCOPED_TRACE(what + (" " + std::to_string(requests)));
      // Want of memory may only delay a change. To report an attribute as unsent fails the test.
      Nyx::Testing::TwoEnds ends({.isDeferred = true,
                                  .alwaysDefer = true,
                                  .onUnsent = [](Entity const&, Nyx::AttributeId) { FAIL(); }});
      Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
      chip->dedoduvPortConfigIs(port, 0)->intfNameIs("Ethernet1");
      chip->serdesSignalParamsMapIs(meter, Units::Meters(2), {});
      chip->serdesConfigIs({0, 1}, 1, 0, false, false, 0, 0, 0, 0, 0, false, 0, 0, 0, 0);
      ends.agent->join(chip);
      ends.drain();
      // Only the change itself runs short of memory; what follows has plenty.
      wasEnough = suffice(requests, [&, &change = change] { change(*chip); });
      ends.drain();
      // The change may have stopped halfway, so the copy is compared with what the chip is now,
      // not with what was intended.
      EXPECT_EQ(mirroredText(ends.copyOf(chip)), mirroredText(chip));
    }
  }
}

TEST(WithoutMemory, AChangeReachesAnyNumberOfReactorsAndPeers) {
  struct Listener : Config::Notifiee {
    bool hasHeard = false;
    void onComplete() override { hasHeard = true; }
  };
  Ptr<Config> const config = configFactory("sys");
  Nyx::Testing::TwoEnds ends[2];
  std::vector<Ptr<Listener>> listeners(100);
  for (Ptr<Listener>& listener : listeners) listener = Nyx::Testing::watch<Listener>(config);
  for (auto& each : ends) {
    each.agent->join(config);
    each.drain();
  }
  // Not one request is granted, so both telling the 100 listeners and noting the change for the
  // two logs have to do without new memory.
  suffice(0, [&] { config->completeIs(true); });
  for (Ptr<Listener> const& listener : listeners) EXPECT_TRUE(listener->hasHeard);
  for (auto& each : ends) {
    each.drain();
    EXPECT_TRUE(each.copyOf(config)->complete());
  }
}

TEST(WithoutMemory, ADirectoryKeepsNothingForGood) {
  Ptr<Fru::Gpo> const gpo = new Fru::Gpo("gpo");
  bool wasEnough = false;
  for (std::size_t requests = 0; !wasEnough; ++requests) {
    SCOPED_TRACE(requests);
    Ptr<Dir> const dir = new Dir;
    // May stop at any point within the insertion. The removal below has to cope with an entity
    // that is entered fully, partly or not at all, and both the list and the lookup by name must
    // be empty afterwards.
    wasEnough = suffice(requests, [&] { dir->entityIs(gpo); });
    dir->entityDel(gpo);
    EXPECT_TRUE(dir->entities().empty());
    EXPECT_FALSE(dir->entry("gpo"));
  }
}

// Wherever a run has stopped, the next one sends what is missing.
TEST(WithoutMemory, ALogGoesOnLater) {
  using Hardware::Phy::Wc40Config, Hardware::Phy::Wc40Status;
  bool wasEnough = false;
  for (std::size_t requests = 0; !wasEnough; ++requests) {
    SCOPED_TRACE(requests);
    Ptr<Config> const config = configFactory("sys");
    config->fruNameIs("fru");
    for (char const* group : {"a", "b", "c"}) config->dedoduvPortGroupDefaultIs(group, "value");
    for (U16 port : {1, 2, 3}) config->dedoduvConfigIs("chip")->dedoduvPortConfigIs(DedoduvPortId(port), 0);
    Ptr<Wc40Config> const phy = new Wc40Config("phy", nullptr, "", "", 3);
    // Joined before the PHY configuration that it refers to, so a run may also stop while that
    // reference has nothing to lead to.
    Ptr<Wc40Status> const status = new Wc40Status("phy", Hardware::Phy::mdioClause45, phy, nullptr, 3);
    std::initializer_list<Ptr<Entity>> const roots = {config, status, phy};

    Nyx::Testing::TwoEnds ends;
    for (Ptr<Entity> const& root : roots) ends.agent->join(root);
    // The grants are shared by all runs of the loop, so the failure moves through the whole
    // transfer and not just its first run.
    wasEnough = suffice(requests, [&] {
      while (ends.agent->run()) {
      }
    });
    ends.drain();
    for (Ptr<Entity> const& root : roots) EXPECT_EQ(mirroredText(ends.copyOf(root)), mirroredText(root));
  }
}

// It does not try for ever to tell of the only thing that is left.
TEST(WithoutMemory, ARunEnds) {
  Ptr<ZezuduZeduded::DedoduvMmuUnitStatus> const unit = new ZezuduZeduded::DedoduvMmuUnitStatus({}, 0);
  unit->currQueueStatusIs("queue");
  bool wasEnough = false;
  for (std::size_t requests = 0; !wasEnough; ++requests) {
    Nyx::Testing::TwoEnds ends;
    ends.agent->join(unit);
    // There is nothing to compare: the test passes when run() comes back, by returning or by
    // throwing, although every request behind the grants fails.
    wasEnough = suffice(requests, [&] { ends.agent->run(); });
  }
}

// The peer hears of a root before it hears of what refers to it, or that it has gone.
TEST(WithoutMemory, ARootIsToldLater) {
  bool wasEnough = false;
  for (std::size_t requests = 0; !wasEnough; ++requests) {
    SCOPED_TRACE(requests);
    Nyx::Testing::TwoEnds ends;
    Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
    ends.agent->join(chip);
    ends.drain();
    Ptr<Fru::Gpo> ending = new Fru::Gpo("ending");
    Ptr<Fru::Gpo> const gpo = new Fru::Gpo("gpo");
    ends.agent->join(ending);
    ends.agent->join(gpo);
    wasEnough = suffice(requests, [&] { ends.agent->run(); });
    // The root ends after the limited run, which may or may not have told the peer of it.
    ending = nullptr;
    chip->resetIs(gpo);
    ends.drain();
    // The chip and the GPO. The ending root must be gone in either case.
    EXPECT_EQ(ends.arrivals->entities().size(), 2u);
    EXPECT_TRUE(ends.copyOf(chip)->reset());
  }
}

// A PHY refers to a slot in a tree that comes behind it.
TEST(WithoutMemory, ATreeIsWholeWithWhatItRefersTo) {
  struct Listener : Dir::NotifieeConst {
    void onWhole(Ptr<Entity> const& entity) override {
      // Looks at the slot at the very moment the PHY is called whole. A reference that is filled
      // in later, without another call, would leave this false.
      if (auto const phy = Nyx::dynamicCast<Inventory::Bcm10GBaseTPhy>(entity))
        hasSlot = phy->xcvrSlot() != nullptr;
    }
    bool hasSlot = false;
  };
  bool wasEnough = false;
  for (std::size_t requests = 0; !wasEnough; ++requests) {
    SCOPED_TRACE(requests);
    Nyx::Testing::TwoEnds ends;
    auto const listener = Nyx::Testing::watch<Listener>(ends.arrivals);
    Ptr<Inventory::Bcm10GBaseTPhy> const phy = new Inventory::Bcm10GBaseTPhy("phy", 1);
    Ptr<Hardware::Phy::Wc40ConfigDir> const slots = new Hardware::Phy::Wc40ConfigDir("slots");
    phy->xcvrSlotIs(slots->phyConfigIs("slot", nullptr, "", "", 3));
    ends.agent->join(phy);
    ends.agent->join(slots);
    // A single request fails and those behind it succeed, so the same run may go on past the
    // failure.
    wasEnough = suffice(
        requests, [&] { ends.agent->run(); }, 1);
    ends.drain();
    EXPECT_TRUE(listener->hasSlot);
  }
}

// One of the peers has been told already that the port makes way.
TEST(WithoutMemory, AChildThatIsNotReplacedAfterAllKeepsItsValues) {
  DedoduvPortId const id(1);
  bool wasEnough = false;
  for (std::size_t requests = 0; !wasEnough; ++requests) {
    SCOPED_TRACE(requests);
    Nyx::Testing::TwoEnds all[2];
    Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
    chip->dedoduvPortConfigIs(id, 0)->intfNameIs("eth1");
    for (auto& ends : all) {
      ends.agent->join(chip);
      ends.drain();
    }
    // If this fails, the chip may still have its old port, named eth1, while a peer has heard that
    // it goes. Both peers must then get the name back.
    wasEnough = suffice(requests, [&] { chip->newDedoduvPortConfig(id, 0); });
    for (auto& ends : all) {
      ends.drain();
      EXPECT_EQ(ends.copyOf(chip)->dedoduvPortConfig(id)->intfName(),
                chip->dedoduvPortConfig(id)->intfName());
    }
  }
}

// A PHY that waits for its new slot hears that there will be none.
TEST(WithoutMemory, WhatRefersToAnEntityHearsThatItHasGone) {
  using Hardware::Phy::Wc40Config, Hardware::Phy::Wc40ConfigDir;
  bool wasEnough = false;
  for (std::size_t requests = 0; !wasEnough; ++requests) {
    SCOPED_TRACE(requests);
    Nyx::Testing::TwoEnds ends;
    Ptr<Inventory::Bcm10GBaseTPhy> const phy = new Inventory::Bcm10GBaseTPhy("phy", 1);
    Ptr<Fru::Gpo> const old = new Fru::Gpo("old");
    Ptr<Wc40ConfigDir> const slots = new Wc40ConfigDir("not joined");
    phy->xcvrSlotIs(old);
    ends.agent->join(old);
    ends.agent->join(phy);
    ends.drain();
    // Made beforehand, so that the name takes none of the limited requests.
    Nyx::Name const slot("slot");
    phy->xcvrSlotIs(slots->phyConfigIs(slot, nullptr, "", "", 3));
    ends.drain();
    // The new slot is in a tree that is not joined, so the copy keeps its old reference while the
    // new one waits.
    EXPECT_EQ(ends.copyOf(phy)->xcvrSlot(), ends.copyOf(old));

    wasEnough = suffice(requests, [&] { slots->phyConfigDel(slot); });
    ends.drain();
    // The old slot must not stay either: with the awaited one deleted, the reference becomes null.
    EXPECT_FALSE(ends.copyOf(phy)->xcvrSlot());
  }
}

TEST(WithoutMemory, EntitiesEndAllTheSame) {
  Nyx::Testing::TwoEnds ends;
  std::vector<Ptr<DedoduvConfig>> roots(100);
  for (Ptr<DedoduvConfig>& root : roots) {
    ends.agent->join(root = new DedoduvConfig("chip"));
    root->resetIs(new Fru::Gpo("gpo"));  // ends within the destructor of the chip
  }
  ends.drain();
  // All chips have the same name, yet each has a copy of its own. The GPOs are not counted, since
  // they are not joined.
  EXPECT_EQ(ends.arrivals->entities().size(), roots.size());

  // Set directly and not through suffice(), which would swallow a std::bad_alloc. Here none may
  // come out at all.
  mostRequests = 0;
  for (Ptr<DedoduvConfig>& root : roots) root = nullptr;
  mostRequests = -1;
  // Looked at only when memory is back, so that making the list cannot fail.
  EXPECT_TRUE(ends.agent->entities().empty());
  ends.drain();
  EXPECT_TRUE(ends.arrivals->entities().empty());
}

// What the peer has brought stays for its next connection.
TEST(WithoutMemory, ALogEndsAllTheSame) {
  Ptr<Config> const config = configFactory("sys");
  Ptr<Dir> const arrivals = new Dir;
  Ptr<Entity> copy;
  for (int connection : {1, 2, 3}) {
    SCOPED_TRACE(connection);
    Ptr<AttrLog> agent = new AttrLog, driver = new AttrLog(arrivals);
    AttrLog::connect(agent, driver);
    agent->join(config);
    Nyx::Testing::drain(agent, driver);
    ASSERT_EQ(arrivals->entities().size(), 1u);
    // Null on the first connection. On the later ones the directory must still hold the very same
    // object, not an equal one made anew.
    Ptr<Entity> const last = std::exchange(copy, arrivals->entities().front());
    EXPECT_TRUE(!last || last == copy);
    mostRequests = 0;
    // Both logs end without being granted a single request, and the driver must leave its copy in
    // the directory.
    agent = driver = nullptr;
    mostRequests = -1;
  }
}

// An agent that connects to a driver again and again.
struct Reconnecting {
  // The LED has to be set before drain(), which joins all roots, since its place in the list
  // starts out null.
  Reconnecting() {
    config->dedoduvConfigIs("chip")->dedoduvPortConfigIs(port, 0);
    hamIs(1);
    ledIs(1);
    connect();
    drain();
  }
  Ptr<DedoduvConfig> chip() const { return config->dedoduvConfig("chip"); }
  Ptr<DedoduvConfig> copyOfChip() const { return arrivals->entity<Config>("sys")->dedoduvConfig("chip"); }
  void hamIs(U32 offset) { chip()->hamIs("ham", offset, 0, "", "", "", {}, {}, false); }
  // A new root under the same name, so the directory meets a copy whose arguments no longer fit.
  void ledIs(U16 id) { roots[1] = new DedoduvPortLedConfig("led", DedoduvPortId(id), port, port); }
  void connect() {
    // The old logs go before new ones are made, while the arrivals stay. If memory fails in
    // between, the driver is left null, which the callers have to check.
    agent = driver = nullptr;
    refusals = 0;
    auto const onRefused = [this](std::exception const&) { ++refusals; };
    agent = new AttrLog({}, {.isAuthority = true, .onRefused = onRefused});
    driver = new AttrLog(arrivals, {.onRefused = onRefused});
    AttrLog::connect(agent, driver);
  }
  void drain() {
    // Joins the whole list each time, so roots added or exchanged since the last call are told of
    // too.
    for (Ptr<Entity> const& root : roots) agent->join(root);
    Nyx::Testing::drain(agent, driver);
  }
  bool isOver() const { return agent->isBroken() || driver->isBroken(); }
  bool isEqual(Ptr<Entity> const& root) const {
    return mirroredText(arrivals->entry(root->name())) == mirroredText(root);
  }
  bool isEqual() const {
    return std::ranges::all_of(roots, [this](Ptr<Entity> const& root) { return isEqual(root); });
  }
  // A root without a copy counts as not whole.
  bool isWhole(Ptr<Entity> const& root) const {
    Ptr<Entity> const copy = arrivals->entry(root->name());
    return copy && driver->isWhole(*copy);
  }

  DedoduvPortId const port{1};
  Ptr<Config> const config = configFactory("sys");
  std::vector<Ptr<Entity>> roots{config, nullptr};
  Ptr<Dir> const arrivals = new Dir;
  Ptr<AttrLog> agent, driver;
  Ptr<DedoduvPortConfig> removed;  // by the driver, though it may not
  int refusals = 0;
};

// The next one mends whatever has been half applied.
TEST(WithoutMemory, AConnectionEnds) {
  struct {
    char const* name;
    bool isNewConnection;
    void (*change)(Reconnecting&);
  } const cases[] = {
      {"a new child", false, [](Reconnecting& r) { r.config->dedoduvConfigIs("new"); }},
      {"another single child", false, [](Reconnecting& r) { r.hamIs(2); }},
      {"a child that comes back", false,
       [](Reconnecting& r) { r.removed = r.copyOfChip()->dedoduvPortConfigDel(r.port); }},
      {"a text under a key", false,
       [](Reconnecting& r) { r.config->dedoduvPortGroupDefaultIs("group", "value"); }},
      {"new roots", false,
       [](Reconnecting& r) {
         for (char const* name : {"a", "b", "c", "d", "e", "f"}) r.roots.push_back(new Fru::Gpo(name));
       }},
      {"a root that has changed", true, [](Reconnecting& r) { r.config->fruNameIs("fru"); }},
      {"a root that lacks a child", true, [](Reconnecting& r) { r.chip()->dedoduvPortConfigDel(r.port); }},
      {"a root with other arguments", true, [](Reconnecting& r) { r.ledIs(2); }},
  };
  for (auto const& [name, isNewConnection, change] : cases) {
    bool wasEnough = false;
    for (std::size_t requests = 0; !wasEnough; ++requests) {
      SCOPED_TRACE(name + (" " + std::to_string(requests)));
      Reconnecting both;
      // Made with plentiful memory: what may fail is only the exchange behind it, and the new
      // connection where the case asks for one.
      change(both);
      auto const work = [&, isNew = isNewConnection] {
        if (isNew) both.connect();
        both.drain();
      };
      wasEnough = suffice(requests, work, 1);
      // The failure may have struck within connect(), before there was a driver.
      if (!both.driver) both.connect();
      both.drain();
      // On a new connection a copy may still be incomplete here, but then the driver must not call
      // it whole.
      for (Ptr<Entity> const& root : both.roots)
        EXPECT_TRUE(!isNewConnection || !both.isWhole(root) || both.isEqual(root)) << root->name();
      // One more change shows whether the connection still works after the failure.
      for (auto const [key, chip] : both.config->dedoduvConfig()) chip->hwRevIs("B1");
      both.drain();
      // A connection that is over has refused exactly once, and one that goes on has refused
      // nothing.
      EXPECT_EQ(both.refusals, both.isOver());
      // Exactly one of the two holds: either everything has arrived, or the connection is over. A
      // copy that differs on a connection that seems to work would go unnoticed.
      EXPECT_NE(both.isEqual(), both.isOver());
      EXPECT_EQ(both.driver->out().count(), both.removed ? 1u : 0u);  // nothing comes back to the agent
      // The child that the driver took out may be put back or replaced. If it has a parent again,
      // it must be the one found under its port.
      bool const hasParent = both.removed && both.removed->parent();
      EXPECT_TRUE(!hasParent || both.removed == both.copyOfChip()->dedoduvPortConfig(both.port));

      both.connect();
      both.drain();
      EXPECT_TRUE(both.isEqual());
      // No copy from an earlier attempt may be left beside those of the current roots.
      EXPECT_EQ(both.arrivals->entities().size(), both.roots.size());
    }
  }
}

// Each time the LED has another port, and at last one that it has had when there was no memory for it.
TEST(WithoutMemory, ACopyStaysNoLongerThanOthers) {
  bool wasEnough = false;
  for (std::size_t requests = 0; !wasEnough; ++requests) {
    SCOPED_TRACE(requests);
    Reconnecting both;
    both.ledIs(2);
    both.connect();
    wasEnough = suffice(
        requests, [&] { both.drain(); }, 1);
    // Port 2 is the one whose exchange was cut short above, so its second coming meets whatever
    // that attempt has left behind.
    for (U16 id : {3, 2}) {
      both.ledIs(id);
      both.connect();
      both.drain();
    }
    EXPECT_TRUE(both.isEqual());
    EXPECT_EQ(both.arrivals->entities().size(), both.roots.size());
  }
}

// The relay of README.md, between an agent and a driver. The agent's link brings one byte at a time.
struct Relayed {
  // Whole has to include what a tree refers to: the GPO must be in place when the call comes, at
  // either end of the relay.
  struct Listener : Dir::NotifieeConst {
    void onWhole(Ptr<Entity> const& tree) override {
      auto const led = Nyx::dynamicCast<DedoduvPortLedConfig>(tree);
      EXPECT_TRUE(!led || led->ledColorGpos("green")) << led->name();
    }
  };

  // Trees go from the agent to toAgent, are joined to toDriver and end up at the driver; answers
  // take the same way back. Only the right-hand link is connected here, since the agent's bytes
  // are carried by hand. The directories outlive the logs, so copies stay for the next connection.
  void connect() {
    agent = new AttrLog(atAgent);
    toAgent = new AttrLog(fromAgent);
    toDriver = new AttrLog(fromDriver);
    driver = new AttrLog(atDriver);
    AttrLog::connect(toDriver, driver);
    for (Ptr<Entity> const& tree : trees) agent->join(tree);
  }
  bool relay() {
    toAgent->run();
    toDriver->run();
    // Follows the runs, so that what has just come in on one side is passed to the other in the
    // same round.
    toDriver->joinAllOf(toAgent);
    toAgent->joinAllOf(toDriver);
    return !toAgent->isBroken() && !toDriver->isBroken();
  }
  static void carry(AttrLog& from, AttrLog& to, std::size_t most) {
    std::string_view const some = from.output().substr(0, most);
    to.received(some);
    // Reached only if the receiver has taken the bytes. When received() throws, they stay in the
    // output and are offered again.
    from.sent(some.size());
  }
  // False when nothing is on its way any more.
  bool moveOn() {
    try {
      carry(*toAgent, *agent, -1);
      agent->run();
      // One byte a round splits each record at every possible place, while the way back carries
      // all that waits.
      carry(*agent, *toAgent, 1);
      driver->run();
      if (!relay() || agent->isBroken() || driver->isBroken()) connect();
    } catch (std::bad_alloc const&) {
      // Says that there is more to do, so that the round is tried again once the failure is spent.
      return true;
    }
    return agent->hasOutput() || toAgent->hasOutput() || toDriver->hasOutput() || driver->hasOutput();
  }
  // Whether so many requests are enough. Only the next one fails, whoever makes it.
  bool settle(std::size_t requests) {
    auto const moveOnToTheEnd = [this] {
      while (moveOn()) {
      }
    };
    // The rounds catch std::bad_alloc themselves, so the result rests on the grants left over.
    // With -1 nothing fails.
    return suffice(requests, moveOnToTheEnd, 1);
  }

  Ptr<Dir> const atAgent = new Dir, fromAgent = new Dir, fromDriver = new Dir, atDriver = new Dir;
  Ptr<Listener> const ofAgent = Nyx::Testing::watch<Listener>(atAgent);
  Ptr<Listener> const ofDriver = Nyx::Testing::watch<Listener>(atDriver);
  std::vector<Ptr<Entity>> trees;
  Ptr<AttrLog> agent, toAgent, toDriver, driver;
};

Ptr<DedoduvPortLedConfig> ledOf(char const* name, Ptr<Fru::Gpo> const& gpo) {
  DedoduvPortId const port(1);
  Ptr<DedoduvPortLedConfig> const led = new DedoduvPortLedConfig(name, port, port, port);
  led->ledColorGposIs("green", gpo);
  return led;
}

// A tree may refer to one that comes behind it. An agent that comes again has not all that it had before.
TEST(WithoutMemory, ARelayPassesOnWhatIsWholeTogether) {
  bool wasEnough = false;
  for (std::size_t requests = 0; !wasEnough; ++requests) {
    SCOPED_TRACE(requests);
    Relayed all;
    Ptr<Fru::Gpo> const gpo = new Fru::Gpo("gpo"), late = new Fru::Gpo("late");
    all.trees = {ledOf("led", gpo), gpo, new Fru::Gpo("other")};
    all.connect();
    wasEnough = all.settle(requests);
    EXPECT_EQ(all.atDriver->entities().size(), 3u);

    // The list held the only pointer to this root. Nothing is carried before the new connection,
    // so the driver does not hear that it has gone.
    all.trees.pop_back();
    all.connect();
    // Each settle() has its own failure, and the loop ends only when the requests were enough for
    // all three.
    wasEnough &= all.settle(requests);
    Ptr<Fru::Gpo> const copy = all.atDriver->entity<Fru::Gpo>("gpo");
    EXPECT_TRUE(all.driver->isWhole(*copy));
    // The copy is still in the directory, but the agent has not told of it on this connection.
    EXPECT_FALSE(all.driver->isWhole(*all.atDriver->entry("other")));

    Ptr<DedoduvPortLedConfig> const answer = ledOf("answer", copy);
    all.driver->join(answer);
    all.trees.push_back(ledOf("late led", late));
    all.trees.push_back(late);
    for (Ptr<Entity> const& tree : all.trees) all.agent->join(tree);
    wasEnough &= all.settle(requests);
    // connect() joins only the agent's trees, so after a break the answer has to be joined again
    // by hand.
    if (!all.driver->adapter(*answer)) all.driver->join(answer);  // on a new connection
    all.settle(-1);
    // The two LEDs, their two GPOs and the root that was dropped, whose copy has stayed.
    EXPECT_EQ(all.atDriver->entities().size(), 5u);
    // The driver's answer refers to its copy of the GPO; back at the agent this must lead to the
    // original itself.
    EXPECT_EQ(all.atAgent->entity<DedoduvPortLedConfig>("answer")->ledColorGpos("green"), gpo);

    all.agent->leave(late);
    all.settle(-1);
    EXPECT_FALSE(all.atDriver->entry("late"));
  }
}

// The agent tells of the status once more, behind the configuration that it refers to.
TEST(ARelay, PassesOnWhatComesBack) {
  using namespace Hardware::Phy;
  Relayed all;
  Ptr<Wc40Config> const config = new Wc40Config("config", nullptr, "", "", 3);
  all.trees = {config, new Wc40Status("status", mdioClause45, config, nullptr, 3)};
  all.connect();
  all.settle(-1);
  // Nothing is carried between leaving and joining, so the relay meets both in one go.
  all.agent->leave(config);
  all.agent->join(config);
  all.settle(-1);
  EXPECT_TRUE(all.atDriver->entry("config"));
}

TEST(ARelay, PassesOnWhatHasComeBeforeATreeThatItHasJoinedItself) {
  Relayed all;
  all.trees = {new Fru::Gpo("first"), new Fru::Gpo("last")};
  all.connect();
  all.agent->run();
  all.carry(*all.agent, *all.toAgent, -1);
  all.toAgent->run();
  // Joined by hand ahead of the relay's first round, although another tree came before it. Joining
  // all of the rest must not begin behind this one.
  all.toDriver->join(all.fromAgent->entry("last"));
  all.settle(-1);
  EXPECT_TRUE(all.atDriver->entry("first"));
}

}  // namespace
