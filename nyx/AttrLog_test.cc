/*
 * Tests that a tree of entities at one end appears as a copy at the other and follows it. The
 * fixture provides agent and arrivals as the two ends, and nothing may be expected of the far end
 * before drain has run.
 */
#include "nyx/AttrLog.h"

#include <gtest/gtest.h>

#include "hw/Torvane.h"
#include "nyx/Testing.h"

using namespace Hardware::Diradu;
using Nyx::Ptr;

namespace {

struct TwoEnds : testing::Test, Nyx::Testing::TwoEnds {};

TEST_F(TwoEnds, MirrorAConfiguration) {
  Ptr<Config> config = configFactory("sys");
  config->fruNameIs("Linecard3");
  auto chip = config->dedoduvConfigIs("chip/0");
  chip->unitIs(7);
  auto port = chip->dedoduvPortConfigIs(DedoduvPortId(5), 3);
  port->intfNameIs("Ethernet5");
  port->portSerdesIs(portModeEt40G)->serdesIs(DedoduvSerdesId(3, 1), true);
  agent->join(config);
  drain();

  Ptr<Config> copy = arrivals->entity<Config>("sys");
  ASSERT_TRUE(copy);
  EXPECT_EQ(copy->fruName(), "Linecard3");
  ASSERT_TRUE(copy->dedoduvConfig("chip/0"));
  EXPECT_EQ(copy->dedoduvConfig("chip/0")->unit(), 7);
  Ptr<DedoduvPortConfig> copiedPort = copy->dedoduvConfig("chip/0")->dedoduvPortConfig(DedoduvPortId(5));
  ASSERT_TRUE(copiedPort);
  EXPECT_EQ(copiedPort->intfName(), "Ethernet5");
  EXPECT_TRUE(copiedPort->portSerdes(portModeEt40G)->serdes(DedoduvSerdesId(3, 1)));

  // One change at each end: the origin loses a port, the copy gets a card type, and a single drain
  // carries both across.
  chip->dedoduvPortConfigDel(DedoduvPortId(5));
  copy->cardTypeIs("fixed");
  drain();
  EXPECT_FALSE(copy->dedoduvConfig("chip/0")->dedoduvPortConfig(DedoduvPortId(5)));
  EXPECT_EQ(config->cardType(), "fixed");
  // Leaving also takes the tree from the far end, although the test still holds a pointer to the
  // copy.
  agent->leave(config);
  drain();
  EXPECT_TRUE(arrivals->entities().empty());
}

}  // namespace
