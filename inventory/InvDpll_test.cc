// Clock devices, most of whose attributes stand in the types that they derive from.
#include "inventory/InvDpll.h"

#include <gmock/gmock.h>

#include "nyx/log/Testing.h"
#include "nyx/log/TreeTesting.h"

namespace Inventory {
namespace {

using Hardware::SmbusDeviceId;
using Nyx::Ptr;

TEST(DpllDir, KeepsADeviceThatIsCreatedAgainWithAnotherId) {
  Ptr<DpllDir> const dplls = dpllDirFactory("dplls");
  Ptr<Dpll> const dpll = dplls->dpllIs("dpll", SmbusDeviceId(0x4a));
  EXPECT_EQ(dplls->dpllIs("dpll", SmbusDeviceId(0x4a)), dpll);
  // The message gives ids in decimal: 0x4b is 75 and 0x4a is 74.
  EXPECT_THAT([&] { dplls->dpllIs("dpll", SmbusDeviceId(0x4b)); },
              testing::ThrowsMessage<Nyx::NameInUseException>(
                  testing::HasSubstr("_deviceId has a different value of 75 than the current value of 74 ")));
  // The refused call has left the first device in its place.
  EXPECT_EQ(dplls->dpll("dpll"), dpll);
}

TEST(DpllDir, IsMirroredWithWhatItsDevicesInherit) {
  Nyx::Testing::TwoEnds ends;
  Ptr<DpllDir> const dplls = dpllDirFactory("dplls");
  Ptr<Dpll> const dpll = dplls->dpllIs("dpll", SmbusDeviceId(0x4a));
  Ptr<Gpo> const gpo = new Gpo("gpo");
  Ptr<Smbus::Bus> const bus = new Smbus::Bus("bus");
  // The device will refer to the Gpo and the bus, which do not hang below the directory, so each
  // is joined as a root.
  for (Ptr<Nyx::Entity> const& root : std::initializer_list<Ptr<Nyx::Entity>>{dplls, gpo, bus})
    ends.agent->join(root);
  // The device reaches the peer bare. What is set on it afterwards must then arrive as single
  // changes and not as part of its creation.
  ends.drain();
  dpll->descriptionIs("clock");
  dpll->upstreamBusIs(bus);
  dpll->readDelayIs(Hardware::smbusDelayLong);
  dpll->tsSelectIs(gpo);
  ends.drain();
  EXPECT_EQ(mirroredText(ends.copyOf(dplls)), mirroredText(dplls));
}

}  // namespace
}  // namespace Inventory
