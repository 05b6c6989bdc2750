// What goes over the wire: the bytes of every kind of record, as a peer of any version reads them.
#include <gmock/gmock.h>

#include <cstdlib>

#include "hw/Torvane.h"
#include "inventory/InvDiradu.h"
#include "mmu/DiraduMmu.h"
#include "nyx/AttrLog.h"
#include "nyx/Reflection.h"
#include "nyx/log/RecordTesting.h"
#include "nyx/log/Testing.h"
#include "phy/HwPhyDiradu.h"

namespace Nyx {
namespace {

using namespace Hardware::Diradu;
using namespace Testing;
using Hardware::Phy::Wc40Config, Hardware::Phy::Wc40Status;

// Fixture with a log and no peer: the test plays the connection itself, takes the bytes out and
// acknowledges them. Some tests put another log in place of this one before they join anything,
// and ids start anew with it.
struct Written : testing::Test {
  // Joins entities and lets their first state go.
  void join(std::initializer_list<Ptr<Entity>> roots) {
    for (Ptr<Entity> const& root : roots) log->join(root);
    // Taking the records out also empties the log, so that the next call of all() returns just
    // what a test has caused after the join.
    all();
  }
  // Runs the log until it has neither work nor output left. The bytes are gathered first and taken
  // apart at the end, so a record may be spread over two outputs. Each output is acknowledged in
  // full, which makes room for the next pass in a small log.
  Records all() {
    std::string bytes;
    while (log->run() || log->hasOutput()) {
      bytes += log->output();
      // The size is asked for before the output is given up; without this call hasOutput() would
      // stay true and the loop would not end.
      log->sent(log->output().size());
    }
    return recordsIn(bytes);
  }
  // Needs an entity that the log has an adapter for, thus a joined one or one that came along as a
  // child of it.
  U64 id(Entity const& entity) const { return log->adapter(entity)->entityId(); }

