// What a step costs does not hang on how many others there are.
#include <gtest/gtest.h>

#include <ctime>

#include "hw/Torvane.h"
#include "nyx/log/Testing.h"

using namespace Hardware::Diradu;
using Nyx::Ptr, Nyx::Name;

namespace {

struct Many : Nyx::Testing::TwoEnds {
  explicit Many(int count) {
    for (int i = 0; i < count; ++i) gpos.push_back(new Fru::Gpo(Name(std::to_string(i))));
  }
  std::vector<Ptr<Fru::Gpo>> gpos;
};

using Work = std::function<void()>;
struct Scenario {
  char const* what;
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
         while (agent->run() | driver->run()) {
         }
       };
     }},
    {"references that wait, while others end",
     [](Many& many) {
       Ptr<Config> const config = configFactory("sys");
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
  constexpr int kFew = 500, kMany = 16 * kFew, kMost = 8;
  for (Scenario const& scenario : scenarios) {
    double growth = 100;  // the least of a few, since other programs may need the processor's caches
    for (int tries = 0; tries < 4 && growth > kMost; ++tries)
      growth = std::min(growth, secondsOfStep(scenario, kMany) / secondsOfStep(scenario, kFew));
    EXPECT_LE(growth, kMost) << scenario.what;
  }
}

}  // namespace
