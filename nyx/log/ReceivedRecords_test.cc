// What a peer sends: applied, or refused without a trace.
#include <gmock/gmock.h>

#include <ctime>

#include "hw/Torvane.h"
#include "hw/TorvaneMountState.h"
#include "mmu/DiraduMmu.h"
#include "nyx/AttrLog.h"
#include "nyx/Testing.h"
#include "nyx/log/RecordTesting.h"
#include "nyx/log/TreeTesting.h"
#include "phy/HwPhyDiradu.h"

namespace Nyx {
namespace {

using namespace Hardware::Diradu;
using namespace Testing;
using Hardware::Phy::Wc40Config;

// A peer has joined a configuration with a chip. What it names by its own ids is even, what this end has made
// is odd.
struct Received : testing::Test {
  static constexpr U64 kConfig = 2, kChip = 4, kPort = 6, kPhy = 8, kGpo = 10;

  Received() {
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

  // What is wrong with a record. One that is refused changes nothing, and the next one is applied.
  std::string refusalOf(Record const& record) {
    std::string const before = treeText(arrivals->entities());
    refusal.clear();
    log->received(bytesOf(record));
    log->run();
    if (refusal.empty()) return "";
    EXPECT_EQ(treeText(arrivals->entities()), before) << testing::PrintToString(record);
    std::string const result = std::exchange(refusal, "");
    bool const complete = !config->complete();
    log->received(bytesOf(sized(kConfig, 259, item(complete))));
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
    Records const records = recordsIn(log->output());
    log->sent(log->output().size());
    return records;
  }

  std::string refusal;
  Ptr<Dir> arrivals = new Dir("driver");
  Ptr<AttrLog> log = new AttrLog(
      arrivals, {.peerName = "agent", .onRefused = [this](std::exception const& e) { refusal = e.what(); }});
  Ptr<Config> config;
  Ptr<DedoduvConfig> chip;
  Ptr<DedoduvPortConfig> port;
};

// It is mute until the peer says that it stays.
TEST_F(Received, ATransferThatKeepsAChildWithAnUnsentChange) {
  StreamAdapter& adapter = *log->adapter(*port);
  adapter.flagsIs(adapter.flags() | StreamAdapter::deferred | StreamAdapter::alwaysDefer);
  port->txDirectXcvrConnectionIs(true);
  Record keep = marker(kChip, 267, 0x103);
  keep.body = item(U16(1));
  apply({marker(kChip, 267, kBegin)});
  EXPECT_EQ(answers(), Records{});
  apply({keep, marker(kChip, 267, kEnd)});
  EXPECT_EQ(answers(), Records{sized(kPort ^ 1, 388, item(true))});
}

TEST_F(Received, WhatIsRefused) {
  std::string const wrongType = "Entity is the wrong type", tooShort = ": a record ends within an item",
                    otherId = ": a new entity with the id of another",
                    chips = "Hardware::Diradu::Config::dedoduvConfig of 'sys'";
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
      {"a value that is cut", open(kConfig, 266, "half"),
       "Hardware::Diradu::Config::counterPollPeriod of 'sys'" + tooShort},
      {"a value of an entity without a name", open(kPort, 388, ""),
       "Hardware::Diradu::DedoduvPortConfig::txDirectXcvrConnection of "
       "'sys'.dedoduvConfig['chip'].dedoduvPortConfig[1]" +
           tooShort},
      {"a text that is longer than its record", created(kConfig, 258, items(U32(9), "x")), chips + tooShort},
      {"a child without an id", created(kConfig, 258, item("chip2")), chips + tooShort},
      {"a child that lacks an argument", created(kChip, 267, items(U16(5), U64(20))),
       "Hardware::Diradu::DedoduvConfig::dedoduvPortConfig of 'sys'.dedoduvConfig['chip']" + tooShort},
      {"a removal without a key", open(kConfig, -258, ""), chips + tooShort},
      {"a child with the id of another", created(kConfig, 258, items("chip2", kPort)), chips + otherId},
      {"a child with an id of this end", created(kConfig, 258, items("chip2", U64(101))), chips + otherId},
      {"a root that lacks an argument", joined("Hardware::Phy::Wc40Config", items("x", U64(0), U64(20))),
       "Hardware::Phy::Wc40Config" + tooShort},
      {"an unknown enumerator in a removal", open(kPort, -261, item(U32(99))), "DedoduvPortMode"},
      {"an unknown enumerator in a root's arguments",
       joined("Hardware::Diradu::DedoduvPortSerdes", items(U32(99), U64(20))), "DedoduvPortMode"},
      {"a root of an unknown type", joined("Hardware::Diradu::Nothing", items("x", U64(20))),
       "an entity of an unknown type: Hardware::Diradu::Nothing"},
      {"a root of a type that is no entity", joined("Hardware::Diradu::Counter", items("x", U64(20))),
       "an entity of an unknown type: Hardware::Diradu::Counter"},
      {"a root with the id of another", joined("Hardware::Diradu::Config", items("sys", kPort)),
       "Hardware::Diradu::Config" + otherId},
      {"the end of a root that is none", open(1, -0x88, item(kPort)), "no root has gone"},
      {"a record about nothing", sized(0, 259, item(true)), "an unknown record of the connection"},
      {"an unknown record of the connection", sized(1, 259, item(true)),
       "an unknown record of the connection"},
      {"an unknown synchronisation mode", open(kConfig, 0x87, item(U32(3))), "SyncMode"},
  };
  for (auto const& [what, record, refusal] : cases) EXPECT_EQ(refusalOf(record), refusal) << what;
  EXPECT_EQ(answers(), Records{});
}

TEST_F(Received, NumbersUpToTheirBounds) {
  constexpr U64 kStatus = 20, kPortStatus = 22;
  apply({joined("Hardware::Diradu::DedoduvStatus", items("status", kStatus)),
         created(kStatus, 258, items(U16(1), kPortStatus))});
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
  EXPECT_EQ(status->fabricIntfToPeerModId().count(), 1u);
  EXPECT_EQ(status->dedoduvPortStatus(DedoduvPortId(1))->counter(inErrors).kreelIndex().value(), 202);
}

TEST_F(Received, NothingOnceAReactorHasHungUp) {
  struct HangUp : Config::Notifiee {
    explicit HangUp(Ptr<AttrLog>& log) : log(log) {}
    void onComplete() override { log = nullptr; }
    Ptr<AttrLog>& log;
  };
  Ptr<HangUp> const reactor = new HangUp(log);
  reactor->notifierIs(config);
  reactor->isRegisteredNotifieeIs(true);
  log->received(bytesOf(sized(kConfig, 259, item(true))) + bytesOf(sized(kConfig, 261, item(true))));
  log->run();
  EXPECT_FALSE(log);
  EXPECT_TRUE(config->complete());
  EXPECT_FALSE(config->swappable());
}

// The sensor lets go of its temperature, which ends.
TEST_F(Received, ByAnAdapterWhoseLogAReactorEnds) {
  using Environment::Temperature::TempSensorConfig;
  constexpr U64 kTemperature = 20, kSensor = 22;
  struct HangUp : TempSensorConfig::Notifiee {
    explicit HangUp(Ptr<AttrLog>& log) : log(log) {}
    void onZeroReferences() override { log = nullptr; }
    Ptr<AttrLog>& log;
  };
  AttributeId const sensors = DedoduvConfig::nyxType.attribute("dedoduvTempSensorConfig")->id;
  apply({joined("Environment::Temperature::TempSensorConfig", items("temperature", kTemperature)),
         created(kChip, sensors, items(U8(3), kTemperature, kSensor))});
  Ptr<TempSensorConfig> temperature = arrivals->entity<TempSensorConfig>("temperature");
  auto const reactor = watch<HangUp>(temperature, log);
  arrivals->entityDel(std::exchange(temperature, nullptr));

  std::string const record = items(U8(3), U64(0), kSensor);
  NboAttrLog::In in(record.data(), record.data() + record.size(), log.get());
  log->adapter(*chip)->handleAttrDeserialization(sensors, in);
  EXPECT_FALSE(log);
  EXPECT_FALSE(chip->dedoduvTempSensorConfig(Hardware::SensorId(3))->tempSensorEnvConfig());
}

TEST_F(Received, AReferenceWhoseChangeEndsItsOwner) {
  using Hardware::Phy::Wc40Config, Hardware::Phy::Wc40Status;
  struct Listener : Wc40Config::Notifiee {
    explicit Listener(Ptr<Wc40Status>& status) : status(status) {}
    void onZeroReferences() override { status = nullptr; }
    Ptr<Wc40Status>& status;
  };
  Ptr<Wc40Config> former = new Wc40Config("former", nullptr, "", "", 3);
  Ptr<Wc40Status> status = new Wc40Status("status", Hardware::Phy::mdioClause45, former, nullptr, 3);
  log->join(former);
  log->join(status);
  log->run();
  auto const listener = Nyx::Testing::watch<Listener>(former, status);
  former = nullptr;
  U64 const id = log->adapter(*status)->entityId() ^ 1;
  apply({joined("Hardware::Phy::Wc40Status",
                items("status", U32(Hardware::Phy::mdioClause45), kPhy, U64(0), U8(3), id))});
  EXPECT_EQ(status, nullptr);
}

// Another peer is told of the new one at once, and of nothing more when the former one ends.
TEST_F(Received, AnotherReferenceAmongTheArguments) {
  constexpr U64 kOther = 20, kStatus = 22;
  auto const status = [&](U64 phy) {
    return joined("Hardware::Phy::Wc40Status",
                  items("status", U32(Hardware::Phy::mdioClause45), phy, U64(0), U8(3), kStatus));
  };
  apply({joined("Hardware::Phy::Wc40Config", items("other", U64(0), "", "", U8(3), kOther)), status(kPhy)});
  Ptr<AttrLog> const further = new AttrLog;
  auto const told = [&] {
    while (further->run()) {
    }
    Records const records = recordsIn(further->output());
    further->sent(further->output().size());
    return records;
  };
  for (Ptr<Entity> const& root : arrivals->entities()) further->join(root);
  told();
  apply({status(kOther)});
  EXPECT_EQ(told().front().attribute, 0x88);
  apply({open(1, -0x88, item(kPhy))});
  EXPECT_EQ(told().size(), 1u);
}

TEST_F(Received, NothingForWhatHasGone) {
  std::string const value = item(true);
  apply({joined("Hardware::Diradu::MountState", items("mount", U64(20))), sized(20, 258, value),
         open(1, -0x88, item(U64(20))), sized(20, 258, value)});
  EXPECT_EQ(refusalOf(sized(0, 258, value)), "an unknown record of the connection");
}

TEST_F(Received, NothingByWhoMayNotWrite) {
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
  for (auto const& [flag, text] : cases)
    for (Record const& record : {
             sized(kConfig, 259, item(true)),
             marker(kConfig, 258, kEnd),
             joined("Hardware::Diradu::Config", items("sys", kConfig)),
             joined("Hardware::Diradu::DedoduvConfig", items("chip", kChip)),
         }) {
      adapter.flagsIs(flags | flag);
      log->received(bytesOf(record));
      log->run();
      EXPECT_EQ(refusal, text);
      EXPECT_EQ(treeText(arrivals->entities()), before);
      refusal.clear();
    }
}

// What this end has joined may get other references among its arguments.
TEST_F(Received, NoArgumentsForWhatThePeerMayNotChange) {
  using Hardware::Mdio::Device;
  apply({joined("Hardware::Mdio::Device", items("other", U64(20)))});
  for (bool const isAuthority : {false, true}) {
    Ptr<AttrLog> const log = new AttrLog(arrivals, {.isAuthority = isAuthority});
    Ptr<Device> const device = new Device("own");
    Ptr<MdioOtep::OtepDesc> const otep = new MdioOtep::OtepDesc("otep", device, {}, {}, {}, {}, {});
    log->join(device);
    log->join(otep);
    log->run();
    log->sent(log->output().size());
    if (!isAuthority) log->adapter(*otep)->notificationFlagsIs(StreamAdapter::readOnlyProxy);
    for (Record const& record :
         {joined("Hardware::Mdio::Device", items("other", U64(20))),
          joined("MdioOtep::OtepDesc", items("otep", U64(20), U8(0), U8(0), U8(0), U32(0), U8(0),
                                             log->adapter(*otep)->entityId() ^ 1))})
      log->received(bytesOf(record));
    log->run();
    EXPECT_EQ(otep->device(), device);
    EXPECT_EQ(recordsIn(log->output()).size(), isAuthority);  // which gives its own state back
  }
}

TEST_F(Received, NoReferenceToWhatHasEnded) {
  struct Keeper : Fru::Gpo::Notifiee {
    Ptr<DedoduvConfig> chip;
    void onZeroReferences() override { chip->ledResetIs(notifier()); }
  };
  Ptr<Fru::Gpo> gpo = new Fru::Gpo("own");
  log->join(gpo);
  Ptr<Keeper> const keeper = watch<Keeper>(gpo);
  keeper->chip = chip;
  gpo = nullptr;
  EXPECT_NE(chip->ledReset(), nullptr);
  chip->ledResetIs(nullptr);
  for (U64 id : {3, 5}) {  // on the log, and once more at its end
    apply({open(kChip, chip->fwkType()->attribute("ledReset")->id, item(id))});
    EXPECT_EQ(chip->ledReset(), nullptr);
  }
}

// The peer may be newer than this end.
TEST_F(Received, EnumeratorsThatAreUnknownHere) {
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
  EXPECT_EQ(refusalOf(open(24, 262, items(U8(1), U32(97), U16(0)))), "DiraduMmuAlpha");  // within a value
}

TEST_F(Received, ArgumentsThatAreUnknownHere) {
  std::string const newer = item(U32(7));
  apply({joined("Fru::Gpo", item("led") + newer + item(U64(20))),
         created(kChip, 267, items(U16(5), U8(3)) + newer + item(U64(22)))});
  EXPECT_EQ(log->entity(21), arrivals->entity<Fru::Gpo>("led").get());
  EXPECT_EQ(log->entity(23), chip->dedoduvPortConfig(DedoduvPortId(5)).get());
}

// An envelope names several attributes, of which the first that owns entities counts.
TEST_F(Received, Envelopes) {
  auto const envelope = [](U16 idsEnd, U16 argumentsEnd, std::string const& ids, std::string const& rest) {
    return open(kChip, 0x90, items(idsEnd, argumentsEnd) + ids + rest);
  };
  S32 const ports = 267, unit = 263, unknown = 9999;
  std::string const word = item(U32(0)), one = item(ports), two = items(unknown, ports);

  apply({envelope(12, 0, two, word + items(U16(5), U8(3), U64(20)))});
  ASSERT_TRUE(chip->dedoduvPortConfig(DedoduvPortId(5)));
  EXPECT_EQ(chip->dedoduvPortConfig(DedoduvPortId(5))->warpCore(), 3);
  apply({envelope(8, 20, one, word + items(U16(6), U8(3)) + "newer" + item(U64(22)))});
  ASSERT_TRUE(chip->dedoduvPortConfig(DedoduvPortId(6)));
  EXPECT_EQ(log->entity(23), chip->dedoduvPortConfig(DedoduvPortId(6)).get());
  apply({open(kChip, -0x90, items(U16(12), U16(0), unit, -ports, U16(5)))});
  EXPECT_FALSE(chip->dedoduvPortConfig(DedoduvPortId(5)));

  std::string const before = treeText(arrivals->entities());
  apply({envelope(8, 0, item(unit), word), envelope(8, 0, item(S32(-0x80000000ll)), word)});
  EXPECT_EQ(treeText(arrivals->entities()), before);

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
    EXPECT_THAT(refusalOf(record), testing::StartsWith("Hardware::Diradu::DedoduvConfig::")) << what;
  }
}

// ---- Texts in pieces

TEST_F(Received, TextsInPieces) {
  auto const text = [](char const* part, bool isLast) { return open(kConfig, 260, piece(part, isLast)); };
  auto const entry = [](char const* key, char const* part, bool isLast) {
    return open(kConfig, 271, item(key) + piece(part, isLast));
  };
  apply({text("one ", false), open(kConfig, 262, piece("other")), text("two ", false)});
  EXPECT_EQ(config->fruName(), "");
  apply({text("three", true)});
  EXPECT_EQ(config->fruName(), "one two three");
  EXPECT_EQ(config->cardType(), "other");

  apply({text("lost", false), marker(kConfig, 260, kAbort), text("lost", false), marker(kConfig, 260, kEnd)});
  apply({text("kept", true)});
  EXPECT_EQ(config->fruName(), "kept");

  apply({entry("a", "one ", false), text("half", false), entry("b", "whole", true),
         marker(kConfig, 260, kAbort), entry("a", "two", true)});
  EXPECT_EQ(config->dedoduvPortGroupDefault("a"), "one two");
  EXPECT_EQ(config->dedoduvPortGroupDefault("b"), "whole");

  apply({entry("a", "lost", false), entry("b", "new ", false), entry("a", "new", true),
         entry("b", "new", true)});
  EXPECT_EQ(config->dedoduvPortGroupDefault("a"), "new");
  EXPECT_EQ(config->dedoduvPortGroupDefault("b"), "new new");
  apply({entry("a", "lost", false), marker(kConfig, 271, kAbort), entry("a", "", true)});
  EXPECT_EQ(config->dedoduvPortGroupDefault("a"), "");
}

TEST_F(Received, ARecordWithoutAPieceChangesNothingOfAHalfText) {
  apply({open(kConfig, 260, piece("half", false)), open(kConfig, 260, ""),
         open(kConfig, 271, item("key") + piece("half", false)), open(kConfig, 271, item("key"))});
  EXPECT_EQ(config->fruName(), "");
  EXPECT_FALSE(config->dedoduvPortGroupDefault().contains("key"));
  apply({open(kConfig, 260, piece(" whole")), open(kConfig, 271, item("key") + piece(" whole"))});
  EXPECT_EQ(config->fruName(), "half whole");
  EXPECT_EQ(config->dedoduvPortGroupDefault("key"), "half whole");
}

// ---- Transfers of whole collections

// The keys of a collection, as they print.
std::string keysOf(Entity const& entity, AttributeId id) {
  NyxAttr const& a = *entity.fwkType()->attribute(id);
  Collection const& elements = a.collection(&entity);
  std::set<std::string> keys;
  for (auto at = elements.first(); at; at = elements.behind(at.key)) {
    bool const isCleared = a.kind == AttrKind::array && !*static_cast<U32 const*>(at.value);
    if (!isCleared) keys.insert(printed(*a.keyType, at.key));
  }
  std::string all;
  for (std::string const& key : keys) all += key;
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
  for (U8 n : {1, 2, 3})
    apply({joined("Hardware::Phy::Wc40Config",
                  items(std::string(1, '0' + n), U64(0), "", "", n, kPhys + 2 * n))});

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
      {"map", kStatus, 262, [](U8 n) { return sized(kStatus, 262, items(U16(n), U16(5))); }},
      {"values", kLedProc, 260, [](U8 n) { return open(kLedProc, 260, items(U32(n), U32(5))); }},
      {"references", kPort, 391, [](U8 n) { return open(kPort, 391, item(kPhys + 2 * n)); }},
      {"map of references", kLed, 264,
       [](U8 n) { return open(kLed, 264, items(std::string(1, '0' + n), kGpo)); }},
      {"map of texts", kConfig, 271,
       [](U8 n) { return open(kConfig, 271, item(std::string(1, '0' + n)) + piece("x")); }},
      {"array", kMarks, 260, [](U8 n) { return sized(kMarks, 260, items(U8(n), U32(5))); }},
  };
  for (auto const& [what, owner, attribute, element] : cases) {
    auto const keys = [&, owner = owner, attribute = attribute] {
      return keysOf(*log->entity(owner + 1), attribute);
    };
    auto const mark = [owner = owner, attribute = attribute](U32 kind) {
      return marker(owner, attribute, kind);
    };
    apply({element(1), element(2), element(3), mark(kBegin), element(2), mark(kAbort)});
    EXPECT_EQ(keys(), "123") << what;
    apply({mark(kEnd)});
    EXPECT_EQ(keys(), "2") << what;
    apply({element(1), mark(kBegin), mark(kBegin), element(1), element(3), mark(kEnd)});
    EXPECT_EQ(keys(), "13") << what;
    apply({mark(kBegin), element(1), mark(kBegin), element(3), mark(kEnd)});
    EXPECT_EQ(keys(), "3") << what;
  }
  EXPECT_EQ(answers(), Records{});
}

