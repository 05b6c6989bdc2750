#include "types/HwDbgCounterDiradu.h"

#include <gtest/gtest.h>

namespace Hardware::Diradu {
namespace {

using Quo::Counters::CounterIndex, Quo::Counters::IntfSnapshot;

struct RecordingCounter : DbgCounterBase {
  using DbgCounterBase::DbgCounterBase;
  std::vector<U64> steps;
  void valInc(U64 const& step) override { steps.push_back(step); }
};

TEST(DbgCounter, AddsWhatTheHardwareCountedSinceTheSnapshot) {
  struct {
    U8 width;
    U64 reading, newVal, growth;
  } const cases[] = {
      {40, 1000, 1000, 0},
      {40, (1ull << 40) - 16, 16, 32},  // wrapped
      {40, 1000, 400, (1ull << 40) - 600},
      {0, 0, 5, 0},
      {64, 5, 4, ~0ull},
  };
  for (auto const& [width, reading, newVal, growth] : cases) {
    IntfSnapshot snapshot;
    snapshot.valueIs(CounterIndex(CounterIndex::max), reading);

    Nyx::Ptr<DbgCounterBase> counter = new DbgCounterBase(1, CounterIndex(CounterIndex::max));
    counter->widthIs(width);
    counter->valIs(7);
    counter->increment(newVal, snapshot);
    EXPECT_EQ(counter->val(), 7 + growth);

    Nyx::Ptr<RecordingCounter> recording = new RecordingCounter(1, CounterIndex(CounterIndex::max));
    recording->widthIs(width);
    recording->increment(newVal, snapshot);
    EXPECT_EQ(recording->steps, std::vector<U64>{growth});
  }
}

TEST(DbgCounter, StartsAt0With40Bits) {
  Nyx::Ptr<DbgCounter> const counter =
      new DbgCounter(-3, CounterIndex(8), rxUC, 9, "unicast packets received");
  EXPECT_EQ(counter->val(), 0u);
  EXPECT_EQ(counter->width(), 40);
  EXPECT_EQ(counter->mask(), 0xffffffffffu);
  EXPECT_EQ(counter->id(), -3);
  EXPECT_EQ(counter->name(), rxUC);
  EXPECT_EQ(counter->debugType(), 9u);
  EXPECT_EQ(counter->description(), "unicast packets received");
}

TEST(DbgCounterType, KeepsTheNumbersThatPeersKnow) {
  struct {
    U32 number;
    char const* name;
  } const cases[] = {{0, "nonCongestionDiscard"},
                     {18, "txL2MTUError"},
                     {45, "bcmDbgCntMACLMT_NODROPCounter"},
                     {69, "txFCSError"},
                     {71, "rxL2MTUError"},
                     {91, "wredNonEctDropPktCounter"},
                     {1000, "DbgCounterType(1000)"}};
  for (auto const& [number, name] : cases) EXPECT_EQ(stringValue(DbgCounterType(number)), name);
}

}  // namespace
}  // namespace Hardware::Diradu
