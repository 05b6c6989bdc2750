/*
 * Checks that the text of a reference and the entity it names turn into one another. valueToStrep
 * prints the way from a root down to the entity, and strepToValue looks the root up by name and
 * follows the steps. The tests share one small tree, and they tell apart a way that leads nowhere,
 * which gives null, from bad text or a wrong type, which throws.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "hw/Torvane.h"
#include "inventory/InvDiradu.h"
#include "nyx/Nyx.h"
#include "phy/HwPhyDiradu.h"

namespace Hardware::Diradu {
namespace {

using Nyx::Entity, Nyx::Ptr, Nyx::RangeException, Nyx::strepToValue, testing::ThrowsMessage;

struct ReferenceText : testing::Test {
  // Parsing looks for roots in the Dirs of this thread, so the tree must be entered in one before
  // its text can be read back.
  ReferenceText() { dir->entityIs(config); }

  Ptr<Nyx::Dir> dir = new Nyx::Dir;
  Ptr<Config> config = configFactory("sys");
  Ptr<DedoduvConfig> chip = config->dedoduvConfigIs("chip/0");
};

TEST_F(ReferenceText, IsTheWayFromTheRoot) {
  Ptr<DedoduvPortConfig> const port = chip->dedoduvPortConfigIs(DedoduvPortId(5), 3);
  Ptr<Inventory::DiraduDir> const inventory = Inventory::diraduDirFactory("inventory");
  dir->entityIs(inventory);
  struct {
    Ptr<Entity> entity;
    char const* text;
  } const cases[] = {
      {nullptr, "None"},
      {config, "'sys'"},
      {config->featuresIs("features"), "'sys'.features"},
      {port, "'sys'.dedoduvConfig['chip/0'].dedoduvPortConfig[5]"},
      {port->serdesConfigIs(DedoduvSerdesId(3, 1), 0, 0, false, false, 0, 0, 0, 0, 0, false, 0, 0, 0, 0),
       "'sys'.dedoduvConfig['chip/"
       "0'].dedoduvPortConfig[5].serdesConfig[Value('Hardware::Diradu::DedoduvSerdesId', "
       "** {'warpCoreId': 3, 'laneId': 1})]"},
      {port->portSerdesIs(portModeEt40G),
       "'sys'.dedoduvConfig['chip/0'].dedoduvPortConfig[5].portSerdes['portModeEt40G']"},
      {config->dedoduvConfigIs("it's ]."), R"('sys'.dedoduvConfig['it\'s ].'])"},
      {inventory->bcm54282PhyIs("phy", 5), "'inventory'.bcm54282Phy['phy']"},
  };
  // Each text is tried both ways, so the parser must lead back to the very entity that was
  // printed, not to an equal one.
  for (auto const& [entity, text] : cases) {
    EXPECT_EQ(valueToStrep(entity), text);
    EXPECT_EQ(strepToValue<Ptr<Entity>>(text), entity) << text;
  }
  // Double quotes are read as well, though single ones are printed. The bracket inside the key
  // does not end it, because keyText takes quoted parts whole.
  EXPECT_EQ(strepToValue<Ptr<Entity>>(R"("sys".dedoduvConfig["it's ]."])"), config->dedoduvConfig("it's ]."));
}

TEST_F(ReferenceText, StartsAtAnOwnerOnTheWayWhenItIsCut) {
  Ptr<Entity> const port = chip->dedoduvPortConfigIs(DedoduvPortId(5), 3);
  EXPECT_EQ(port->fullName(100), port->fullName());
  // The step .dedoduvPortConfig[5] has 21 characters. With the 6 of chip/0 that makes 27, more
  // than 25, so the walk stops at the chip and its name starts the text.
  EXPECT_EQ(port->fullName(25), "'chip/0'.dedoduvPortConfig[5]");
  // Here the first name alone is too long, so no step is taken and the name itself is cut to 4
  // characters.
  EXPECT_EQ(chip->fullName(4), "'chip'");
}

TEST_F(ReferenceText, LeadsNowhereWithoutAnError) {
  for (char const* text :
       {"'other'", "'sys'.dedoduvConfig['chip/1']", "'sys'.dedoduvConfig['chip/1'].ham", "'sys'.features",
        "'sys'.complete", "'sys'.dedoduvConfig", "'sys'.unknown[5]", "'sys'.dedoduvConfig[5]", "''"})
    EXPECT_EQ(strepToValue<Ptr<Entity>>(text), nullptr) << text;
}

// Each absent key would turn into the present one if it were cut to a narrower type: 131071 and -1
// give 65535 in 16 bits, 259 gives 3 in 8 bits, 4294967296 gives 0 in 32 bits, and 1e-999
// underflows to 0. child() must find nothing for them.
TEST_F(ReferenceText, LeadsToNoOtherChildThanTheOneWithThatKey) {
  Ptr<DedoduvPortConfig> const port = chip->dedoduvPortConfigIs(DedoduvPortId(65535), 3);
  port->serdesConfigIs(DedoduvSerdesId(3, 1), 0, 0, false, false, 0, 0, 0, 0, 0, false, 0, 0, 0, 0);
  chip->dedoduvLedProcConfigIs(0);
  chip->serdesSignalParamsMapIs(Units::Meters(0), Units::Meters(1), SerdesSignalParams());
  std::string const lane =
      "dedoduvPortConfig[65535].serdesConfig[Value('Hardware::Diradu::DedoduvSerdesId', ** ";
  struct {
    std::string present, absent;
  } const cases[] = {
      {"dedoduvPortConfig[65535]", "dedoduvPortConfig[131071]"},
      {"dedoduvPortConfig[65535]", "dedoduvPortConfig[-1]"},
      {lane + "{'warpCoreId': 3, 'laneId': 1})]", lane + "{'warpCoreId': 259, 'laneId': 1})]"},
      {"dedoduvLedProcConfig[0]", "dedoduvLedProcConfig[4294967296]"},
      {"serdesSignalParamsMap[0]", "serdesSignalParamsMap[1e-999]"},
  };
  for (auto const& [present, absent] : cases) {
    std::string const way = "'sys'.dedoduvConfig['chip/0'].";
    EXPECT_NE(strepToValue<Ptr<Entity>>(way + present), nullptr) << present;
    EXPECT_EQ(strepToValue<Ptr<Entity>>(way + absent), nullptr) << absent;
  }
}

TEST_F(ReferenceText, IsRefusedForAnotherTypeAndForWhatFollows) {
  EXPECT_EQ(strepToValue<Ptr<Config>>("'sys'"), config);
  EXPECT_THAT([] { strepToValue<Ptr<Status>>("'sys'"); },
              ThrowsMessage<RangeException>(
                  "cannot convert 'sys' of type Hardware::Diradu::Config to Hardware::Diradu::Status"));
  // The reference ends after its closing quote, since no dot follows. Column 5 is the blank,
  // counted from zero.
  EXPECT_THAT([] { strepToValue<Ptr<Config>>("'sys' x"); },
              ThrowsMessage<RangeException>("junk at column 5 deserializing 'sys' x"));
  // A bracket left open is an error of the text itself. It arises in steps(), outside the catch in
  // child(), and so reaches the caller.
  EXPECT_THROW(strepToValue<Ptr<Entity>>("'sys'.dedoduvConfig['chip/0'"), RangeException);
  EXPECT_THROW(strepToValue<Ptr<Entity>>("sys"), RangeException);
}

// Both roots stay in dir under one name. parse replaces what it found only while that is not of
// the wanted type, so the order of the roots does not matter.
TEST_F(ReferenceText, FindsTheEntityOfItsTypeAmongRootsOfOneName) {
  Ptr<Entity> const status = dir->newEntity("Hardware::Diradu::Status", "sys");
  EXPECT_EQ(strepToValue<Ptr<Status>>("'sys'"), status);
  EXPECT_EQ(strepToValue<Ptr<Config>>("'sys'"), config);
}

TEST_F(ReferenceText, IsReadAsAnyTypeThatTheEntityDerivesFrom) {
  using namespace Hardware::Phy;
  Ptr<Wc40ConfigDir> const phys = wc40ConfigDirFactory("phys");
  dir->entityIs(phys);
  Ptr<Wc40Config> const phy = phys->phyConfigIs("phy", nullptr, "", "", 2);
  EXPECT_EQ(strepToValue<Ptr<PhyDiraduConfig>>(valueToStrep(phy)), phy);
  EXPECT_THROW(strepToValue<Ptr<TscfConfig>>(valueToStrep(phy)), RangeException);
}

}  // namespace
}  // namespace Hardware::Diradu