// An element that holds something unknown to this end is refused, but it is there.
TEST_F(Received, TransfersThatNameWhatIsRefused) {
  constexpr U64 kProfile = 20, kQueues = 22, kPhys = 24;
  apply({joined("ZezuduZeduded::MmuProfileStatus", items("profile", kProfile)),
         joined("ZezuduZeduded::DedoduvQueueConfig", items("queues", kQueues)),
         joined("Hardware::Phy::Bcm10GBaseTConfigDir", items("phys", kPhys))});
  struct {
    U64 owner;
    S32 attribute;
    std::function<Record(U8, U32)> element;
    char const* refusal = "DiraduMmuAlpha";
  } const cases[] = {
      {kPhys, 259,
       [](U8 key, U32 accel) {
         return created(kPhys, 259,
                        items(std::string(1, '0' + key), U64(0), U8(accel), U8(0), U8(0), U32(0), U8(0),
                              U64(100 + 2 * key)));
       },
       "KimboAccelId"},
      {kProfile, 262, [](U8 key, U32 alpha) { return open(kProfile, 262, items(key, alpha, U16(5))); }},
      {kQueues, 260,
       [](U8 key, U32 alpha) {
         return open(
             kQueues, 260,
             items(U32(0), alpha, U32(0), U16(0), U32(0), U8(0), U32(0), U16(0), U32(0), U16(0), key));
       }},
  };
  for (auto const& [owner, attribute, element, refusal] : cases) {
    apply({element(1, 0), element(2, 0), marker(owner, attribute, kBegin)});
    EXPECT_THAT(refusalOf(element(1, 200)), testing::StartsWith(refusal));
    apply({marker(owner, attribute, kEnd)});
    EXPECT_EQ(keysOf(*log->entity(owner + 1), attribute), "1");
  }
}

