/*
 * Tests the buffer settings and reports from single values up to a full exchange between an agent
 * and a driver. The first group checks the text form of values, their defaults, names and order.
 * The second checks generic access to entities and the totals that they work out. The last
 * connects two logs and follows a request round: the agent configures, the driver reports, the
 * agent asks for watermarks by raising a number, and the driver answers with the same number. Each
 * step there needs a drain before the other end can see it.
 */
#include "mmu/DiraduMmu.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "nyx/Reflection.h"
#include "nyx/log/Testing.h"

namespace ZezuduZeduded {
namespace {

using Lumo::IntfId, Nyx::AttrLog, Nyx::Ptr, Nyx::RangeException, Nyx::strepToValue, testing::ThrowsMessage;

// ---- Values

TEST(MmuQueueConfig, StartsWithTheQueueDefaults) {
  // A default value leaves each mode at queueDefault and asks for no cells. The text also fixes
  // the order of the fields.
  EXPECT_EQ(valueToStrep(MmuQueueConfig()),
            "Value('ZezuduZeduded::MmuQueueConfig', ** {'alphaMode': 'queueDefault', 'alpha': 'alphaMin', "
            "'reserveMode': 'queueDefault', 'reserveCellsAsked': 0, 'queueCounterMode': 'queueDefault', "
            "'queueCounter': 0, 'headroomMode': 'queueDefault', 'headroomCellsAsked': 0, 'resumeMode': "
            "'queueDefault', 'resumeCellsAsked': 0})");
}

TEST(MmuEgressQueueConfig, HasTheFieldsOfItsBaseBeforeItsOwn) {
  // The queue id is given on construction and is the only field of its own that this type adds to
  // its base.
  MmuEgressQueueConfig config(7);
  config.alphaIs(alpha2);
  std::string const text = valueToStrep(config).str();
  EXPECT_THAT(text, testing::StartsWith("Value('ZezuduZeduded::MmuEgressQueueConfig', ** {'alphaMode': "));
  EXPECT_THAT(text, testing::EndsWith(", 'resumeCellsAsked': 0, 'qid': 7})"));
  // Reading the text back must give an equal value, the queue id and the changed alpha included.
  EXPECT_EQ(strepToValue<MmuEgressQueueConfig>(text), config);
  EXPECT_NE(MmuEgressQueueConfig(6), MmuEgressQueueConfig(7));
  EXPECT_THAT(
      [] {
        // A field that the type does not have is refused by name and not passed over, so the text
        // of another kind of queue cannot be taken for this one.
        strepToValue<MmuEgressQueueConfig>("Value('ZezuduZeduded::MmuEgressQueueConfig', ** {'pgId': 7})");
      },
      ThrowsMessage<RangeException>("MmuEgressQueueConfig has no such attribute: pgId"));
}

TEST(DedoduvMmuPortConfig, LeavesItsAlphasOutOfItsText) {
  DedoduvMmuPortConfig config;
  config.defaultLossyAlphaIs(alpha2);
  // The changed alpha is missing here, so two configurations that differ in their alphas alone
  // have the same text.
  EXPECT_EQ(
      valueToStrep(config),
      "Value('ZezuduZeduded::DedoduvMmuPortConfig', ** {'numMulticastQs': 8, 'defaultEgressMcReserved': "
      "8, 'defaultEgressMcMin': 0, 'defaultIngressReserved': 0, 'defaultEgressReserved': 8, "
      "'defaultBstProfile': 0, 'l2ControlReserved': 15, 'portMinReserved': 90})");
  // Reading still accepts an alpha that writing leaves out.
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
  // Asks for a number that no enumerator has, so the test need not be changed when enumerators are
  // added.
  U32 const unknown = Nyx::Testing::unknownNumber<MmuQueueConfig::ConfigMode>();
  EXPECT_THAT([&] { MmuQueueConfig::ConfigModeInstance(unknown); },
              ThrowsMessage<RangeException>("MmuQueueConfig::ConfigMode"));
  // Names are compared with their case: "userdefined" is not "userDefined". The refusal then gives
  // the enumeration without its class, unlike the one by number above.
  EXPECT_THAT([] { MmuQueueConfig::ConfigModeInstance("userdefined"); },
              ThrowsMessage<RangeException>("ConfigMode"));
  // Turning an unknown number into text does not throw. It gives the class, the enumeration and
  // the number.
  EXPECT_EQ(stringValue(MmuQueueConfig::ConfigMode(unknown)),
            "MmuQueueConfig::ConfigMode(" + std::to_string(unknown) + ")");
  EXPECT_EQ(valueToStrep(MmuQueueConfig::userDefined), "'userDefined'");
}

TEST(DedoduvMmuKey, OrdersByUnitAndThenXpe) {
  EXPECT_LT(DedoduvMmuKey(1, 0), DedoduvMmuKey(1, 1));
  // The unit decides before the xpe: 1 with 255 still comes before 2 with 0.
  EXPECT_LT(DedoduvMmuKey(1, 255), DedoduvMmuKey(2, 0));
  // The largest unit must not be cut to fewer bits, or it could fall behind unit 0.
  EXPECT_GT(DedoduvMmuKey(65535, 0), DedoduvMmuKey(0, 255));
}

// ---- Entities

using View = Ptr<Nyx::GenericIf>;

template <class T>
View view(T const& value) {
  // Wraps a plain value so that it can be read and set by attribute name, just like an entity.
  return new Nyx::ValueView<T>(value);
}

TEST(DedoduvMmuHwConfig, GivesFieldsOfTheEthernetDefaultsToGenericAccess) {
  Nyx::Testing::TwoEnds ends;
  Ptr<DedoduvMmuHwConfig> const config = dedoduvMmuHwConfigFactory("chip");
  ends.agent->join(config);
  ends.drain();
  // Recording starts after the first drain, so only what the sets below cause could be heard.
  auto const reactor = Nyx::Testing::record(config);
  // One view writes into the entity, the other into a separate plain value. The second serves as
  // the expectation for the first.
  View const attributes = Nyx::NyxType::genericIf(config.get(), false), fields = view(DedoduvMmuPortConfig());
  struct {
    char const* name;
    View value;
  } const cases[] = {
      {"numMulticastQs", view(U8(1))},         {"defaultLosslessAlpha", view(alpha1)},
      {"defaultLossyAlpha", view(alpha2)},     {"defaultEgressAlpha", view(alpha4)},
      {"defaultIngressReserved", view(U8(2))}, {"defaultEgressReserved", view(U8(3))},
      {"l2ControlReserved", view(U8(4))},      {"portMinReserved", view(U8(5))},
  };
  for (auto const& [name, value] : cases) {
    // The same set goes to both views. The plain value keeps the fields of earlier cases, so each
    // comparison also shows that no earlier field was lost.
    for (View const& shown : {attributes, fields})
      shown->attributeOp({shown->attributeId(name), Nyx::GenericIf::AttributeOp::set}, {}, value);
    EXPECT_EQ(config->defaultEtherPortConfig(), *fields->as<DedoduvMmuPortConfig>()) << name;
    // Without the set flag, the same operation reads the field back.
    EXPECT_EQ(attributes->attributeOp({attributes->attributeId(name)})->strRep(), value->strRep()) << name;
  }
  // The defaults for fabric ports have the same type but are a separate attribute, and must stay
  // as they were.
  EXPECT_EQ(config->defaultFabricPortConfig(), DedoduvMmuPortConfig());

  // Nobody has been told.
  ends.drain();
  // The peer still has the untouched defaults, and neither reactor nor version has noticed the
  // sets. To send new defaults, the whole value has to be assigned, as the test of the exchange
  // does.
  EXPECT_EQ(ends.copyOf(config)->defaultEtherPortConfig(), DedoduvMmuPortConfig());
  EXPECT_THAT(reactor->heard(), testing::IsEmpty());
  EXPECT_EQ(config->version(), 0u);
}

TEST(DedoduvMmuUnitStatus, WorksOutTotals) {
  // The 1000 is the number of cells from which the unreserved totals are worked out.
  Ptr<DedoduvMmuUnitStatus> const unit = new DedoduvMmuUnitStatus(DedoduvMmuKey(2, 1), 1000);
  // Ether ports are all ports without the fabric ports: 36 - 4 = 32.
  unit->totalPhyPortsIs(36);
  unit->totalFabricPortsIs(4);
  // The system's share at ingress is 10 + 20 + 30 + 40 = 100. With 50, 60 and 70 for groups and
  // headroom, 280 are reserved and 720 of 1000 are left. The shared total adds the 40 of unused
  // ports again, which gives 760.
  unit->ingressPortReservedIs(10);
  unit->ingressFabricPortReservedIs(20);
  unit->l2ControlIngressReservedIs(30);
  unit->unusedPortIngressReservedIs(40);
  unit->pgQTotalReservedIs(50);
  unit->pgHeadroomIs(60);
  unit->globalHeadroomIs(70);
  // Powers of two show in a sum which parts went into it. The first five make 31, and with 32 and
  // 64 it is 127. That leaves 873, and the 16 of unused ports bring the shared total to 889.
  unit->l2ControlEgressReservedIs(1);
  unit->egressPriorityCpuQReservedIs(2);
  unit->egressRegularCpuQReservedIs(4);
  unit->egressFabricQReservedIs(8);
  unit->unusedPortEgressReservedIs(16);
  unit->ucQTotalReservedIs(32);
  unit->mcQTotalReservedIs(64);
  unit->ingressFabricHeadroomReservedIs(500);  // in none of the totals

  Ptr<Nyx::GenericIf> const view = Nyx::NyxType::genericIf(unit.get(), true);
  struct {
    char const* total;
    char const* value;
    // The shared total asks for the unreserved, that for the reserved, and that for the system's
    // share, so reading it counts 4 accesses.
    U32 accesses;  // one more for each total within the total
  } const cases[] = {
      {"unit", "2", 1},
      {"xpe", "1", 1},
      {"totalEtherPorts", "32", 1},
      {"systemIngressReserved", "100", 1},
      {"ingressReserved", "280", 2},
      {"ingressUnreserved", "720", 3},
      {"ingressShared", "760", 4},
      {"systemEgressReserved", "31", 1},
      {"egressReserved", "127", 2},
      {"egressUnreserved", "873", 3},
      {"egressShared", "889", 4},
  };
  for (auto const& [total, value, accesses] : cases) {
    U32 const before = unit->accesses();
    EXPECT_EQ(view->attributeOp({view->attributeId(total)})->strRep(), value) << total;
    EXPECT_EQ(unit->accesses() - before, accesses) << total;
  }

  // The headroom grows from 70 to 1070 and the reserved cells from 280 to 1280. The result is
  // unsigned, so 1000 - 1280 wraps round instead of becoming negative.
  unit->globalHeadroomInc(1000);
  EXPECT_EQ(unit->ingressUnreserved(), U32(-280)) << "more is reserved than there is";
}

// ---- Between processes

TEST(Buffer, IsConfiguredByAnAgentAndReportedByTheDriver) {
  // Each end has a directory of its own, where the roots joined at the other end appear under
  // their names.
  Ptr<Nyx::Dir> const atAgent = new Nyx::Dir("agent"), atDriver = new Nyx::Dir("driver");
  Ptr<AttrLog> const agent = new AttrLog(atAgent), driver = new AttrLog(atDriver);
  AttrLog::connect(agent, driver);
  auto const drain = [&] { Nyx::Testing::drain(agent, driver); };
  IntfId const port("Ethernet1");

  // The agent configures.
  Ptr<MmuConfigDir> const profiles = mmuConfigDirFactory("profiles");
  Ptr<DedoduvMmuConfig> const config = profiles->dedoduvMmuConfigIs("chip");
  MmuEgressQueueConfig queue(3);
  queue.reserveModeIs(MmuQueueConfig::userDefined);
  queue.reserveCellsAskedIs(200);
  // The queue brings its id 3 with it and is found under that id below.
  config->queueConfigIs("storage")->unicastQConfigIs(queue);
  config->currIntfProfileNameIs(port, "storage");
  Ptr<MmuHwConfigDir> const hardware = mmuHwConfigDirFactory("hardware");
  Ptr<DedoduvMmuHwConfig> const hwConfig = hardware->dedoduvMmuHwConfigIs("chip");
  DedoduvMmuPortConfig defaults;
  defaults.defaultLossyAlphaIs(alpha2);
  hwConfig->defaultEtherPortConfigIs(defaults);
  agent->join(profiles);
  agent->join(hardware);
  drain();

  // The driver reads it, and reports.
  Ptr<DedoduvMmuConfig> const wanted = atDriver->entity<MmuConfigDir>("profiles")->dedoduvMmuConfig();
  // An interface names its profile, and the profile name then leads to the queue settings.
  Nyx::Name const profile(wanted->currIntfProfileName(port));
  EXPECT_EQ(wanted->queueConfig(profile)->unicastQConfig(3), queue);
  Ptr<DedoduvMmuHwConfig> const toProgram =
      atDriver->entity<MmuHwConfigDir>("hardware")->dedoduvMmuHwConfig();
  EXPECT_EQ(toProgram->defaultEtherPortConfig(), defaults);  // unlike its text, with the alpha
  Ptr<MmuStatusDir> const reports = mmuStatusDirFactory("reports");
  // The driver's status refers to its own copy of the configuration. At the agent, the reference
  // must lead to the original, as is checked below.
  Ptr<DedoduvMmuStatus> const status = reports->dedoduvMmuStatusIs("chip", wanted);
  DedoduvMmuKey const part(0, 1);
  Ptr<DedoduvQueueStatus> const queues = status->mmuUnitStatusIs(part, 1000)->currQueueStatusIs("queues");
  // The driver grants 150 cells where 200 were asked for, so the two numbers cannot be mixed up
  // unnoticed.
  queues->unicastQStatusIs(3)->reserveCellsGrantedIs(port, 150);
  driver->join(reports);
  drain();

  // The agent reads that, and asks for the watermarks.
  Ptr<DedoduvMmuStatus> const seen = atAgent->entity<MmuStatusDir>("reports")->dedoduvMmuStatus();
  EXPECT_EQ(seen->config(), config);
  Ptr<DedoduvQueueStatus> const seenQueues = seen->mmuUnitStatus(part)->currQueueStatus();
  EXPECT_EQ(seenQueues->unicastQStatus(3)->reserveCellsGranted(port), 150);
  // Raising the number is the whole request. The driver sees it in its copy of the hardware
  // configuration.
  hwConfig->watermarkReqIdInc(1);
  drain();

  // The driver answers.
  queues->ingressWatermarkStatusIs(port)->sharedCellsIs(7, 640);
  queues->headroomPoolWatermarkStatusIs()->headroomCellsIs(25);
  // The answer repeats the number of the request and is set after the watermarks, so that it
  // follows what it stands for.
  status->watermarkRespIdIs(toProgram->watermarkReqId());
  drain();
  EXPECT_EQ(seen->watermarkRespId(), hwConfig->watermarkReqId());
  EXPECT_EQ(seenQueues->ingressWatermarkStatus(port)->sharedCells(7), 640u);
  EXPECT_EQ(seenQueues->headroomPoolWatermarkStatus()->headroomCells(), 25);
}

}  // namespace
}  // namespace ZezuduZeduded
