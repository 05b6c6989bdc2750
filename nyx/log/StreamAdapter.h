// An entity's stream adapter on one attribute log: it writes the entity's changes to the log, at once while
// there is room, else later, and applies what the peer has written about the entity.
#pragma once

#include <map>
#include <memory>
#include <optional>

#include "nyx/Entity.h"
#include "nyx/NboAttrLog.h"
#include "nyx/log/Flow.h"
#include "nyx/log/Ring.h"

namespace Nyx {

class ToldArguments;

// Those that have something to send stand in a ring of their log. An application may hold an adapter, but not
// bind it as it binds its reactors. Once the entity has left the log, none of its functions sends anything.
class StreamAdapter final : private Entity::NotifieeConst, private Ring<StreamAdapter> {
 public:
  using NotifieeConst::hasNotificationActiveIs;                    // meanwhile the peer misses what changes
  using PtrInterface::referencesDec, PtrInterface::referencesInc;  // for Ptr

  // Bits of the flag word.
  enum Flag : U32 {
    readOnly = 0x4,        // the entity may not be changed on this side
    readOnlyProxy = 0x8,   // nor by the peer
    reactorActive = 0x10,  // the next change is the one that the peer has told
    muted = 0x20,          // until the peer names the entity again
    mutedByOwner = 0x100,
    deferred = 0x100000,
    flowOutRunning = 0x400000,  // within a pass, which alone changes it
    sendEnable = 0x4000000,
    alwaysDefer = 0x8000000,  // in deferred mode: leave every change but texts to a pass
    notification = ~0x5700000u,
    // What the adapters of children take over. They may always send.
    inherited = readOnly | readOnlyProxy | mutedByOwner | deferred | alwaysDefer,
    // Nothing is sent unless sendEnable is the only one of these that is set.
    silencing = readOnly | muted | mutedByOwner | sendEnable,
    // Changes are just sent while sendEnable is the only one of these that is set.
    special = silencing | reactorActive,
  };
  enum SyncMode : U32 { unsynchronized, synchronized, synchronizing };

  // Null once the entity has left the log.
  Entity* entity() const { return isAttached() ? entity_ : nullptr; }
  AttrLog* log() const { return isAttached() ? log_ : nullptr; }
  U64 entityId() const { return entityId_; }
  bool isOfPeer() const { return entityId_ & 1; }  // which has told of the entity first
  U32 flags() const { return flags_; }
  void flagsIs(U32 flags);
  // Changes those that an application may choose.
  void notificationFlagsIs(U32 flags) { flagsIs((flags_ & ~notification) | (flags & notification)); }

  // ---- Sending

  // Sends an attribute, or an element of a collection, as for a change. An element's id may be negated.
  void doNotification(AttributeId id, void const* key = nullptr);
  // Sends the whole state of the entity.
  void doThis();
  // Tells the peer of all owned entities.
  void nyxInstantiateSerialize();
  // Tells the peer of an entity without a parent, and then its whole state.
  void doSerializeOrphan();
  // Sends what is marked from an attribute on, but for what waits for an entity that the peer does not know
  // yet. Returns the attribute to go on at, 0 at the end.
  AttributeId handleAttrFlowOut(AttributeId from);
  // Whatever is under way starts again from its beginning.
  void freeResyncState();
  // What could be sent now, null for nothing. What waits for an entity is not among it.
  FlowOut const* flowOut() const { return flowOut_ ? &flowOut_.make() : nullptr; }

  // ---- Receiving

  // Applies the record that `in` has the body of. An error leaves the entity as it was.
  void handleAttrDeserialization(AttributeId id, NboAttrLog::In& in);
  void handleAttrTransaction(AttributeId id, NboAttrLog::Marker marker);

 protected:
  ~StreamAdapter() override = default;

 private:
  friend class AttrLog;
  friend class Entity;
  friend class Turns;
  friend class Ring<StreamAdapter>;
  class Applying;
  class Echo;

  StreamAdapter(Entity& entity, AttrLog& log, U64 entityId);

  bool isStreamAdapter() const override { return true; }
  bool isAttached() const { return isOn_ || isRoot_; }
  NyxAttr const& attribute(std::size_t index) const { return attributes_[index].attribute; }
  Collection const& collection(NyxAttr const& a) const { return a.collection(entity_); }
  Entity* child(NyxAttr const& a, void const* key) const;
  void onParent() override;
  void onZeroReferences() override;
  void end();