TEST_F(Received, TheEndOfATransferDeletesInWalkingOrder) {
  constexpr U64 kStatus = 20;
  apply({joined("Hardware::Diradu::DedoduvPortStatus", items(U16(7), kStatus))});
  for (U8 lane = 0; lane < 4; ++lane) apply({open(kStatus, 259, items(U8(0), lane, true))});
  Ptr<Recorder> const port = record(arrivals->entities().back());
  apply({marker(kStatus, 259, kBegin), marker(kStatus, 259, kEnd)});
  std::vector<std::string> lanes;
  for (std::string const& heard : port->heard()) lanes.push_back(heard.substr(heard.size() - 4, 1));
  EXPECT_THAT(lanes, testing::ElementsAre("0", "2", "1", "3"));  // by the reversed bits of the hash
}

TEST_F(Received, WhoeverThrowsWhenARecordIsRefusedGetsItOnceAllIsApplied) {
  int refusals = 0;
  log = new AttrLog(arrivals, {.onRefused = [&](std::exception const&) {
                      ++refusals;
                      throw std::runtime_error("enough");
                    }});
  log->received(bytesOf(sized(0, 259, item(true))) + bytesOf(joined("Fru::Gpo", items("next", U64(60)))));
  EXPECT_THROW(log->run(), std::runtime_error);
  EXPECT_TRUE(arrivals->entity<Fru::Gpo>("next"));
  EXPECT_FALSE(log->run());
  EXPECT_EQ(refusals, 1);
}

