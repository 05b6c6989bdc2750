// What a step costs does not hang on how many others there are.
#include <gtest/gtest.h>

#include <ctime>

#include "hw/Torvane.h"
#include "nyx/log/RecordTesting.h"
#include "nyx/log/Testing.h"

using namespace Hardware::Diradu;
using namespace Nyx::Testing;
using Nyx::Ptr, Nyx::Name;

namespace {

// Measures how the processor time of one step grows when sixteen times as many entities, name
// characters or queued bytes are about, and fails when none of four tries keeps that growth within
// eightfold. Each scenario first prepares its state on a fresh Many; only the work that it returns
// is timed, and the time is divided by the count. Some scenarios drive the connected ends of the
// base, others feed hand-made records to a log of their own, which shares the directory of
// arrivals with the base.
struct Many : TwoEnds {
  explicit Many(int count) {
    for (int i = 0; i < count; ++i) gpos.push_back(new Fru::Gpo(Name(std::to_string(i))));
  }
  std::vector<Ptr<Fru::Gpo>> gpos;

  // ---- Another peer, which may say what it likes

  static constexpr U64 kConfig = 2, kOther = 4, kChip = 6, kCold = 8, kHot = 10, kPhy = 12, kPhys = 14;
  // Runs the log behind every single record, so that no two of them are dealt with in one run.
  void hear(Record const& record) const {
    log->received(bytesOf(record));
    log->run();
  }
  // A chip that owns many LED processors.
  void hearOfChip() const {
    hear(joined("Hardware::Diradu::Config", items("sys", kConfig)));
    hear(joined("Hardware::Diradu::Config", items("other", kOther)));
    hear(created(kConfig, 258, items("chip", kChip)));
    for (U32 i = 0; i < gpos.size(); ++i) hear(created(kChip, 270, items(i, newId(i))));
  }
  // Begins behind the fixed ids: newId(0) is 14 + 2 * 1 = 16. hearOfChip() takes those for 0 to
  // count - 1, so work that needs fresh ids adds the count: with 500 GPOs the last one taken is
  // 1014, and newId(500) is 1016.
  U64 newId(std::size_t i) const { return kPhys + 2 * (i + 1); }
  std::string longName() const { return std::string(20 * gpos.size(), 'x'); }
  Ptr<Nyx::AttrLog> const log = new Nyx::AttrLog(arrivals);
};

using Work = std::function<void()>;
struct Scenario {
  char const* what;
  // The work may refer to the Many, which outlives it in secondsOfStep(). What else prepare makes
  // must be captured by value.
  std::function<Work(Many&)> prepare;
};
Scenario const scenarios[] = {
    {"roots that come and go",
     [](Many& many) {
       return [&] {
         for (auto const& gpo : many.gpos) many.agent->join(gpo);
         many.drain();
         for (auto const& gpo : many.gpos) many.agent->leave(gpo);
         many.drain();
       };
     }},
    {"roots that are joined again",
     [](Many& many) {
       for (auto const& gpo : many.gpos) many.agent->join(gpo);
       many.drain();
       return [&] {
         Ptr<Nyx::AttrLog> const agent = new Nyx::AttrLog, driver = new Nyx::AttrLog(many.arrivals);
         Nyx::AttrLog::connect(agent, driver);
         for (auto const& gpo : many.gpos) agent->join(gpo);
         Nyx::Testing::drain(agent, driver);
       };
     }},
    {"references that wait, while others end",
     [](Many& many) {
       Ptr<Config> const config = configFactory("sys");
       // These GPOs are not joined, so the references to them keep waiting through all of the
       // work.
       for (auto const& gpo : many.gpos) config->dedoduvConfigIs(gpo->name())->resetIs(gpo);
       many.agent->join(config);
       many.drain();
       return [&, config] {
         for (std::size_t i = 0; i < many.gpos.size(); ++i) {
           many.agent->join(new Fru::Gpo("ends"));
           many.drain();
         }
       };
     }},
    {"references under the keys of one map, whose entities come one by one",
     [](Many& many) {
       DedoduvPortId const port(1);
       Ptr<DedoduvPortLedConfig> const led = new DedoduvPortLedConfig("led", port, port, port);
       // The LED is joined before the GPOs, so its references wait at first, and each step brings
       // the entity for one of them.
       for (auto const& gpo : many.gpos) led->ledColorGposIs(gpo->name().str(), gpo);
       many.agent->join(led);
       many.drain();
       return [&, led] {
         for (auto const& gpo : many.gpos) {
           many.agent->join(gpo);
           many.drain();
         }
       };
     }},
    {"a chip that the peer moves to another owner and back",
     [](Many& many) {
       many.hearOfChip();
       return [&] {
         // Begins with the other owner, since hearOfChip() has put the chip under the first. So
         // every record is a real move.
         for (std::size_t i = 0; i < many.gpos.size(); ++i)
           many.hear(created(i % 2 ? Many::kConfig : Many::kOther, 258, items("chip", Many::kChip)));
       };
     }},
    {"a chip that comes under ever new ids, each time with the begin of what it owns",
     [](Many& many) {
       many.hearOfChip();
       return [&] {
         for (std::size_t i = 0; i < many.gpos.size(); ++i) {
           U64 const id = many.newId(many.gpos.size() + i);
           many.hear(created(Many::kConfig, 258, items("chip", id)));
           many.hear(marker(id, 270, kBegin));
         }
       };
     }},
    {"the length of the names of what a child is made with",
     [](Many& many) {
       many.hearOfChip();
       for (U64 const sensor : {Many::kCold, Many::kHot})
         many.hear(joined("Environment::Temperature::TempSensorConfig", items(many.longName(), sensor)));
       // The names have 20 characters for each GPO: 10000 with 500 of them, 160000 with 8000. The
       // sensors alternate, so each child comes with another argument than the one before.
       return [&] {
         for (std::size_t i = 0; i < many.gpos.size(); ++i)
           many.hear(
               created(Many::kChip, 274,
                       items(U8(1), i % 2 ? Many::kCold : Many::kHot, many.newId(many.gpos.size() + i))));
       };
     }},
    {"the length of the name that an element has as its key",
     [](Many& many) {
       many.hear(
           joined("Hardware::Phy::Wc40Config", items(many.longName(), U64(0), "", "", U8(3), Many::kPhy)));
       many.hear(joined("Hardware::Phy::Wc40ConfigPtrDir", items("phys", Many::kPhys)));
       return [&] {
         for (std::size_t i = 0; i < many.gpos.size(); ++i)
           many.hear(open(Many::kPhys, 258, item(Many::kPhy)));
       };
     }},
    {"bytes that a peer takes from a long queue",
     [](Many& many) {
       std::size_t const waiting = 1000 * many.gpos.size();
       auto const queue = std::make_shared<Nyx::ByteQueue>();
       auto const add = [queue](std::size_t bytes) {
         queue->makeRoom(bytes);
         queue->add(bytes);
       };
       add(waiting);
       return [=] {
         // The queue is back at its full length after each step. Moving up all that waits would
         // touch about 500000 bytes a step for 500 GPOs and 8000000 for 8000.
         for (std::size_t taken = 0; taken < waiting; taken += 1000) {
           queue->take(1000);
           add(1000);
         }
       };
     }},
    {"directories",
     [](Many& many) {
       return [&] {
         std::vector<Ptr<Nyx::Dir>> all(many.gpos.size());
         for (Ptr<Nyx::Dir>& dir : all) dir = new Nyx::Dir;
         for (Ptr<Nyx::Dir>& dir : all) dir = nullptr;
       };
     }},
};

double secondsOfStep(Scenario const& scenario, int count) {
  Many many(count);
  Work const work = scenario.prepare(many);
  std::clock_t const start = std::clock();
  work();
  return double(std::clock() - start) / CLOCKS_PER_SEC / count;
}

TEST(Growth, OfTheCostOfAStep) {
#ifdef _GLIBCXX_DEBUG
  GTEST_SKIP() << "the checks of the standard library look at every iterator that is kept";
#endif
  // A constant cost of a step gives a ratio near 1, a logarithmic one about 1.4, and one in
  // proportion to the count about 16. The limit lies between the last two.
  constexpr int kFew = 500, kMany = 16 * kFew, kMost = 8;
  for (Scenario const& scenario : scenarios) {
    double growth = 100;  // the least of a few, since other programs may need the processor's caches
    for (int tries = 0; tries < 4 && growth > kMost; ++tries)
      growth = std::min(growth, secondsOfStep(scenario, kMany) / secondsOfStep(scenario, kFew));
    EXPECT_LE(growth, kMost) << scenario.what;
  }
}

}  // namespace