  // ---- Sending
  //
  // This runs no code of the application, but for tellUnsent(), which calls Options::onUnsent, and
  // AttrLog::continueFlowOut(), which leaves the entity alone.

  void nyxOnChange(AttributeId id, void const* key) override;
  bool isApplied(std::size_t index, void const* key) const;
  void handleSpecially(std::size_t index, void const* key);
  void tell(AttributeId id, void const* key);
  void onNotificationException(AttributeId id) override;
  void tellUnsent(AttributeId id);

  bool isSilent() const { return !isOn_ || (flags_ & silencing) != sendEnable; }
  bool isPassing() const { return flags_ & flowOutRunning; }
  bool mayWrite() const;
  bool mayWriteText() const;

  // A record went out, there was no room for it, or it names an entity that the peer does not know yet.
  enum class Outcome { sent, full, waits };
  void write(std::size_t index, void const* key);
  Outcome put(std::size_t index, void const* key);
  Outcome putOther(std::size_t index, void const* key);
  NboAttrLog::Out& begin(AttributeId id, U32 length = 0, U32 kind = 0);
  void putPlain(StreamedAttrs::Streamed const& streamed);
  Outcome putElement(std::size_t index, void const* key);
  void putRemoval(std::size_t index, void const* key);
  void putMarker(std::size_t index, NboAttrLog::Marker marker, void const* key = nullptr);
  Outcome putChild(std::size_t index, void const* key);
  bool takeRemoval(std::size_t index, void const* key, Entity const* child);
  void putRoot();
  void putEntity(std::vector<Parameter> const& creation);

  bool hasTextUnderWay() const { return flowOut_ && flowOut_->text; }
  Outcome putText(std::size_t index, void const* key, String8 const& text);
  bool putPiece(FlowOut::TextUnderWay& text);
  bool continueText();
  bool isUnderWay(std::size_t index, void const* key) const;
  void dropText(std::size_t index, void const* key);

  void wantPass();
  void mark(std::size_t index, void const* key);
  void markWhole(std::size_t index);
  void unmark(std::size_t index, void const* key);
  bool isMarked(std::size_t index, void const* key) const;
  bool takeOwed(std::size_t index, void const* key);
  void makeWay();

  std::size_t pass(FlowOut& flow, std::size_t index);
  bool passAttribute(FlowOut& flow, std::size_t index);
  bool passChanged(FlowOut& flow, std::size_t index);
  bool walk(FlowOut& flow, std::size_t index);

  // Tells the peer that a root comes, or has gone. The latter needs no memory, since that is had when the
  // root comes: the adapter hands its record over to the log.
  struct RootRecord : Ring<RootRecord> {
    StreamAdapter* coming;
    U64 goneId = 0;

    explicit RootRecord(StreamAdapter& root) : coming(&root) {}
  };

  // ---- References to other entities

  static constexpr std::size_t kCreation = StreamedAttrs::kNone;  // stands for the entity itself
  struct Reference : Ring<Reference> {
    StreamAdapter& from;
    Item const* item = nullptr;
    bool isWaiting = false;  // until the peer can be told of it, or told again
    bool isInitial = false;  // no tree on its way is whole without it

    Reference(StreamAdapter& adapter) : from(adapter) {}
  };
  struct Links {
    std::multimap<Item, Reference, ItemLess> references;  // that this end has told, or has still to tell
    Ring<Reference> waiting, others;                      // those that lead to this entity
  };
  Links& links() {
    if (!links_) links_ = std::make_unique<Links>();
    return *links_;
  }
  std::optional<U64> referTo(Entity const* entity, std::size_t index, void const* key);
  bool referToArguments(StreamAdapter const& of, std::size_t index, void const* key);
  bool forgetReferences(std::size_t index, void const* key);
  void forgetReferences();
  void needReferences();
  void tellWaiting();
  void tellReferrers();
  void tellOwnReferrers();
  void markReferencesToClaimed();
  void tellAgain();

  // ---- Receiving
  //
  // Whatever changes an entity runs reactors, and what it lets go of may end. Both may take any entity off
  // the log or hang up. So nothing is used afterwards but what is held here, or has been looked up again.

