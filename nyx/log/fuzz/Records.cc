// A peer that sends anything at all. What this end refuses changes nothing, and whatever has come, the next
// good record is applied. An authority keeps its own entities as they are.
#include <random>

#include "hw/Torvane.h"
#include "hw/TorvaneMountState.h"
#include "inventory/InvDiradu.h"
#include "inventory/InvDpll.h"
#include "mmu/DiraduMmu.h"
#include "nyx/AttrLog.h"
#include "nyx/log/TreeTesting.h"
#include "nyx/log/fuzz/Target.h"
#include "phy/HwPhyDiradu.h"
#include "platform/PllRole.h"

using namespace Nyx;
using namespace Hardware::Diradu;
using namespace Hardware::Phy;

namespace {

// ---- The end that is attacked

// Joins what arrives to a further log.
class Forwarder : public Dir::NotifieeConst {
 public:
  // notifierIs() comes first, as registration needs the directory to listen to.
  Forwarder(Ptr<Dir> const& from, Ptr<AttrLog> to) : to_(std::move(to)) {
    notifierIs(from);
    isRegisteredNotifieeIs(true);
  }

 private:
  void onEntity(Ptr<Entity> const& entity) override {
    // One callback serves both ways: an entity still in the directory has come, one no longer
    // there has gone.
    if (std::ranges::count(notifier()->entities(), entity))
      to_->join(entity);
    else
      to_->leave(entity);
  }
  Ptr<AttrLog> to_;
};

// Versions are left out: a value that its entity has looked at and refused leaves its step behind.
std::string address(Entity const& entity) {
  // The address tells an entity from an equal one that has taken its place.
  return std::to_string(reinterpret_cast<std::uintptr_t>(&entity));
}

// Member order matters: log is built from arrivals, and forwarder from arrivals and further. Both
// are there before the constructor's body joins own, so the forwarder already listens by then.
struct End {
  // onRefused keeps this, so an End has to stay where it was built.
  explicit End(bool isAuthority = false)
      : log(new AttrLog(arrivals, {.isAuthority = isAuthority,
                                   .onRefused = [this](std::exception const& e) { refusal = e.what(); }})) {
    // writeBack() looks these names up again. Joining and running here also settles the ids that
    // attack() and foreignRecords() use.
    own->dedoduvConfigIs("chip")->dedoduvPortConfigIs(DedoduvPortId(1), 2)->portSerdesIs(portModeEt40G);
    log->join(own);
    while (log->run()) {
    }
  }
  std::string everything() const {
    return treeText(arrivals->entities(), address) + treeText(std::vector{own}, address);
  }

  std::optional<std::string> refusal;
  Ptr<Config> own = configFactory("own");
  Ptr<Dir> arrivals = new Dir("arrivals");
  Ptr<AttrLog> log;
  Ptr<AttrLog> further = new AttrLog(nullptr, {.capacity = 4096, .maxMessageSize = 512});
  Ptr<Forwarder> forwarder = new Forwarder(arrivals, further);
};

// ---- What real peers send

class Peer {
 public:
  // Lets everything through, and notes what goes to the end.
  void talk() {
    // The peer's log runs only when the end had nothing to run. The loop ends once neither has run
    // and neither has output left.
    while (end_.log->run() || log->run() || end_.log->hasOutput() || log->hasOutput()) {
      log->received(end_.log->output());
      end_.log->sent(end_.log->output().size());
      // Taken before sent() drops the output. Only this direction is kept, as an input stands for
      // what a peer sends.
      told += log->output();
      end_.log->received(log->output());
      log->sent(log->output().size());
    }
  }
  template <class T>
  Ptr<T> join(Ptr<T> root) {
    log->join(root);
    // Keeps the root alive: the functions below drop their own Ptr on return, and corpus() lets
    // the peer talk once more after that.
    roots_.push_back(root);
    return root;
  }

  std::string told;
  Ptr<Dir> arrivals = new Dir("peer");
  Ptr<AttrLog> log = new AttrLog(arrivals, {.maxMessageSize = 128});