// Each marker looks through the collection, and once more when it has deleted something.
TEST_F(Received, MarkersReadTheirCollection) {
  constexpr U64 kStatus = 20;
  apply({joined("Hardware::Diradu::DedoduvPortStatus", items(U16(7), kStatus)),
         open(kStatus, 259, items(U8(0), U8(1), true))});
  Ptr<Entity> const port = arrivals->entities().back();
  struct {
    U32 kind, accesses;
  } const cases[] = {{kAbort, 2}, {kEnd, 2}, {kBegin, 2}, {kAbort, 2}, {kEnd, 4}};
  for (auto const [kind, accesses] : cases) {
    U32 const before = port->accesses();
    log->received(bytesOf(marker(kStatus, 259, kind)));
    log->run();
    EXPECT_EQ(port->accesses() - before, accesses) << std::hex << kind;
  }
  U32 const before = config->accesses();
  apply({open(kConfig, 271, item("key") + piece("half a te", false)), marker(kConfig, 271, kAbort)});
  EXPECT_EQ(config->accesses(), before);
}

// A peer of another make transfers all that its entity holds between two modes.
TEST_F(Received, SynchronisationModes) {
  auto const mode = [](U64 entity, U32 mode) { return open(entity, 0x87, item(mode)); };
  auto const ledProc = [](U32 num, U64 id) { return created(kChip, 270, items(num, id)); };
  apply({ledProc(1, 20), ledProc(2, 22), mode(kChip, 2), ledProc(2, 22)});

  // What this end makes meanwhile may meet an old one there, so all of it is told.
  chip->dedoduvLedProcConfigIs(3);
  log->run();
  Records told = answers();
  told.resize(3);  // further attributes may follow
  EXPECT_EQ(told, (Records{created(kChip + 1, 270, items(U32(3), U64(2))), open(2, 259, piece("")),
                           sized(2, 260, item(U32(0)))}));
  apply({mode(kChip, 1)});
  EXPECT_EQ(keysOf(*chip, 270), "23");
  EXPECT_EQ(keysOf(*chip, 267), "");
  EXPECT_EQ(answers(), Records{});

  Ptr<DedoduvPortGroup> const own = new DedoduvPortGroup("own");
  own->groupsIs("list");
  log->join(own);
  log->run();
  U64 const ownId = log->adapter(*own)->entityId() + 1;
  apply({mode(ownId, 2), mode(ownId, 1)});
  EXPECT_TRUE(own->groups("list"));
}

