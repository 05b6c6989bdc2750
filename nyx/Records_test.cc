// What goes over the wire: the bytes of every kind of record, as a peer of any version reads them.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "hw/Torvane.h"
#include "inventory/InvDiradu.h"
#include "inventory/InvDpll.h"
#include "mmu/DiraduMmu.h"
#include "nyx/AttrLog.h"
#include "nyx/Reflection.h"
#include "nyx/fuzz/TreeText.h"
#include "phy/HwPhyDiradu.h"

namespace Nyx {
namespace {

using namespace Hardware::Diradu;
using Inventory::DiraduDir, Hardware::Phy::Wc40Config, Hardware::Phy::Wc40Status;

// A record in the terms of a peer, not in those of the code that writes it.
struct Record {
  // Entity 1 stands for the connection itself in these tests: joins and leaves travel as records
  // about it, with attribute 0x88 or -0x88.
  U64 entity;
  S32 attribute;  // negative for a removal
  bool isOpen;    // the header does not state the body's length
  // Stays 0 when isOpen is set. Otherwise it repeats the size of the body, so a removal without a
  // key is closed with length 0.
  U32 length;
  // 0 for a plain change, 0x97 for the creation of a child, and 0x100 to 0x102 for the markers
  // that have no body.
  U32 kind;
  std::string body;

  bool operator==(Record const&) const = default;
  friend void PrintTo(Record const& r, std::ostream* to) {
    *to << '{' << r.entity << ", " << r.attribute << ", " << r.isOpen << ", " << r.length << ", " << std::hex
        << r.kind << std::dec << "}";
    // The texts in the tests run to tens of thousands of bytes, so a failure shows the full size
    // but no more than the first 200 bytes.
    if (r.body.size() > 200) *to << ' ' << r.body.size() << " bytes:";
    // Going through U8 keeps bytes from 0x80 upwards from turning negative, and the plus sign
    // below makes each one print as a number and not as a character.
    for (U8 byte : r.body.substr(0, 200))
      *to << ' ' << std::hex << std::setw(2) << std::setfill('0') << +byte;
    *to << std::dec;
  }
};
using Records = std::vector<Record>;

// Numbers with their first byte first; texts behind their length.
template <class T>
std::string item(T value) {
  // Texts must be caught before the last branch, which shifts its argument as an integer. A double
  // is sent back through the function as its 64-bit pattern, so 0.1 takes eight bytes.
  if constexpr (std::is_convertible_v<T, std::string_view>) {
    return item(U32(std::string_view(value).size())).append(value);
  } else if constexpr (std::is_same_v<T, double>) {
    return item(std::bit_cast<U64>(value));
  } else {
    std::string bytes;
    // The shift is lowered before it is used, so the highest byte comes out first: for U16 0x1234
    // it goes 8, then 0, giving 12 34. Negative numbers are widened with their sign and then cut
    // to their own size, so S16(-2) becomes ff fe.
    for (int shift = 8 * sizeof value; shift;) bytes += char(U64(value) >> (shift -= 8));
    return bytes;
  }
}
// The types of the arguments decide the layout, which is why callers write U8(3) or U32(5): a bare
// 3 would take four bytes. The empty text at the end of the fold makes a call without arguments
// valid.
template <class... T>
std::string items(T const&... values) {
  return (item(values) + ... + "");
}

// Takes the bytes of a log apart.
Records recordsIn(std::string_view bytes) {
  // Consumes the bytes it reads, so the calls below have to stand in the order of the fields on
  // the wire. A value of fewer than eight bytes is not extended by its sign here.
  auto const number = [&](int size) {
    U64 value = 0;
    for (; size--; bytes.remove_prefix(1)) value = value << 8 | U8(bytes[0]);
    return value;
  };
  Records all;
  while (!bytes.empty()) {
    // The size does not count its own four bytes. The second variable is set after those have been
    // taken off, so it holds how many bytes lie behind this record.
    std::size_t const size = number(4), next = bytes.size() - size;
    Record r;
    r.entity = number(8);
    // Narrowing to 32 bits restores the sign: ff ff fe fa is read as -262.
    r.attribute = number(4);
    r.isOpen = number(1);
    r.length = number(4);
    r.kind = number(4);
    EXPECT_EQ(number(1), 0u) << "the header's last byte";
    EXPECT_EQ(number(1), 1u) << "the token before the body";
    // The body is what is left of this record without the one token that closes it. This works for
    // open records too, since the outer size is present in both forms. A body of 1 byte belongs to
    // a size of 25: 23 bytes up to the body, the byte itself and the token.
    r.body = bytes.substr(0, bytes.size() - next - 1);
    bytes.remove_prefix(r.body.size());
    EXPECT_EQ(number(1), 3u) << "the token behind the body";
    all.push_back(r);
  }
  return all;
}

// Plays the sending end. A test changes entities that have been joined to the log, then takes the
// log's output apart and compares it with records built by hand. Ids are handed out in steps of
// two, the first root getting 2.
struct Written : testing::Test {
  // Joins entities and lets their first state go.
  void join(std::initializer_list<Ptr<Entity>> roots) {
    for (Ptr<Entity> const& root : roots) log->join(root);
    // Reads and drops the initial state, so that what a test sees afterwards comes from its own
    // changes.
    all();
  }
  Records all() {
    // Long texts leave the log in pieces, so it is run until it has nothing more to do; after a
    // single run the output could still be incomplete.
    while (log->run()) {
    }
    // The records own copies of their bodies and are taken before the output is reported as sent.
    // That report is what makes the next call return new records alone.
    Records const records = recordsIn(log->output());
    log->sent(log->output().size());
    return records;
  }
  // Needs an entity the log already knows, so the tests call it after the join. Children of a
  // joined root have an id as well, without being joined themselves.
  U64 id(Entity const& entity) const { return log->adapter(entity)->entityId(); }