 private:
  // Built as attack() builds its own, so the ids in the recorded stream fit a fresh End too.
  End end_;
  std::vector<Ptr<Entity>> roots_;
};

void configure(Peer& peer) {
  Ptr<Config> const config = peer.join(configFactory("sys"));
  Ptr<Fru::Gpo> const gpo = peer.join(Ptr(new Fru::Gpo("gpo")));
  config->fruNameIs(std::string(300, 'f'));
  config->dedoduvPortGroupDefaultIs("group", std::string(300, 'g'));
  config->dedoduvPortGroupListIs("list")->groupsIs("ports")->portsIs("Ethernet1", true);
  Ptr<DedoduvConfig> const chip = config->dedoduvConfigIs("chip");
  chip->ledResetIs(gpo);
  chip->hamIs("ham", 1, 2, "file", "device", "dir", Inventory::PciAddress(1, 2, 3, 4), Inventory::PciId(5, 6),
              true);
  chip->serdesConfigIs({1, 2}, 1, 2, true, false, 0, 1, 2, 3, -4, false, 5, 6, 7, 1);
  chip->serdesSignalParamsMapIs(Units::Meters(1), Units::Meters(2), {1, 2, 3});
  chip->dedoduvTempSensorConfigIs(
      Hardware::SensorId(7), peer.join(Ptr(new Environment::Temperature::TempSensorConfig("temperature"))));
  chip->dedoduvPortLedConfigIs("led", DedoduvPortId(1), DedoduvPortId(2), DedoduvPortId(3))
      ->ledColorGposIs("red", gpo);
  Ptr<DedoduvPortConfig> const port = chip->dedoduvPortConfigIs(DedoduvPortId(5), 3);
  port->portSerdesIs(portModeEt40G)->serdesIs({3, 1}, true);
  port->tomahawkTuningIs(portFiberModeEt25G, 1, 2, true, false, 3, 4, 5, 6, 7, 8);
  // What is built above goes out here, so that the changes and removals below have something to
  // act on. They go out with the last talk() in corpus().
  peer.talk();
  chip->fapIdIs(SchanAccel::FapId(3));
  chip->serdesConfigIs({1, 2}, 1, 2, true, false, 0, 9, 9, 9, 9, false, 5, 6, 7, 1);
  chip->dedoduvPortLedConfig("led")->ledColorGposDel("red");
  chip->hamIs("other", 1, 2, "", "", "", {}, {}, false);
  chip->dedoduvPortConfigDel(DedoduvPortId(5));
  config->fruNameIs("");
  config->dedoduvPortGroupDefaultDel("group");
}

void report(Peer& peer) {
  Ptr<Status> const status = peer.join(statusFactory("sys"));
  Ptr<DedoduvStatus> const chip = status->dedoduvStatusIs("chip");
  chip->numPortsInFabricTrunkToPeerModIs(1, 2);
  chip->fabricIntfToPeerModIdIs(Lumo::IntfId("Fabric1"), ZezuduZeduded::ModId(3));
  Ptr<DedoduvPortStatus> const port = chip->dedoduvPortStatusIs(DedoduvPortId(5));
  port->activeSerdesIs({3, 1}, true);
  port->counterIs(Counter(1, inErrors, Quo::Counters::CounterIndex(7), 32, "errors"));
  port->phyStatusIs(peer.join(Ptr(new Wc40Status("phy", mdioClause45, nullptr, nullptr, 2))));
  chip->dedoduvLedProcStatusIs(1)->bitstreamIs({2, 3});
  Ptr<MountState> const mount = peer.join(mountStateFactory("mount"));
  peer.talk();
  mount->supportsFecIs(true);
  port->activeSerdesDel({3, 1});
  port->counterDel(inErrors);
  port->phyStatusDel(2);
  // The talk() that follows carries the leaving out before mount joins again. The log is called
  // directly, as roots_ already holds mount and keeps it alive meanwhile.
  peer.log->leave(mount);
  peer.talk();
  peer.log->adapter(*chip)->doThis();
  peer.log->join(mount);
}

void reportBuffers(Peer& peer) {
  using namespace ZezuduZeduded;
  Ptr<DedoduvMmuConfig> const config = peer.join(dedoduvMmuConfigFactory("config"));
  Ptr<DedoduvQueueConfig> const queues = config->queueConfigIs("profile");
  MmuIngressPriorityGroupConfig group(3);
  group.alphaIs(alpha4);
  queues->priorityGroupPerQConfigIs(group);
  config->currIntfProfileNameIs(Lumo::IntfId("Ethernet1"), "profile");
  Ptr<DedoduvMmuStatus> const status = peer.join(dedoduvMmuStatusFactory("status", config));
  Ptr<DedoduvQueueStatus> const unit = status->mmuUnitStatusIs({1, 2}, 4096)->currQueueStatusIs("queues");
  Ptr<MmuIngressWatermarkStatus> const marks = unit->ingressWatermarkStatusIs(Lumo::IntfId("Ethernet1"));
  marks->sharedCellsIs(7, 100);
  marks->headroomCellsIs(3, 50);
  status->profileStatusIs("profile")->numPortsInc(1, 2);
  peer.talk();
  marks->sharedCellsDel(7);
  marks->sharedCellsIs(200, 5);
  unit->headroomPoolWatermarkStatusIs()->headroomCellsIs(4);
  status->profileStatus("profile")->numPortsDec(1, 1);
}

void takeStock(Peer& peer) {
  using namespace Inventory;
  Ptr<DiraduDir> const inventory = peer.join(diraduDirFactory("inventory"));
  Ptr<Inventory::Dedoduv> const chip = inventory->dedoduvIs("chip");
  chip->pllClockPhyIs(peer.join(Ptr(new SmbDpll("pll", Hardware::Dpll::pllPhy()))));
  chip->serdesListIs(DedoduvSerdes({1, 2}, {}));
  chip->connectionIs(5);
  chip->addressIs(PciAddress(1, 2, 3, 4));
  peer.join(dpllDirFactory("dplls"))->dpllIs("dpll", Hardware::SmbusDeviceId(3))->serialNumIs("1234");
  // The inner join() is evaluated first, so the Device is on the log before the OtepDesc built on
  // it.
  Ptr<MdioOtep::OtepDesc> const otep = peer.join(Ptr(
      new MdioOtep::OtepDesc("otep", peer.join(Ptr(new Hardware::Mdio::Device("mdio"))),
                             Hardware::KimboAccelId(1), Hardware::Mdio::BusId(2), Hardware::Mdio::PortAddr(3),
                             MdioClient::clause45, Hardware::KimboAgentId(4))));
  Ptr<Wc40Config> const phy =
      peer.join(wc40ConfigDirFactory("owned"))->phyConfigIs("phy", otep, "api", "1", 2);
  Ptr<Wc40ConfigPtrDir> const phys = peer.join(wc40ConfigPtrDirFactory("referred"));
  phys->phyConfigIs(phy);
  peer.talk();
  otep->busIdIs(Hardware::Mdio::BusId(9));
  phy->diagsModeEpochInc(1);
  // Touches "referred" only, so the reference goes while phy stays in "owned".
  phys->phyConfigDel("phy");
}

// A peer may also write to what this end has joined.
void writeBack(Peer& peer) {
  // Has to come first: own reaches the peer's arrivals only by talking, and the lookup below needs
  // it there.
  peer.talk();
  Ptr<Config> const config = peer.arrivals->entity<Config>("own");
  config->completeIs(true);
  config->cardTypeIs("fixed");
  Ptr<DedoduvConfig> const chip = config->dedoduvConfig("chip");
  chip->dedoduvPortConfig(DedoduvPortId(1))->portSerdes(portModeEt40G)->serdesIs({0, 1}, true);
  chip->dedoduvLedProcConfigIs(1)->lengthIs(5);
  peer.talk();
  config->dedoduvConfigDel("chip");
}

// ---- Streams as records

std::string recordOf(NboAttrLog::MsgHeader const& header, std::string_view body) {
  NboAttrLog::Out out;
  out.nextHeaderIs(header);
  out.putBytes(body);
  out.end();
  return {out.records().data(), out.records().size()};
}

// The last one may be cut.
std::vector<std::string> recordsIn(std::string_view stream) {
  std::vector<std::string> all;
  while (!stream.empty()) {
    // The four bytes in front count what follows: a length of 2 makes a record of 6 bytes. The 4
    // is a size_t, so on a 64-bit platform a length of 0xffffffff does not wrap round to 3. A
    // claim beyond the stream is cut by substr().
    std::size_t const size = stream.size() < 4 ? stream.size() : load<U32>(stream.data()) + std::size_t(4);
    all.emplace_back(stream.substr(0, size));
    // Goes by the size taken, since the size claimed may be more than what is left. Each piece has
    // at least one byte, so the loop ends.
    stream.remove_prefix(all.back().size());
  }
  return all;
}
// A bare length of 0 does not count as whole. The size is tested first, so that load() has its
// four bytes.
bool isWhole(std::string const& record) {
  return record.size() > 4 && load<U32>(record.data()) == record.size() - 4;
}

// Kinds of records that this library reads but does not write: synchronisation modes, and envelopes that
// offer several ids.
std::string foreignRecords() {
  using namespace std::literals;
  constexpr U64 kOwnChip = 5;
  std::string all;
  // The mode goes as four bytes with the low one last. The s suffix keeps zero bytes that a plain
  // literal would end at.
  for (char mode : {2, 1}) all += recordOf({2, NboAttrLog::kSyncMode}, "\0\0\0"s + mode);
  all += recordOf({kOwnChip, NboAttrLog::kEnvelope},
                  "\0\x0c\0\x13\0\0\x27\x0f\0\0\x01\x0b\0\0\0\0\0\x09\x03\0\0\0\0\0\0\0\x14"s);
  all += recordOf({kOwnChip, -NboAttrLog::kEnvelope}, "\0\x08\0\0\xff\xff\xfe\xf5\0\x09"s);
  return all;
}

}  // namespace

