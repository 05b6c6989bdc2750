#include "nyx/log/Turns.h"

#include "nyx/log/AttrLog.h"

namespace Nyx {

using namespace NboAttrLog;

// ---- Roots

Turns::~Turns() {
  beginRound();
  while (RootRecord* const gone = roots_.first()) delete gone;
}

void Turns::beginRound() {
  while (RootRecord* const next = nextRoots_.first()) next->enter(roots_);
}

// One that has waited for an entity id still belongs to the round that it has come in.
void Turns::wantRoot(StreamAdapter& root) {
  bool const hasWaited = root.isRoot_ && !root.isOn_;
  if (!root.rootRecord_) root.rootRecord_ = std::make_unique<RootRecord>(root);
  root.rootRecord_->enter(hasWaited ? roots_ : nextRoots_);
}

void Turns::wantEnd(StreamAdapter& root) {
  RootRecord* const gone = root.rootRecord_.release();
  gone->coming = nullptr;
  gone->goneId = root.entityId_;
  gone->enter(nextRoots_);
}

// Tells the peer of the next root. One that waits for an entity id lets the others pass.
bool Turns::sendRoot() {
  RootRecord* const next = roots_.first();
  if (!next) return false;
  Ptr<StreamAdapter> const coming = next->coming;
  if (!coming) {
    Out& out = log_.out();
    out.nextHeaderIs({.entityId = 1, .attributeId = -kWholeEntity});
    out.put(next->goneId);
    out.end();
    delete next;
    return true;
  }
  if (coming->isAttached() && !coming->entity_->parent() &&
      coming->referToArguments(*coming, StreamAdapter::kCreation, nullptr)) {
    try {
      bool const isNew = !coming->isOn_;
      if (isNew) coming->tellOwnReferrers();
      coming->putRoot();
      if (isNew) {
        log_.bind(*coming, log_.rootFlags() | coming->flags_);
        coming->doThis();
      }
    } catch (AttrLogRecordException const&) {  // it would never go out
      log_.detach(*coming->entity_);
      coming->tellUnsent(0);
      return true;
    }
  }
  next->exit();
  if (coming->isRoot_) wantWhole(*coming);
  return true;
}

void Turns::wantWhole(StreamAdapter& root) {
  if (!root.isOn_ || log_.isWhole(*root.entity_)) return;
  if (root.rootRecord_->isEmpty()) root.rootRecord_->enter(joined_);
}

void Turns::want(StreamAdapter& adapter) {
  adapter.enter(wanted_);
  adapter.isThrough_ = false;
}

void Turns::need(StreamAdapter& adapter) {
  adapter.isThrough_ = false;
  if (!adapter.isEmpty() && !adapter.isPassing()) adapter.enter(needed_);
}

void Turns::needNew(StreamAdapter& adapter) {
  need(adapter);
  adapter.isNew_ = !adapter.isEmpty();
}

// The trees that have come are whole once they have gone, and all that waits for its turn by now, since they
// may refer to it. What is joined or changed later puts off none of them.
void Turns::gatherJoined() {
  if (joined_.isEmpty()) return;
  while (RootRecord* const root = joined_.first()) {
    root->enter(arriving_);
    needNew(*root->coming);
    root->coming->needReferences();
  }
  while (StreamAdapter* const waiting = wanted_.first()) needNew(*waiting);
}

// Tells the peer that the next root is whole. Not while there lacks memory to mark what refers to others.
bool Turns::sendWhole() {
  if (arriving_.isEmpty()) gatherJoined();
  RootRecord* const next = arriving_.first();
  if (!next || !needed_.isEmpty() || !log_.untold_.isEmpty()) return false;
  StreamAdapter& root = *next->coming;
  if (!root.isSilent()) {  // else it comes back when it may speak
    // The record would end a transfer. That is not needed, or the next one would be so too.
    if (root.flowOut_ && root.flowOut_->begun.any()) return runPass(root, false), true;
    Out& out = log_.out();
    out.nextHeaderIs({.entityId = root.entityId_, .attributeId = kSyncMode});
    out.put(U32(StreamAdapter::synchronized));
    out.end();
    root.syncMode_ = StreamAdapter::synchronized;
  }
  next->exit();
  return true;
}

// ---- Passes

void Turns::beginPass() {
  isStopped_ = false;
  recordsSeen_ = log_.out().count();
}

bool Turns::mayGoOn() {
  if (recordsSeen_ != log_.out().count()) {
    recordsSeen_ = log_.out().count();
    isStopped_ = !log_.hasRoom() || !log_.continueFlowOut();
  }
  return !isStopped_;
}

// Roots go first, since others may refer to them. But they may come and go all the time, so now and then the
// others have their turn.
bool Turns::sendNext() {
  if (roots_.isEmpty()) {
    if (sendWhole()) return true;
    beginRound();
  }
  bool const isTurnOfOthers = !roots_.isEmpty() && ++count_ % 8 == 0;
  return (isTurnOfOthers && runPass()) || sendRoot() || runPass();
}

// Gives one of those that have something to send its pass. For all that another one writes, those that trees
// on their way need may write as much.
bool Turns::runPass() {
  bool const isNeeded = wanted_.isEmpty() || (owed_ && !needed_.isEmpty());
  StreamAdapter* const next = (isNeeded ? needed_ : wanted_).first();
  if (!next) return false;
  std::size_t const before = log_.output().size();
  runPass(*next, isNeeded);
  std::size_t const written = log_.output().size() - before;
  owed_ = isNeeded ? owed_ - std::min(owed_, written) : written;
  return true;
}

// It keeps its place when that throws.
void Turns::runPass(StreamAdapter& passing, bool isNeeded) {
  Ptr<StreamAdapter> const adapter(&passing);
  AttributeId const next = adapter->handleAttrFlowOut(adapter->flowOut_->from);
  adapter->exit();
  if (!adapter->flowOut_) return;  // the entity has left the log
  adapter->flowOut_->from = next;
  if (!adapter->flowOut_->hasDirtyAttributes()) adapter->flowOut_.reset();
  bool const wasThrough = adapter->isThrough_;
  adapter->wantPass();  // a silent one asks again when it may speak
  // What was marked during a pass may stand before the place where that was, so a tree needs two.
  if (isNeeded && !adapter->isEmpty() && (next || !wasThrough)) {
    adapter->enter(needed_);
    adapter->isThrough_ = !next || wasThrough;
  } else {
    adapter->isNew_ = false;
  }
}

}  // namespace Nyx
