#include "platform/Values.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "platform/Counters.h"
#include "platform/Hardware.h"
#include "platform/ZezuduZeduded.h"

using Nyx::RangeException, Nyx::strepToValue, testing::ThrowsMessage;

template <class T>
class Bounded : public testing::Test {};

template <class T, U64 highest, U64 initial = 0>
struct Bounds {
  using Type = T;
  static constexpr U64 kHighest = highest, kInitial = initial;
};
using BoundedTypes =
    testing::Types<Bounds<U1, 1>, Bounds<U4, 15>, Bounds<U6, 63>, Bounds<U22, 4194303>,
                   Bounds<SchanAccel::FapId, 128, 128>, Bounds<ZezuduZeduded::ModId, 64, 64>,
                   Bounds<Quo::Counters::CounterIndex, 202>, Bounds<Hardware::KimboAccelId, 127>,
                   Bounds<Hardware::SensorId, 255>, Bounds<Hardware::Mdio::PortAddr, 255>>;
TYPED_TEST_SUITE(Bounded, BoundedTypes);

TYPED_TEST(Bounded, HoldsOnlyNumbersWithinItsBounds) {
  using T = typename TypeParam::Type;
  EXPECT_EQ(T().value(), TypeParam::kInitial);
  EXPECT_EQ(T(TypeParam::kHighest).value(), TypeParam::kHighest);
  std::string const highest = std::to_string(TypeParam::kHighest);
  EXPECT_EQ(valueToStrep(T(TypeParam::kHighest)), highest);
  EXPECT_EQ(strepToValue<T>(highest), T(TypeParam::kHighest));
  for (U64 outside : {TypeParam::kHighest + 1, 1ull << 32, ~0ull}) {
    EXPECT_THROW(T{outside}, RangeException) << outside;
    EXPECT_THROW(strepToValue<T>(std::to_string(outside)), RangeException) << outside;
  }
  EXPECT_THROW(strepToValue<T>("-1"), RangeException);
}

TEST(Bounds, AreNamedInTheError) {
  struct {
    void (*make)();
    char const* error;
  } const cases[] = {
      {[] { U1(2); }, "U1::value < 0 or > 0x01 not allowed"},
      {[] { U4(16); }, "U4::value < 0 or > 0x0f not allowed"},
      {[] { U6(64); }, "U6::value < 0 or > 0x3f not allowed"},
      {[] { U22(1 << 22); }, "U22::value < 0 or > 0x003fffff not allowed"},
      {[] { SchanAccel::FapId(129); }, "FapId::value < FapId::min or > FapId::null not allowed"},
      {[] { ZezuduZeduded::ModId(65); }, "ModId::value < ModId::min or > ModId::null not allowed"},
      {[] { Quo::Counters::CounterIndex(203); },
       "CounterIndex::value < CounterIndex::min or > CounterIndex::max not allowed"},
      {[] { Hardware::KimboAccelId(128); }, "KimboAccelId::value > 0x7f not allowed"},
      {[] { Hardware::SensorId(300); }, "SensorId::value > 0xff not allowed"},
  };
  for (auto const& [make, error] : cases) EXPECT_THAT(make, ThrowsMessage<RangeException>(error));
}

TEST(Meters, StartAtMinusInfinityAndOrderAsNumbers) {
  using Units::Meters;
  double const infinity = std::numeric_limits<double>::infinity(), nan = std::nan("");
  EXPECT_EQ(Meters().value(), -infinity);
  EXPECT_LT(Meters(), Meters(-1e300));
  EXPECT_LT(Meters(0.5), Meters(3));
  EXPECT_EQ(Meters(0.0), Meters(-0.0));
  EXPECT_NE(Meters(nan), Meters(nan));
  EXPECT_EQ(valueToStrep(Meters(0.5)), "0.5");
  EXPECT_EQ(strepToValue<Meters>("-inf"), Meters());
  EXPECT_EQ(Units::Celsius().value(), 0);
}

TEST(IntfId, IsTheNameOfAnInterface) {
  using Lumo::IntfId;
  EXPECT_EQ(IntfId(), IntfId(""));
  EXPECT_LT(IntfId("Ethernet1"), IntfId("Ethernet2"));
  EXPECT_EQ(IntfId("Ethernet1").hash(), IntfId("Ethernet1").hash());
  EXPECT_NE(IntfId("Ethernet1").hash(), IntfId("Ethernet2").hash());
  EXPECT_EQ(valueToStrep(IntfId("Ethernet1")), "'Ethernet1'");
  EXPECT_EQ(strepToValue<IntfId>("'Ethernet1'"), IntfId("Ethernet1"));
}

TEST(IntfSnapshot, HasAReadingForEveryIndex) {
  using namespace Quo::Counters;
  IntfSnapshot snapshot;
  for (int i = CounterIndex::min; i <= CounterIndex::max; ++i) {
    EXPECT_EQ(snapshot.value(CounterIndex(i)), 0u);
    snapshot.valueIs(CounterIndex(i), 1000 + i);
  }
  EXPECT_EQ(snapshot.value(CounterIndex(0)), 1000u);
  EXPECT_EQ(snapshot.value(CounterIndex(202)), 1202u);
}