// It must not pass for any other key.
TEST_F(Received, NothingUnderAKeyThatIsNoNumber) {
  auto const signal = [](double length) {
    return created(kChip, 273, items(length, 9.0, U16(1), U16(2), U16(3), U64(60)));
  };
  double const nan = std::numeric_limits<double>::quiet_NaN();
  apply({signal(1), marker(kChip, 273, kBegin), signal(1)});
  for (Record const& record : {signal(nan), open(kChip, -273, item(nan))})
    EXPECT_EQ(refusalOf(record), "a key that is not a number");
  apply({marker(kChip, 273, kEnd)});
  EXPECT_EQ(keysOf(*chip, 273), "1");
}

// ---- What a peer writes to the entities of an authority

struct ReceivedByAuthority : Received {
  ReceivedByAuthority() {
    log = new AttrLog(arrivals, {.isAuthority = true,
                                 .onRefused = [this](std::exception const& e) { refusal = e.what(); }});
    own->dedoduvPortConfigIs(DedoduvPortId(1), 2);
    own->serdesSignalParamsMapIs(Units::Meters(1), Units::Meters(2), {});
    log->join(own);
    answersTo({joined("Fru::Gpo", items("gpo", kGpo)),
               joined("Hardware::Phy::Wc40Config", items("phy", U64(0), "", "", U8(3), kPhy))});
  }
  Records answersTo(std::initializer_list<Record> records) {
    for (Record const& record : records) log->received(bytesOf(record));
    while (log->run()) {
    }
    return answers();
  }