  // Holds the last attribute whose change the log could not write; 0 means that this has not
  // happened.
  AttributeId unsent = 0;
  Ptr<AttrLog> log =
      new AttrLog(nullptr, {.onUnsent = [this](Entity const&, AttributeId id) { unsent = id; }});
};

// ---- One change, one record

// The body's length stands in the header only for plain numbers of up to 32 bits, signed 32-bit ones
// excepted.
Record fixed(U64 entity, S32 attribute, std::string const& body) {
  // The stated length comes from the body itself, so an expectation cannot contradict itself: a
  // U16 gives 2.
  return {entity, attribute, false, U32(body.size()), 0, body};
}
// For bodies whose size the receiver has to find from the record's outer size, such as texts,
// enumerators, doubles and references.
Record open(U64 entity, S32 attribute, std::string const& body) {
  return {entity, attribute, true, 0, 0, body};
}
// The body holds the constructor's arguments, the key among them, and ends with the id of the new
// child. The entity and the attribute are those of the owner.
Record created(U64 entity, S32 attribute, std::string const& body) {
  return {entity, attribute, true, 0, 0x97, body};
}
// A text that is an attribute's value has no length in front of it, unlike one in a key or in an
// argument. One byte tells whether this is the last piece, and the text fills the rest of the
// record. An empty text is therefore the single byte 1.
std::string piece(std::string const& text, bool isLast = true) { return item(isLast) + text; }

// The record is built together with the list, before any change of that list is made. Ids that
// appear in it must be known or predicted at that point.
struct Change {
  char const* what;
  std::function<void()> make;
  Record record;
};

struct WrittenChange : Written {
  // The changes run in order on the same entities and build on each other: a removal needs the
  // entry before it to have set the element. Comparing with a list of one also shows that a change
  // brings no second record.
  void check(std::vector<Change> const& changes) {
    for (Change const& change : changes) {
      change.make();
      EXPECT_EQ(all(), Records{change.record}) << change.what;
    }
  }
};

// The name in each entry is the kind of value under test. Signed and small numbers show the width
// that is kept on the wire: S8(-2) is the byte fe, while S32(-2) takes four bytes and an open
// header.
TEST_F(WrittenChange, OfASingleValue) {
  using namespace Hardware::Phy;
  Ptr<Config> const config = configFactory("sys");
  Ptr<DedoduvSerdesConfig> const lane = config->dedoduvConfigIs("chip")->serdesConfigIs(
      DedoduvSerdesId(1, 2), 0, 0, false, false, 0, 1, 2, 3, -4, false, 0, 0, 0, 0);
  Ptr<Wc40Status> const wc40 = new Wc40Status("wc40", mdioClause22, nullptr, nullptr, 0);
  Ptr<TscfStatus> const tscf = new TscfStatus("tscf", mdioClause22, nullptr, nullptr, 0);
  Ptr<Inventory::Dedoduv> const chip = new Inventory::Dedoduv("chip");
  // The lane is not named here, as it comes along with the configuration that owns its chip.
  join({config, wc40, tscf, chip});
  U64 const c = id(*config), l = id(*lane), w = id(*wc40), t = id(*tscf), i = id(*chip);

  check({
      {"bool", [&] { config->completeIs(true); }, fixed(c, 259, item(true))},
      {"U8", [&] { tscf->br_pd_enIs(200); }, fixed(t, 537, item(U8(200)))},
      {"S8", [&] { tscf->rx_ppmIs(-2); }, fixed(t, 514, item(S8(-2)))},
      {"U16", [&] { chip->unitIs(0x1234); }, fixed(i, 517, item(U16(0x1234)))},
      {"S16", [&] { tscf->tx_ppmIs(-2); }, fixed(t, 531, item(S16(-2)))},
      {"U32 counter", [&] { wc40->resetCountInc(0x12345678); }, fixed(w, 272, item(U32(0x12345678)))},
      {"S32", [&] { wc40->pllRangeIs(-2); }, open(w, 522, item(S32(-2)))},
      {"double", [&] { config->counterPollPeriodIs(0.1); }, open(c, 266, item(0.1))},
      {"enumeration", [&] { lane->managedPhyIs(bcm84328); }, open(l, 277, item(U32(4)))},
      {"bounded number", [&] { wc40->pmaPmdRxFaultIs(U1(1)); }, open(w, 281, item(U8(1)))},
      {"platform's number", [&] { lane->txSignalLengthIs(Units::Meters(2.5)); }, open(l, 273, item(2.5))},
      {"value of fields", [&] { chip->addressIs(Inventory::PciAddress(1, 2, 3, 4)); },
       open(i, 386, items(U16(1), U8(2), U8(3), U8(4)))},
      {"text", [&] { config->fruNameIs("Linecard3"); }, open(c, 260, piece("Linecard3"))},
      {"empty text", [&] { config->fruNameIs(""); }, open(c, 260, piece(""))},
      {"constructor argument", [&] { lane->ppmAdjustIs(-5); }, fixed(l, 267, item(S16(-5)))},
  });
}

TEST_F(WrittenChange, ThroughAnAliasIsThatOfTheAttribute) {
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  Ptr<DedoduvFabricPortConfig> const port = chip->dedoduvFabricPortConfigIs(DedoduvPortId(1), 2);
  join({chip});
  // The view sets the attribute by its name and without the port's own type. The record must
  // nevertheless carry the id and the number that belong to the port.
  Ptr<GenericIf> const view = NyxType::genericIf(port.get(), false);
  AttributeId const modId = view->attributeId("modId");
  check({{"modId",
          [&] {
            view->attributeOp({modId, GenericIf::AttributeOp::set}, nullptr, new ValueView<U16>(7));
          },
          fixed(id(*port), 386, item(U16(7)))}});
}

// A change of an element sends the key and then the value; a removal sends the negative attribute
// and the key alone. For activeSerdes with the key (3, 1) and the value true that is 03 01 01, and
// 03 01 for the removal.
TEST_F(WrittenChange, OfAnElement) {
  using namespace ZezuduZeduded;
  Ptr<Status> const status = statusFactory("sys");
  Ptr<DedoduvStatus> const chip = status->dedoduvStatusIs("chip");
  Ptr<DedoduvPortStatus> const port = chip->dedoduvPortStatusIs(DedoduvPortId(1));
  Ptr<DedoduvLedProcStatus> const ledProc = chip->dedoduvLedProcStatusIs(1);
  Ptr<DedoduvPortLedConfig> const led =
      new DedoduvPortLedConfig("led", DedoduvPortId(1), DedoduvPortId(1), DedoduvPortId(1));
  Ptr<MmuProfileStatus> const profile = new MmuProfileStatus("profile");
  Ptr<MmuIngressWatermarkStatus> const marks = new MmuIngressWatermarkStatus("m", Lumo::IntfId("Ethernet1"));
  Ptr<Config> const config = configFactory("sys");
  join({status, led, profile, marks, config});
  U64 const s = id(*chip), p = id(*port), l = id(*ledProc), e = id(*led), f = id(*profile), m = id(*marks),
            c = id(*config);
  // The fields of this value follow the key without any length or separator: one byte for the key
  // 3, four for the enumerator, two for 258.
  MmuProfileQStatus queue;
  queue.alphaIs(alpha2);
  queue.reservedCellsIs(258);
  // The collection is keyed by a field of the element, so the key is not sent apart from the
  // value; the removal names inErrors alone. The count is no argument here and appears in the
  // record as the eight zero bytes behind the enumerator.
  Counter const counter(-1, inErrors, Quo::Counters::CounterIndex(7), 32, "errors");

  // Two near cases differ on the wire. Clearing an element of an array is sent as a change to 0,
  // because its place remains, whereas an element of a map is removed by its key. A text that is
  // set to empty is a change too, and not a removal.
  check({
      {"of numbers", [&] { chip->numPortsInFabricTrunkToPeerModIs(258, 5); },
       fixed(s, 262, items(U16(258), U16(5)))},
      {"of numbers, removed", [&] { chip->numPortsInFabricTrunkToPeerModDel(258); },
       fixed(s, -262, item(U16(258)))},
      {"of a counter", [&] { profile->numPortsInc(258, 5); }, fixed(f, 258, items(U16(258), U16(5)))},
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
      {"of an array", [&] { marks->sharedCellsIs(9, 7); }, fixed(m, 260, items(U8(9), U32(7)))},
      {"of an array, cleared", [&] { marks->sharedCellsDel(9); }, fixed(m, 260, items(U8(9), U32(0)))},
      {"of texts", [&] { config->dedoduvPortGroupDefaultIs("group", "list"); },
       open(c, 271, item("group") + piece("list"))},
      {"of texts, empty", [&] { config->dedoduvPortGroupDefaultIs("group", ""); },
       open(c, 271, item("group") + piece(""))},
      {"of texts, removed", [&] { config->dedoduvPortGroupDefaultDel("group"); },
       open(c, -271, item("group"))},
  });
}

// A reference travels as the id of the entity it points to, and null as the id 0. For a single
// reference null is an ordinary change, but under a key it removes the element, so the record has
// the negative attribute and no id.
TEST_F(WrittenChange, OfAReference) {
  using namespace Hardware::Phy;
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  Ptr<DedoduvPortConfig> const port = chip->dedoduvPortConfigIs(DedoduvPortId(1), 2);
  Ptr<DedoduvPortLedConfig> const led =
      chip->dedoduvPortLedConfigIs("led", DedoduvPortId(1), DedoduvPortId(1), DedoduvPortId(1));
  Ptr<Fru::Gpo> const gpo = new Fru::Gpo("gpo");
  // The last argument, 3, is the key under which the port keeps this entity. The change sends just
  // the id, since the receiver can take the key from the entity, and the removal sends the 3.
  Ptr<Wc40Config> const phy = new Wc40Config("phy", nullptr, "", "", 3);
  Ptr<Wc40ConfigPtrDir> const phys = new Wc40ConfigPtrDir("phys");
  // The targets of the references are joined as well, because the expected records need their ids.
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

// Making a child of a joined entity gives one record, with its constructor's arguments and its id;
// the attributes left at their initial values do not follow. This differs from a join, which sends
// the whole state.
TEST_F(WrittenChange, OfAChild) {
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  Ptr<DedoduvPortConfig> const port = chip->dedoduvPortConfigIs(DedoduvPortId(1), 2);
  Ptr<Environment::Temperature::TempSensorConfig> const sensor =
      new Environment::Temperature::TempSensorConfig("sensor");
  Ptr<Inventory::Dedoduv> const inventory = new Inventory::Dedoduv("chip");
  join({chip, sensor, inventory});
  U64 const c = id(*chip), p = id(*port), s = id(*sensor), i = id(*inventory);
  // Asking for an id uses it up, so the first child gets the one after it. Each creation below
  // takes another step of 2, from next up to next + 14; an entry inserted in the middle shifts
  // those behind it.
  U64 const next = log->newEntityId() + 2;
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
      {"single, removed", [&] { chip->hamDel(); }, fixed(c, -260, "")},
      {"single without a name", [&] { inventory->connectionIs(5); },
       created(i, 388, items(U32(5), next + 14))},
  });
}

// As the change would be sent that an application has missed.
TEST_F(Written, WhatANotificationIsRepeatedFor) {
  Ptr<DedoduvPortLedConfig> const led =
      new DedoduvPortLedConfig("led", DedoduvPortId(1), DedoduvPortId(1), DedoduvPortId(1));
  // Set before the join, so its record belongs to the initial state and is dropped there.
  led->ledColorBitsIs("red", 5);
  join({led});
  Record const red = open(2, 261, items("red", U32(5))), noGreen = open(2, -261, item("green"));
  String const redKey = "red", greenKey = "green";
  // What is sent follows the present state, not the sign of the notification: -261 for the key red
  // still sends the value 5, as the element is there, and -261 for green sends a removal. A
  // removal of the single value 265, the attribute 258 and the unknown 999 send nothing.
  struct {
    S32 attribute;
    String const* key;
    Records records;
  } const cases[] = {
      {261, &redKey, {red}},        {-261, &redKey, {red}},
      {-261, &greenKey, {noGreen}}, {265, nullptr, {fixed(2, 265, item(U32(0)))}},
      {-265, nullptr, {}},          {258, nullptr, {}},
      {999, nullptr, {}},
  };
  for (auto const& [attribute, key, records] : cases) {
    // The call changes nothing in the entity; it makes the adapter write the attribute as it
    // stands now.
    log->adapter(*led)->doNotification(attribute, key);
    EXPECT_EQ(all(), records) << attribute;
  }
}

// ---- Whole entities

// The names of its type and of what that derives from, its constructor's arguments, its id.
TEST_F(Written, AJoinedEntity) {
  // This type derives from another, so the record starts with the count 2 and two names, the most
  // derived one first. The whole join is this one record.
  Ptr<Entity> const tuning =
      new TomahawkSerdesParametersModed(portFiberModeEt25G, 1, 2, true, false, 3, 4, 5, 6, 7, 8);
  log->join(tuning);
  std::string const types = items(U8(2), "Hardware::Diradu::TomahawkSerdesParametersModed",
                                  "Hardware::Diradu::SerdesParametersModed");
  EXPECT_EQ(all(), (Records{open(1, 0x88,
                                 types + items(U32(portFiberModeEt25G), U8(1), U8(2), true, false, U16(3),
                                               U16(4), U16(5), U16(6), U16(7), U16(8), U64(2)))}));

  Ptr<Entity> const chip =
      new DedoduvPortLedConfig("led", DedoduvPortId(1), DedoduvPortId(2), DedoduvPortId(3));
  log->join(chip);
  // The second root gets the id 4. Only the first record is compared, because the state of the
  // entity follows it.
  EXPECT_EQ(all().front(), open(1, 0x88,
                                items(U8(1), "Hardware::Diradu::DedoduvPortLedConfig", "led", U16(1), U16(2),
                                      U16(3), U64(4))));
  // Leaving sends the id alone, again about entity 1.
  log->leave(chip);
  EXPECT_EQ(all(), Records{open(1, -0x88, item(U64(4)))});
}

// Markers have an open header and an empty body, so the kind is all that tells them apart.
Record marker(U64 entity, S32 attribute, U32 kind) { return {entity, attribute, true, 0, kind, ""}; }
constexpr U32 kBegin = 0x100, kAbort = 0x101, kEnd = 0x102;

// Every attribute once, in the order of their ids; collections between two markers.
TEST_F(Written, TheStateOfAJoinedEntity) {
  Ptr<DedoduvPortStatus> const port = new DedoduvPortStatus(DedoduvPortId(7));
  // An element with the value false is still an element, so all three must be sent. With two bits
  // reversed, 1 turns into 2 and 2 into 1, which puts lane 2 before lane 1 below.
  for (U8 lane : {0, 1, 2}) port->activeSerdesIs(DedoduvSerdesId(0, lane), lane == 1);
  port->mode40GConfiguredIs(true);
  // Empty collections send their two markers as well, which lets the peer drop elements it may
  // still have. The number 7 stands in the creation and is not repeated as an attribute.
  log->join(port);
  EXPECT_EQ(all(), (Records{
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
                       fixed(2, 262, item(false)),
                       fixed(2, 263, item(true)),
                       fixed(2, 264, item(false)),
                       fixed(2, 265, item(false)),
                       open(2, 266, item(U32(0))),
                   }));
}

// The arguments of a constructor travel with the creation, also those that change later.
TEST_F(Written, TheStateOfALane) {
  Ptr<DedoduvPortConfig> const port = new DedoduvPortConfig(DedoduvPortId(7), 0);
  Ptr<DedoduvSerdesConfig> const lane =
      port->serdesConfigIs({3, 1}, 1, 2, true, false, 3, 4, 5, 6, 7, true, 8, 9, 10, 11);
  // The lane was made with 7 at this place. The creation has to carry the current -5, since the
  // argument is not sent again with the state.
  lane->ppmAdjustIs(-5);
  log->join(port);
  Records const records = all();
  // The port is entity 2 and the lane entity 4, the next id. The record of the creation is about
  // the port.
  EXPECT_THAT(records, testing::Contains(
                           created(2, 386,
                                   items(U8(3), U8(1), U8(1), U8(2), true, false, U8(3), U16(4), U16(5),
                                         U16(6), S16(-5), true, U16(8), U16(9), U16(10), U16(11), U64(4)))));
  // Collects what is sent about the lane itself. The numbers begin at 273, so none of the
  // constructor's arguments comes twice.
  std::vector<S32> state;
  for (Record const& record : records)
    if (record.entity == 4) state.push_back(record.attribute);
  EXPECT_THAT(
      state, testing::ElementsAre(273, 274, 275, 276, 277, 278, 279, 280, 281, 282, 283, 284, 285, 286, 287));
}

TEST_F(Written, AllOwnedEntitiesOnceMore) {
  Ptr<DedoduvConfig> const chip = new DedoduvConfig("chip");
  Ptr<DedoduvPortConfig> const port = chip->dedoduvPortConfigIs(DedoduvPortId(1), 2);
  // A plain value that must not show up below: writing the owned entities again leaves the
  // attributes of the owner out.
  chip->unitIs(5);
  join({chip});
  Record const portRecord = created(2, 267, items(U16(1), U8(2), id(*port)));
  // Writes the children with the ids they already have. The single child that the chip lacks is
  // written as a removal with an empty body, so a peer that still has one drops it.
  log->adapter(*chip)->nyxInstantiateSerialize();
  EXPECT_EQ(all(), (Records{fixed(2, -260, ""), portRecord}));

  NyxAttr const& ports = *chip->fwkType()->attribute("dedoduvPortConfig");
  // Writes one given child of one attribute, in the same form as its first creation.
  DedoduvConfig::_fwkType()->childAttrLogIs(ports, port, &log->out());
  EXPECT_EQ(all(), Records{portRecord});
  // The chip is not one of its own ports, so there is nothing to write.
  DedoduvConfig::_fwkType()->childAttrLogIs(ports, chip, &log->out());
  EXPECT_EQ(all(), Records{});
}

// ---- Long texts

// No record is longer than a message of 32768 bytes.
TEST_F(Written, LongTextsInPieces) {
  Ptr<Config> const config = configFactory("sys");
  join({config});
  // A record with a piece of text needs 29 bytes beside it: 4 for the size, 23 up to the body, 1
  // for the mark of the last piece and 1 for the closing token. That leaves 32768 - 29 = 32739
  // bytes for each piece, and 70000 - 2 * 32739 = 4522 for the last.
  std::string const text(70000, 'x');
  config->fruNameIs(text);
  EXPECT_EQ(all(), (Records{open(2, 260, piece(text.substr(0, 32739), false)),
                            open(2, 260, piece(text.substr(0, 32739), false)),
                            open(2, 260, piece(text.substr(0, 4522)))}));
  // Each piece repeats the key, which takes 4 + 3 bytes here. The first piece thus holds 32739 - 7
  // = 32732 bytes and the second the remaining 7268.
  config->dedoduvPortGroupDefaultIs("key", text.substr(0, 40000));
  EXPECT_EQ(all(), (Records{open(2, 271, item("key") + piece(text.substr(0, 32732), false)),
                            open(2, 271, item("key") + piece(text.substr(0, 7268)))}));
}

TEST_F(Written, KeysUpToALimit) {
  Ptr<Config> const config = configFactory("sys");
  join({config});
  // A key is not divided into pieces, so its length has a limit. These two lie on either side of
  // it, one byte apart.
  std::string const longest(49118, 'k'), longer = longest + 'k';
  config->dedoduvPortGroupDefaultIs(longest, "value");
  EXPECT_EQ(all(), Records{open(2, 271, item(longest) + piece("value"))});
  config->dedoduvPortGroupDefaultDel(longest);
  EXPECT_EQ(all(), Records{open(2, -271, item(longest))});

  // The key at the limit has been sent without a report. The next change is one byte over it: it
  // is left out and reported, and the log goes on with the change after that.
  EXPECT_EQ(unsent, 0);
  config->dedoduvPortGroupDefaultIs(longer, "value");
  EXPECT_EQ(unsent, 271);
  config->dedoduvPortGroupDefaultIs("key", "value");
  EXPECT_EQ(all(), Records{open(2, 271, item("key") + piece("value"))});
  // Writes the whole state again. The map now holds the long key and the short one, but the count
  // is 3: the two markers and the short element, as the long one is left out here too.
  log->adapter(*config)->doThis();
  Records const whole = all();
  EXPECT_EQ(std::count_if(whole.begin(), whole.end(), [](Record const& r) { return r.attribute == 271; }), 3);
  // The peer has not been told of this element, so its removal is not sent either.
  config->dedoduvPortGroupDefaultDel(longer);
  EXPECT_EQ(all(), Records{});
}

TEST_F(Written, NothingOfAReadOnlyEntity) {
  Ptr<Config> const config = configFactory("sys");
  join({config});
  // From here on the adapter of the joined entity is read-only. A change still takes place in the
  // entity but is reported as unsent instead of being written.
  config->nyxNboAttrLogSaIs(StreamAdapter::readOnly, 1, &log->out(), nullptr);
  config->completeIs(true);
  EXPECT_EQ(unsent, 259);
  EXPECT_EQ(all(), Records{});
}

// The peer keeps one part only, and drops it before another text comes.
TEST_F(Written, ATextThatChangesWhileItIsSent) {
  Ptr<Config> const config = configFactory("sys");
  join({config});
  std::string const text(40000, 'x');
  // The first 32739 bytes are written and the other 7261 wait for a later run. The change of the
  // card's type has to wait behind them.
  config->fruNameIs(text);
  config->cardTypeIs("waits");
  // Replaces the text of which one piece is already out. The rest is not sent; an abort marker
  // makes the peer forget the piece, and the new text follows at once, ahead of the card's type
  // although that was changed earlier.
  config->fruNameIs("short");
  EXPECT_EQ(all(), (Records{open(2, 260, piece(text.substr(0, 32739), false)), marker(2, 260, kAbort),
                            open(2, 260, piece("short")), open(2, 262, piece("waits"))}));
}

// ---- Receiving

std::string bytesOf(Record const& r) {
  // The counterpart of recordsIn. The fixed bytes 0, 1 and 3 are the last one of the header and
  // the tokens around the body, and the size in front does not include itself.
  std::string const rest =
      items(r.entity, r.attribute, r.isOpen, r.length, r.kind, U8(0), U8(1)) + r.body + item(U8(3));
  return item(U32(rest.size())) + rest;
}

// A peer has joined a configuration with a chip. What it names by its own ids is even, what this end has made
// is odd.
struct Received : testing::Test {
  // These are the peer's names. This end looks the same entities up under the next odd number, so
  // the chip is entity 5 in the log and in what it writes.
  static constexpr U64 kConfig = 2, kChip = 4, kPort = 6, kPhy = 8, kGpo = 10;

