// What the driver reads from PHYs, as its peers see it.
#include <gtest/gtest.h>

#include "nyx/log/Testing.h"
#include "phy/HwPhyDiradu.h"

namespace Hardware::Phy {
namespace {

using Nyx::Ptr;

struct MirroredReadings : testing::Test, Nyx::Testing::TwoEnds {};

TEST_F(MirroredReadings, OfASerdesKeepTheirSigns) {
  Ptr<TscfStatus> const lane = new TscfStatus("lane", mdioClause45, nullptr, nullptr, 0);
  agent->join(lane);
  drain();
  lane->rx_ppmIs(-128);
  lane->tx_ppmIs(-32768);
  lane->br_pd_enIs(255);
  lane->pcsAmLockLLIs(U1(1));
  lane->debugStateSnapshotTimestampIs(-0.5);
  drain();
  Ptr<TscfStatus> const copy = copyOf(lane);
  EXPECT_EQ(copy->rx_ppm(), -128);
  EXPECT_EQ(copy->tx_ppm(), -32768);
  EXPECT_EQ(copy->br_pd_en(), 255);
  EXPECT_EQ(copy->pcsAmLockLL(), U1(1));
  EXPECT_EQ(copy->debugStateSnapshotTimestamp(), -0.5);
}

TEST_F(MirroredReadings, DoNotWaitForTheSensorOfAPhy) {
  using Environment::Temperature::TempSensorStatus;
  Ptr<TempSensorStatus> const sensor = new TempSensorStatus("sensor");
  Ptr<Bcm10GBaseTStatus> const phy = new Bcm10GBaseTStatus("phy", mdioClause45, nullptr, nullptr, 0);
  phy->tempSensorStatusIs(sensor);
  phy->bcm10GBaseTDetailsValidIs(true);
  phy->debugStateSnapshotTimestampIs(1.5);
  agent->join(phy);
  drain();
  Ptr<Bcm10GBaseTStatus> const copy = copyOf(phy);
  EXPECT_TRUE(copy->bcm10GBaseTDetailsValid());
  EXPECT_EQ(copy->debugStateSnapshotTimestamp(), 1.5);
  EXPECT_FALSE(copy->tempSensorStatus());

  agent->join(sensor);
  drain();
  ASSERT_TRUE(copyOf(sensor));
  EXPECT_EQ(copy->tempSensorStatus(), copyOf(sensor));
}

}  // namespace
}  // namespace Hardware::Phy
