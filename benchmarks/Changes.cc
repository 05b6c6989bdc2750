// What a change costs the one who makes it.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include "hw/Torvane.h"

namespace {

using namespace Hardware::Diradu;

struct Listener : DedoduvTempSensorConfig::NotifieeConst {
  U64 heard = 0;
  void onSensorOverrideTemp() override { ++heard; }
};

// A changing set with that many reactors.
void Set(benchmark::State& state) {
  Nyx::Ptr<DedoduvTempSensorConfig> sensor =
      new DedoduvTempSensorConfig("sensor", Hardware::SensorId(1), nullptr);
  std::vector<Nyx::Ptr<Listener>> listeners;
  for (int i = 0; i < state.range(0); ++i) {
    Nyx::Ptr<Listener> listener = listeners.emplace_back(new Listener);
    listener->notifierIs(sensor);
    listener->isRegisteredNotifieeIs(true);
  }
  int celsius = 0;
  for (auto _ : state) {
    sensor->sensorOverrideTempIs(Units::Celsius(++celsius));
    benchmark::DoNotOptimize(*sensor);
  }
}
BENCHMARK(Set)->Arg(0)->Arg(1)->Arg(8);

void TextRoundTrip(benchmark::State& state) {
  DedoduvSerdesParameters parameters(1, 2, true, false, 3, 4, 5, -6);
  for (auto _ : state) {
    parameters = Nyx::strepToValue(valueToStrep(parameters), &parameters);
    benchmark::DoNotOptimize(parameters);
  }
}
BENCHMARK(TextRoundTrip);

// The memory that a port configuration takes, with what its chip needs to hold it.
void NewPortConfig(benchmark::State& state) {
  Nyx::Ptr<DedoduvConfig> chip = new DedoduvConfig("chip/0");
  std::size_t const before = mallinfo2().uordblks;
  U16 ports = 0;
  for (auto _ : state) benchmark::DoNotOptimize(chip->dedoduvPortConfigIs(DedoduvPortId(++ports), 1));
  state.counters["bytes"] = double(mallinfo2().uordblks - before) / ports;
}
BENCHMARK(NewPortConfig)->Iterations(10000);

}  // namespace
