/*
 * Checks generic access from the client's side: real values and entities are wrapped in views,
 * worked on through attribute names or ids, and compared with what the typed interface says.
 * Results are compared by type and text. Refusals are compared as strings that errorOf() makes
 * from a caught exception, with the expected string made by throwing such an exception on purpose.
 * Tables of refusals run against one shared view, and several tests then check that nothing has
 * changed.
 */
#include <gmock/gmock.h>

#include <functional>
#include <typeinfo>

#include "hw/Torvane.h"
#include "inventory/InvDiradu.h"
#include "mmu/DiraduMmu.h"
#include "nyx/Nyx.h"
#include "nyx/Reflection.h"
#include "types/HwDbgCounterDiradu.h"

namespace {

using namespace Hardware::Diradu;
using namespace ZezuduZeduded;
using Nyx::GenericIf, Nyx::NyxType, Nyx::Ptr;
using Op = GenericIf::AttributeOp;
using List = GenericIf::List_;
using View = Ptr<GenericIf>;

// The type of the argument decides the type of the view, and views are matched by exact type.
// Hence the casts throughout: U8(1) and U16(1) are different arguments.
template <class T>
View value(T const& v, bool isConst = false) {
  return new Nyx::ValueView<T>(v, isConst);
}
// The view is of the entity's own type and keeps the entity alive, so a freshly made one can be
// passed straight in.
View entity(Ptr<Nyx::Entity> const& e, bool isConst = false) { return NyxType::genericIf(e.get(), isConst); }

// The name is looked up first, so an unknown one throws before the operation is tried. Since View
// points to a non-const view, the view's own flag decides whether changes are allowed.
View attribute(View const& view, char const* name, Op::OpId op = Op::get,
               Ptr<GenericIf const> const& index = {}, View const& argument = {}) {
  return view->attributeOp({view->attributeId(name), op}, index, argument);
}

// ---- Errors, compared with those of the same kind that name the same

std::string errorOf(std::function<void()> const& run) {
  try {
    run();
  } catch (std::exception const& error) {
    // Applied to a reference to a polymorphic class, typeid gives the class that was thrown. Two
    // errors are therefore equal only if both class and message agree.
    return std::string(typeid(error).name()) + ": " + error.what();
  }
  // Returned and not reported here, so that a refusal that fails to happen shows up as a mismatch
  // in the caller's comparison.
  return "no error";
}
// Spells the message out instead of calling throwTypeException(), which wants a view for what was
// given. This pins the wording as well.
std::string typeError(std::string const& name, std::string const& expected, char const* given = "nothing") {
  return errorOf(
      [&] { throw Nyx::TypeException(name + ": " + expected + " expected, " + given + " given"); });
}
std::string badIndex(char const* name) {
  return errorOf([&] { GenericIf::throwBadIndexAttrException(name); });
}
std::string unsupported(char const* name, int op) {
  return errorOf([&] { GenericIf::throwOpNotSupportedException(name, Op::OpId(op)); });
}
std::string unknown(char const* name) {
  return errorOf([&] { GenericIf::throwUnknownAttrException(name); });
}
std::string surplus(char const* name) {
  return errorOf([&] { GenericIf::throwUnknownArgException(name); });
}
std::string const kConstError =
    errorOf([] { GenericIf::throwConstException("attempting to modify a const instance"); });

// The operation is an int so that a row can also hold numbers that name no operation, such as -1,
// 4 or 200. OpId has a fixed underlying type, which makes the cast of such numbers well defined.
struct Refusal {
  char const* attribute;
  int op;
  Ptr<GenericIf const> index;
  View argument;
  std::string error;
};

// All rows use the same view, so each refusal must also leave it fit for the next row. A mismatch
// is reported with its attribute and operation, and the remaining rows still run.
void expectRefusals(View const& view, std::vector<Refusal> const& refusals) {
  for (Refusal const& r : refusals)
    EXPECT_EQ(errorOf([&] { attribute(view, r.attribute, Op::OpId(r.op), r.index, r.argument); }), r.error)
        << r.attribute << ", operation " << r.op;
}

// ---- Values

TEST(ViewOfAValue, GivesEachAttribute) {
  View const parameters = value(DedoduvSerdesParameters(1, 2, true, false, 3, 4, 5, -6));
  struct {
    View view;
    char const* attribute;
    View expected;
  } const cases[] = {
      {value(DedoduvSerdesId(64, 3)), "warpCoreId", value(U8(64))},
      {value(DedoduvSerdesId(64, 3)), "hash", value(U8(3))},
      {value(DedoduvPortId(7)), "value", value(U16(7))},
      {value(DedoduvPortId(7)), "hash", value(U16(7))},
      {value(DedoduvPortId(7)), "null", value(U16(0xffff))},
      {parameters, "ppmAdjust", value(S16(-6))},
      {parameters, "forceTap", value(U16(1))},
      {value(DedoduvSerdes(DedoduvSerdesId(1, 2), {})), "serdesId", value(DedoduvSerdesId(1, 2))},
      {value(MmuEgressQueueConfig(5)), "maxAlpha", value(U8(10))},
      {value(MmuEgressQueueConfig(5)), "alpha", value(alphaMin)},
      {value(MmuEgressQueueConfig(5)), "qid", value(U8(5))},
  };
  for (auto const& c : cases) {
    View const found = attribute(c.view, c.attribute);
    // The text alone would not do: a U8 and a U16 of 7 both print as 7.
    EXPECT_EQ(found->type(), c.expected->type()) << c.attribute;
    EXPECT_EQ(found->strRep(), c.expected->strRep()) << c.attribute;
  }
}

TEST(ViewOfAValue, ChangesOnlyItsOwnCopy) {
  DedoduvSerdesParameters const original;
  View const view = value(original);
  // Setting has no result, hence the null.
  EXPECT_EQ(attribute(view, "mainTap", Op::set, {}, value(U16(7))), nullptr);
  EXPECT_EQ(*attribute(view, "mainTap")->as<U16>(), 7);
  EXPECT_EQ(original.mainTap(), 0);
  // The copy is made while mainTap is 7. The 8 that is set afterwards must reach the first view
  // only.
  View const copy = view->clone();
  attribute(view, "mainTap", Op::set, {}, value(U16(8)));
  EXPECT_EQ(copy->as<DedoduvSerdesParameters>()->mainTap(), 7);
}

TEST(ViewOfAValue, Compares) {
  // The view is const, which must not hinder a comparison.
  View const view = value(DedoduvSerdesId(1, 2), true);
  // Comparing has no attribute name, so id 0 is given directly.
  auto equals = [&](View const& other) { return *view->attributeOp({0, Op::compare}, other)->as<bool>(); };
  EXPECT_TRUE(equals(value(DedoduvSerdesId(1, 2))));
  // The same two numbers the other way round, which only a comparison field by field tells apart.
  EXPECT_FALSE(equals(value(DedoduvSerdesId(2, 1))));
  EXPECT_EQ(errorOf([&] { equals({}); }), typeError("nyxOpArg", "DedoduvSerdesId"));
  EXPECT_EQ(errorOf([&] { equals(value(DedoduvPortId(1))); }),
            typeError("nyxOpArg", "DedoduvSerdesId", "DedoduvPortId"));
  // A derived value does not pass for its base.
  EXPECT_EQ(errorOf([&] {
              value(MmuQueueConfig())->attributeOp({0, Op::compare}, value(MmuEgressQueueConfig()));
            }),
            typeError("nyxOpArg", "MmuQueueConfig", "MmuEgressQueueConfig"));
}

TEST(ViewOfAValue, RefusesWhatItsTypeDoesNotOffer) {
  View const view = value(DedoduvSerdesParameters());
  // The rows tell the kinds of refusal apart: an index where none is taken, an attribute that
  // cannot be set, a missing argument, one of the wrong width, and operations that a plain
  // attribute does not have.
  expectRefusals(view, {
                           {"txLane", Op::get, value(U8(0)), {}, badIndex("txLane")},
                           {"txLane", Op::set, {}, value(U8(1)), unsupported("txLane", 128)},
                           {"forceTap", Op::set, {}, value(U16(1)), unsupported("forceTap", 128)},
                           {"preTap", Op::set, {}, {}, typeError("preTap", "U16")},
                           {"preTap", Op::set, {}, value(U8(1)), typeError("preTap", "U16", "U8")},
                           {"preTap", Op::count, {}, {}, unsupported("preTap", 1)},
                           {"preTap", -1, {}, {}, unsupported("preTap", -1)},
                       });
  // The view began with default parameters and must still equal them after all those attempts.
  EXPECT_EQ(*view->as<DedoduvSerdesParameters>(), DedoduvSerdesParameters());
  // An unknown id can only be reported by its number, an unknown name by the name.
  EXPECT_EQ(errorOf([&] { view->attributeOp({99}); }), unknown("DedoduvSerdesParameters::99"));
  EXPECT_EQ(errorOf([&] { view->attributeId("lane"); }), unknown("DedoduvSerdesParameters::lane"));
  EXPECT_EQ(errorOf([&] { view->as<DedoduvSerdesId>(); }),
            typeError("a view", "DedoduvSerdesId", "DedoduvSerdesParameters"));
  // Asking for no type at all is an error even for a view of nothing, and the message says "a
  // type" for want of a name.
  for (NyxType const* type : {&Nyx::PtrInterface::nyxType, &Nyx::Entity::nyxType})
    EXPECT_EQ(errorOf([&] { type->genericIf_(nullptr, true)->voidPtrIs(nullptr); }),
              typeError("a view", "a type", type->longName));
}

TEST(ViewOfAnEnumerator, AnswersEverythingWithItself) {
  View const view = new DedoduvPortMode_GenericIf_(portModeHg25G, true);
  EXPECT_EQ(view->attributeId("value"), 1u);
  // Reading, counting, setting and a number that is no operation all get the same answer, although
  // the view is const and an index is given that no enumeration takes.
  for (int op : {0, 1, 128, 200}) {
    View const answer = view->attributeOp({1, Op::OpId(op)}, value(true));
    EXPECT_EQ(*answer->as<DedoduvPortMode>(), portModeHg25G);
    // The answer is a separate copy, so it need not be const like the view it came from.
    EXPECT_FALSE(answer->isConst());
  }
  // Other values compare through id 0. An enumeration has no attribute but its value, so here the
  // id is unknown.
  EXPECT_EQ(errorOf([&] { view->attributeOp({0, Op::compare}, view); }), unknown("DedoduvPortMode::0"));
  // The enumerators are values of the type and not attributes of it.
  EXPECT_EQ(errorOf([&] { view->attributeId("portModeHg25G"); }), unknown("DedoduvPortMode::portModeHg25G"));
  // One that a class declares.
  View const pin = new Inventory::Bcm84740Phy::QsfpPin_GenericIf_(Inventory::Bcm84740Phy::gpio0, false);
  // The error carries the short name of the type, without the class around it.
  EXPECT_EQ(errorOf([&] { pin->attributeOp({2}); }), unknown("QsfpPin::2"));
}

TEST(TypeObject, MakesValues) {
  NyxType const& type = *DedoduvSerdesId::_fwkType();
  auto listed = [&](GenericIf::List const& list) { return type.genericIf(new List(list), true)->strRep(); };
  // A value can be made from no arguments at all and is then the default. With a single argument
  // given, all of them are needed, as the next refusals show.
  EXPECT_EQ(listed({}), valueToStrep(DedoduvSerdesId()));
  EXPECT_EQ(listed({value(U8(3)), value(U8(1))}), valueToStrep(DedoduvSerdesId(3, 1)));
  EXPECT_EQ(errorOf([&] { listed({value(U8(3))}); }), typeError("laneId", "U8"));
  // A null in the list counts as a missing argument and does not shift the later ones forward.
  EXPECT_EQ(errorOf([&] { listed({nullptr, value(U8(1))}); }), typeError("warpCoreId", "U8"));
  EXPECT_EQ(errorOf([&] { listed({value(U8(3)), value(U16(1))}); }), typeError("laneId", "U8", "U16"));
  // A surplus argument belongs to no parameter, so the error names the type.
  EXPECT_EQ(errorOf([&] { listed({value(U8(3)), value(U8(1)), value(U8(1))}); }), surplus("DedoduvSerdesId"));
  // A view that is not a List is not taken as the only argument, even if its type would fit the
  // first parameter.
  EXPECT_EQ(errorOf([&] { type.genericIf(value(U8(3)).get(), false); }),
            typeError("DedoduvSerdesId", "Nyx::GenericIf::List_", "U8"));

  DedoduvSerdesId const id(5, 2);
  EXPECT_EQ(type.genericIf(&id, true)->strRep(), valueToStrep(id));
  // What valueToStrep() prints must be readable as the same value, and the constness asked for
  // must carry over.
  EXPECT_EQ(type.genericIf(valueToStrep(id), true)->strRep(), valueToStrep(id));
  EXPECT_TRUE(type.genericIf(valueToStrep(id), true)->isConst());
  // One character after a complete value is enough to refuse the text.
  EXPECT_THROW(type.genericIf(valueToStrep(id).str() + "x", false), Nyx::RangeException);
  // The default, not what the type calls null.
  EXPECT_EQ(DedoduvPortId::_fwkType()->genericIf(static_cast<void const*>(nullptr), false)->strRep(), "0");
}

// ---- Entities

TEST(ViewOfAnEntity, RefusesWhatItsAttributesDoNotOffer) {
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  // Kept to show at the end that none of the refused operations has changed the entity.
  U32 const version = chip->version();
  // The key type is DedoduvPortId, so port fits as a key and one does not.
  View const name = value(Nyx::Name("x")), port = value(DedoduvPortId(1)), one = value(U8(1));
  // Three sorts of attribute are tried: plain ones, the single child ham, and keyed collections. A
  // missing key is reported with its name in brackets, as in dedoduvPortConfig[portId], a key of
  // the wrong type without. Errors about constructor arguments name the parameter, and only a
  // surplus one names the attribute.
  expectRefusals(
      entity(chip),
      {
          {"unit", Op::get, one, {}, badIndex("unit")},
          {"unit", Op::remove, one, {}, badIndex("unit")},
          {"unit", Op::set, {}, {}, typeError("unit", "U16")},
          {"unit", Op::set, {}, one, typeError("unit", "U16", "U8")},
          {"unit", Op::remove, {}, {}, unsupported("unit", 129)},
          {"reset", Op::set, {}, entity(chip), typeError("reset", "Gpo", "DedoduvConfig")},
          {"name", Op::set, {}, name, unsupported("name", 128)},

          {"ham", Op::get, one, {}, badIndex("ham")},
          {"ham", Op::count, {}, {}, unsupported("ham", 1)},
          {"ham", Op::set, {}, {}, typeError("ham", "Nyx::GenericIf::List_")},
          {"ham", Op::set, {}, new List, typeError("name", "Name")},

          {"dedoduvPortConfig", Op::get, {}, {}, typeError("dedoduvPortConfig[portId]", "DedoduvPortId")},
          {"dedoduvPortConfig", Op::contains, one, {}, typeError("dedoduvPortConfig", "DedoduvPortId", "U8")},
          {"dedoduvPortConfig", Op::remove, {}, {}, typeError("dedoduvPortConfig[portId]", "DedoduvPortId")},
          {"dedoduvPortConfig", 4, {}, {}, unsupported("dedoduvPortConfig", 4)},
          {"dedoduvPortConfig", Op::set, port, new List({port, one}), badIndex("dedoduvPortConfig")},
          {"dedoduvPortConfig",
           Op::set,
           {},
           port,
           typeError("dedoduvPortConfig", "Nyx::GenericIf::List_", "DedoduvPortId")},
          {"dedoduvPortConfig", Op::set, {}, new List({port}), typeError("warpCore", "U8")},
          {"dedoduvPortConfig", Op::set, {}, new List({port, nullptr}), typeError("warpCore", "U8")},
          {"dedoduvPortConfig",
           Op::set,
           {},
           new List({port, port}),
           typeError("warpCore", "U8", "DedoduvPortId")},
          {"dedoduvPortConfig", Op::set, {}, new List({port, one, one}), surplus("dedoduvPortConfig")},
          {"dedoduvPortLedConfig", Op::get, {}, {}, typeError("dedoduvPortLedConfig[name]", "Name")},
          {"serdesSignalParamsMap",
           Op::get,
           {},
           {},
           typeError("serdesSignalParamsMap[serdesSignalParamsMap_MinLen]", "Meters")},
          {"dedoduvTempSensorConfig",
           Op::set,
           {},
           new List({value(Hardware::SensorId(1))}),
           typeError("tempSensorEnvConfig", "TempSensorConfig")},
      });
  EXPECT_EQ(chip->version(), version);
  // The refusals are not counted as accesses either, so they happen before any getter is reached.
  EXPECT_EQ(chip->accesses(), 0u);
  EXPECT_EQ(errorOf([&] { entity(chip)->attributeOp({999}); }), unknown("DedoduvConfig::999"));
  EXPECT_EQ(errorOf([&] { entity(chip)->attributeId("color"); }), unknown("DedoduvConfig::color"));
}

TEST(ViewOfAnEntity, RefusesKeysAndElementsByTheSortOfCollection) {
  View const one = value(U8(1)), yes = value(true), lane = value(DedoduvSerdesId(1, 1));
  // These elements are plain bools that do not know their key. Setting one therefore needs both
  // index and argument, and a missing index is reported first.
  expectRefusals(entity(new DedoduvPortSerdes(portModeEt10G)),
                 {
                     {"serdes", Op::get, {}, {}, typeError("serdes[nyx_index]", "DedoduvSerdesId")},
                     {"serdes", Op::set, {}, yes, typeError("serdes[nyx_index]", "DedoduvSerdesId")},
                     {"serdes", Op::set, lane, {}, typeError("serdes", "bool")},
                     {"serdes", Op::set, lane, lane, typeError("serdes", "bool", "DedoduvSerdesId")},
                     {"portMode", Op::set, {}, value(portModeEt20G), unsupported("portMode", 128)},
                 });
  // Here each element holds its own key, so setting one takes no index; reading one still does.
  expectRefusals(
      entity(new DedoduvQueueConfig("q")),
      {
          {"unicastQConfig", Op::get, {}, {}, typeError("unicastQConfig[qid]", "U8")},
          {"unicastQConfig", Op::set, one, value(MmuEgressQueueConfig(1)), badIndex("unicastQConfig")},
          {"unicastQConfig", Op::set, {}, {}, typeError("unicastQConfig", "MmuEgressQueueConfig")},
      });
  // The elements are numbers at a numeric index, which has to be given as a U8; the number itself
  // must be a U16.
  expectRefusals(entity(new MmuIngressWatermarkStatus("Et1", Lumo::IntfId("Et1"))),
                 {
                     {"headroomCells", Op::get, {}, {}, typeError("headroomCells[nyxIndex1]", "U8")},
                     {"headroomCells", Op::set, one, {}, typeError("headroomCells", "U16")},
                 });
  // Neither reading nor removing works without a key. The key in brackets goes by the name that
  // the collection gives it.
  expectRefusals(
      entity(new DedoduvPortConfig(DedoduvPortId(1), 2)),
      {
          {"portSerdes", Op::remove, {}, {}, typeError("portSerdes[portSerdes_PortMode]", "DedoduvPortMode")},
          {"tomahawkTuning",
           Op::get,
           {},
           {},
           typeError("tomahawkTuning[tomahawkTuning_TuningMode]", "SerdesTuningMode")},
          {"phyConfig", Op::get, {}, {}, typeError("phyConfig[lane]", "U8")},
          {"phyConfig", Op::set, one, {}, badIndex("phyConfig")},
          {"phyConfig", Op::set, {}, {}, errorOf([] {
             // The expected error is taken from the typed mutator, called with null on an entity
             // of its own. Setting without an argument must end in exactly that error.
             Nyx::Ptr<DedoduvPortConfig>(new DedoduvPortConfig(DedoduvPortId(1), 2))->phyConfigIs(nullptr);
           })},
      });
}

TEST(ViewOfAnEntity, ClearsReferencesWithoutAnArgument) {
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  Ptr<Fru::Gpo> const gpo = new Fru::Gpo("gpo");
  View const view = entity(chip);
  attribute(view, "reset", Op::set, {}, entity(gpo));
  EXPECT_EQ(chip->reset(), gpo);
  // For a reference, leaving out the argument means null, whereas an attribute such as unit
  // refuses it with a type error.
  attribute(view, "reset", Op::set);
  EXPECT_EQ(chip->reset(), nullptr);

  Ptr<DedoduvPortLedConfig> const led =
      chip->dedoduvPortLedConfigIs("led", DedoduvPortId(1), DedoduvPortId(2), DedoduvPortId(3));
  View const green = value(Nyx::String("green"));
  attribute(entity(led), "ledColorGpos", Op::set, green, entity(gpo));
  EXPECT_EQ(led->ledColorGpos("green"), gpo);
  // In a collection of references, setting null removes the element instead of storing a null
  // under its key, which the count of 0 shows.
  attribute(entity(led), "ledColorGpos", Op::set, green);
  EXPECT_EQ(led->ledColorGpos().count(), 0u);
}

TEST(ViewOfAnEntity, GivesTheDefaultForAbsentValuesAndNullForAbsentEntities) {
  // Nothing is ever stored under this key, neither among the queues nor among the phys.
  View const key = value(U8(3));
  View const queues = entity(new DedoduvQueueConfig("q"));
  EXPECT_EQ(attribute(queues, "unicastQConfig", Op::get, key)->strRep(),
            valueToStrep(MmuEgressQueueConfig()));
  // Removing what is not there is no error. It gives the same result as reading it: a default for
  // values, null for entities.
  EXPECT_EQ(attribute(queues, "unicastQConfig", Op::remove, key)->strRep(),
            valueToStrep(MmuEgressQueueConfig()));
  View const port = entity(new DedoduvPortConfig(DedoduvPortId(1), 2));
  EXPECT_EQ(attribute(port, "phyConfig", Op::get, key), nullptr);
  EXPECT_EQ(attribute(port, "phyConfig", Op::remove, key), nullptr);
}

TEST(ViewOfAnEntity, TellsWhichElementsThereAreAndWhenThatHasChanged) {
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  View const view = entity(chip), one = value(DedoduvPortId(1)), two = value(DedoduvPortId(2));
  auto const ask = [&](Op::OpId op, View const& port = {}) {
    return attribute(view, "dedoduvPortConfig", op, port)->strRep();
  };
  // Two children are made and the first is removed, so the count is 1 and only key 2 is left.
  for (U16 port : {1, 2}) chip->dedoduvPortConfigIs(DedoduvPortId(port), 0);
  chip->dedoduvPortConfigDel(DedoduvPortId(1));
  EXPECT_EQ(ask(Op::count), "1");
  EXPECT_EQ(ask(Op::contains, one), "False");
  EXPECT_EQ(ask(Op::contains, two), "True");
  // Kept as text, since only whether it differs later matters.
  Nyx::String8 const stamp = ask(Op::stamp);
  // Taking the element out and putting one back under the same key leaves the count at 1. The
  // stamp is the only sign that the collection was touched.
  chip->dedoduvPortConfigDel(DedoduvPortId(2));
  chip->dedoduvPortConfigIs(DedoduvPortId(2), 0);
  EXPECT_EQ(ask(Op::count), "1");
  EXPECT_NE(ask(Op::stamp), stamp);
}

TEST(ViewOfAnEntity, CountsAccessesLikeTheGetters) {
  Ptr<DedoduvMmuUnitStatus> const unit = new DedoduvMmuUnitStatus(DedoduvMmuKey(1, 2), 1000);
  Ptr<DedoduvMmuHwConfig> const mmu = new DedoduvMmuHwConfig("mmu");
  View const key = value(Lumo::IntfId("Et1"));
  // The last member is by how much the entity's access count must grow. In these rows a get of a
  // stored or derived attribute costs at least one, except for cellBytes, while counting,
  // stamping, testing and removing cost nothing.
  struct {
    Ptr<Nyx::Entity> entity;
    char const* attribute;
    Op::OpId op;
    Ptr<GenericIf const> index;
    U32 accesses;
  } const cases[] = {
      {mmu, "maxUserCells", Op::get, {}, 1},
      {mmu, "cellBytes", Op::get, {}, 0},
      {mmu, "numPGs", Op::get, {}, 1},
      {mmu, "portMinReserved", Op::get, {}, 1},
      {mmu, "currQueueConfig", Op::get, {}, 1},
      {mmu, "currQueueConfig", Op::remove, {}, 0},
      {mmu, "bstProfile", Op::get, key, 1},
      {mmu, "bstProfile", Op::count, {}, 0},
      {mmu, "bstProfile", Op::stamp, {}, 0},
      {mmu, "bstProfile", Op::contains, key, 0},
      {mmu, "bstProfile", Op::remove, key, 0},
      {unit, "key", Op::get, {}, 1},
      {unit, "fwkKey", Op::get, {}, 1},
      {unit, "egressReserved", Op::get, {}, 2},  // its formula reads another derived attribute
  };
  for (auto const& c : cases) {
    // The rows share two entities whose counters keep running, so only the difference can be
    // checked.
    U32 const before = c.entity->accesses();
    attribute(entity(c.entity), c.attribute, c.op, c.index);
    EXPECT_EQ(c.entity->accesses() - before, c.accesses) << c.attribute << ", operation " << c.op;
  }
}

TEST(ViewOfAnEntity, ReachesWhatHasNoStorage) {
  View const port = entity(new DedoduvFabricPortConfig(DedoduvPortId(1), 2));
  // There is no field of that name: the 9 goes through the typed setter and turns up in unit(),
  // and reading modId gives it back.
  attribute(port, "modId", Op::set, {}, value(U16(9)));
  EXPECT_EQ(port->as<DedoduvFabricPortConfig>()->unit(), 9);
  EXPECT_EQ(*attribute(port, "modId")->as<U16>(), 9);
  // Passing through to another attribute does not lift the rule that a value needs an argument.
  EXPECT_EQ(errorOf([&] { attribute(port, "modId", Op::set); }), typeError("modId", "U16"));

  // A field of a value changes in place, and nobody is told.
  View const mmu = entity(new DedoduvMmuHwConfig("mmu"));
  U32 const version = mmu->as<Nyx::Entity>()->version();
  attribute(mmu, "portMinReserved", Op::set, {}, value(U8(7)));
  // The attribute of the entity is really a field inside its default port configuration, so the 7
  // must be found there.
  EXPECT_EQ(mmu->as<DedoduvMmuHwConfig>()->defaultEtherPortConfig().portMinReserved(), 7);
  EXPECT_EQ(mmu->as<Nyx::Entity>()->version(), version);

  View const status = entity(new Status("sys"));
  // This one can be read but has no setter, so even a value of the right type is refused.
  EXPECT_EQ(*attribute(status, "vorpReniceIncrement")->as<S32>(), 5);
  EXPECT_EQ(errorOf([&] { attribute(status, "vorpReniceIncrement", Op::set, {}, value(S32(6))); }),
            unsupported("vorpReniceIncrement", 128));
}

TEST(ViewOfAnEntity, IsConstForGood) {
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  chip->dedoduvPortConfigIs(DedoduvPortId(1), 2);
  // The entity takes this object as a reference that may only be read, which the last view in the
  // list below relies on.
  Ptr<Hardware::Dpll::PllStatus> const pll = new Hardware::Dpll::PllStatus("pll");
  chip->pllClockPhyStatusIs(pll);
  View const view = entity(chip, true), port = value(DedoduvPortId(1));
  // Constness is checked before the operation is known to exist: 200 is nothing that a collection
  // offers, yet it is reported as an attempted change.
  expectRefusals(view, {{"unit", Op::set, {}, value(U16(1)), kConstError},
                        {"dedoduvPortConfig", Op::remove, port, {}, kConstError},
                        {"dedoduvPortConfig", 200, {}, {}, kConstError}});
  // It is also checked before the attribute is looked up. With a reading operation, id 999 would
  // be unknown.
  EXPECT_EQ(errorOf([&] { view->attributeOp({999, Op::set}); }), kConstError);
  // Whatever is reached from a const view is const in turn: its copy, a plain value, a child, and
  // a child found by walking. The last case starts from a view that is not const.
  for (View const& result :
       {view->clone(), attribute(view, "unit"), attribute(view, "dedoduvPortConfig", Op::get, port),
        view->attributeIteratorConst(view->attributeId("dedoduvPortConfig")).value(),
        // The entity that a reference may only read, however it is reached.
        attribute(entity(chip), "pllClockPhyStatus")})
    EXPECT_TRUE(result->isConst()) << result->strRep();
}

TEST(PointerToConst, MakesEveryViewConst) {
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  chip->dedoduvPortConfigIs(DedoduvPortId(1), 2);
  // The view itself is not const, only the pointer to it is. That selects the const overloads,
  // which treat every operation as one on a const view.
  Ptr<GenericIf const> const view = entity(chip);
  Nyx::AttributeId const ports = view->attributeId("dedoduvPortConfig");
  auto const at = view->attributeIteratorConst(ports);
  // Even through a const key, a reading operation works; id 2 gives the port number.
  EXPECT_EQ(*at.key()->attributeOp({2})->as<U16>(), 1);
  Ptr<DedoduvConfig const> const readOnly = chip;
  // A const view must come from copying, from walking, from starting at a key, from reading a
  // child and from a pointer to a const entity.
  for (Ptr<GenericIf const> const& result : std::initializer_list<Ptr<GenericIf const>>{
           view->clone(), at.value(), view->attributeIteratorKeyConst(ports, at.key()).value(),
           view->attributeOp({ports}, at.key()), NyxType::genericIf(readOnly.get())})
    EXPECT_TRUE(result->isConst());
  // Refused although the same call through a View would remove the child, which is why the count
  // is checked next.
  EXPECT_EQ(errorOf([&] { view->attributeOp({ports, Op::remove}, at.key()); }), kConstError);
  EXPECT_EQ(chip->dedoduvPortConfig().count(), 1u);
}

TEST(ViewOfAnEntity, PassesForItsBases) {
  Ptr<TomahawkSerdesParametersModed> const tuning =
      new TomahawkSerdesParametersModed(portCopperModeEt10G, 1, 2, true, false, 3, 4, 5, 6, 7, 8);
  View const view = entity(tuning);
  // The first id comes from the base type and the second from the derived one. The numbers are
  // used below to ask the base view directly.
  EXPECT_EQ(view->attributeId("txLane"), 259u);
  EXPECT_EQ(view->attributeId("post3Tap"), 391u);
  EXPECT_EQ(*attribute(view, "txLane")->as<U8>(), 1);
  // Asking for a base gives the very same object and no copy of its base part.
  EXPECT_EQ(view->as<SerdesParametersModed>(), tuning.get());
  EXPECT_EQ(view->as<Nyx::PtrInterface>(), tuning.get());
  EXPECT_EQ(errorOf([&] { view->as<DedoduvPortSerdes>(); }),
            typeError("a view", "DedoduvPortSerdes", "TomahawkSerdesParametersModed"));

  // Seen as its base, it has no more than that.
  View const base = SerdesParametersModed::_fwkType()->genericIf_(tuning.get(), false);
  EXPECT_EQ(*attribute(base, "txLane")->as<U8>(), 1);
  // The object does have attribute 391, as seen above. The type of the view decides, not that of
  // the object.
  EXPECT_EQ(errorOf([&] { base->attributeOp({391}); }), unknown("SerdesParametersModed::391"));
}

TEST(ViewOfNothing, RefusesEveryAttribute) {
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  // The chip is a DedoduvConfig, which is no Config, so the view is made but shows nothing.
  View const view = Config::_fwkType()->genericIf_(chip.get(), false);
  // The type asked for is that of the view, so this is no error. Callers have to expect a null
  // pointer.
  EXPECT_EQ(view->as<Config>(), nullptr);
  EXPECT_EQ(view->strRep(), "None");
  // The missing object is reported before the attribute is looked up, so a known id and an unknown
  // one give the same error.
  for (Nyx::AttributeId id : {258u, 999u})
    EXPECT_EQ(errorOf([&] { view->attributeOp({id}); }),
              errorOf([] { GenericIf::throwTypeException("Config"); }));
  // It still clears a reference.
  Ptr<DedoduvConfig> const other = new DedoduvConfig("other");
  other->resetIs(new Fru::Gpo("gpo"));
  // The text None gives a view of nothing of the right type, which counts as a null reference. A
  // real object is set first, so that there is something to clear.
  attribute(entity(other), "reset", Op::set, {}, Fru::Gpo::_fwkType()->genericIf("None", false));
  EXPECT_EQ(other->reset(), nullptr);
  // With no object there is no type to go by, so there is no view either.
  EXPECT_EQ(NyxType::genericIf(static_cast<Nyx::PtrInterface*>(nullptr), false), nullptr);
}

TEST(TypeObject, MakesEntities) {
  View const lane = value(U8(1)), yes = value(true), mode = value(portFiberModeEt10G);
  NyxType const& type = *SerdesParametersModed::_fwkType();
  // Const is asked for but does not apply to an entity that was just made, as the next line shows:
  // whoever made it must be able to fill it.
  View const made = type.genericIf(new List({mode, lane, lane, yes, yes}), true);
  EXPECT_FALSE(made->isConst());
  EXPECT_EQ(made->as<SerdesParametersModed>()->tuningMode(), portFiberModeEt10G);
  // An entity made this way belongs to no parent until someone puts it under one.
  EXPECT_EQ(made->as<SerdesParametersModed>()->parent(), nullptr);
  EXPECT_EQ(errorOf([&] {
              type.genericIf(new List({mode, lane, lane, yes}), false);
            }),
            typeError("rxPolarity", "bool"));
  EXPECT_EQ(errorOf([&] {
              type.genericIf(new List({mode, lane, lane, yes, yes, yes}), false);
            }),
            surplus("SerdesParametersModed"));
  // Unlike a value, an entity has no default to fall back on: the empty list fails at its first
  // parameter.
  EXPECT_EQ(errorOf([&] { type.genericIf(new List, false); }), typeError("tuningMode", "SerdesTuningMode"));
  // Only their owners make these.
  EXPECT_THROW(DedoduvPortSerdes::_fwkType()->genericIf(new List({value(portModeEt10G)}), false),
               Nyx::OpNotSupportedException);
}

TEST(TypeObject, MakesRootsByName) {
  Ptr<Nyx::Dir> const dir = new Nyx::Dir;
  // The directory is given to the entity but does not take it in by itself; only entityIs() below
  // does that.
  Ptr<Nyx::Entity> const made = NyxType::type("Hardware::Diradu::Config")->newEntity("sys", dir.get());
  EXPECT_TRUE(dir->entities().empty());
  dir->entityIs(made);
  EXPECT_EQ(dir->entity<Config>("sys"), made);
  for (bool isConst : {false, true}) {
    // The text is the name in quotes, as a reference is printed. It finds the entity that exists
    // and does not make a second one.
    View const found = Config::_fwkType()->genericIf("'sys'", isConst);
    EXPECT_EQ(found->as<Config>(), made.get());
    EXPECT_EQ(found->isConst(), isConst);
  }
  // An unknown type name is answered with null, so callers have to check before they use the
  // result.
  EXPECT_EQ(NyxType::type("Hardware::Diradu::Sausage"), nullptr);
  EXPECT_THROW(DedoduvPortConfig::_fwkType()->newEntity("port"), Nyx::RangeException);
}

TEST(List, ReadsItsTextBack) {
  // Covers the empty list, a negative number, a comma and escaped characters inside quotes, and
  // the three words that stand without quotes. The output must match the input exactly, so the
  // spacing is tested too.
  for (char const* text : {"[]", R"([-1, 'a, b', 'it\'s', 'a\\b', None, True, False])"})
    EXPECT_EQ(GenericIf::List::_fwkType()->genericIf(text, false)->strRep(), text);
}

// ---- Iterators

std::string keys(GenericIf::AttributeIteratorConst at) {
  // The iterator is taken by value, so the caller's own stays where it is and can be used again.
  std::string all;
  for (; at; ++at) all += at.key()->strRep().str() + ' ';
  return all;
}

TEST(Iterator, GoesOnFromItsKeyWhateverChanges) {
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  for (int port : {1, 3, 5, 7}) chip->dedoduvPortConfigIs(DedoduvPortId(port), 0);
  View const view = entity(chip);
  Nyx::AttributeId const ports = view->attributeId("dedoduvPortConfig");
  EXPECT_EQ(keys(view->attributeIteratorConst(ports)), "1 3 5 7 ");

  auto at = view->attributeIteratorConst(ports);
  // A copy moves on its own: it stays at 1 while at goes on to 3.
  auto const start = at;
  // key() returns by value and the reference extends the life of that result, so this still shows
  // 1 after the iterator has moved.
  auto const& first = at.key();
  ++at;
  EXPECT_EQ(first->strRep(), "1");
  // The current element 3 and its successor 5 go away, while 2 and 6 appear on either side of the
  // current position.
  chip->dedoduvPortConfigDel(DedoduvPortId(3));
  chip->dedoduvPortConfigDel(DedoduvPortId(5));
  chip->dedoduvPortConfigIs(DedoduvPortId(2), 0);
  chip->dedoduvPortConfigIs(DedoduvPortId(6), 0);
  // The iterator still has the key 3 and goes on with the next larger one there is now: 6, then 7.
  // The new 2 lies behind it.
  EXPECT_EQ(keys(at), "3 6 7 ");
  // The key outlives the element, whose value is then null. A loop over a changing collection must
  // be ready for that.
  EXPECT_EQ(at.value(), nullptr);
  // From 1 the walk sees the collection as it is now, with the new 2 and without 3 and 5.
  EXPECT_EQ(keys(start), "1 2 6 7 ");
  chip->dedoduvPortConfigDelAll();
  EXPECT_FALSE(++at);
  // Moving on once the end is reached is allowed and stays at the end.
  EXPECT_FALSE(++at);
  EXPECT_EQ(at.key(), nullptr);
  EXPECT_EQ(at.value(), nullptr);
}

TEST(Iterator, GoesNowhereInAViewOfNothing) {
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  chip->dedoduvPortConfigIs(DedoduvPortId(1), 0);
  // Made through its class and not through entity(), because objIs() is needed below.
  Ptr<DedoduvConfig::GenericIf_> const view = new DedoduvConfig::GenericIf_(chip);
  Nyx::AttributeId const ports = view->attributeId("dedoduvPortConfig");
  auto at = view->attributeIteratorConst(ports);
  // The iterator holds the view and not the entity. Once the view shows nothing, the iterator
  // finds nothing, although the chip and its port still exist.
  view->objIs(nullptr);
  EXPECT_EQ(at.value(), nullptr);
  EXPECT_FALSE(++at);
  EXPECT_EQ(keys(view->attributeIteratorConst(ports)), "");
  EXPECT_EQ(keys(view->attributeIteratorKeyConst(ports, value(DedoduvPortId(1)))), "");
  // The key and the attribute are checked even when there is nothing to walk through.
  // attributeOp() differs: it reports the missing object first.
  EXPECT_EQ(errorOf([&] { view->attributeIteratorKeyConst(ports, {}); }),
            typeError("dedoduvPortConfig[portId]", "DedoduvPortId"));
  EXPECT_EQ(errorOf([&] { view->attributeIteratorConst(999); }), unknown("DedoduvConfig::999"));
}

TEST(Iterator, StandsOnExactlyTheKeyThatItIsGiven) {
  Ptr<MmuIngressWatermarkStatus> const watermarks = new MmuIngressWatermarkStatus("Et1", Lumo::IntfId("Et1"));
  watermarks->headroomCellsIs(2, 20);
  View const view = entity(watermarks);
  Nyx::AttributeId const cells = view->attributeId("headroomCells");
  // A walk from the first element begins at 2, the index that was set, and goes on through 3, 4
  // and 5, which were not.
  EXPECT_EQ(keys(view->attributeIteratorConst(cells)), "2 3 4 5 ");
  EXPECT_EQ(keys(view->attributeIteratorKeyConst(cells, value(U8(4)))), "4 5 ");
  // Given 0 as the key, the walk stands on 0 and passes 1 too, though a walk from the first
  // element leaves both out. The index 6 lies past the end and gives an empty walk.
  EXPECT_EQ(keys(view->attributeIteratorKeyConst(cells, value(U8(0)))), "0 1 2 3 4 5 ");
  EXPECT_EQ(keys(view->attributeIteratorKeyConst(cells, value(U8(6)))), "");
  EXPECT_EQ(errorOf([&] { view->attributeIteratorKeyConst(cells, {}); }),
            typeError("headroomCells[nyxIndex1]", "U8"));
  // A plain attribute cannot be walked through; the error is the one for counting it, operation 1.
  EXPECT_EQ(errorOf([&] { view->attributeIteratorConst(view->attributeId("intf")); }),
            unsupported("intf", 1));

  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  for (int port : {1, 3}) chip->dedoduvPortConfigIs(DedoduvPortId(port), 0);
  View const ports = entity(chip);
  auto from = [&](int port) {
    return keys(ports->attributeIteratorKeyConst(ports->attributeId("dedoduvPortConfig"),
                                                 value(DedoduvPortId(port))));
  };
  EXPECT_EQ(from(1), "1 3 ");
  // There is no port 2, and the walk does not slip on to 3: without an exact match it is at its
  // end.
  EXPECT_EQ(from(2), "");
}

TEST(Iterator, StandsOnTheNextKeyWhereTheModelSaysSo) {
  Ptr<DedoduvMmuStatus> const mmu = new DedoduvMmuStatus("mmu", nullptr);
  // The keys are ordered by their first number, then by the second. The gaps at 0, 2 and 0, 4 are
  // what the questions below aim at.
  DedoduvMmuKey const all[] = {{0, 1}, {0, 3}, {1, 0}};
  for (DedoduvMmuKey const& key : all) mmu->mmuUnitStatusIs(key, 1000);
  View const view = entity(mmu);
  auto from = [&](DedoduvMmuKey const& key) {
    auto const at = view->attributeIteratorKeyConst(view->attributeId("mmuUnitStatus"), value(key));
    return at ? at.key()->strRep() : "the end";
  };
  EXPECT_EQ(from({0, 3}), valueToStrep(all[1]));
  // The key 0, 2 is missing, so the walk stands on 0, 3. From 0, 4 it has to cross to 1, 0, and
  // after 1, 1 nothing is left.
  EXPECT_EQ(from({0, 2}), valueToStrep(all[1]));
  EXPECT_EQ(from({0, 4}), valueToStrep(all[2]));
  EXPECT_EQ(from({1, 1}), "the end");
}

// ---- Debug counters

TEST(ViewOfADebugCounter, CallsItsFunctions) {
  using Quo::Counters::CounterIndex, Quo::Counters::IntfSnapshot;
  Ptr<DbgCounter> const counter = new DbgCounter(1, CounterIndex(2), txFCSError, 3, "errors");
  View const view = NyxType::genericIf(counter.get(), true);  // const, which functions do not care about
  IntfSnapshot snapshot;
  // The snapshot has 1000 at index 2, the index that the counter was made with.
  snapshot.valueIs(CounterIndex(2), 1000);
  View const newVal = value(U64(1600)), reading = value(snapshot);

  // The new reading is 1600 and the snapshot says 1000, so val() grows from 0 by 600. The function
  // returns nothing, hence the null.
  EXPECT_EQ(attribute(view, "increment", Op::get, new List({newVal, reading})), nullptr);
  EXPECT_EQ(*attribute(view, "val")->as<U64>(), 600u);
  // A function without parameters still needs its empty List; the refusals below show that leaving
  // it out is an error.
  EXPECT_EQ(*attribute(view, "mask", Op::get, new List)->as<U64>(), 0xffffffffffu);
  EXPECT_EQ(*attribute(view, "name")->as<DbgCounterType>(), txFCSError);
  // Setting val is refused for the const view, while calling functions on it is not. A wrong list
  // is reported by the first parameter that lacks an argument, or by the function's name when
  // there are too many.
  expectRefusals(view,
                 {
                     {"val", Op::set, {}, newVal, kConstError},
                     {"mask", Op::get, {}, {}, typeError("mask", "Nyx::GenericIf::List_")},
                     {"mask", Op::get, new List({newVal}), {}, surplus("mask")},
                     {"increment", Op::get, new List, {}, typeError("newVal", "U64")},
                     {"increment", Op::get, new List({newVal}), {}, typeError("snapshot", "IntfSnapshot")},
                     {"increment", Op::get, new List({newVal, reading, newVal}), {}, surplus("increment")},
                     {"increment", Op::count, {}, {}, unsupported("increment", 1)},
                 });
  // None of the refused calls to increment has run: the value is still that of the one good call.
  EXPECT_EQ(counter->val(), 600u);
}

TEST(ViewOfADebugCounter, CanShowAnother) {
  using Quo::Counters::CounterIndex;
  Ptr<DbgCounter> const one = new DbgCounter(1, CounterIndex(2), txFCSError, 3, "");
  Ptr<DbgCounterBase> const two = new DbgCounterBase(2, CounterIndex(2));
  // A view may start out empty and be given its object later.
  Ptr<DbgCounter::GenericIf_> const view = new DbgCounter::GenericIf_(nullptr);
  view->objIs(one.get());
  EXPECT_EQ(*attribute(view, "id")->as<S32>(), 1);
  DbgCounterBase::GenericIf_& base = *view;
  // Through the base class, any DbgCounterBase can be passed in. The view is still one of
  // DbgCounter, which this object is not, so it ends up showing nothing instead of handing out a
  // wrongly typed pointer.
  base.objIs(two.get());
  EXPECT_EQ(view->obj(), nullptr);
}

TEST(ViewOfADebugCounter, SetsThroughTheVirtualMutators) {
  // Stores twice what it is given, so the result shows which mutator was called.
  struct Doubled : DbgCounterBase {
    using DbgCounterBase::DbgCounterBase;
    void valIs(U64 const& val) override { DbgCounterBase::valIs(2 * val); }
  };
  // The plain pointer keeps the typed obj() within reach. The View made next is what owns the
  // object, so it must outlive every use of typed.
  DbgCounterBase::GenericIf_* const typed =
      new DbgCounterBase::GenericIf_(new Doubled(1, Quo::Counters::CounterIndex(2)), false);
  View const view = typed;
  attribute(view, "val", Op::set, {}, value(U64(21)));
  // The 21 that was set has become 42, so setting went through the override and not straight to
  // the field or the base's mutator.
  EXPECT_EQ(typed->obj()->val(), 42u);
  expectRefusals(view, {{"id", Op::set, {}, value(S32(2)), unsupported("id", 128)}});
}

}  // namespace
