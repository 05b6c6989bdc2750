// What it costs until a change, or a whole chip, has reached the peer.
#include <benchmark/benchmark.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include "hw/Torvane.h"
#include "nyx/AttrLog.h"

namespace {

using namespace Hardware::Diradu;
using Nyx::AttrLog;
using Nyx::Dir;
using Nyx::Ptr;

struct Listener : DedoduvTempSensorConfig::NotifieeConst {
  explicit Listener(Ptr<DedoduvTempSensorConfig> const& sensor) {
    notifierIs(sensor);
    isRegisteredNotifieeIs(true);
  }
  void onSensorOverrideTemp() override { ++heard; }
  U64 heard = 0;
};

void drain(Ptr<AttrLog> const& a, Ptr<AttrLog> const& b) {
  while (a->run() | b->run()) {
  }
}

void ChangeToPeer(benchmark::State& state) {
  Ptr<Dir> arrivals = new Dir;
  Ptr<AttrLog> agent = new AttrLog, driver = new AttrLog(arrivals);
  AttrLog::connect(agent, driver);
  Ptr<DedoduvTempSensorConfig> sensor = new DedoduvTempSensorConfig("sensor", Hardware::SensorId(1), nullptr);
  agent->join(sensor);
  drain(agent, driver);
  Ptr<Listener> listener = new Listener(arrivals->entity<DedoduvTempSensorConfig>("sensor"));

  int celsius = 0;
  for (auto _ : state) {
    sensor->sensorOverrideTempIs(Units::Celsius(++celsius));
    driver->run();
  }
  if (listener->heard != U64(state.iterations())) state.SkipWithError("the peer has not heard every change");
}
BENCHMARK(ChangeToPeer);

}  // namespace
