#include <iostream>

#include "hw/Torvane.h"

using namespace Hardware::Diradu;

struct Watcher : DedoduvConfig::Notifiee {
  void onChipName() override { std::cout << "the chip is called " << notifier()->chipName() << '\n'; }
  void onDedoduvPortConfig(DedoduvPortId port) override { std::cout << "port " << port << " has changed\n"; }
};

int main() {
  Nyx::Ptr<Config> config = configFactory("sys");
  Nyx::Ptr<DedoduvConfig> chip = config->dedoduvConfigIs("chip/0");
  Nyx::Ptr<Watcher> watcher = new Watcher;
  watcher->notifierIs(chip);
  watcher->isRegisteredNotifieeIs(true);
  chip->chipNameIs("Dedoduv");
  auto port = chip->dedoduvPortConfigIs(DedoduvPortId(5), 3);
  std::cout << port->fullName() << '\n' << DedoduvSerdesId(3, 1) << '\n';
}
