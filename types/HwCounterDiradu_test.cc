#include "types/HwCounterDiradu.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace Hardware::Diradu {
namespace {

using Nyx::RangeException, Nyx::strepToValue, Quo::Counters::CounterIndex, testing::ThrowsMessage;

TEST(Counter, Counts40BitsByDefault) {
  Counter const counter;
  EXPECT_EQ(counter.width(), 40);
  EXPECT_EQ(valueToStrep(counter),
            "Value('Hardware::Diradu::Counter', ** {'id': 0, 'name': 'inOctets', 'val': 0, 'kreelIndex': 0, "
            "'width': 40, 'description': ''})");
  EXPECT_EQ(strepToValue<Counter>("Value('Hardware::Diradu::Counter', ** {})"), counter);
}

TEST(Counter, MasksTheBitsOfItsWidth) {
  struct {
    U8 width;
    U64 mask;
  } const cases[] = {{0, 0},      {1, 1},      {40, 0xffffffffff}, {63, ~0ull >> 1},
                     {64, ~0ull}, {65, ~0ull}, {255, ~0ull}};
  for (auto const& [width, mask] : cases)
    EXPECT_EQ(Counter(0, inOctets, CounterIndex(0), width, "").mask(), mask) << int(width);
}

TEST(Counter, ReadsBackEveryValueThatItPrints) {
  Counter counter(-7, outPfc7Frames, CounterIndex(202), 64, "it's the \"last\"\none");
  EXPECT_EQ(counter.val(), 0u);
  counter.valIs(~0ull);
  EXPECT_EQ(strepToValue<Counter>(valueToStrep(counter)), counter);
}

TEST(Counter, RefusesAnIndexThatNoSnapshotHas) {
  EXPECT_THAT([] { strepToValue<Counter>("Value('Hardware::Diradu::Counter', ** {'kreelIndex': 300})"); },
              ThrowsMessage<RangeException>(
                  "kreelIndex: CounterIndex::value < CounterIndex::min or > CounterIndex::max not allowed"));
}

TEST(CounterType, KeepsTheNumbersThatPeersKnow) {
  struct {
    U32 number;
    char const* name;
  } const cases[] = {{0, "inOctets"},       {9, "outBroadcastPkts"},         {10, "outMulticastPkts"},
                     {30, "fragments"},     {39, "in4095To9216OctetFrames"}, {51, "outPfcFrames"},
                     {68, "outPfc7Frames"}, {1000, "CounterType(1000)"}};
  for (auto const& [number, name] : cases) EXPECT_EQ(stringValue(CounterType(number)), name);
}

}  // namespace
}  // namespace Hardware::Diradu