std::vector<std::string> const& corpus() {
  static std::vector<std::string> const all = [] {
    std::vector<std::string> streams;
    for (auto const play : {configure, report, reportBuffers, takeStock, writeBack}) {
      // A new peer and a new End each time, so that each stream stands by itself and begins with
      // the first ids.
      Peer peer;
      play(peer);
      peer.talk();
      streams.push_back(peer.told + foreignRecords());
    }
    return streams;
  }();
  return all;
}

namespace {

// Feeds the records one by one to a fresh End and compares its trees around each of them. At the
// end an authority must still have its own tree as it was, and any other end must take one more
// good record.
void attack(bool isAuthority, std::vector<std::string> const& records) {
  End end(isAuthority);
  std::string const own = treeText(std::vector{end.own}, address);
  std::string before = end.everything();
  for (std::string const& record : records) {
    // Cleared, so that a refusal found below belongs to this record.
    end.refusal.reset();
    end.log->received(record);
    end.log->run();
    // Nobody reads the answers, so they count as sent at once and do not pile up. The further log
    // is emptied in the same way.
    end.log->sent(end.log->output().size());
    end.further->run();
    end.further->sent(end.further->output().size());
    std::string const after = end.everything();
    // A record without a refusal may change the trees. As before moves on each time, the
    // comparison is with the state just ahead of this record.
    require(!end.refusal || after == before, "a refused record has changed something",
            end.refusal.value_or(""));
    before = after;
  }
  if (isAuthority)
    return require(treeText(std::vector{end.own}, address) == own, "an authority has given in");
  // After a cut record the log still waits for the rest and would take the good record's bytes for
  // it: with a length of 10 and 6 bytes there, the next 4 would be swallowed.
  if (end.log->isBroken() || (!records.empty() && !isWhole(records.back()))) return;
  // The opposite of what is there now. If the records have left it true, false is sent, so the
  // check below passes only when this record is applied.
  bool const complete = !end.own->complete();  // attribute 259 of the entity that the peer knows as 3
  end.log->received(recordOf({3, 259, false, 1}, {reinterpret_cast<char const*>(&complete), 1}));
  end.log->run();
  require(end.own->complete() == complete, "a good record is not applied");
}

}  // namespace

