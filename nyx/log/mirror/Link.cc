/*
 * Moves bytes between the logs of two ends and watches what each of them writes. send() hands over
 * part of an output and run() lets one end work; both call check() first, so that fresh records
 * are looked at before they can leave. For this, seen counts the bytes of the present output
 * already looked at and has to shrink whenever output goes. An end that writes while it may not
 * causes a Failure.
 */
#include "nyx/log/mirror/Link.h"

#include <cstdlib>

namespace Nyx::Mirror {

namespace {

class Log : public AttrLog {
 public:
  Log(Ptr<Dir> arrivals, Link::Options const& options)
      : AttrLog(std::move(arrivals), options.log), recordsOfPass_(options.recordsOfPass) {}
  // Says no at each recordsOfPass_-th question: with 3, the first two are passed on to AttrLog and
  // the third ends the pass. The number must not be 0.
  bool continueFlowOut() override { return ++asked_ % recordsOfPass_ && AttrLog::continueFlowOut(); }

 private:
  U32 const recordsOfPass_;
  U32 asked_ = 0;
};

// Empty for a value of zeros: the first transfer of an entity is full of them.
std::string toText(std::string_view record, AttrLog const& log) {
  auto const header = NboAttrLog::MsgHeader::read(record.data() + 4);
  // kFrameSize counts one byte behind the body, so the body starts at kFrameSize - 1 and stops one
  // byte before the record's end.
  std::string_view const body =
      record.substr(NboAttrLog::kFrameSize - 1, record.size() - NboAttrLog::kFrameSize);
  if (!header.kind && !body.empty() && body.find_first_not_of('\0') == body.npos) return "";
  std::string text = "#" + std::to_string(header.entityId);
  S32 const attribute = header.attributeId;
  // An entity that is no longer on the log is told by its id alone.
  if (Entity const* const entity = log.entity(header.entityId))
    text += ' ' + entity->fullName().str() + '.' + entity->attributeString(std::abs(attribute)).str();
  if (attribute < 0) text += " removed";
  if (header.kind == NboAttrLog::kChildCreation) text += " created";
  if (header.kind == U32(NboAttrLog::Marker::begin)) text += " begin";
  if (header.kind == U32(NboAttrLog::Marker::abort)) text += " abort";
  if (header.kind == U32(NboAttrLog::Marker::end)) text += " end";
  text += ' ';
  for (U8 byte : body.substr(0, 40))
    for (int digit : {byte >> 4, byte & 15}) text += "0123456789abcdef"[digit];
  return text;
}

}  // namespace

void Link::connect(Options const& options) {
  isDirect_ = options.isDirect;
  for (End& end : ends) {
    end.log = new Log(end.arrivals, options);
    end.mayWrite = true;
    // Both counts belong to the old log and would be wrong for the new one.
    end.records = end.seen = 0;
  }
  if (isDirect_) AttrLog::connect(ends[0].log, ends[1].log);
}

void Link::send(int from, std::size_t bytes) {
  check();
  if (isDirect_) return;
  std::string const moving(ends[from].log->output().substr(0, bytes));
  ends[!from].log->received(moving);
  ends[from].log->sent(moving.size());
  // Cannot fall below zero, as check() has just brought seen up to the whole output.
  ends[from].seen -= moving.size();
}

bool Link::run(int side) {
  check();
  End& peer = ends[!side];
  std::size_t const before = peer.log->output().size();
  bool hasMoved = true;
  try {
    hasMoved = ends[side].log->run();
  } catch (ReactorError const&) {
  }
  // On a direct connection this run may have taken output from the peer: if 100 bytes have become
  // 40, seen goes down by 60.
  peer.seen -= before - peer.log->output().size();
  check();
  return hasMoved;
}

void Link::check() {
  for (End& end : ends) look(end);
}

void Link::look(End& end) {
  std::string_view fresh = end.log->output().substr(end.seen);
  end.seen += fresh.size();
  while (tell_ && !fresh.empty()) {
    std::size_t const size = 4 + load<U32>(fresh.data());
    std::string const text = toText(fresh.substr(0, size), *end.log);
    if (!text.empty()) tell_("  " + end.name + " writes " + text);
    fresh.remove_prefix(size);
  }
  // Compares the count of records with the one remembered, since the output itself may already be
  // gone.
  bool const hasWritten = std::exchange(end.records, end.log->out().count()) != end.log->out().count();
  if (hasWritten && !end.mayWrite) throw Failure{end.name + " sends an echo"};
}

}  // namespace Nyx::Mirror
