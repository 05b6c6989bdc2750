#include "types/TorvaneTypes.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <sstream>

#include "nyx/Testing.h"

namespace Hardware::Diradu {
namespace {

using Nyx::RangeException, Nyx::strepToValue, Nyx::Testing::unknownNumber, testing::ThrowsMessage;

TEST(DedoduvPortId, StartsAtPort0WhichIsAPort) {
  EXPECT_EQ(DedoduvPortId().value(), 0);
  EXPECT_EQ(DedoduvPortId::null, 0xffff);
  EXPECT_LT(DedoduvPortId(0xfffe), DedoduvPortId(DedoduvPortId::null));
  EXPECT_EQ(DedoduvPortId(513).hash(), 513);
}

TEST(DedoduvPortId, IsWrittenAsItsNumber) {
  EXPECT_EQ(valueToStrep(DedoduvPortId(5)), "5");
  EXPECT_EQ(strepToValue<DedoduvPortId>("5"), DedoduvPortId(5));
  EXPECT_THAT([] { strepToValue<DedoduvPortId>("five"); },
              ThrowsMessage<RangeException>("value: expected an integer at five"));
  EXPECT_THROW(strepToValue<DedoduvPortId>("Value('Hardware::Diradu::DedoduvPortId', ** {'value': 5})"),
               RangeException);
}

TEST(DedoduvSerdesId, OrdersByWarpCoreAndThenLane) {
  DedoduvSerdesId const ascending[] = {{0, 0}, {0, 5}, {1, 0}, {1, 1}, {64, 0}, {255, 255}};
  for (auto const& a : ascending)
    for (auto const& b : ascending) {
      EXPECT_EQ(a < b, &a < &b) << a << b;
      EXPECT_EQ(a >= b, &a >= &b) << a << b;
      EXPECT_EQ(a == b, &a == &b) << a << b;
    }
}

TEST(DedoduvSerdesId, MayShareItsHash) {
  EXPECT_EQ(DedoduvSerdesId(2, 3).hash(), 11);
  EXPECT_EQ(DedoduvSerdesId(64, 0).hash(), DedoduvSerdesId(0, 0).hash());
}

std::string serdesId(std::string const& fields) {
  return "Value('Hardware::Diradu::DedoduvSerdesId', ** {" + fields;
}

TEST(DedoduvSerdesId, IsReadHoweverItIsWritten) {
  EXPECT_EQ(valueToStrep(DedoduvSerdesId(3, 1)), serdesId("'warpCoreId': 3, 'laneId': 1})"));
  struct {
    std::string text;
    DedoduvSerdesId value;
  } const cases[] = {
      {serdesId("'laneId': 1, 'warpCoreId': 3})"), {3, 1}},
      {serdesId("'warpCoreId':3,'laneId':1})"), {3, 1}},
      {" Value ( 'Hardware::Diradu::DedoduvSerdesId' , ** {\n  'warpCoreId' : 3 ,\n  'laneId' : 1\n} )\n",
       {3, 1}},
      {serdesId("'laneId': 1})"), {0, 1}},
      {serdesId("})"), {0, 0}},
      {serdesId("'laneId': 1, 'laneId': 2})"), {0, 2}},
      {serdesId("'warpCoreId': 300})"), {44, 0}},  // a plain number keeps the bits that it has room for
  };
  for (auto const& [text, value] : cases) EXPECT_EQ(strepToValue<DedoduvSerdesId>(text), value) << text;
}

TEST(DedoduvSerdesId, RefusesOtherTexts) {
  struct {
    std::string text, error;
  } const cases[] = {
      {serdesId(""), "premature end of value type DedoduvSerdesId"},
      {serdesId("'laneId': 1"), "premature end of value type DedoduvSerdesId"},
      {serdesId("'hash': 1})"), "DedoduvSerdesId has no such attribute: hash"},
      {serdesId("'LaneId': 1})"), "DedoduvSerdesId has no such attribute: LaneId"},
      {serdesId("'laneId': 'x'})"), "laneId: expected an integer at 'x'})"},
      {serdesId("'laneId': 1,})"), "expected a quoted text at })"},
      {serdesId("'laneId': 1 'warpCoreId': 2})"), "expected \", \" at 'warpCoreId': 2})"},
      {serdesId("})  x"), "junk at column 51 deserializing " + serdesId("})  x")},
      {"{'laneId': 1}", "expected \" Value (\" at {'laneId': 1}"},
  };
  for (auto const& [text, error] : cases)
    EXPECT_THAT([&text = text] { strepToValue<DedoduvSerdesId>(text); }, ThrowsMessage<RangeException>(error))
        << text;
}

TEST(DedoduvSerdesId, IsReadFromWithinAText) {
  Nyx::String const text = serdesId("'laneId': 1})  7, 'portModeEt10G'");
  Nyx::String::IteratorConst it = text.begin();
  EXPECT_EQ(DedoduvSerdesId(it, text.end()), DedoduvSerdesId(0, 1));
  EXPECT_EQ(DedoduvPortId(it, text.end()), DedoduvPortId(7));
  EXPECT_EQ(*it++, ',');
  EXPECT_EQ(sequenceToValue(it, text.end(), static_cast<DedoduvPortMode*>(nullptr)), portModeEt10G);
  EXPECT_EQ(it, text.end());
}

TEST(DedoduvSerdesParameters, TakesItsFirstEightFieldsWhenMade) {
  DedoduvSerdesParameters parameters(1, 2, true, false, 3, 4, 5, -6);
  EXPECT_FALSE(parameters.overridePreEmphasisReg());
  parameters.postTapIs(7);
  EXPECT_EQ(valueToStrep(parameters),
            "Value('Hardware::Diradu::DedoduvSerdesParameters', ** {'txLane': 1, 'rxLane': 2, 'txPolarity': "
            "True, 'rxPolarity': False, 'preDriverCurrent': 3, 'driverCurrent': 4, 'preEmphasis': 5, "
            "'ppmAdjust': -6, 'overridePreEmphasisReg': False, 'preTap': 0, 'postTap': 7, 'mainTap': 0})");
  EXPECT_EQ(strepToValue<DedoduvSerdesParameters>(valueToStrep(parameters)), parameters);
}

TEST(DedoduvSerdesParameters, OrdersBySignedAndUnsignedFields) {
  auto with = [](bool txPolarity, S16 ppmAdjust) {
    return DedoduvSerdesParameters(0, 0, txPolarity, false, 0, 0, 0, ppmAdjust);
  };
  EXPECT_LT(with(false, -1), with(false, 0));
  EXPECT_LT(with(false, 1), with(true, -1));
}

TEST(DedoduvSerdesParameters, HasAConstantThatIsNoField) {
  EXPECT_EQ(DedoduvSerdesParameters::forceTap, 1);
  EXPECT_THAT(
      [] {
        strepToValue<DedoduvSerdesParameters>(
            "Value('Hardware::Diradu::DedoduvSerdesParameters', ** {'forceTap': 1})");
      },
      ThrowsMessage<RangeException>("DedoduvSerdesParameters has no such attribute: forceTap"));
}

TEST(DedoduvSerdes, NamesTheWayToWhatIsWrongInIt) {
  DedoduvSerdes const serdes({3, 1}, DedoduvSerdesParameters(1, 2, true, false, 3, 4, 5, -6));
  std::string text = valueToStrep(serdes).str();
  EXPECT_EQ(strepToValue<DedoduvSerdes>(text), serdes);
  text.replace(text.find("-6"), 2, "few");
  EXPECT_THAT(
      [&] { strepToValue<DedoduvSerdes>(text); },
      ThrowsMessage<RangeException>(testing::StartsWith("param: ppmAdjust: expected an integer at few")));
}

TEST(DedoduvSerdes, ReadsAFieldAgainFromItsDefault) {
  std::string const first = serdesId("'warpCoreId': 3})"), second = serdesId("'laneId': 1})");
  EXPECT_EQ(strepToValue<DedoduvSerdes>("Value('Hardware::Diradu::DedoduvSerdes', ** {'serdesId': " + first +
                                        ", 'serdesId': " + second + "})")
                .serdesId(),
            DedoduvSerdesId(0, 1));
}

TEST(Enumeration, IsFoundByNumberAndByName) {
  EXPECT_EQ(DedoduvPortModeInstance(11), portModeHg100G);
  EXPECT_THAT([] { DedoduvPortModeInstance(unknownNumber<DedoduvPortMode>()); },
              ThrowsMessage<RangeException>("DedoduvPortMode"));
  EXPECT_EQ(DiraduManagedPhyInstance("noPhy"), 8);
  EXPECT_THAT([] { DiraduManagedPhyInstance("NoPhy"); }, ThrowsMessage<RangeException>("DiraduManagedPhy"));
}

TEST(Enumeration, PrintsItsName) {
  std::ostringstream stream;
  stream << disableReasonFlap;
  EXPECT_EQ(stream.str(), "disableReasonFlap");
  EXPECT_EQ(valueToStrep(disableReasonFlap), "'disableReasonFlap'");
  EXPECT_EQ(strepToValue<DedoduvPortDisableReason>("'disableReasonFlap'"), disableReasonFlap);
}

TEST(Enumeration, PrintsAnUnknownNumberThatDoesNotReadBack) {
  U32 const number = unknownNumber<SerdesTuningMode>();
  std::string const name = "SerdesTuningMode(" + std::to_string(number) + ")";
  EXPECT_EQ(stringValue(SerdesTuningMode(number)), name);
  EXPECT_EQ(stringValue(DedoduvSerdesMode(0xffffffff)), "DedoduvSerdesMode(-1)");
  EXPECT_EQ(valueToStrep(SerdesTuningMode(number)), "'" + name + "'");
  EXPECT_THAT([&] { strepToValue<SerdesTuningMode>("'" + name + "'"); },
              ThrowsMessage<RangeException>("SerdesTuningMode"));
}

}  // namespace
}  // namespace Hardware::Diradu