  static constexpr U64 kOwn = 2, kOwnPort = 4;  // odd for the peer
  Ptr<DedoduvConfig> const own = new DedoduvConfig("own");
};

TEST_F(ReceivedByAuthority, IsJudgedAndAnswered) {
  std::string const wrongType = "Entity is the wrong type";
  auto const whole = [](U64 entity, S32 attribute, Records const& elements = {}) {
    Records all = {marker(entity, attribute, kBegin)};
    all.insert(all.end(), elements.begin(), elements.end());
    all.push_back(marker(entity, attribute, kEnd));
    return all;
  };
  // An element that has its key behind all that may be refused.
  std::string const queue =
      items(U32(99), U32(0), U32(0), U16(0), U32(0), U8(0), U32(0), U16(0), U32(0), U16(0), U8(7));
  std::string const counter = items(S32(0), U32(inErrors), U64(5), U8(203), U8(40), "");
  auto const profile = Ptr(new ZezuduZeduded::DedoduvQueueConfig("profile"));
  auto const status = Ptr(new DedoduvPortStatus(DedoduvPortId(1)));
  log->join(profile);
  log->join(status);
  answersTo({});
  U64 const queues = log->adapter(*profile)->entityId(), counters = log->adapter(*status)->entityId();
  S32 const kHwRev = DedoduvConfig::nyxType.attribute("hwRev")->id;
  struct {
    char const* what;
    Record record;
    std::string refusal;
    Records answers;
  } const cases[] = {
      {"a value", sized(kOwn + 1, 263, item(U16(5))), "", {sized(kOwn, 263, item(U16(0)))}},
      {"a text", open(kOwn + 1, kHwRev, piece("C")), "", {open(kOwn, kHwRev, piece(""))}},
      {"an unknown enumerator", open(kOwn + 1, 258, item(U32(99))), "", {open(kOwn, 258, item(U32(0)))}},
      {"a number out of bounds", open(kOwn + 1, 266, item(U8(129))),
       "FapId::value < FapId::min or > FapId::null not allowed", Records{open(kOwn, 266, item(U8(128)))}},
      {"a reference to another type", open(kOwn + 1, 271, item(kPhy)), wrongType,
       Records{open(kOwn, 271, item(U64(0)))}},
      {"an element of another type", open(kOwnPort + 1, 391, item(kGpo)), wrongType, whole(kOwnPort, 391)},
      {"a null element", open(kOwnPort + 1, 391, item(U64(0))),
       "null _phyConfig parameter to mutator for Hardware::Diradu::DedoduvPortConfig::phyConfig not "
       "allowed\"",
       whole(kOwnPort, 391)},
      {"a child that refers to another type", created(kOwn + 1, 274, items(U8(7), kGpo, U64(30))), wrongType,
       Records{open(kOwn, -274, item(U8(7)))}},
      {"a child that is cut", created(kOwn + 1, 267, items(U16(9))),
       "Hardware::Diradu::DedoduvConfig::dedoduvPortConfig of 'own': a record ends within an item",
       Records{open(kOwn, -267, item(U16(9)))}},
      {"an element with an unknown enumerator", open(queues + 1, 261, queue), "MmuQueueConfig::ConfigMode",
       Records{open(queues, -261, item(U8(7)))}},
      {"an element with a number out of bounds behind its key", open(counters + 1, 261, counter),
       "CounterIndex::value < CounterIndex::min or > CounterIndex::max not allowed",
       Records{open(counters, -261, item(U32(inErrors)))}},
      {"a key that is no number", open(kOwn + 1, -273, item(std::numeric_limits<double>::quiet_NaN())),
       "a key that is not a number",
       whole(kOwn, 273, {created(kOwn, 273, items(1.0, 2.0, U16(0), U16(0), U16(0), U64(6)))})},
      {"an unknown attribute", sized(kOwn + 1, 9999, item(true)), "", {}},
  };
  for (auto const& [what, record, refusal, answers] : cases) {
    this->refusal.clear();
    EXPECT_EQ(answersTo({record}), answers) << what;
    EXPECT_EQ(this->refusal, refusal) << what;
  }
  EXPECT_EQ(log->unknownEnums(), 1u);
}

// ---- What is there already