  Received() {
    // Owners come before what they own, because a creation refers to its owner by id. The phy and
    // the output are roots of their own that the tests refer to later.
    for (Record const& record : {
             joined("Hardware::Diradu::Config", items("sys", kConfig)),
             created(kConfig, 258, items("chip", kChip)),
             created(kChip, 267, items(U16(1), U8(2), kPort)),
             joined("Hardware::Phy::Wc40Config", items("phy", U64(0), "", "", U8(3), kPhy)),
             joined("Fru::Gpo", items("gpo", kGpo)),
         })
      EXPECT_EQ(refusalOf(record), "") << testing::PrintToString(record);
    config = arrivals->entity<Config>("sys");
    chip = config->dedoduvConfig("chip");
    port = chip->dedoduvPortConfig(DedoduvPortId(1));
  }
  // Writes a single type name, without any base. The arguments must end with the id of the new
  // root.
  static Record joined(char const* type, std::string const& arguments) {
    return open(1, 0x88, items(U8(1), type) + arguments);
  }

  // What is wrong with a record. One that is refused changes nothing, and the next one is applied.
  std::string refusalOf(Record const& record) {
    // The whole tree is compared as text, so a record that is refused halfway through must not
    // leave a trace anywhere in it.
    std::string const before = treeText(arrivals->entities());
    refusal.clear();
    log->received(bytesOf(record));
    log->run();
    if (refusal.empty()) return "";
    EXPECT_EQ(treeText(arrivals->entities()), before) << testing::PrintToString(record);
    // Empties the member as well, so that the check after the next record does not see the old
    // message.
    std::string const result = std::exchange(refusal, "");
    // The opposite of the present value, so that the second record has a visible effect. Each
    // refusal therefore flips this attribute of the configuration.
    bool const complete = !config->complete();
    log->received(bytesOf(fixed(kConfig, 259, item(complete))));
    log->run();
    EXPECT_EQ(refusal, "");
    EXPECT_EQ(config->complete(), complete);
    return result;
  }
  void apply(std::initializer_list<Record> records) {
    for (Record const& record : records) EXPECT_EQ(refusalOf(record), "") << testing::PrintToString(record);
  }
  // What this end has written since the last call.
  Records answers() {
    // Does not run the log first, unlike the sending fixture: it shows what has been written while
    // records were received.
    Records const records = recordsIn(log->output());
    log->sent(log->output().size());
    return records;
  }

