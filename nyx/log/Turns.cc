// Whose turn it is to write: roots that come or go, and then whatever has something to send.
#include "nyx/log/AttrLog.h"

namespace Nyx {

using namespace NboAttrLog;

// ---- Roots

void AttrLog::join(ValidPtr<Entity> const& root) {
  if (root->parent()) throwRangeException(root->fullName().str() + " has a parent, which it comes with");
  StreamAdapter& adapter = adapterOf(*root);
  if (adapter.isAttached()) return;
  wantRoot(adapter);
  root->hasLeftTreeIs(false);
  claim(adapter);
  adapter.isRoot_ = true;
}

void AttrLog::leave(ValidPtr<Entity> const& root) {
  StreamAdapter const* const adapter = root->nyxStreamAdapter(*this);
  if (adapter && adapter->isRoot_) detach(*root);
}

void AttrLog::wantRoot(StreamAdapter& root) {
  if (!root.rootRecord_) root.rootRecord_ = std::make_unique<StreamAdapter::RootRecord>(root);
  root.rootRecord_->enter(roots_);
}

// Tells the peer of the next root. One that waits for an entity id lets the others pass.
bool AttrLog::sendRoot() {
  StreamAdapter::RootRecord* const next = roots_.first();
  if (!next) return false;
  Ptr<StreamAdapter> const coming = next->coming;
  if (!coming) {
    out_->nextHeaderIs({.entityId = 1, .attributeId = -kWholeEntity});
    out_->put(next->goneId);
    out_->end();
    delete next;
    return true;
  }
  if (coming->isAttached() && !coming->entity_->parent() &&
      coming->referToArguments(*coming, StreamAdapter::kCreation, nullptr)) {
    try {
      if (!coming->isOn_) coming->tellOwnReferrers();
      coming->putRoot();
      if (!coming->isOn_) bind(*coming, rootFlags() | coming->flags_);
      if (coming->isRoot_) coming->doThis();
    } catch (AttrLogRecordException const&) {  // it would never go out
      detach(*coming->entity_);
      coming->onNotificationException(0);
      return true;
    }
  }
  next->exit();
  if (coming->isRoot_) wantWhole(*coming);
  return true;
}

// The peer is to be told once the root has arrived with all that it holds.
void AttrLog::wantWhole(StreamAdapter& root) {
  if (!root.isOn_ || isWhole(*root.entity_)) return;
  if (root.rootRecord_->isEmpty()) root.rootRecord_->enter(joined_);
  needNew(root);
}

// The trees on their way are not whole before the entity has sent all that it has to send by now.
void AttrLog::need(StreamAdapter& adapter) {
  adapter.isThrough_ = false;
  if (!adapter.isEmpty() && !adapter.isPassing()) adapter.enter(needed_);
}

// The same for one that goes for the first time. What its references wait for is needed too, if it comes in
// time; what they are changed to later is not, or changes could put off the end for ever.
void AttrLog::needNew(StreamAdapter& adapter) {
  need(adapter);
  adapter.isNew_ = !adapter.isEmpty();
}

// Tells the peer that the next root is whole. The trees that come together go first, then all that waits for
// its turn by then, since they may refer to it. What is joined or changed later puts off none of them.
bool AttrLog::sendWhole() {
  if (!needed_.isEmpty()) return false;
  StreamAdapter::RootRecord* const next = arriving_.first();
  if (!next) {
    if (joined_.isEmpty()) return false;
    arriving_.takeAll(joined_);
    needed_.takeAll(wanted_);
    return true;
  }
  StreamAdapter& root = *next->coming;
  if (!root.isSilent()) {  // else it comes back when it may speak
    // The record would end a transfer. That is not needed, or the next one would be so too.
    if (root.flowOut_ && root.flowOut_->walk) return runPass(root, false), true;
    out_->nextHeaderIs({.entityId = root.entityId_, .attributeId = kSyncMode});
    out_->put(U32(StreamAdapter::synchronized));
    out_->end();
    root.syncMode_ = StreamAdapter::synchronized;
  }
  next->exit();
  return true;
}

void StreamAdapter::doSerializeOrphan() {
  if (!isOn_ || entity_->parent()) return;
  if (referToArguments(*this, kCreation, nullptr)) putRoot();  // else that follows
  if (isRoot_) doThis();
}

// The names of the type and of those that it derives from let an older peer make what it knows of the entity.
void StreamAdapter::putRoot() {
  std::vector<std::string> names;
  for (NyxType const* t = entity_->fwkType(); t != &Entity::nyxType; t = t->base)
    names.push_back(t->fullName());

  Out& out = log_->out();
  out.nextHeaderIs({.entityId = 1, .attributeId = kWholeEntity});
  out.put(U8(names.size()));
  for (std::string const& name : names) out.put(String8(name));
  putEntity(attributes_.creation());
}

// ---- Passes

void AttrLog::beginPass() {
  isStopped_ = false;
  recordsSeen_ = out_->count();
}

bool AttrLog::mayGoOn() {
  if (recordsSeen_ != out_->count()) {
    recordsSeen_ = out_->count();
    isStopped_ = !hasRoom() || !continueFlowOut();
  }
  return !isStopped_;
}

// Roots go first, since others may refer to them. But they may come and go all the time, so now and then the
// others have their turn.
bool AttrLog::sendNext() {
  bool const isTurnOfOthers = !roots_.isEmpty() && ++turns_ % 8 == 0;
  return (isTurnOfOthers && runPass()) || sendRoot() || sendWhole() || runPass();
}

// Gives one of those that have something to send its pass: in turn one that trees on their way need, and
// another one.
bool AttrLog::runPass() {
  bool const isNeeded = wanted_.isEmpty() || (isTurnOfNeeded_ && !needed_.isEmpty());
  StreamAdapter* const next = (isNeeded ? needed_ : wanted_).first();
  if (!next) return false;
  isTurnOfNeeded_ = !isNeeded;
  runPass(*next, isNeeded);
  return true;
}

// It keeps its place when that throws.
void AttrLog::runPass(StreamAdapter& passing, bool isNeeded) {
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