  [[noreturn]] void refuse() const;
  void checkWritable() const {  // by the peer
    if (flags_ & (reactorActive | readOnlyProxy) || echo_) refuse();
  }
  void read(NyxType const& type, void* value, NboAttrLog::In& in);
  // An envelope's id becomes that of the attribute which it is about.
  void apply(AttributeId& id, U32 kind, NboAttrLog::In& in);
  [[noreturn]] void refuse(AttributeId id, AttrLogRecordException const& error) const;
  void applyChange(AttributeId& id, NboAttrLog::In& in);
  char const* openEnvelope(AttributeId& id, NboAttrLog::In& in);
  void change(Call mutator, void const* const* arguments, std::size_t index, void const* key);
  // The entity has what the peer has told, but there is no memory for what the log has to know of that.
  struct HalfApplied : std::bad_alloc {};
  void received(std::size_t index, void const* key);
  void named(std::size_t index, void const* key);

  void applyValue(std::size_t index, NboAttrLog::In& in);
  void applyText(std::size_t index, NboAttrLog::In& in);
  std::optional<Value> nextKey(std::size_t index, bool isRemoval, NboAttrLog::In& in);
  void applyElement(std::size_t index, NboAttrLog::In& in);
  void applyRemoval(std::size_t index, NboAttrLog::In& in, char const* argumentsEnd);
  void remove(std::size_t index, void const* key);
  ToldArguments toldOfChild(std::size_t index, NboAttrLog::In& in);
  bool bringBack(std::size_t index, void const* key, ToldArguments& told);
  void applyChild(std::size_t index, NboAttrLog::In& in, char const* argumentsEnd);
  bool prepare(Entity& child, std::size_t index, void const* key, ToldArguments& told, bool isNew);
  void bindChild(NyxAttr const& owner, void const* key);
  void applyArguments(ToldArguments const& told);
  bool complete(ToldArguments& told);

  void beginTransfer(std::size_t index);
  void openFirstTransfers();
  bool isRunning(std::size_t index) const { return flowIn_ && flowIn_->transfers[index]; }  // a transfer
  void forgetTransfer(std::size_t index);
  void endTransfer(std::size_t index);
  void countAccesses(std::size_t index);
  void keep(std::size_t index, NboAttrLog::In& in);
  void applySyncMode(U32 mode);

  void answer(AttributeId& id, U32 kind, NboAttrLog::In& in);
  std::optional<Value> judge(std::size_t index, NboAttrLog::In& in);
  void answerItem(std::size_t index, void const* key);

  FlowIn& flowIn() {
    if (!flowIn_) flowIn_ = std::make_unique<FlowIn>();
    return *flowIn_;
  }
  void settleFlowIn() {
    if (flowIn_ && flowIn_->isEmpty()) flowIn_.reset();
  }

  Entity* entity_;
  AttrLog* log_;
  U64 entityId_;  // also after the entity has left the log, since the peer may still refer to its copy
  U32 flags_ = 0;
  SyncMode syncMode_ = unsynchronized;
  // An entity is on the log as a root of this end, below one, or as a copy of what the peer has joined: never
  // as isRoot_ and isCopy_ both. A root without isOn_ has still to be told. What is off the log is neither
  // isOn_ nor isRoot_; isCopy_ tells then whose it was.
  bool isOn_ = false;            // the peer knows the entity
  bool isRoot_ = false;          // joined to the log on this side
  bool isCopy_ = false;          // in a tree that the peer has joined
  bool hasOthersBelow_ = false;  // on the log, or awaited there
  bool isNew_ = false;           // goes for the first time, and a tree on its way needs it
  bool isThrough_ = false;       // a pass has come to its end since the entity has something to send
  StreamedAttrs const& attributes_;
  LazyFlowOut flowOut_;
  std::unique_ptr<FlowIn> flowIn_;
  std::unique_ptr<Links> links_;
  std::unique_ptr<RootRecord> rootRecord_;
  // What the peer has told, while it is being applied. An application may have set reactorActive too.
  struct {
    std::size_t index = StreamedAttrs::kNone;
    void const* key = nullptr;
  } applied_;
  AttributeId echo_ = 0;  // of the single value or reference that the peer has told
  U64 childId_ = 0;       // of the child whose creation is being applied
};

}  // namespace Nyx