  std::string refusal;
  Ptr<Dir> arrivals = new Dir("driver");
  // The callback stores the message in the member above. The entities that arrive are put into the
  // directory, which outlives the log when a test replaces it.
  Ptr<AttrLog> log = new AttrLog(
      arrivals, {.peerName = "agent", .onRefused = [this](std::exception const& e) { refusal = e.what(); }});
  Ptr<Config> config;
  Ptr<DedoduvConfig> chip;
  Ptr<DedoduvPortConfig> port;
};

TEST_F(Received, WhatIsRefused) {
  std::string const wrongType = "Entity is the wrong type", tooShort = "a record ends within an item";
  // The records fail at different stages: while an item is read, as with four bytes for a double,
  // when an id or a type is looked up, or when the entity itself rejects the value. The port's id
  // is used to end a root although it belongs to a child, which is no root.
  struct {
    char const* what;
    Record record;
    std::string refusal;
  } const cases[] = {
      {"a number out of bounds", open(kChip, 266, item(U8(129))),
       "FapId::value < FapId::min or > FapId::null not allowed"},
      {"a reference to another type", open(kChip, 271, item(kPhy)), wrongType},
      {"an element of another type", open(kPort, 391, item(kGpo)), wrongType},
      {"a null element", open(kPort, 391, item(U64(0))),
       "null _phyConfig parameter to mutator for Hardware::Diradu::DedoduvPortConfig::phyConfig not "
       "allowed\""},
      {"a value that is cut", open(kConfig, 266, "half"), tooShort},
      {"a text that is longer than its record", created(kConfig, 258, items(U32(9), "x")), tooShort},
      {"a child without an id", created(kConfig, 258, item("chip2")), tooShort},
      {"a child with the id of another", created(kConfig, 258, items("chip2", kPort)),
       "a new entity with the id of another"},
      {"a child with an id of this end", created(kConfig, 258, items("chip2", U64(101))),
       "a new entity with the id of another"},
      {"an unknown enumerator in a removal", open(kPort, -261, item(U32(99))), "DedoduvPortMode"},
      {"an unknown enumerator in a root's arguments",
       joined("Hardware::Diradu::DedoduvPortSerdes", items(U32(99), U64(20))), "DedoduvPortMode"},
      {"a root of an unknown type", joined("Hardware::Diradu::Nothing", items("x", U64(20))),
       "an entity of an unknown type"},
      {"a root of a type that is no entity", joined("Hardware::Diradu::Counter", items("x", U64(20))),
       "an entity of an unknown type"},
      {"a root with the id of another", joined("Hardware::Diradu::Config", items("sys", kPort)),
       "a new entity with the id of another"},
      {"the end of a root that is none", open(1, -0x88, item(kPort)), "no root has gone"},
      {"a record about nothing", fixed(0, 259, item(true)), "an unknown record of the connection"},
      {"an unknown record of the connection", fixed(1, 259, item(true)),
       "an unknown record of the connection"},
      {"an unknown synchronisation mode", open(kConfig, 0x87, item(U32(3))), "SyncMode"},
  };
  // The expected text hides the member of the same name inside the loop; refusalOf still works
  // with the member.
  for (auto const& [what, record, refusal] : cases) EXPECT_EQ(refusalOf(record), refusal) << what;
  // Neither a refusal nor an applied record is written back to the peer.
  EXPECT_EQ(answers(), Records{});
}

TEST_F(Received, NumbersUpToTheirBounds) {
  constexpr U64 kStatus = 20, kPortStatus = 22;
  apply({joined("Hardware::Diradu::DedoduvStatus", items("status", kStatus)),
         created(kStatus, 258, items(U16(1), kPortStatus))});
  // Each case sends the highest number that is accepted and then the one above it, for example 128
  // and 129. The numbers stand once as a single value, once as a value in a map and once as a
  // field of a larger value.
  struct {
    char const* bounds;
    std::function<Record(int)> record;
    int last;
  } const cases[] = {
      {"FapId::value < FapId::min or > FapId::null", [](int n) { return open(kChip, 266, item(U8(n))); },
       128},
      {"ModId::value < ModId::min or > ModId::null",
       [](int n) { return open(kStatus, 263, items("Fabric1", U16(n))); }, 64},
      {"CounterIndex::value < CounterIndex::min or > CounterIndex::max",
       [](int n) { return open(kPortStatus, 261, items(S32(0), U32(inErrors), U64(5), U8(n), U8(40), "")); },
       202},
  };
  for (auto const& [bounds, record, last] : cases) {
    apply({record(last)});
    EXPECT_EQ(refusalOf(record(last + 1)), bounds + std::string(" not allowed"));
  }
  Ptr<DedoduvStatus> const status = arrivals->entity<DedoduvStatus>("status");
  // The refused number has not replaced or added an element, and the index below is still 202, not
  // 203.
  EXPECT_EQ(status->fabricIntfToPeerModId().count(), 1u);
  EXPECT_EQ(status->dedoduvPortStatus(DedoduvPortId(1))->counter(inErrors).kreelIndex().value(), 202);
}

TEST_F(Received, NothingOnceAReactorHasHungUp) {
  // Refers to the test's own pointer to the log, so that the reactor can let the log go while that
  // log is applying a record.
  struct HangUp : Config::Notifiee {
    explicit HangUp(Ptr<AttrLog>& log) : log(log) {}
    void onComplete() override { log = nullptr; }
    Ptr<AttrLog>& log;
  };
  Ptr<HangUp> const reactor = new HangUp(log);
  reactor->notifierIs(config);
  reactor->isRegisteredNotifieeIs(true);
  // Both records are handed over before the run, so the second is already waiting when the first
  // one triggers the reactor. It must be dropped and not applied.
  log->received(bytesOf(fixed(kConfig, 259, item(true))) + bytesOf(fixed(kConfig, 261, item(true))));
  log->run();
  EXPECT_FALSE(log);
  EXPECT_TRUE(config->complete());
  EXPECT_FALSE(config->swappable());
}

TEST_F(Received, NothingForWhatHasGone) {
  // The entity's last value arrives after its end. That is passed over without a refusal, whereas
  // the entity 0 below is refused with the same attribute and value.
  std::string const value = item(true);
  apply({joined("Hardware::Diradu::MountState", items("mount", U64(20))), fixed(20, 258, value),
         open(1, -0x88, item(U64(20))), fixed(20, 258, value)});
  EXPECT_EQ(refusalOf(fixed(0, 258, value)), "an unknown record of the connection");
}

TEST_F(Received, NothingByWhoMayNotWrite) {
  // This test does not use refusalOf, whose second record writes to the same configuration and
  // would be refused as well while the flag is set.
  StreamAdapter& adapter = *log->adapter(*config);
  U32 const flags = adapter.flags();
  struct {
    U32 flag;
    std::string refusal;
  } const cases[] = {
      {StreamAdapter::readOnlyProxy, "write-update from readonly proxy: 'sys' peerName: agent"},
      {StreamAdapter::reactorActive, "entity reactor is already active"},
  };
  std::string const before = treeText(arrivals->entities());
  // The end marker is included because it can change things without carrying a value: applied to
  // the collection of chips, it would remove the chip that no transfer has brought.
  for (auto const& [flag, text] : cases)
    for (Record const& record : {fixed(kConfig, 259, item(true)), marker(kConfig, 258, kEnd)}) {
      // Starts from the flags at the beginning, so that one of the two cases is active at a time.
      adapter.flagsIs(flags | flag);
      log->received(bytesOf(record));
      log->run();
      EXPECT_EQ(refusal, text);
      EXPECT_EQ(treeText(arrivals->entities()), before);
      refusal.clear();
    }
}

// The peer may be newer than this end.
TEST_F(Received, EnumeratorsThatAreUnknownHere) {
  // An unknown number is accepted as the value of an attribute and as the key of a new child. It
  // is kept as it is and counted, once for each record here.
  apply({open(kChip, 258, item(U32(99))), created(kPort, 261, items(U32(98), U64(20)))});
  EXPECT_EQ(chip->model(), 99u);
  EXPECT_TRUE(port->portSerdes(DedoduvPortMode(98)));
  EXPECT_EQ(log->unknownEnums(), 2u);

  apply({joined("ZezuduZeduded::MmuQueueStatus", items("queue", U64(22))),
         joined("ZezuduZeduded::MmuProfileStatus", items("profile", U64(24))),
         open(22, 258, items("Ethernet1", U32(97)))});
  EXPECT_EQ(
      arrivals->entity<ZezuduZeduded::MmuQueueStatus>("queue")->programmedAlpha(Lumo::IntfId("Ethernet1")),
      97u);
  EXPECT_EQ(log->unknownEnums(), 3u);
  // Inside a value of several fields the unknown number is refused, as it also is in a removal and
  // in a root's arguments.
  EXPECT_EQ(refusalOf(open(24, 262, items(U8(1), U32(97), U16(0)))), "DiraduMmuAlpha");  // within a value
}

// An envelope names several attributes, of which the first that owns entities counts.
TEST_F(Received, Envelopes) {
  // The body starts with two offsets, counted from its own beginning. The ids follow at offset 4,
  // so one id ends at 8 and two end at 12. The other offset tells where the arguments end, and 0
  // leaves that open.
  auto const envelope = [](U16 idsEnd, U16 argumentsEnd, std::string const& ids, std::string const& rest) {
    return open(kChip, 0x90, items(idsEnd, argumentsEnd) + ids + rest);
  };
  S32 const ports = 267, unit = 263, unknown = 9999;
  std::string const word = item(U32(0)), one = item(ports), two = items(unknown, ports);

  // The first id is unknown here and is passed over, so the second decides. Without an end of the
  // arguments, the child's id is read directly behind those this end knows.
  apply({envelope(12, 0, two, word + items(U16(5), U8(3), U64(20)))});
  ASSERT_TRUE(chip->dedoduvPortConfig(DedoduvPortId(5)));
  EXPECT_EQ(chip->dedoduvPortConfig(DedoduvPortId(5))->warpCore(), 3);
  // The ids end at 8, the word at 12 and the two known arguments at 15. The five further bytes
  // bring the end to 20, and the child's id is read from there, so arguments that this end does
  // not know are skipped.
  apply({envelope(8, 20, one, word + items(U16(6), U8(3)) + "newer" + item(U64(22)))});
  ASSERT_TRUE(chip->dedoduvPortConfig(DedoduvPortId(6)));
  EXPECT_EQ(log->entity(23), chip->dedoduvPortConfig(DedoduvPortId(6)).get());
  // A removal has no word between the ids and the key. The first id owns no entities, so the
  // negative second one counts.
  apply({open(kChip, -0x90, items(U16(12), U16(0), unit, -ports, U16(5)))});
  EXPECT_FALSE(chip->dedoduvPortConfig(DedoduvPortId(5)));

  std::string const before = treeText(arrivals->entities());
  // Envelopes in which no id owns entities are passed over without a refusal. The second holds the
  // lowest 32-bit number, which has no positive counterpart, so code that turns the sign of an id
  // must cope with it.
  apply({envelope(8, 0, item(unit), word), envelope(8, 0, item(S32(-0x80000000ll)), word)});
  EXPECT_EQ(treeText(arrivals->entities()), before);

  // The record has 23 bytes and its key lies at 12 and 13. An end of 13 cuts that key in half, 7
  // leaves three bytes for an id, and 200 lies outside. The test asks for some refusal, not for a
  // certain message.
  struct {
    char const* what;
    U16 idsEnd, argumentsEnd;
  } const lies[] = {
      {"no room for the lengths", 2, 0},
      {"an id that is cut", 7, 0},
      {"ids beyond the record", 200, 0},
      {"arguments that end before the ids", 8, 6},
      {"arguments that end before the key does", 8, 13},
      {"arguments beyond the record", 8, 200},
  };
  for (auto const& [what, idsEnd, argumentsEnd] : lies) {
    Record const record = envelope(idsEnd, argumentsEnd, one, word + items(U16(7), U8(3), U64(24)));
    EXPECT_NE(refusalOf(record), "") << what;
  }
}

// ---- Texts in pieces

TEST_F(Received, TextsInPieces) {
  auto const text = [](char const* part, bool isLast) { return open(kConfig, 260, piece(part, isLast)); };
  auto const entry = [](char const* key, char const* part, bool isLast) {
    return open(kConfig, 271, item(key) + piece(part, isLast));
  };
  // A piece of another attribute in between does not disturb the text. The attribute keeps its old
  // value until the last piece is there, so no reactor sees half a text.
  apply({text("one ", false), open(kConfig, 262, piece("other")), text("two ", false)});
  EXPECT_EQ(config->fruName(), "");
  apply({text("three", true)});
  EXPECT_EQ(config->fruName(), "one two three");
  EXPECT_EQ(config->cardType(), "other");

  // Both the abort and the end marker drop the pieces so far. If either left them, the next text
  // would read lostkept.
  apply({text("lost", false), marker(kConfig, 260, kAbort), text("lost", false), marker(kConfig, 260, kEnd)});
  apply({text("kept", true)});
  EXPECT_EQ(config->fruName(), "kept");

  // Unfinished texts are kept apart by attribute, so aborting 260 does not touch the entry of the
  // map. A whole text under another key does not end the unfinished one either.
  apply({entry("a", "one ", false), text("half", false), entry("b", "whole", true),
         marker(kConfig, 260, kAbort), entry("a", "two", true)});
  EXPECT_EQ(config->dedoduvPortGroupDefault("a"), "one two");
  EXPECT_EQ(config->dedoduvPortGroupDefault("b"), "whole");

  // Within one map a single unfinished text is kept: the first piece for b drops that for a. The
  // last piece for a is then a whole text, and b still goes on to new new.
  apply({entry("a", "lost", false), entry("b", "new ", false), entry("a", "new", true),
         entry("b", "new", true)});
  EXPECT_EQ(config->dedoduvPortGroupDefault("a"), "new");
  EXPECT_EQ(config->dedoduvPortGroupDefault("b"), "new new");
  // After the abort the empty last piece is a complete text, and it replaces the earlier value.
  apply({entry("a", "lost", false), marker(kConfig, 271, kAbort), entry("a", "", true)});
  EXPECT_EQ(config->dedoduvPortGroupDefault("a"), "");
}

// ---- Transfers of whole collections

// The keys of a collection, as they print.
std::string keysOf(Entity const& entity, AttributeId id) {
  NyxAttr const& a = *entity.fwkType()->attribute(id);
  // The field is asked for through a pointer that is not const, but the collection is only read.
  auto const& elements = *static_cast<Collection const*>(a.field(const_cast<Entity*>(&entity)));
  std::set<std::string> keys;
  for (auto at = elements.first(); at; at = elements.behind(at.key)) {
    // The places of an array do not go away, so one that holds 0 is counted as absent. The value
    // is read as U32 for arrays alone, as the test of the kind comes first.
    bool const isCleared = a.kind == AttrKind::array && !*static_cast<U32 const*>(at.value);
    std::string key;
    a.keyType->operations.print(*a.keyType, at.key, key);
    // The set puts the keys into a fixed order, whatever order the collection walks them in.
    if (!isCleared) keys.insert(key);
  }
  std::string all;
  for (std::string const& key : keys) all += key;
  // Texts print with quotes. Without them, the keys 1, 2 and 3 give 123 for texts and numbers
  // alike.
  std::erase(all, '\'');
  return all;
}

// What a transfer has not brought goes with its end, whether it was begun once or again.
TEST_F(Received, TransfersOfWholeCollections) {
  constexpr U64 kStatus = 20, kLedProc = 22, kLed = 24, kMarks = 26, kPhys = 30;
  apply({joined("Hardware::Diradu::DedoduvStatus", items("status", kStatus)),
         joined("Hardware::Diradu::DedoduvLedProcStatus", items(U32(1), kLedProc)),
         joined("Hardware::Diradu::DedoduvPortLedConfig", items("led", U16(1), U16(1), U16(1), kLed)),
         joined("ZezuduZeduded::MmuIngressWatermarkStatus", items("marks", "Ethernet1", kMarks))});
  // The phys get the ids 32, 34 and 36 and the keys 1 to 3, so that the case with references can
  // compute the id from n.
  for (U8 n : {1, 2, 3})
    apply({joined("Hardware::Phy::Wc40Config",
                  items(std::string(1, '0' + n), U64(0), "", "", n, kPhys + 2 * n))});

  // Every case uses keys that print as 1, 2 and 3, so the same steps and the same expectations fit
  // each kind of collection.
  struct {
    char const* what;
    U64 owner;
    S32 attribute;
    std::function<Record(U8)> element;
  } const cases[] = {
      {"children", kChip, 270, [](U8 n) { return created(kChip, 270, items(U32(n), U64(100 + 2 * n))); }},
      {"boxed children", kChip, 273,
       [](U8 n) {
         return created(kChip, 273, items(double(n), 9.0, U16(1), U16(2), U16(3), U64(200 + 2 * n)));
       }},
      {"map", kStatus, 262, [](U8 n) { return fixed(kStatus, 262, items(U16(n), U16(5))); }},
      {"values", kLedProc, 260, [](U8 n) { return open(kLedProc, 260, items(U32(n), U32(5))); }},
      {"references", kPort, 391, [](U8 n) { return open(kPort, 391, item(kPhys + 2 * n)); }},
      {"map of references", kLed, 264,
       [](U8 n) { return open(kLed, 264, items(std::string(1, '0' + n), kGpo)); }},
      {"map of texts", kConfig, 271,
       [](U8 n) { return open(kConfig, 271, item(std::string(1, '0' + n)) + piece("x")); }},
      {"array", kMarks, 260, [](U8 n) { return fixed(kMarks, 260, items(U8(n), U32(5))); }},
  };
  for (auto const& [what, owner, attribute, element] : cases) {
    auto const keys = [&] { return keysOf(*log->entity(owner + 1), attribute); };
    auto const mark = [&](U32 kind) { return marker(owner, attribute, kind); };
    // An abort removes nothing, so all three are still there. It does not forget the transfer
    // either: the end that follows keeps 2, which has come since the beginning, and drops 1 and 3.
    apply({element(1), element(2), element(3), mark(kBegin), element(2), mark(kAbort)});
    EXPECT_EQ(keys(), "123") << what;
    apply({mark(kEnd)});
    EXPECT_EQ(keys(), "2") << what;
    // Starts with 1 and 2. Beginning twice counts as one beginning, and the end drops 2, which was
    // not brought, and keeps the new 3.
    apply({element(1), mark(kBegin), mark(kBegin), element(1), element(3), mark(kEnd)});
    EXPECT_EQ(keys(), "13") << what;
  }
  EXPECT_EQ(answers(), Records{});
}

// ---- What is there already

TEST_F(Received, ChildrenThatAreThereAlready) {
  // Just the arguments that the cases vary are parameters; the fixed U16(1) belongs to the key,
  // under which the chip finds the lane as (0, 1).
  auto const lane = [](U8 txLane, U16 current, U64 id) {
    return created(kChip, 272,
                   items(U16(1), txLane, U8(0), false, false, U8(0), current, U16(0), U16(0), S16(0), false,
                         U16(0), U16(0), U16(0), U16(0), id));
  };
  auto const ham = [](U32 offset, U64 id) {
    // The address takes 5 bytes and the other pair of numbers 4. The nine zero bytes of U32, U8
    // and U32 fill both of them.
    return created(kChip, 260, items("ham", offset, U32(0), "", "", "", U32(0), U8(0), U32(0), false, id));
  };
  // Each case creates a child twice under the same key. A lane is kept when its constant arguments
  // are the same, even under a new id, while the single child is replaced as soon as its id
  // differs.
  struct {
    char const* what;
    Record first, again;
    bool isKept;
  } const cases[] = {
      {"the same", lane(1, 5, 20), lane(1, 5, 20), true},
      {"known by another id", lane(1, 5, 20), lane(1, 5, 22), true},
      {"with another changeable argument", lane(1, 5, 24), lane(1, 6, 24), true},
      {"with another constant argument", lane(1, 5, 26), lane(2, 5, 28), false},
      {"the same single one", ham(1, 30), ham(1, 30), true},
      {"a single one known by another id", ham(1, 30), ham(1, 32), false},
      {"a single one with another argument", ham(1, 34), ham(2, 36), false},
  };
  for (auto const& [what, first, again, isKept] : cases) {
    // The id is the last item of a creation, so it is taken from the final eight bytes. Adding 1
    // gives the number under which this end knows it.
    U64 const id = load<U64>(again.body.data() + again.body.size() - 8) + 1;
    apply({first});
    // Holding the old child keeps its memory in use, so a new one cannot get the same address and
    // pass for it in the comparison below.
    Ptr<Entity> const present =
        first.attribute == 260 ? Ptr<Entity>(chip->ham()) : chip->serdesConfig({0, 1});
    apply({again});
    EXPECT_EQ(log->entity(id) == present.get(), isKept) << what;
    ASSERT_TRUE(log->entity(id)) << what;
    EXPECT_EQ(log->entity(id)->parent(), chip.get()) << what;
    // An empty transfer removes the lanes, so the next case starts without one. The single child
    // has another attribute and stays.
    apply({marker(kChip, 272, kBegin), marker(kChip, 272, kEnd)});
  }
  // Being kept is not enough: the argument that has changed must also reach the child that is
  // there.
  apply({lane(1, 5, 40), lane(1, 6, 40)});
  EXPECT_EQ(chip->serdesConfig({0, 1})->preDriverCurrent(), 6);
  EXPECT_EQ(answers(), Records{});
}

// What a reactor does on the way is a change of this end.
TEST_F(Received, AnswersWhileAChildIsSet) {
  // Copies the lane's value to the chip from within the notification, that is, while the log is
  // still applying the creation.
  struct Answer : DedoduvSerdesConfig::Notifiee {
    explicit Answer(Ptr<DedoduvConfig> chip) : chip(std::move(chip)) {}
    void onDriverCurrent() override { chip->unitIs(notifier()->driverCurrent()); }
    Ptr<DedoduvConfig> chip;
  };
  auto const lane = [](U16 current) {
    return created(kChip, 272,
                   items(U16(1), U8(0), U8(0), false, false, U8(0), U16(0), current, U16(0), S16(0), false,
                         U16(0), U16(0), U16(0), U16(0), U64(20)));
  };
  apply({lane(1)});
  Ptr<Answer> const answer = new Answer(chip);
  answer->notifierIs(chip->serdesConfig({0, 1}));
  answer->isRegisteredNotifieeIs(true);
  // The lane is there already, so the creation sets its current from 1 to 2 and the reactor runs.
  // The answer holds the change of the chip under this end's number 5, but nothing about the lane,
  // whose change came from the peer.
  apply({lane(2)});
  EXPECT_EQ(answers(), Records{fixed(kChip + 1, 263, item(U16(2)))});
}

// Several peers may share a directory.
TEST_F(Received, EntitiesOfOneNameFromSeveralPeers) {
  Ptr<AttrLog> const other = new AttrLog(arrivals);
  // Uses the same name and the same id 2 as the first peer. Ids belong to one log, so they do not
  // clash, and the configuration is not shared, because the first log is still using it.
  other->received(bytesOf(joined("Hardware::Diradu::Config", items("sys", U64(2)))));
  other->run();
  EXPECT_TRUE(other->entity(3));
  EXPECT_NE(other->entity(3), config.get());
}

// After a reconnect, what is the same goes on, so that its reactors hear on.
TEST_F(Received, WhatAnEarlierConnectionHasLeft) {
  Ptr<Entity> const phy = arrivals->entity<Wc40Config>("phy");
  apply({joined("MdioOtep::OtepDesc", items("otep", U64(0), U8(1), U8(2), U8(3), U32(0), U8(4), U64(20)))});
  Ptr<MdioOtep::OtepDesc> const otep = arrivals->entity<MdioOtep::OtepDesc>("otep");
  // Lets the earlier log go while its entities stay in the directory. The new one starts without
  // ids, so the peer can name everything afresh.
  log = new AttrLog(arrivals);
  auto const tell = [&](Record const& record) {
    log->received(bytesOf(record));
    log->run();
  };

  // The same type, name and arguments lead to the entity that is there, now under a new id; the
  // chip below it is found again in the same way.
  tell(joined("Hardware::Diradu::Config", items("sys", U64(50))));
  EXPECT_EQ(log->entity(51), config.get());
  tell(created(50, 258, items("chip", U64(52))));
  EXPECT_EQ(log->entity(53), chip.get());
  // This connection has not brought the port, so the end of the transfer removes it, even without
  // a marker for the beginning.
  tell(marker(52, 267, kEnd));
  EXPECT_FALSE(chip->dedoduvPortConfig(DedoduvPortId(1)));

  // An argument that is constant differs from what the earlier connection left, so a new entity
  // takes the place of the old one under that name.
  tell(joined("Hardware::Phy::Wc40Config", items("phy", U64(0), "other api", "", U8(3), U64(54))));
  EXPECT_NE(arrivals->entity<Wc40Config>("phy"), phy);
  // The last number changes from 4 to 5, and it is one that can be set later. The entity therefore
  // stays and takes over the new value.
  tell(joined("MdioOtep::OtepDesc", items("otep", U64(0), U8(1), U8(2), U8(3), U32(0), U8(5), U64(56))));
  EXPECT_EQ(log->entity(57), otep.get());
  EXPECT_EQ(otep->mdioAgentId().value(), 5);
  // The configuration, the phy, the output and the descriptor. The old phy has gone from the
  // directory, while the output remains although this connection has not named it.
  EXPECT_EQ(arrivals->entities().size(), 4u);
}

}  // namespace
}  // namespace Nyx
