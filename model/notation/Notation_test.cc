// What the generated code does that no type of the data model shows.
#include "model/notation/Notation.h"

#include <gtest/gtest.h>

namespace Odd {
namespace {

TEST(Notation, FormulasGiveWhateverFitsTheResult) {
  Formulas const formulas(0xffff, 0xffffffff, -128);
  EXPECT_EQ(formulas.area(), 4294836225u);
  EXPECT_EQ(formulas.bits(), 34359738360u);
  EXPECT_EQ(formulas.growth(), -4294901760);
  EXPECT_EQ(formulas.moved(), -549755813761);
  EXPECT_EQ(formulas.metres(), 65535000000000000u);
  EXPECT_EQ(formulas.difference(), -4294901760.0);
  EXPECT_EQ(formulas.half(), -64);
}

TEST(Notation, NumbersKeepTheirSigns) {
  EXPECT_EQ(Deep().least(), -1e20);
  EXPECT_EQ(Deep().less(), -1e19);
}

TEST(Notation, TwoTextsMakeAValue) {
  char const* a = "first";
  char const* b = "second";
  EXPECT_EQ(Texts(a, b).a(), "first");
  EXPECT_EQ(Texts(a, b).b(), "second");
}

}  // namespace
}  // namespace Odd