  // The attribute that the log last reported as not sent, 0 if none. It is declared before the log
  // because the callback writes to it: members go in reverse order, so the log is released first.
  AttributeId unsent = 0;
  // Logs that tests put here instead are made without this callback and leave unsent as it is.
  Ptr<AttrLog> log =
      new AttrLog(nullptr, {.onUnsent = [this](Entity const&, AttributeId id) { unsent = id; }});
};

// ---- One change, one record

struct Change {
  // The name appears in the failure message, since all changes of a table are checked in the same
  // line of code.
  char const* what;
  std::function<void()> make;
  Record record;
};

// Makes the changes in the order of the table and expects exactly one record for each. The entries
// depend on each other: a removal needs the element that an earlier entry has set, and ids of new
// children count on from entry to entry.
struct WrittenChange : Written {
  void check(std::vector<Change> const& changes) {
    for (Change const& change : changes) {
      change.make();
      // The comparison is with a list of one record, so a second record or none at all fails as
      // well as a wrong one.
      EXPECT_EQ(all(), Records{change.record}) << change.what;
    }
  }
};

TEST_F(WrittenChange, OfASingleValue) {
  using namespace Hardware::Phy;
  Ptr<Config> const config = configFactory("sys");
  // The -4 is the lane's ppmAdjust, which the last entry of the table changes to -5.
  Ptr<DedoduvSerdesConfig> const lane = config->dedoduvConfigIs("chip")->serdesConfigIs(
      DedoduvSerdesId(1, 2), 0, 0, false, false, 0, 1, 2, 3, -4, false, 0, 0, 0, 0);
  Ptr<Wc40Status> const wc40 = new Wc40Status("wc40", mdioClause22, nullptr, nullptr, 0);
  Ptr<TscfStatus> const tscf = new TscfStatus("tscf", mdioClause22, nullptr, nullptr, 0);
  Ptr<Inventory::Dedoduv> const chip = new Inventory::Dedoduv("chip");
  // The lane is not among the roots. It gets its id as a child below config, which is why ids are
  // read after the join.
  join({config, wc40, tscf, chip});
  U64 const c = id(*config), l = id(*lane), w = id(*wc40), t = id(*tscf), i = id(*chip);

  // For the U16 the body is 12 34 and the header states a length of 2. The fields around a body
  // take 23 bytes before it and 1 behind it, so the leading size says 26. The S32 and the double
  // have a fixed size too, but are open. A text has no length of its own: "Linecard3" is a byte 1
  // for the last piece and nine characters, the empty text just that byte 1.
  check({
      {"bool", [&] { config->completeIs(true); }, sized(c, 259, item(true))},
      {"U8", [&] { tscf->br_pd_enIs(200); }, sized(t, 537, item(U8(200)))},
      {"S8", [&] { tscf->rx_ppmIs(-2); }, sized(t, 514, item(S8(-2)))},
      {"U16", [&] { chip->unitIs(0x1234); }, sized(i, 517, item(U16(0x1234)))},
      {"S16", [&] { tscf->tx_ppmIs(-2); }, sized(t, 531, item(S16(-2)))},
      {"U32 counter", [&] { wc40->resetCountInc(0x12345678); }, sized(w, 272, item(U32(0x12345678)))},
      {"S32", [&] { wc40->pllRangeIs(-2); }, open(w, 522, item(S32(-2)))},
      {"double", [&] { config->counterPollPeriodIs(0.1); }, open(c, 266, item(0.1))},
      {"enumeration", [&] { lane->managedPhyIs(bcm84328); }, open(l, 277, item(U32(4)))},
      {"bounded number", [&] { wc40->pmaPmdRxFaultIs(U1(1)); }, open(w, 281, item(U8(1)))},
      {"platform's number", [&] { lane->txSignalLengthIs(Units::Meters(2.5)); }, open(l, 273, item(2.5))},
      {"value of fields", [&] { chip->addressIs(Inventory::PciAddress(1, 2, 3, 4)); },
       open(i, 386, items(U16(1), U8(2), U8(3), U8(4)))},
      {"text", [&] { config->fruNameIs("Linecard3"); }, open(c, 260, piece("Linecard3"))},
      {"empty text", [&] { config->fruNameIs(""); }, open(c, 260, piece(""))},
      {"constructor argument", [&] { lane->ppmAdjustIs(-5); }, sized(l, 267, item(S16(-5)))},
  });
}

// The value is set through a generic view and not by the port's own setter. The record must still
// bear the port's entity id and attribute 386, as a peer knows nothing of the view.
TEST_F(WrittenChange, ThroughAnAliasIsThatOfTheAttribute) {
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  Ptr<DedoduvFabricPortConfig> const port = chip->dedoduvFabricPortConfigIs(DedoduvPortId(1), 2);
  join({chip});
  Ptr<GenericIf> const view = NyxType::genericIf(port.get(), false);
  AttributeId const modId = view->attributeId("modId");
  check({{"modId",
          [&] {
            view->attributeOp({modId, GenericIf::AttributeOp::set}, nullptr, new ValueView<U16>(7));
          },
          sized(id(*port), 386, item(U16(7)))}});
}

// Keys and values of collections follow each other without any padding. A removal has the negative
// attribute and the key alone. Keys differ in how they are framed: numbers are bare, texts stand
// behind a length of four bytes.
TEST_F(WrittenChange, OfAnElement) {
  using namespace ZezuduZeduded;
  Ptr<Status> const status = statusFactory("sys");
  Ptr<DedoduvStatus> const chip = status->dedoduvStatusIs("chip");
  Ptr<DedoduvPortStatus> const port = chip->dedoduvPortStatusIs(DedoduvPortId(1));
  Ptr<DedoduvLedProcStatus> const ledProc = chip->dedoduvLedProcStatusIs(1);
  Ptr<DedoduvPortLedConfig> const led =
      new DedoduvPortLedConfig("led", DedoduvPortId(1), DedoduvPortId(1), DedoduvPortId(1));
  Ptr<MmuProfileStatus> const profile = new MmuProfileStatus("profile");
  auto const marks = Ptr(new ZezuduZeduded::MmuIngressWatermarkStatus("m", Lumo::IntfId("Ethernet1")));
  Ptr<Config> const config = configFactory("sys");
  join({status, led, profile, marks, config});
  U64 const s = id(*chip), p = id(*port), l = id(*ledProc), e = id(*led), f = id(*profile), m = id(*marks),
            c = id(*config);
  MmuProfileQStatus queue;
  queue.alphaIs(alpha2);
  queue.reservedCellsIs(258);
  // The collection finds a counter by a field of its own, here inErrors. Setting it writes the
  // value without a separate key, while the removal has to name the key. The expected U64(0) is a
  // field that this constructor is not given.
  Counter const counter(-1, inErrors, Quo::Counters::CounterIndex(7), 32, "errors");

  // 258 is 01 02 in bytes, so a wrong byte order would show. The first entry has the body 01 02 00
  // 05 with a length of 4, its removal 01 02 with a length of 2. An array has no removal: clearing
  // slot 9 writes a zero under the positive attribute.
  check({
      {"of numbers", [&] { chip->numPortsInFabricTrunkToPeerModIs(258, 5); },
       sized(s, 262, items(U16(258), U16(5)))},
      {"of numbers, removed", [&] { chip->numPortsInFabricTrunkToPeerModDel(258); },
       sized(s, -262, item(U16(258)))},
      {"of a counter", [&] { profile->numPortsInc(258, 5); }, sized(f, 258, items(U16(258), U16(5)))},
      {"by a value", [&] { port->activeSerdesIs(DedoduvSerdesId(3, 1), true); },
       open(p, 259, items(U8(3), U8(1), true))},
      {"by a value, removed", [&] { port->activeSerdesDel(DedoduvSerdesId(3, 1)); },
       open(p, -259, items(U8(3), U8(1)))},
      {"of values", [&] { profile->priorityGroupIs(3, queue); },
       open(f, 262, items(U8(3), U32(alpha2), U16(258)))},
      {"of values, removed", [&] { profile->priorityGroupDel(3); }, open(f, -262, item(U8(3)))},
      {"by a text", [&] { led->ledColorBitsIs("red", 5); }, open(e, 261, items("red", U32(5)))},
      {"by a text, removed", [&] { led->ledColorBitsDel("red"); }, open(e, -261, item("red"))},
      {"of texts by interface", [&] { chip->fabricIntfToPeerIntfIs(Lumo::IntfId("a"), Lumo::IntfId("b")); },
       open(s, 264, items("a", "b"))},
      {"by its own field", [&] { port->counterIs(counter); },
       open(p, 261, items(S32(-1), U32(inErrors), U64(0), U8(7), U8(32), "errors"))},
      {"by its own field, removed", [&] { port->counterDel(inErrors); }, open(p, -261, item(U32(inErrors)))},
      {"of the LEDs' bits", [&] { ledProc->bitstreamIs(DedoduvPortLedBits(5, 6)); },
       open(l, 260, items(U32(5), U32(6)))},
      {"of an array", [&] { marks->sharedCellsIs(9, 7); }, sized(m, 260, items(U8(9), U32(7)))},
      {"of an array, cleared", [&] { marks->sharedCellsDel(9); }, sized(m, 260, items(U8(9), U32(0)))},
      {"of an array, behind its end",
       [&] {
         // No setter is used here; the notification is given by hand for a slot that the array
         // lacks. The value comes out as zero, and the header's length is 1, the size of the slot,
         // although the body has 5 bytes. Hence the record is spelled out instead of made by
         // sized().
         U8 const slot = 200;
         log->adapter(*marks)->doNotification(260, &slot);
       },
       Record{m, 260, false, 1, 0, items(U8(200), U32(0))}},
      {"of texts", [&] { config->dedoduvPortGroupDefaultIs("group", "list"); },
       open(c, 271, item("group") + piece("list"))},
      {"of texts, empty", [&] { config->dedoduvPortGroupDefaultIs("group", ""); },
       open(c, 271, item("group") + piece(""))},
      {"of texts, removed", [&] { config->dedoduvPortGroupDefaultDel("group"); },
       open(c, -271, item("group"))},
  });
}

// A reference travels as the 64-bit id of the entity it leads to. Null is the id 0 for a single
// reference, but under a key it takes the element away and is written as a removal.
TEST_F(WrittenChange, OfAReference) {
  using namespace Hardware::Phy;
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  Ptr<DedoduvPortConfig> const port = chip->dedoduvPortConfigIs(DedoduvPortId(1), 2);
  Ptr<DedoduvPortLedConfig> const led =
      chip->dedoduvPortLedConfigIs("led", DedoduvPortId(1), DedoduvPortId(1), DedoduvPortId(1));
  Ptr<Fru::Gpo> const gpo = new Fru::Gpo("gpo");
  // The 3 is what the port files this entity under: the record that sets the reference has the id
  // alone, the removal names the 3. In the directory below the name "phy" plays the same part.
  Ptr<Wc40Config> const phy = new Wc40Config("phy", nullptr, "", "", 3);
  Ptr<Wc40ConfigPtrDir> const phys = new Wc40ConfigPtrDir("phys");
  // The entities referred to are joined beforehand, so they have ids already and each change comes
  // down to one record.
  join({chip, gpo, phy, phys});
  U64 const c = id(*chip), p = id(*port), l = id(*led), d = id(*phys);

  check({
      {"single", [&] { chip->ledResetIs(gpo); }, open(c, 271, item(id(*gpo)))},
      {"null", [&] { chip->ledResetIs(nullptr); }, open(c, 271, item(U64(0)))},
      {"under a key", [&] { led->ledColorGposIs("red", gpo); }, open(l, 264, items("red", id(*gpo)))},
      {"under a key, removed", [&] { led->ledColorGposIs("red", nullptr); }, open(l, -264, item("red"))},
      {"by lane", [&] { port->phyConfigIs(phy); }, open(p, 391, item(id(*phy)))},
      {"by lane, removed", [&] { port->phyConfigDel(3); }, open(p, -391, item(U8(3)))},
      {"by name", [&] { phys->phyConfigIs(phy); }, open(d, 258, item(id(*phy)))},
      {"by name, removed", [&] { phys->phyConfigDel("phy"); }, open(d, -258, item("phy"))},
  });
}

// A new child is written as its constructor's arguments in order, its key among them, and its new
// id last. A removal needs just the key, and a single child has none, so that body is empty with a
// stated length of 0.
TEST_F(WrittenChange, OfAChild) {
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  Ptr<DedoduvPortConfig> const port = chip->dedoduvPortConfigIs(DedoduvPortId(1), 2);
  Ptr<Environment::Temperature::TempSensorConfig> const sensor =
      new Environment::Temperature::TempSensorConfig("sensor");
  Ptr<Inventory::Dedoduv> const inventory = new Inventory::Dedoduv("chip");
  join({chip, sensor, inventory});
  U64 const c = id(*chip), p = id(*port), s = id(*sensor), i = id(*inventory);
  // Ids grow by 2. This must be read before the table is run, as each creation takes the next id
  // and removed children do not give theirs back. If the last entity has 8, next is 10, and the
  // eighth creation, the connection, gets 10 + 14 = 24.
  U64 const next = id(*log->entities().back()) + 2;
  SerdesSignalParams const signal(1, 2, 3);
  Inventory::PciAddress const address(1, 2, 3, 4);
  Inventory::PciId const pciId(5, 6);

  check({
      {"by a value", [&] { chip->dedoduvPortConfigIs(DedoduvPortId(5), 3); },
       created(c, 267, items(U16(5), U8(3), next))},
      {"by a value, removed", [&] { chip->dedoduvPortConfigDel(DedoduvPortId(5)); },
       open(c, -267, item(U16(5)))},
      {"by name",
       [&] { chip->dedoduvPortLedConfigIs("led", DedoduvPortId(1), DedoduvPortId(2), DedoduvPortId(3)); },
       created(c, 269, items("led", U16(1), U16(2), U16(3), next + 2))},
      {"by name, removed", [&] { chip->dedoduvPortLedConfigDel("led"); }, open(c, -269, item("led"))},
      {"named after its key", [&] { chip->dedoduvTempSensorConfigIs(Hardware::SensorId(7), sensor); },
       created(c, 274, items(U8(7), s, next + 4))},
      {"with a null reference", [&] { chip->dedoduvTempSensorConfigIs(Hardware::SensorId(8), nullptr); },
       created(c, 274, items(U8(8), U64(0), next + 6))},
      {"by an enumerator", [&] { port->portSerdesIs(portModeEt40G); },
       created(p, 261, items(U32(portModeEt40G), next + 8))},
      {"by an enumerator, removed", [&] { port->portSerdesDel(portModeEt40G); },
       open(p, -261, item(U32(portModeEt40G)))},
      {"by length", [&] { chip->serdesSignalParamsMapIs(Units::Meters(1), Units::Meters(2.5), signal); },
       created(c, 273, items(1.0, 2.5, U16(1), U16(2), U16(3), next + 10))},
      {"single", [&] { chip->hamIs("ham", 1, 2, "file", "device", "dir", address, pciId, true); },
       created(c, 260,
               items("ham", U32(1), U32(2), "file", "device", "dir", U16(1), U8(2), U8(3), U8(4), U16(5),
                     U16(6), true, next + 12))},
      {"single, removed", [&] { chip->hamDel(); }, sized(c, -260, "")},
      {"single without a name", [&] { inventory->connectionIs(5); },
       created(i, 388, items(U32(5), next + 14))},
  });
}

// As the change would be sent that an application has missed.
TEST_F(Written, WhatANotificationIsRepeatedFor) {
  Ptr<DedoduvPortLedConfig> const led =
      new DedoduvPortLedConfig("led", DedoduvPortId(1), DedoduvPortId(1), DedoduvPortId(1));
  led->ledColorBitsIs("red", 5);
  join({led});
  Record const red = open(2, 261, items("red", U32(5))), noGreen = open(2, -261, item("green"));
  String const redKey = "red", greenKey = "green";
  // The sign of the notification does not decide, the present state does. For -261 the key "red"
  // is still there, so its value is written once more; "green" is absent and gives a removal.
  // Attribute 265 gives its value, and for -265, 258 and the unknown 999 nothing comes.
  struct {
    S32 attribute;
    String const* key;
    Records records;
  } const cases[] = {
      {261, &redKey, {red}},        {-261, &redKey, {red}},
      {-261, &greenKey, {noGreen}}, {265, nullptr, {sized(2, 265, item(U32(0)))}},
      {-265, nullptr, {}},          {258, nullptr, {}},
      {999, nullptr, {}},
  };
  for (auto const& [attribute, key, records] : cases) {
    log->adapter(*led)->doNotification(attribute, key);
    EXPECT_EQ(all(), records) << attribute;
  }
}

// ---- Whole entities

// The names of its type and of what that derives from, its constructor's arguments, its id.
TEST_F(Written, AJoinedEntity) {
  Ptr<Entity> const tuning =
      new TomahawkSerdesParametersModed(portFiberModeEt25G, 1, 2, true, false, 3, 4, 5, 6, 7, 8);
  // The creation is written for entity 1, not for the new entity, whose id comes last in the body.
  // Here it is 2, the first that a log gives out.
  log->join(tuning);
  std::string const types = items(U8(2), "Hardware::Diradu::TomahawkSerdesParametersModed",
                                  "Hardware::Diradu::SerdesParametersModed");
  // The leading 2 counts the type names that follow; the entity below has one name and so a 1.
  // Only the front is compared because the entity's state comes behind it, and all() takes that
  // out too.
  EXPECT_EQ(all().front(), open(1, 0x88,
                                types + items(U32(portFiberModeEt25G), U8(1), U8(2), true, false, U16(3),
                                              U16(4), U16(5), U16(6), U16(7), U16(8), U64(2))));

  Ptr<Entity> const chip =
      new DedoduvPortLedConfig("led", DedoduvPortId(1), DedoduvPortId(2), DedoduvPortId(3));
  log->join(chip);
  EXPECT_EQ(all().front(), open(1, 0x88,
                                items(U8(1), "Hardware::Diradu::DedoduvPortLedConfig", "led", U16(1), U16(2),
                                      U16(3), U64(4))));
  log->leave(chip);
  EXPECT_EQ(all(), Records{open(1, -0x88, item(U64(4)))});
}

// Every attribute once, in the order of their ids; collections between two markers. Last, that this was all.
TEST_F(Written, TheStateOfAJoinedEntity) {
  Ptr<DedoduvPortStatus> const port = new DedoduvPortStatus(DedoduvPortId(7));
  // Lane 1 alone gets true, so that the elements can be told apart in the expected order 0, 2, 1.
  for (U8 lane : {0, 1, 2}) port->activeSerdesIs(DedoduvSerdesId(0, lane), lane == 1);
  port->mode40GConfiguredIs(true);
  log->join(port);
  Records state = all();
  // This is looked at before the list is cut, since the cut drops it.
  EXPECT_EQ(state.back(), open(2, 0x87, item(U32(1))));
  // Fifteen records are the creation, five for the first collection with its markers, two for each
  // of the two empty ones, and five single values. If fewer came, resize would fill up with blank
  // records and the comparison would fail.
  state.resize(15);  // further attributes may follow
  EXPECT_EQ(state, (Records{
                       open(1, 0x88, items(U8(1), "Hardware::Diradu::DedoduvPortStatus", U16(7), U64(2))),
                       marker(2, 259, kBegin),
                       open(2, 259, items(U8(0), U8(0), false)),
                       open(2, 259, items(U8(0), U8(2), false)),  // by the reversed bits of the hash
                       open(2, 259, items(U8(0), U8(1), true)),
                       marker(2, 259, kEnd),
                       marker(2, 260, kBegin),
                       marker(2, 260, kEnd),
                       marker(2, 261, kBegin),
                       marker(2, 261, kEnd),
                       sized(2, 262, item(false)),
                       sized(2, 263, item(true)),
                       sized(2, 264, item(false)),
                       sized(2, 265, item(false)),
                       open(2, 266, item(U32(0))),
                   }));
}

// The arguments of a constructor travel with the creation, also those that change later.
TEST_F(Written, TheStateOfALane) {
  Ptr<DedoduvPortConfig> const port = new DedoduvPortConfig(DedoduvPortId(7), 0);
  Ptr<DedoduvSerdesConfig> const lane =
      port->serdesConfigIs({3, 1}, 1, 2, true, false, 3, 4, 5, 6, 7, true, 8, 9, 10, 11);
  // The lane was made with 7 for this argument. The creation below is expected to have -5 in that
  // place: it is written from the present values and not from those once passed.
  lane->ppmAdjustIs(-5);
  log->join(port);
  Records const records = all();
  EXPECT_THAT(records, testing::Contains(
                           created(2, 386,
                                   items(U8(3), U8(1), U8(1), U8(2), true, false, U8(3), U16(4), U16(5),
                                         U16(6), S16(-5), true, U16(8), U16(9), U16(10), U16(11), U64(4)))));
  // Attributes of the lane itself, which has id 4. The list starts at 273, so ppmAdjust with its
  // id 267 is not sent a second time behind the creation.
  std::vector<S32> state;
  for (Record const& record : records)
    if (record.entity == 4) state.push_back(record.attribute);
  state.resize(15);
  EXPECT_THAT(
      state, testing::ElementsAre(273, 274, 275, 276, 277, 278, 279, 280, 281, 282, 283, 284, 285, 286, 287));
}

TEST_F(Written, AllOwnedEntitiesOnceMore) {
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  Ptr<DedoduvPortConfig> const port = chip->dedoduvPortConfigIs(DedoduvPortId(1), 2);
  chip->unitIs(5);
  join({chip});
  Record const portRecord = created(2, 267, items(U16(1), U8(2), id(*port)));
  // Writes the children again but not the plain values: unit is 5 and yet has no record. The
  // single child that is not set is written as its removal, so a peer drops one it may still hold.
  // The port keeps the id it had.
  log->adapter(*chip)->nyxInstantiateSerialize();
  EXPECT_EQ(all(), (Records{sized(2, -260, ""), portRecord}));

  NyxAttr const& ports = *chip->fwkType()->attribute("dedoduvPortConfig");
  DedoduvConfig::_fwkType()->childAttrLogIs(ports, port, &log->out());
  EXPECT_EQ(all(), Records{portRecord});
  // The chip is no child in this collection, so the call writes nothing.
  DedoduvConfig::_fwkType()->childAttrLogIs(ports, chip, &log->out());
  EXPECT_EQ(all(), Records{});
}

// ---- Long texts

// No record is longer than a message of 32768 bytes.
TEST_F(Written, LongTextsInPieces) {
  Ptr<Config> const config = configFactory("sys");
  join({config});
  std::string const text(70000, 'x');
  config->fruNameIs(text);
  // A piece shares its 32768 bytes with the size (4), the fields before the body (23), the flag
  // (1) and the last token (1), which leaves 32739 for the text. Two such pieces leave 70000 -
  // 65478 = 4522 for the last. Only that one has the flag set.
  EXPECT_EQ(all(), (Records{open(2, 260, piece(text.substr(0, 32739), false)),
                            open(2, 260, piece(text.substr(0, 32739), false)),
                            open(2, 260, piece(text.substr(0, 4522)))}));
  config->dedoduvPortGroupDefaultIs("key", text.substr(0, 40000));
  // Each piece repeats the key, so the peer can tell what it belongs to. "key" takes 4 + 3 bytes,
  // so 32739 - 7 = 32732 characters fit and 7268 remain.
  EXPECT_EQ(all(), (Records{open(2, 271, item("key") + piece(text.substr(0, 32732), false)),
                            open(2, 271, item("key") + piece(text.substr(0, 7268)))}));
}

TEST_F(Written, KeysUpToALimit) {
  Ptr<Config> const config = configFactory("sys");
  join({config});
  // One byte makes the difference. A key is not split as texts are: the longest one goes out whole
  // in one record, and an entry with a longer key is left out and reported.
  std::string const longest(49118, 'k'), longer = longest + 'k';
  config->dedoduvPortGroupDefaultIs(longest, "value");
  EXPECT_EQ(all(), Records{open(2, 271, item(longest) + piece("value"))});
  config->dedoduvPortGroupDefaultDel(longest);
  EXPECT_EQ(all(), Records{open(2, -271, item(longest))});

  EXPECT_EQ(unsent, 0);
  config->dedoduvPortGroupDefaultIs(longer, "value");
  EXPECT_EQ(unsent, 271);
  config->dedoduvPortGroupDefaultIs("key", "value");
  EXPECT_EQ(all(), Records{open(2, 271, item("key") + piece("value"))});
  log->adapter(*config)->doThis();
  Records const whole = all();
  // The three are the begin marker, the element "key" and the end marker. The entry with the long
  // key is still in the collection, but the transfer passes over it and goes on.
  EXPECT_EQ(std::count_if(whole.begin(), whole.end(), [](Record const& r) { return r.attribute == 271; }), 3);
  config->dedoduvPortGroupDefaultDel(longer);
  EXPECT_EQ(all(), Records{});
}

TEST_F(Written, NothingOfAReadOnlyEntity) {
  Ptr<Config> const config = configFactory("sys");
  join({config});
  // Sets the flag on an entity that has already been joined. From here on a change ends in the
  // callback, with the id of the attribute, instead of in the output.
  config->nyxNboAttrLogSaIs(StreamAdapter::readOnly, 1, &log->out(), nullptr);
  config->completeIs(true);
  EXPECT_EQ(unsent, 259);
  EXPECT_EQ(all(), Records{});
}

// Marks of before the flag and the whole state included.
TEST_F(Written, NothingOfAReadOnlyEntityLater) {
  log = new AttrLog(nullptr, {.isDeferred = true, .alwaysDefer = true});
  Ptr<Config> const config = configFactory("sys");
  join({config});
  // The change just leaves a mark, as this log defers everything. The flag is set afterwards, so
  // it has to be heeded when marks are written and not only when they are made.
  config->completeIs(true);
  StreamAdapter& adapter = *log->adapter(*config);
  // The other flags of the adapter are kept, here and when the flag is taken away again.
  adapter.flagsIs(adapter.flags() | StreamAdapter::readOnly);
  adapter.doThis();
  EXPECT_EQ(all(), Records{});
  adapter.flagsIs(adapter.flags() & ~StreamAdapter::readOnly);
  // What waited was held back, not dropped. Other records of the requested whole state may come
  // along, hence Contains.
  EXPECT_THAT(all(), testing::Contains(sized(2, 259, item(true))));
}

// A log that leaves everything to a pass writes texts and their removals at once.
TEST_F(Written, TextsThoughEverythingElseWaits) {
  log = new AttrLog(nullptr, {.isDeferred = true, .alwaysDefer = true});
  Ptr<Config> const config = configFactory("sys");
  join({config});
  config->completeIs(true);
  config->dedoduvPortGroupDefaultIs("key", "value");
  config->dedoduvPortGroupDefaultDel("key");
  // The output is read without a run(), which would let a pass write the waiting value of complete
  // as well. Text and removal both appear, in the order they were made; they do not cancel each
  // other.
  EXPECT_EQ(recordsIn(log->output()),
            (Records{open(2, 271, item("key") + piece("value")), open(2, -271, item("key"))}));
}

// The peer keeps one part only, and drops it before another text comes.
TEST_F(Written, ATextThatChangesWhileItIsSent) {
  Ptr<Config> const config = configFactory("sys");
  join({config});
  std::string const text(40000, 'x');
  // The first piece is on its way when the text changes. The remaining 40000 - 32739 = 7261
  // characters are not sent; the abort marker tells the peer to drop what it has before "short"
  // arrives.
  config->fruNameIs(text);
  config->cardTypeIs("waits");
  config->fruNameIs("short");
  EXPECT_EQ(all(), (Records{open(2, 260, piece(text.substr(0, 32739), false)), marker(2, 260, kAbort),
                            open(2, 260, piece("short")), open(2, 262, piece("waits"))}));
}

// ---- Passes

// However small the log, and whatever its owner thinks of the room that is left.
TEST(ASmallLog, GetsEverythingAcross) {
  // Says that there is room whatever the log holds, so the log has to end its passes by itself.
  struct Careless : AttrLog {
    using AttrLog::AttrLog;
    bool continueFlowOut() override { return true; }
  };
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  for (U16 id = 0; id < 50; ++id)
    chip->dedoduvPortConfigIs(DedoduvPortId(id), 0)->intfNameIs(std::string(300, 'x'));
  for (Ptr<AttrLog> const& log : {Ptr<AttrLog>(new AttrLog(nullptr, {.capacity = 1})),
                                  Ptr<AttrLog>(new Careless(nullptr, {.capacity = 1000}))}) {
    log->join(chip);
    std::size_t records = 0;
    while (log->run() || log->hasOutput()) {
      // The 50 names alone make about 50 * 329 = 16450 bytes of records. The bound shows that they
      // come in portions, even from the log that is told to go on.
      EXPECT_LT(log->output().size(), 3000u);
      records += recordsIn(log->output()).size();
      log->sent(log->output().size());
    }
    EXPECT_GT(records, 50u * 5);
  }
}

// However much changes meanwhile.
TEST(AFullLog, TakesWhatWaitsForItsTurn) {
  // Each call brings a new value, the text by turns of a and b, so that no change can be passed
  // over as equal to the last.
  std::function<void(Config&, int)> const changes[] = {
      [](Config& config, int n) { config.counterPollPeriodIs(n); },
      [](Config& config, int n) { config.fruNameIs(std::string(30000, 'a' + n % 2)); },
  };
  for (std::size_t const capacity : {1, 90000})
    for (auto const& change : changes) {
      TwoEnds ends({.capacity = capacity, .isDeferred = true});
      Ptr<Config> const config = configFactory("sys");
      Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
      chip->unitIs(7);
      ends.agent->join(config);
      // The config is across before the chip joins. From then on its changes compete with the
      // chip's first state, which has 30 rounds to get through.
      ends.drain();
      ends.agent->join(chip);
      for (int round = 0; round < 30; ++round) {
        for (int n = 0; n < 3000; ++n) change(*config, n);
        ends.agent->run();
        ends.driver->run();
      }
      ASSERT_TRUE(ends.copyOf(chip)) << capacity;
      EXPECT_EQ(ends.copyOf(chip)->unit(), 7) << capacity;
    }
}

TEST(AFullLog, GivesOthersTheirTurnWhileRootsComeAndGo) {
  TwoEnds ends({.capacity = 1});
  Ptr<Config> const config = configFactory("sys");
  ends.agent->join(config);
  ends.drain();
  config->counterPollPeriodIs(7);
  config->fruNameIs("later");
  Ptr<Fru::Gpo> gpo;
  for (int round = 0; round < 100; ++round) {
    // A new root joins in every round and the assignment lets go of the previous one. If joins
    // went before everything else, the two waiting values of config would not get their turn with
    // room for so little.
    ends.agent->join(gpo = new Fru::Gpo("gpo"));
    ends.agent->run();
    ends.driver->run();
  }
  EXPECT_EQ(ends.copyOf(config)->fruName(), "later");
}

struct OneRecord : AttrLog {
  using AttrLog::AttrLog;
  // Ends a pass after a single record, so that each resumption becomes a step a test can watch.
  bool continueFlowOut() override { return false; }
};

// Each goes on where the last one has stopped, also when somebody else calls for them.
TEST_F(Written, PassesThatStopAfterEachRecord) {
  log = new OneRecord(nullptr, {.isDeferred = true, .alwaysDefer = true});
  Ptr<DedoduvPortStatus> const port = new DedoduvPortStatus(DedoduvPortId(7));
  for (U8 lane : {0, 1, 2}) port->activeSerdesIs(DedoduvSerdesId(0, lane), true);
  join({port});
  StreamAdapter& adapter = *log->adapter(*port);
  // Asks for the whole state again; the first one went out with the join.
  adapter.doThis();
  AttributeId from = 0;
  std::vector<AttributeId> stops;
  // The returned id is where the next call has to go on, and 0 means that the pass is complete.
  // The same id may come several times, as a collection needs more than one step. The limit of 100
  // keeps a pass without progress from looping for good.
  do stops.push_back(from = adapter.handleAttrFlowOut(from));
  while (from && stops.size() < 100);
  EXPECT_THAT(stops, testing::ElementsAre(259, 259, 259, 261, 262, 263, 264, 265, 266, 0));
  EXPECT_FALSE(adapter.flowOut()->hasDirtyAttributes());
}

TEST_F(Written, PassesThatStopBehindAText) {
  log = new OneRecord(nullptr, {.isDeferred = true, .alwaysDefer = true});
  Ptr<Config> const config = configFactory("sys");
  join({config});
  // This text needs two pieces, so a pass also stops in the middle of an attribute. The change of
  // complete has a lower id, 259 against 260.
  config->fruNameIs(std::string(40000, 'x'));
  config->completeIs(true);
  StreamAdapter& adapter = *log->adapter(*config);
  for (AttributeId from = 0; (from = adapter.handleAttrFlowOut(from));) {
  }
  EXPECT_FALSE(adapter.flowOut()->hasDirtyAttributes());
}

// The peer would keep the old child, with all that it holds.
TEST_F(Written, AChildThatGoesAndIsMadeAgainWhileTheLogIsFull) {
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  chip->dedoduvPortConfigIs(DedoduvPortId(1), 2);
  join({chip});
  // Far more than the log takes at once, so the removal and the new creation below have to wait
  // behind it.
  chip->hwRevIs(std::string(300000, 'x'));
  log->run();
  // Key and arguments of the new child equal those of the old one. Comparing them with what the
  // peer has would show no difference, so the removal must go out on its own, before the creation
  // with the new id.
  chip->dedoduvPortConfigDel(DedoduvPortId(1));
  auto const port = chip->dedoduvPortConfigIs(DedoduvPortId(1), 2);
  Records children = all();
  std::erase_if(children, [](Record const& record) { return std::abs(record.attribute) != 267; });
  EXPECT_EQ(children,
            (Records{open(2, -267, item(U16(1))), created(2, 267, items(U16(1), U8(2), id(*port)))}));
}

// The same behind the place that a transfer of all children has come to.
TEST(ASmallLog, ReplacesAChildThatATransferHasPassed) {
  TwoEnds ends({.capacity = 1});  // one record at a time
  // The driver reads first, which gives the agent room to write.
  auto const step = [&] { ends.driver->run(), ends.agent->run(); };
  Ptr<DedoduvPortConfig> const port = new DedoduvPortConfig(DedoduvPortId(1), 0);
  auto const tune = [&](SerdesTuningMode mode, U32 postTap) {
    port->tomahawkTuningIs(mode, 0, 0, false, false, 0, 0, 0, postTap, 0, 0);
  };
  for (U32 mode = 1; mode <= 3; ++mode) tune(SerdesTuningMode(mode), 1);
  // The first in the order of iteration is the one a transfer passes first. The loop below waits
  // until it has arrived, while the others are still to come.
  SerdesTuningMode const first = (*port->tomahawkTuning().begin()).key;
  ends.agent->join(port);
  while (!ends.copyOf(port) || !ends.copyOf(port)->tomahawkTuning(first)) step();
  port->tomahawkTuningDel(first);
  while (ends.agent->adapter(*port)->flowOut()->walk) step();
  ends.driver->run();  // so that the log has room
  // Made anew once the walk is over, now with a postTap of 2. A peer that got no removal would
  // keep the old child and its 1.
  tune(first, 2);
  ends.drain();
  EXPECT_EQ(ends.copyOf(port)->tomahawkTuning(first)->postTap(), 2u);
}

TEST(ASmallLog, TransfersAllOfACollectionThatShrinks) {
  TwoEnds ends({.capacity = 1});
  Ptr<DedoduvLedProcStatus> const leds = new DedoduvLedProcStatus(1);
  for (U32 index = 0; index < 60; ++index) leds->bitstreamIs(DedoduvPortLedBits(index, 7));
  ends.agent->join(leds);
  while (!ends.copyOf(leds) || ends.copyOf(leds)->bitstream().count() < 40)
    ends.agent->run(), ends.driver->run();
  // Takes away what has arrived, while the transfer is still under way. The loop goes over the
  // copy, which does not change until the driver runs, so the deletions do not disturb it. Of 60
  // elements 40 go, and the 20 not yet sent must still come.
  for (auto const& [index, bits] : ends.copyOf(leds)->bitstream()) leds->bitstreamDel(index);
  ends.drain();
  EXPECT_EQ(ends.copyOf(leds)->bitstream().count(), 20u);
}

TEST_F(Written, WhatIsUnderWayBeginsAgainWhenItIsFreed) {
  log = new AttrLog(nullptr, {.capacity = 1});
  Ptr<DedoduvPortStatus> const port = new DedoduvPortStatus(DedoduvPortId(7));
  for (U8 lane : {0, 1, 2}) port->activeSerdesIs(DedoduvSerdesId(0, lane), true);
  log->join(port);
  auto const begins = [&](Records const& records) {
    return std::count(records.begin(), records.end(), marker(2, 259, kBegin));
  };
  // Two small passes bring the transfer under way, and their records are thrown away. Once its
  // state is freed it has to start over, so the begin marker of the collection turns up again in
  // what follows.
  for (int pass = 0; pass < 2; ++pass) {
    log->run();
    log->sent(log->output().size());
  }
  log->adapter(*port)->freeResyncState();
  EXPECT_EQ(begins(all()), 1);
}

// What changes before each pass does not keep the others from getting out.
TEST_F(Written, EverythingGetsItsTurn) {
  log = new AttrLog(nullptr, {.capacity = 1, .isDeferred = true, .alwaysDefer = true});
  auto const marks = Ptr(new ZezuduZeduded::MmuIngressWatermarkStatus("m", Lumo::IntfId("Ethernet1")));
  Ptr<DedoduvPortLedConfig> const led =
      new DedoduvPortLedConfig("led", DedoduvPortId(1), DedoduvPortId(1), DedoduvPortId(1));
  join({marks, led});
  for (U8 slot = 0; slot < 5; ++slot) marks->sharedCellsIs(slot, 9);
  for (char const* key : {"a", "b", "c"}) led->ledColorGposIs(key, nullptr), led->ledColorBitsIs(key, 9);
  std::set<std::string> bodies;
  // Slot 0 and key "a" get a new value before every pass and could use up the little room each
  // time. Within 40 passes the last slot and the last key must come through as well, with the 9
  // they were given at first.
  for (U32 n = 0; n < 40; ++n) {
    marks->sharedCellsIs(0, 100 + n);
    led->ledColorBitsIs("a", 100 + n);
    log->run();
    for (Record const& record : recordsIn(log->output())) bodies.insert(record.body);
    log->sent(log->output().size());
  }
  EXPECT_THAT(bodies, testing::IsSupersetOf({items(U8(4), U32(9)), items("c", U32(9))}));
}

}  // namespace
}  // namespace Nyx