TEST_F(Received, ChildrenThatAreThereAlready) {
  auto const lane = [](U8 txLane, U16 current, U64 id) {
    return created(kChip, 272,
                   items(U16(1), txLane, U8(0), false, false, U8(0), current, U16(0), U16(0), S16(0), false,
                         U16(0), U16(0), U16(0), U16(0), id));
  };
  auto const ham = [](U32 offset, U64 id) {
    return created(kChip, 260, items("ham", offset, U32(0), "", "", "", U32(0), U8(0), U32(0), false, id));
  };
  struct {
    char const* what;
    Record first, again;
    bool isKept;
    U32 changes;
  } const cases[] = {
      {"the same", lane(1, 5, 20), lane(1, 5, 20), true, 1},
      {"known by another id", lane(1, 5, 20), lane(1, 5, 22), true, 1},
      {"with another changeable argument", lane(1, 5, 24), lane(1, 6, 24), true, 1},
      {"with another constant argument", lane(1, 5, 26), lane(2, 5, 28), false, 2},
      {"the same single one", ham(1, 30), ham(1, 30), true, 1},
      {"a single one known by another id", ham(1, 30), ham(1, 32), false, 3},
      {"a single one with another argument", ham(1, 34), ham(2, 36), false, 2},
  };
  for (auto const& [what, first, again, isKept, changes] : cases) {
    U64 const id = load<U64>(again.body.data() + again.body.size() - 8) + 1;
    apply({first});
    Ptr<Entity> const present =
        first.attribute == 260 ? Ptr<Entity>(chip->ham()) : chip->serdesConfig({0, 1});
    U32 const before = chip->version();
    apply({again});
    EXPECT_EQ(chip->version() - before, changes) << what;
    EXPECT_EQ(log->entity(id) == present.get(), isKept) << what;
    ASSERT_TRUE(log->entity(id)) << what;
    EXPECT_EQ(log->entity(id)->parent(), chip.get()) << what;
    apply({marker(kChip, 272, kBegin), marker(kChip, 272, kEnd)});
  }
  apply({lane(1, 5, 40), lane(1, 6, 40)});
  EXPECT_EQ(chip->serdesConfig({0, 1})->preDriverCurrent(), 6);
  EXPECT_EQ(answers(), Records{});
}

// The peer may tell of its new place before it tells that the old one is empty.
TEST_F(Received, AChildThatHasMoved) {
  apply({created(kConfig, 258, items("other", U64(20))), created(20, 267, items(U16(1), U8(2), kPort)),
         sized(kChip, -267, item(U16(1)))});
  EXPECT_EQ(config->dedoduvConfig("other")->dedoduvPortConfig(DedoduvPortId(1)), port);
  EXPECT_FALSE(chip->dedoduvPortConfig(DedoduvPortId(1)));
}

TEST_F(Received, ChildrenOfASilentParentSpeakForThemselves) {
  StreamAdapter& adapter = *log->adapter(*chip);
  adapter.flagsIs(adapter.flags() & ~StreamAdapter::sendEnable);
  apply({created(kChip, 267, items(U16(5), U8(3), U64(20)))});
  chip->unitIs(7);
  chip->dedoduvPortConfig(DedoduvPortId(5))->intfNameIs("Ethernet5");
  EXPECT_EQ(answers(), Records{open(21, 260, piece("Ethernet5"))});
}

// What a reactor does on the way is a change of this end, also of the child by its new id.
TEST_F(Received, AnswersWhileAChildIsSet) {
  struct Answer : DedoduvSerdesConfig::Notifiee {
    explicit Answer(Ptr<DedoduvConfig> chip) : chip(std::move(chip)) {}
    void onDriverCurrent() override {
      chip->unitIs(notifier()->driverCurrent());
      notifier()->preDriverCurrentIs(7);
    }
    Ptr<DedoduvConfig> chip;
  };
  auto const lane = [](U16 current, U64 id) {
    return created(kChip, 272,
                   items(U16(1), U8(0), U8(0), false, false, U8(0), U16(0), current, U16(0), S16(0), false,
                         U16(0), U16(0), U16(0), U16(0), id));
  };
  apply({lane(1, 20)});
  Ptr<Answer> const answer = new Answer(chip);
  answer->notifierIs(chip->serdesConfig({0, 1}));
  answer->isRegisteredNotifieeIs(true);
  apply({lane(2, 22)});
  EXPECT_EQ(answers(), (Records{sized(kChip + 1, 263, item(U16(2))), sized(23, 264, item(U16(7)))}));
}

// Several peers may share a directory.
TEST_F(Received, EntitiesOfOneNameFromSeveralPeers) {
  Ptr<AttrLog> const other = new AttrLog(arrivals);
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
  log = new AttrLog(arrivals, {.peerName = "agent"});
  auto const tell = [&](Record const& record) {
    log->received(bytesOf(record));
    log->run();
  };

  tell(joined("Hardware::Diradu::Config", items("sys", U64(50))));
  EXPECT_EQ(log->entity(51), config.get());
  tell(created(50, 258, items("chip", U64(52))));
  EXPECT_EQ(log->entity(53), chip.get());
  tell(marker(52, 267, kEnd));
  EXPECT_FALSE(chip->dedoduvPortConfig(DedoduvPortId(1)));

  tell(joined("Hardware::Phy::Wc40Config", items("phy", U64(0), "other api", "", U8(3), U64(54))));
  EXPECT_NE(arrivals->entity<Wc40Config>("phy"), phy);
  tell(joined("MdioOtep::OtepDesc", items("otep", U64(0), U8(1), U8(2), U8(3), U32(0), U8(5), U64(56))));
  EXPECT_EQ(log->entity(57), otep.get());
  EXPECT_EQ(otep->mdioAgentId().value(), 5);
  EXPECT_EQ(arrivals->entities().size(), 4u);
}

