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

static std::size_t mostBytes = -1;     // that can be had at once
static std::size_t mostRequests = -1;  // that are granted from now on
static std::size_t held = 0;           // pieces of memory
static std::size_t heldBytes = 0;

// Not inlined, so that the compiler does not compare them with malloc().
[[gnu::noinline]] void* operator new(std::size_t size) {
  void* const memory = size <= mostBytes && mostRequests ? std::malloc(size) : nullptr;
  if (!memory) throw std::bad_alloc();
  --mostRequests;
  ++held;
  heldBytes += malloc_usable_size(memory);
  return memory;
}
[[gnu::noinline]] void operator delete(void* memory) noexcept {
  held -= memory != nullptr;
  heldBytes -= malloc_usable_size(memory);
  std::free(memory);
}
[[gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept { operator delete(memory); }

namespace {

using namespace Hardware::Diradu;
using Nyx::Ptr;

// Whether so many requests are enough for something.
bool suffice(std::size_t requests, std::function<void()> const& work) {
  mostRequests = requests;
  try {
    work();
  } catch (std::bad_alloc const&) {
  }
  return std::exchange(mostRequests, -1);
}

TEST(Memory, IsGivenBackBehindTransfers) {
  Nyx::Testing::TwoEnds ends;
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  chip->dedoduvPortConfigIs(DedoduvPortId(1), 0);
  ends.agent->join(chip);
  ends.drain();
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
    led->ledColorGposDelAll();
    led->ledColorGposIs(color, gpo);
    ends.agent->join(led);
    ends.drain();
    ends.agent->leave(led);
    ends.drain();
    return held;
  };
  std::size_t const before = heldAfterwards("red");
  EXPECT_EQ(heldAfterwards("green"), before);
}

// In the logs, and where the directory tells copies apart.
TEST(Memory, IsGivenBackBehindLongRecords) {
  Nyx::Testing::TwoEnds ends;
  std::size_t const before = heldBytes;
  Ptr<Fru::Gpo> gpo = new Fru::Gpo(std::string(20 << 20, 'x'));
  for (int times = 0; times < 100; ++times) {
    ends.agent->join(gpo);
    ends.drain();
    gpo = new Fru::Gpo("short");
  }
  EXPECT_LT(heldBytes - before, 5u << 20);
}

// The log cannot grow any more, then nothing at all can be had. Either way nobody loses a change unheard.
TEST(WithoutMemory, AChangeGoesLaterOrSomebodyIsTold) {
  Nyx::AttributeId unsent = 0;
  Nyx::Testing::TwoEnds ends({.onUnsent = [&](Nyx::Entity const&, Nyx::AttributeId id) { unsent = id; }});
  Ptr<Config> const config = configFactory("sys");
  ends.agent->join(config);
  ends.drain();
  Nyx::String const text = std::string(300000, 'x');

  mostBytes = 1000;
  config->fruNameIs(text);
  mostBytes = -1;
  EXPECT_EQ(unsent, 0u);
  ends.drain();
  EXPECT_EQ(ends.copyOf(config)->fruName(), text);

  mostBytes = 0;
  config->cardTypeIs(text);
  mostBytes = -1;
  EXPECT_EQ(unsent, 262u);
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
    Ptr<Nyx::Dir> const dir = new Nyx::Dir;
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
    Ptr<Wc40Status> const status = new Wc40Status("phy", Hardware::Phy::mdioClause45, phy, nullptr, 3);
    std::initializer_list<Ptr<Nyx::Entity>> const roots = {config, status, phy};

    Nyx::Testing::TwoEnds ends;
    for (Ptr<Nyx::Entity> const& root : roots) ends.agent->join(root);
    wasEnough = suffice(requests, [&] {
      while (ends.agent->run()) {
      }
    });
    ends.drain();
    for (Ptr<Nyx::Entity> const& root : roots) EXPECT_EQ(mirroredText(ends.copyOf(root)), mirroredText(root));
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
    ending = nullptr;
    chip->resetIs(gpo);
    ends.drain();
    EXPECT_EQ(ends.arrivals->entities().size(), 2u);
    EXPECT_TRUE(ends.copyOf(chip)->reset());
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
    Nyx::Name const slot("slot");
    phy->xcvrSlotIs(slots->phyConfigIs(slot, nullptr, "", "", 3));
    ends.drain();
    EXPECT_EQ(ends.copyOf(phy)->xcvrSlot(), ends.copyOf(old));

    wasEnough = suffice(requests, [&] { slots->phyConfigDel(slot); });
    ends.drain();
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
  EXPECT_EQ(ends.arrivals->entities().size(), roots.size());

  mostRequests = 0;
  for (Ptr<DedoduvConfig>& root : roots) root = nullptr;
  mostRequests = -1;
  EXPECT_TRUE(ends.agent->entities().empty());
  ends.drain();
  EXPECT_TRUE(ends.arrivals->entities().empty());
}

// What the peer has brought stays for its next connection.
TEST(WithoutMemory, ALogEndsAllTheSame) {
  Ptr<Config> const config = configFactory("sys");
  Ptr<Nyx::Dir> const arrivals = new Nyx::Dir;
  Ptr<Nyx::Entity> copy;
  for (int connection : {1, 2, 3}) {
    SCOPED_TRACE(connection);
    Ptr<Nyx::AttrLog> agent = new Nyx::AttrLog, driver = new Nyx::AttrLog(arrivals);
    Nyx::AttrLog::connect(agent, driver);
    agent->join(config);
    Nyx::Testing::drain(agent, driver);
    ASSERT_EQ(arrivals->entities().size(), 1u);
    Ptr<Nyx::Entity> const last = std::exchange(copy, arrivals->entities().front());
    EXPECT_TRUE(!last || last == copy);
    mostRequests = 0;
    agent = driver = nullptr;
    mostRequests = -1;
  }
}

// A root that could not arrive harms none of those that come behind it.
TEST(WithoutMemory, ARootDoesNotArrive) {
  bool wasEnough = false;
  for (std::size_t requests = 0; !wasEnough; ++requests) {
    SCOPED_TRACE(requests);
    Ptr<Fru::Gpo> const first = new Fru::Gpo("gpo");
    std::vector<Ptr<Fru::Gpo>> next(20);
    for (Ptr<Fru::Gpo>& gpo : next) gpo = new Fru::Gpo("gpo");
    Nyx::Testing::TwoEnds ends;
    ends.agent->join(first);
    ends.agent->run();
    wasEnough = suffice(requests, [&] { ends.driver->run(); });
    for (Ptr<Fru::Gpo> const& gpo : next) ends.agent->join(gpo);
    ends.drain();
    for (Ptr<Fru::Gpo> const& gpo : next) EXPECT_TRUE(ends.copyOf(gpo));
  }
}

}  // namespace