int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size) {
  std::vector<std::string> const records = recordsIn({reinterpret_cast<char const*>(data), size});
  for (bool const isAuthority : {false, true}) attack(isAuthority, records);
  return 0;
}

// ---- Mutations of records

namespace {

void changeHeader(std::string& record, std::minstd_rand& random) {
  using namespace NboAttrLog;
  static constexpr U32 kKinds[] = {
      0, kChildCreation, U32(Marker::begin), U32(Marker::abort), U32(Marker::end), U32(Marker::keep)};
  // Past the length, which stays true because the header is rewritten in place. The caller makes
  // sure that the record is long enough to hold one.
  char* const at = record.data() + sizeof(U32);
  MsgHeader header = MsgHeader::read(at);
  switch (random() % 4) {
    case 0:
      header.entityId = random() % 64;
      break;
    case 1:
      // Moves the id by -2 to 2, so 259 becomes 257 to 261. The arithmetic is unsigned: 0 - 2
      // wraps round and counts as -2 once back in the signed id.
      header.attributeId += random() % 5 - 2;
      break;
    case 2:
      header.attributeId = -header.attributeId;
      break;
    case 3:
      header.kind = kKinds[random() % std::size(kKinds)];
  }
  header.write(at);
}

// The length in front stays true.
void changeBytes(std::string& record) {
  std::string bytes = record.substr(sizeof(U32));
  std::size_t const size = bytes.size();
  // Room to grow by 16 bytes. A body of 20 may become up to 36; if it comes back as 23, the length
  // is stored as 23 and the record has 27 bytes.
  bytes.resize(size + 16);
  bytes.resize(LLVMFuzzerMutate(reinterpret_cast<std::uint8_t*>(bytes.data()), size, bytes.size()));
  record.resize(sizeof(U32));
  store(U32(bytes.size()), record.data());
  record += bytes;
}

void change(std::vector<std::string>& records, std::minstd_rand& random) {
  // Takes a remainder by the size, so what it picks from must not be empty. It never gives end(),
  // so an insertion lands in front of an existing record.
  auto const any = [&](auto& of) { return of.begin() + random() % of.size(); };
  auto const one = any(records);
  switch (random() % 6) {
    case 0:
      records.erase(one);
      break;
    case 1:
      records.insert(any(records), std::string(*one));
      break;
    case 2:
      std::iter_swap(one, any(records));
      break;
    case 3: {  // what another peer has sent
      // Not empty, as each stream in the corpus ends with the foreign records. The ids come from
      // another exchange and may lead to other entities here.
      auto const others = recordsIn(*any(corpus()));
      records.insert(one, *any(others));
      break;
    }
    case 4:
      if (isWhole(*one) && one->size() >= NboAttrLog::kFrameSize) changeHeader(*one, random);
      break;
    case 5:
      if (isWhole(*one)) changeBytes(*one);
  }
}

}  // namespace

std::size_t LLVMFuzzerCustomMutator(std::uint8_t* data, std::size_t size, std::size_t most, unsigned seed) {
  std::minstd_rand random(seed);
  std::vector<std::string> records = recordsIn({reinterpret_cast<char const*>(data), size});
  // An empty input has no record for change() to pick. About one in twenty of the others is
  // changed as plain bytes, which can also make a length false.
  if (records.empty() || random() % 20 == 0) return LLVMFuzzerMutate(data, size, most);
  change(records, random);
  std::string stream;
  for (std::string const& record : records) stream += record;
  // The cut may split the last record, which recordsIn() hands on as it is.
  stream.resize(std::min(stream.size(), most));
  std::copy(stream.begin(), stream.end(), data);
  return stream.size();
}
