/*
 * Sets and reads attributes of an entity by name through its generic view, and checks the results
 * against the typed accessors.
 */
#include <gmock/gmock.h>

#include "hw/Torvane.h"
#include "nyx/Reflection.h"

namespace {

using namespace Hardware::Diradu;
using Nyx::GenericIf;
using Nyx::Ptr;
using Op = GenericIf::AttributeOp;

template <class T>
Ptr<GenericIf> value(T const& v) {
  return new Nyx::ValueView<T>(v);
}

TEST(GenericIf, ReadsAndChangesByName) {
  Ptr<DedoduvConfig> chip = new DedoduvConfig("chip");
  Ptr<GenericIf> view = Nyx::NyxType::genericIf(chip.get(), false);
  Nyx::AttributeId unit = view->attributeId("unit");
  view->attributeOp({unit, Op::set}, {}, value(U16(7)));
  EXPECT_EQ(chip->unit(), 7);
  EXPECT_EQ(*view->attributeOp({unit})->as<U16>(), 7);
  // The list holds the key first and the constructor argument behind it: 5 is the port's id, 3 its
  // warpCore. What comes back is a view of the port.
  Ptr<GenericIf> port = view->attributeOp({view->attributeId("dedoduvPortConfig"), Op::set}, {},
                                          new GenericIf::List_({value(DedoduvPortId(5)), value(U8(3))}));
  EXPECT_EQ(port->strRep(), "'chip'.dedoduvPortConfig[5]");
  EXPECT_EQ(port->as<DedoduvPortConfig>()->warpCore(), 3);
}

}  // namespace
