// Front-panel LEDs and the processors that drive them.
#include <gmock/gmock.h>

#include "hw/Torvane.h"
#include "nyx/log/Testing.h"

namespace Hardware::Diradu {
namespace {

using Nyx::Ptr;

struct Leds : testing::Test, Nyx::Testing::TwoEnds {};

TEST_F(Leds, HaveTheirColoursBeforeTheDriverKnowsAllOutputs) {
  Ptr<DedoduvConfig> const chip = dedoduvConfigFactory("chip");
  Ptr<DedoduvPortLedConfig> const led =
      chip->dedoduvPortLedConfigIs("Ethernet5", DedoduvPortId(5), DedoduvPortId(3), DedoduvPortId(1));
  Ptr<Fru::Gpo> const greenOutput = new Fru::Gpo("green"), redOutput = new Fru::Gpo("red");
  // Bits and length are set for green but the index is not, so the copy must show 0 for it below.
  led->ledColorBitsIs("green", 5);
  led->ledColorBitsLengthIs("green", 3);
  led->ledColorGposIs("green", greenOutput);
  led->ledColorGposIs("red", redOutput);
  led->ledProcNumIs(1);
  agent->join(chip);
  // Only the red output is joined. The green one stays unknown to the driver, although the LED
  // already refers to it.
  agent->join(redOutput);
  drain();

  Ptr<DedoduvPortLedConfig> const copy = copyOf(led);
  EXPECT_EQ(copy->panelPortNum(), DedoduvPortId(3));
  EXPECT_EQ(copy->panelSubPortNum(), DedoduvPortId(1));
  EXPECT_EQ(copy->ledColorBits("green"), 5u);
  EXPECT_EQ(copy->ledColorBitsLength("green"), 3u);
  EXPECT_EQ(copy->ledColorBitsIndex("green"), 0u);
  EXPECT_EQ(copy->ledProcNum(), 1u);
  EXPECT_EQ(copy->ledColorGpos("red"), copyOf(redOutput));
  // A reference whose target has not arrived reads as null, and does not hold up the other
  // attributes.
  EXPECT_EQ(copy->ledColorGpos("green"), nullptr);
  agent->join(greenOutput);
  drain();
  // The LED was not set again: the arrival of the output alone completes the reference in the same
  // copy.
  EXPECT_EQ(copy->ledColorGpos("green"), copyOf(greenOutput));
}

TEST_F(Leds, AreDrivenByProcessorsThatStartEnabled) {
  Ptr<DedoduvLedStatus> const leds = dedoduvLedStatusFactory("leds");
  // Only processor 2 is switched off. Processor 1 is left as it was made, so the copy must show it
  // as enabled without anyone having set that.
  leds->dedoduvLedProcStatusIs(2)->enabledIs(false);
  // The first argument is the key by which the bits are read back, the second their value:
  // bitstream(7) gives 0x55.
  leds->dedoduvLedProcStatusIs(1)->bitstreamIs(DedoduvPortLedBits(7, 0x55));
  agent->join(leds);
  drain();
  Ptr<DedoduvLedStatus> const copy = copyOf(leds);
  EXPECT_TRUE(copy->dedoduvLedProcStatus(1)->enabled());
  EXPECT_EQ(copy->dedoduvLedProcStatus(1)->bitstream(7).value(), 0x55u);
  EXPECT_FALSE(copy->dedoduvLedProcStatus(2)->enabled());
}

}  // namespace
}  // namespace Hardware::Diradu
