// What it costs until a change, or a whole chip, has reached the peer.
#include <benchmark/benchmark.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include "hw/Torvane.h"
#include "nyx/log/Testing.h"

namespace {

using namespace Hardware::Diradu;
using Nyx::AttrLog;
using Nyx::Dir;
using Nyx::Ptr;
using Nyx::Testing::drain;

// One instance counts the changes of one sensor. Registration happens in the constructor, after
// the notifier is set, so a listener hears only what changes once it exists.
struct Listener : DedoduvTempSensorConfig::NotifieeConst {
  explicit Listener(Ptr<DedoduvTempSensorConfig> const& sensor) {
    notifierIs(sensor);
    isRegisteredNotifieeIs(true);
  }
  void onSensorOverrideTemp() override { ++heard; }
  U64 heard = 0;
};

Ptr<DedoduvTempSensorConfig> newSensor() {
  return new DedoduvTempSensorConfig("sensor", Hardware::SensorId(1), nullptr);
}

// Both logs live in this process and are connected directly, so an iteration covers one change on
// the agent's side and one run of the driver, without a socket between them.
void ChangeToPeer(benchmark::State& state) {
  Ptr<Dir> arrivals = new Dir;
  Ptr<AttrLog> agent = new AttrLog, driver = new AttrLog(arrivals);
  AttrLog::connect(agent, driver);
  Ptr<DedoduvTempSensorConfig> sensor = newSensor();
  agent->join(sensor);
  // The copy has to be in the directory before the listener is made from it, since the next line
  // looks it up by name.
  drain(agent, driver);
  Ptr<Listener> listener = new Listener(arrivals->entity<DedoduvTempSensorConfig>("sensor"));

  int celsius = 0;
  for (auto _ : state) {
    sensor->sensorOverrideTempIs(Units::Celsius(++celsius));
    driver->run();
  }
  // The temperature rises by one in each iteration, so no two settings in a row are equal and the
  // listener's count must match the iterations exactly. Two changes merged into one would show
  // here.
  if (listener->heard != U64(state.iterations())) state.SkipWithError("the peer has not heard every change");
}
BENCHMARK(ChangeToPeer);

void await(int socket, short events) {
  pollfd ready{socket, events, 0};
  // A timeout of -1 waits without limit, so the caller must be sure that the other end will act or
  // close.
  poll(&ready, 1, -1);
}

// Every change is sent. The clock stops when the peer has heard the last one.
void ChangeToPeerProcess(benchmark::State& state) {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends) != 0)
    return state.SkipWithError("no sockets");
  // The child plays the driver. It pumps until the agent ends its side of the stream, then sends
  // back the number of changes that it heard as a raw U64.
  if (fork() == 0) {
    close(ends[0]);
    Ptr<Dir> arrivals = new Dir;
    Ptr<AttrLog> driver = new AttrLog(arrivals);
    Ptr<Listener> listener;
    while (driver->pump(ends[1])) {
      Ptr<DedoduvTempSensorConfig> const sensor = arrivals->entity<DedoduvTempSensorConfig>("sensor");
      // The listener is made once, after the pump that brought the sensor. Changes which that same
      // pump delivered are not counted.
      if (sensor && !listener) listener = new Listener(sensor);
      await(ends[1], POLLIN);
    }
    // The exit status is 0 only if the whole counter was written. _exit leaves out the exit
    // handlers and stream buffers that the child inherited from the benchmark process.
    _exit(write(ends[1], &listener->heard, sizeof listener->heard) != sizeof listener->heard);
  }
  // If the parent kept this end open, it would not see the end of the stream when the child dies,
  // and could wait forever for the count.
  close(ends[1]);
  Ptr<AttrLog> agent = new AttrLog;
  Ptr<DedoduvTempSensorConfig> sensor = newSensor();
  // Returns once nothing is left to send or the connection has ended. It waits for POLLOUT only
  // while output remains, as a socket with nothing to send would be writable at once.
  auto const flush = [&] {
    while (agent->pump(ends[0]) && agent->hasOutput()) await(ends[0], POLLOUT);
  };
  agent->join(sensor);
  flush();

  int celsius = 0;
  U64 heard = 0;
  // All iterations form a single batch, so this body runs once and the final flush and the wait
  // for the peer's answer fall within the measured time.
  while (state.KeepRunningBatch(state.max_iterations)) {
    for (auto i = state.max_iterations; i--;) {
      sensor->sensorOverrideTempIs(Units::Celsius(++celsius));
      // Output is flushed only when the log has no more room, so many changes share one flush.
      if (!agent->hasRoom()) flush();
    }
    flush();
    // Only the sending direction is closed. That ends the child's loop, while its count can still
    // come back over the same socket.
    shutdown(ends[0], SHUT_WR);
    await(ends[0], POLLIN);
    // A short or failed read counts as nothing heard and so fails the check below. With 5,000,000
    // iterations that check asks for at least 4,950,000.
    if (read(ends[0], &heard, sizeof heard) != sizeof heard) heard = 0;
  }
  // The peer starts to listen after the first changes have come.
  if (heard < U64(state.iterations()) * 99 / 100) state.SkipWithError("the peer has not heard every change");
  close(ends[0]);
  wait(nullptr);
}
// Much of the work is done in the child, which the CPU time of this process would leave out, so
// wall time is used.
BENCHMARK(ChangeToPeerProcess)->Iterations(5000000)->UseRealTime();

// A chip with 128 ports of 4 lanes each, mirrored whole. The time is that of one entity.
void MirrorChip(benchmark::State& state) {
  Ptr<DedoduvConfig> chip = new DedoduvConfig("chip/0");
  // Counts the chip itself; each port then adds itself and its four lanes, which gives 1 + 128 * 5
  // = 641.
  int entities = 1;
  for (U16 id = 0; id < 128; ++id) {
    Ptr<DedoduvPortConfig> port = chip->dedoduvPortConfigIs(DedoduvPortId(id), U8(id));
    for (U8 lane = 0; lane < 4; ++lane)
      port->serdesConfigIs(DedoduvSerdesId(U8(id), lane), lane, lane, false, false, lane, 1, 2, 3, 4, false,
                           5, 6, 7, 8);
    entities += 5;
  }
  for (auto _ : state) {
    // A new directory and new logs in each round make the chip travel whole again; with the old
    // ones it would already be there.
    Ptr<Dir> arrivals = new Dir;
    Ptr<AttrLog> agent = new AttrLog, driver = new AttrLog(arrivals);
    AttrLog::connect(agent, driver);
    agent->join(chip);
    drain(agent, driver);
    if (arrivals->entity<DedoduvConfig>("chip/0")->dedoduvPortConfig().count() != 128)
      state.SkipWithError("ports miss");
  }
  // The rate is entities times iterations per second, and inverting it gives seconds per entity. A
  // round of 641 microseconds would show as one microsecond.
  state.counters["perEntity"] = benchmark::Counter(
      entities, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}
BENCHMARK(MirrorChip)->Unit(benchmark::kMicrosecond);

}  // namespace