TEST_F(Received, TwoThatLookTheSameGoOn) {
  std::vector<Entity*> known[2];
  for (auto& copies : known) {
    log = new AttrLog(arrivals, {.peerName = "agent"});
    for (U64 id : {20, 22}) {
      apply({joined("Hardware::Diradu::DedoduvPortStatus", items(U16(1), id))});
      copies.push_back(log->entity(id + 1));
    }
  }
  EXPECT_NE(known[0][0], known[0][1]);
  EXPECT_EQ(known[0], known[1]);
}

// ---- Time that a peer can take

double secondsOf(std::function<void()> const& work) {
  std::clock_t const start = std::clock();
  work();
  return double(std::clock() - start) / CLOCKS_PER_SEC;
}

TEST_F(Received, ManyThatLookTheSameTakeNoLongerThanOthers) {
  auto const seconds = [&](bool isNamed) {
    std::string records;
    for (U64 id = 100; id < 30000; id += 2)
      records += bytesOf(joined("Fru::Gpo", items(isNamed ? std::to_string(id) : "", id)));
    return secondsOf([&] {
      Ptr<AttrLog> const peer = new AttrLog(arrivals);
      peer->received(records);
      peer->run();
    });
  };
  EXPECT_LT(seconds(false), 5 * seconds(true));
}

// Each of them might be what one of the next connection goes on with.
TEST_F(Received, ManyThatOnlyTheirReferencesTellApartTakeNoLongerThanOthers) {
  auto const seconds = [&](U64 phy) {
    std::string records;
    for (U64 id : {2, 4})
      records +=
          bytesOf(joined("Hardware::Phy::Wc40Config", items(std::to_string(id), U64(0), "", "", U8(3), id)));
    for (U64 id = 100; id < 40000; id += 2)
      records += bytesOf(joined("Hardware::Phy::Wc40Status", items("", U32(0), phy, U64(0), U8(3), id)));
    return secondsOf([&] {
      Ptr<AttrLog> const peer = new AttrLog(arrivals);
      peer->received(records);
      peer->run();
    });
  };
  double const forFirst = seconds(2);
  EXPECT_LT(seconds(4), 30 * forFirst);
}

// The golden ratio is the usual way to spread numbers.
TEST_F(Received, IdsOfAPeersChoiceTakeNoLongerThanOthers) {
  auto const seconds = [&](bool areChosen) {
    std::string records = bytesOf(joined("Hardware::Diradu::DedoduvConfig", items("chip", kChip)));
    U32 count = 0;
    for (U64 id = 100; count < 60000; id += 2)
      if (!areChosen || (id + 1) * 0x9e3779b97f4a7c15 >> 60 == 0)
        records += bytesOf(created(kChip, 270, items(++count, id)));
    return secondsOf([&] {
      Ptr<AttrLog> const peer = new AttrLog(arrivals);
      peer->received(records);
      peer->run();
    });
  };
  EXPECT_LT(seconds(true), 15 * seconds(false));
}

TEST_F(Received, MarkersTakeNoLongerThanTheElementsThatTheyAreAbout) {
  auto const seconds = [&](std::string const& records) {
    log->received(records);
    return secondsOf([&] { log->run(); });
  };
  for (bool const areChildren : {false, true}) {
    std::string elements;
    for (U16 i = 0; i < 5000; ++i)
      elements += bytesOf(areChildren ? created(kChip, 267, items(i, U8(2), 100 + 2 * U64(i)))
                                      : open(kConfig, 271, item(std::to_string(i)) + piece("x")));
    double const forElements = seconds(elements);
    for (U32 const kind : {kEnd, kBegin}) {
      std::string markers;
      for (int i = 0; i < 5000; ++i)
        markers += bytesOf(areChildren ? marker(kChip, 267, kind) : marker(kConfig, 271, kind));
      EXPECT_LT(seconds(markers), 20 * forElements) << areChildren << kind;
    }
  }
}

TEST_F(Received, MalformedRecordsTakeNoLongerForALongName) {
  auto const seconds = [&](std::size_t length) {
    Ptr<AttrLog> const peer = new AttrLog(arrivals);
    std::string const name(length, 'x');
    for (Record const& record :
         {joined("Hardware::Diradu::Config", items(name, U64(20))), created(20, 258, items(name, U64(22))),
          created(22, 267, items(U16(1), U8(2), U64(24)))})
      peer->received(bytesOf(record));
    peer->run();
    std::string records;
    for (int i = 0; i < 2000; ++i) records += bytesOf(i % 2 ? open(20, 266, "") : open(24, 388, ""));
    peer->received(records);
    return secondsOf([&] { peer->run(); });
  };
  double const forShort = seconds(1);
  EXPECT_LT(seconds(1 << 20), 10 * forShort);
}

TEST_F(Received, RemovalsThatAreAnsweredTakeNoLongerForALargeTree) {
  auto const seconds = [](U16 ports) {
    Ptr<AttrLog> const authority = new AttrLog({}, {.isAuthority = true});
    Ptr<Config> const own = new Config("own");
    for (U16 port = 0; port < ports; ++port)
      own->dedoduvConfigIs("chip")->dedoduvPortConfigIs(DedoduvPortId(port), 0);
    authority->join(own);
    while (authority->run()) authority->sent(authority->output().size());
    std::string removals;
    for (int i = 0; i < 20000; ++i) removals += bytesOf(open(3, -258, item("chip")));
    authority->received(removals);
    return secondsOf([&] { authority->run(); });
  };
  EXPECT_LT(seconds(5000), 20 * seconds(1));
}

}  // namespace
}  // namespace Nyx
