// Two processes and what they share. The agent configures a switch chip; the driver mirrors that
// configuration, reacts to each change, and publishes status, which the agent mirrors in turn.
#include <poll.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <iostream>
#include <map>

#include "hw/Torvane.h"
#include "nyx/AttrLog.h"

using namespace Hardware::Diradu;
using Environment::Temperature::TempSensorConfig;
using Nyx::AttrLog;
using Nyx::Dir;
using Nyx::Ptr;

// Makes a reactor, which the caller keeps for as long as it wants to hear of the entity's changes.
template <class Reactor, class... Arguments>
Ptr<Reactor> watch(Ptr<Nyx::Entity> const& entity, Arguments const&... arguments) {
  Ptr<Reactor> reactor = new Reactor(arguments...);
  reactor->notifierIs(entity);
  reactor->isRegisteredNotifieeIs(true);
  return reactor;
}

// The event loop of a process with one connection. False when the peer has gone before all was done.
template <class IsDone>
bool serve(Ptr<AttrLog> const& log, int socket, IsDone isDone) {
  while (log->pump(socket)) {
    if (isDone()) return true;
    pollfd ready{socket, short(log->hasOutput() ? POLLIN | POLLOUT : POLLIN), 0};
    poll(&ready, 1, -1);
  }
  return isDone();
}

// ---- The driver

struct PortReactor : DedoduvPortConfig::Notifiee {
  explicit PortReactor(Ptr<DedoduvPortStatus> status) : status(std::move(status)) {}
  void onSerdesMode() override {
    std::cout << "driver: port " << status->portId() << " goes to " << notifier()->serdesMode() << std::endl;
    status->mode40GConfiguredIs(notifier()->serdesMode() == serdesMode40G);
  }
  Ptr<DedoduvPortStatus> status;
};

struct SensorReactor : DedoduvTempSensorConfig::Notifiee {
  void onSensorOverrideTemp() override {
    std::cout << "driver: sensor " << name() << " has an override of " << notifier()->sensorOverrideTemp()
              << std::endl;
  }
};

// The hooks of children are called when one comes and when it goes.
struct ChipReactor : DedoduvConfig::Notifiee {
  explicit ChipReactor(Ptr<DedoduvStatus> status) : status(std::move(status)) {}
  void onDedoduvPortConfig(DedoduvPortId port) override {
    Ptr<DedoduvPortConfig> config = notifier()->dedoduvPortConfig(port);
    std::cout << "driver: " << name() << (config ? " has port " : " has lost port ") << port << std::endl;
    if (config) {
      ports[port] = watch<PortReactor>(config, status->dedoduvPortStatusIs(port));
    } else {
      ports.erase(port);
      status->dedoduvPortStatusDel(port);
    }
  }
  void onDedoduvTempSensorConfig(Hardware::SensorId sensor) override {
    if (Ptr<DedoduvTempSensorConfig> config = notifier()->dedoduvTempSensorConfig(sensor))
      sensors[sensor] = watch<SensorReactor>(config);
    else
      sensors.erase(sensor);
  }
  Ptr<DedoduvStatus> status;
  std::map<DedoduvPortId, Ptr<PortReactor>> ports;
  std::map<Hardware::SensorId, Ptr<SensorReactor>> sensors;
};

struct ConfigReactor : Config::Notifiee {
  explicit ConfigReactor(Ptr<Status> status) : status(std::move(status)) {}
  void onDedoduvConfig(Nyx::Name chip) override {
    if (Ptr<DedoduvConfig> config = notifier()->dedoduvConfig(chip)) {
      chips[chip] = watch<ChipReactor>(config, status->dedoduvStatusIs(chip));
    } else {
      chips.erase(chip);
      status->dedoduvStatusDel(chip);
    }
  }
  Ptr<Status> status;
  std::map<Nyx::Name, Ptr<ChipReactor>> chips;
};

// What the agent joins to the log arrives in a directory. The driver has something to report once it has the
// whole configuration.
struct Arrivals : Dir::NotifieeConst {
  Arrivals(Ptr<AttrLog> log, Ptr<Status> status) : log(std::move(log)), status(std::move(status)) {}
  void onEntity(Ptr<Nyx::Entity> const& entity) override {
    if (Nyx::dynamicCast<Config>(entity))
      config = notifier()->has(*entity) ? watch<ConfigReactor>(entity, status) : nullptr;
  }
  void onWhole(Ptr<Nyx::Entity> const& entity) override {
    if (!Nyx::dynamicCast<Config>(entity)) return;
    std::cout << "driver: " << entity->fullName() << " has arrived whole" << std::endl;
    log->join(status);
  }
  Ptr<AttrLog> log;
  Ptr<Status> status;
  Ptr<ConfigReactor> config;
};

void runDriver(int socket) {
  Ptr<Dir> arrivals = new Dir("driver");
  Ptr<AttrLog> log = new AttrLog(arrivals);
  Ptr<Arrivals> reactor = watch<Arrivals>(arrivals, log, statusFactory("sys"));
  serve(log, socket, [] { return false; });  // as long as there is an agent
}

// ---- The agent

bool runAgent(int socket) {
  Ptr<Dir> arrivals = new Dir("agent");
  Ptr<AttrLog> log = new AttrLog(arrivals);
  Ptr<Config> config = configFactory("sys");
  Ptr<TempSensorConfig> inlet = new TempSensorConfig("inlet");
  Ptr<DedoduvConfig> chip = config->dedoduvConfigIs("chip/0");
  for (U16 id : {1, 2}) {
    Ptr<DedoduvPortConfig> port = chip->dedoduvPortConfigIs(DedoduvPortId(id), 3);
    for (U8 lane = 0; lane < 4; ++lane)
      port->portSerdesIs(portModeEt40G)->serdesIs(DedoduvSerdesId(3, lane), true);
    port->serdesModeIs(serdesMode40G);
  }
  Ptr<DedoduvTempSensorConfig> sensor = chip->dedoduvTempSensorConfigIs(Hardware::SensorId(1), inlet);
  std::cout << "agent:  " << chip->fullName() << " has two ports of four lanes and a sensor" << std::endl;
  log->join(inlet);  // the configuration refers to it, but does not own it
  log->join(config);

  bool const isRunning = serve(log, socket, [&] {
    Ptr<Status> status = arrivals->entity<Status>("sys");
    Ptr<DedoduvStatus> mirrored = status ? status->dedoduvStatus("chip/0") : nullptr;
    int running = 0;
    if (mirrored)
      for (auto [id, port] : mirrored->dedoduvPortStatus()) running += port->mode40GConfigured();
    return running == 2;
  });
  if (!isRunning) {
    std::cout << "agent:  the driver has gone" << std::endl;
    return false;
  }
  std::cout << "agent:  the driver reports both ports at 40G" << std::endl;
  sensor->sensorOverrideTempIs(Units::Celsius(95.5));
  chip->dedoduvPortConfigDel(DedoduvPortId(2));
  log->pump(socket);
  return true;
}

int main() {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends) != 0) return 1;
  if (fork() == 0) {
    close(ends[0]);
    runDriver(ends[1]);
    return 0;
  }
  close(ends[1]);
  bool const isDone = runAgent(ends[0]);
  close(ends[0]);
  wait(nullptr);
  return isDone ? 0 : 1;
}
