#include "mmu/DiraduMmu.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace ZezuduZeduded {
namespace {

using Nyx::RangeException, Nyx::strepToValue, testing::ThrowsMessage;

TEST(MmuQueueConfig, StartsWithTheQueueDefaults) {
  EXPECT_EQ(valueToStrep(MmuQueueConfig()),
            "Value('ZezuduZeduded::MmuQueueConfig', ** {'alphaMode': 'queueDefault', 'alpha': 'alphaMin', "
            "'reserveMode': 'queueDefault', 'reserveCellsAsked': 0, 'queueCounterMode': 'queueDefault', "
            "'queueCounter': 0, 'headroomMode': 'queueDefault', 'headroomCellsAsked': 0, 'resumeMode': "
            "'queueDefault', 'resumeCellsAsked': 0})");
}

TEST(MmuEgressQueueConfig, HasTheFieldsOfItsBaseBeforeItsOwn) {
  MmuEgressQueueConfig config(7);
  config.alphaIs(alpha2);
  std::string const text = valueToStrep(config).str();
  EXPECT_THAT(text, testing::StartsWith("Value('ZezuduZeduded::MmuEgressQueueConfig', ** {'alphaMode': "));
  EXPECT_THAT(text, testing::EndsWith(", 'resumeCellsAsked': 0, 'qid': 7})"));
  EXPECT_EQ(strepToValue<MmuEgressQueueConfig>(text), config);
  EXPECT_NE(MmuEgressQueueConfig(6), MmuEgressQueueConfig(7));
  EXPECT_THAT(
      [] {
        strepToValue<MmuEgressQueueConfig>("Value('ZezuduZeduded::MmuEgressQueueConfig', ** {'pgId': 7})");
      },
      ThrowsMessage<RangeException>("MmuEgressQueueConfig has no such attribute: pgId"));
}

TEST(DedoduvMmuPortConfig, LeavesItsAlphasOutOfItsText) {
  DedoduvMmuPortConfig config;
  config.defaultLossyAlphaIs(alpha2);
  EXPECT_EQ(
      valueToStrep(config),
      "Value('ZezuduZeduded::DedoduvMmuPortConfig', ** {'numMulticastQs': 8, 'defaultEgressMcReserved': "
      "8, 'defaultEgressMcMin': 0, 'defaultIngressReserved': 0, 'defaultEgressReserved': 8, "
      "'defaultBstProfile': 0, 'l2ControlReserved': 15, 'portMinReserved': 90})");
  EXPECT_EQ(strepToValue<DedoduvMmuPortConfig>(
                "Value('ZezuduZeduded::DedoduvMmuPortConfig', ** {'defaultLossyAlpha': 'alpha2'})"),
            config);
}

TEST(MmuProfileQStatus, StartsWithoutAlpha) {
  EXPECT_EQ(
      valueToStrep(MmuProfileQIngressGlobalStatus()),
      "Value('ZezuduZeduded::MmuProfileQIngressGlobalStatus', ** {'alpha': 'alphaNone', 'reservedCells': "
      "0, 'headroomCells': 0, 'resumeOffsetCells': 0})");
}

TEST(ConfigMode, IsNamedWithItsClassByNumberAndWithoutByName) {
  EXPECT_EQ(MmuQueueConfig::ConfigModeInstance("userDefined"), MmuQueueConfig::userDefined);
  EXPECT_THAT([] { MmuQueueConfig::ConfigModeInstance(2); },
              ThrowsMessage<RangeException>("MmuQueueConfig::ConfigMode"));
  EXPECT_THAT([] { MmuQueueConfig::ConfigModeInstance("userdefined"); },
              ThrowsMessage<RangeException>("ConfigMode"));
  EXPECT_EQ(stringValue(MmuQueueConfig::ConfigMode(2)), "MmuQueueConfig::ConfigMode(2)");
  EXPECT_EQ(valueToStrep(MmuQueueConfig::userDefined), "'userDefined'");
}

TEST(DedoduvMmuKey, OrdersByUnitAndThenXpe) {
  EXPECT_LT(DedoduvMmuKey(1, 0), DedoduvMmuKey(1, 1));
  EXPECT_LT(DedoduvMmuKey(1, 255), DedoduvMmuKey(2, 0));
  EXPECT_GT(DedoduvMmuKey(65535, 0), DedoduvMmuKey(0, 255));
}

}  // namespace
}  // namespace ZezuduZeduded
