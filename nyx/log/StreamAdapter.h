// An entity's stream adapter on one attribute log: it writes the entity's changes to the log, at once while
// there is room, else later, and applies what the peer has written about the entity.
#pragma once

#include <bitset>
#include <deque>
#include <optional>
#include <set>
#include <unordered_map>

#include "nyx/Entity.h"
#include "nyx/NboAttrLog.h"
#include "nyx/log/StreamedAttrs.h"

namespace Nyx {

struct KeyLess {
  using is_transparent = void;
  bool operator()(Value const& a, Value const& b) const { return (*this)(a, b.get()); }
  bool operator()(Value const& a, void const* b) const { return a.type().operations.less(a.get(), b); }
  bool operator()(void const* a, Value const& b) const { return b.type().operations.less(a, b.get()); }
};
using Keys = std::set<Value, KeyLess>;
bool erase(Keys& keys, void const* key);  // false when it is not there

// What of an entity the peer does not have yet, and how far its sending has got.
struct FlowOut {
  // A collection on its way. One without a Transfer is unsent when it is marked, else the peer has it.
  struct Transfer {
    enum Stage { unsent, underWay, through, synced } stage = synced;
    std::optional<Value> bookmark;  // where the walk goes on
    bool isBehind = false;          // not at this key but at the next one
    Keys dirty;                     // changed keys
    Keys waiting;                   // met by the walk; they hold the end marker back
    Keys owed;                      // children whose removal goes before the creation record
    bool isPending() const { return stage != synced || !dirty.empty(); }
  };
  // A text that goes in pieces. There is one at most, since the peer keeps only one part.
  struct TextUnderWay {
    std::size_t place;
    std::optional<String8> key;  // in a map
    String8 text;
    std::size_t position = 0;
  };

  static constexpr std::size_t kMostAttributes = 256;
  std::bitset<kMostAttributes> marked;  // has something to send
  std::bitset<kMostAttributes> owed;    // single children whose removal goes before the creation record
  std::bitset<kMostAttributes> aborts;  // the peer has a part of a text that has changed since
  std::unordered_map<std::size_t, Transfer> transfers;
  std::optional<TextUnderWay> text;

  AttributeId from = 0;  // where the next pass starts
  bool isWanted = false;

  bool hasDirtyAttributes() const { return text || marked.any() || aborts.any(); }
  bool holdsEndMarker() const;
};

// What has come of an entity only in part.
struct FlowIn {
  struct PartialText {
    std::optional<String8> key;  // in a map
    std::string text;
  };
  std::unordered_map<std::size_t, PartialText> texts;
  std::unordered_map<std::size_t, Keys> marked;  // elements that a running transfer has not brought
};

class StreamAdapter final : public Entity::NotifieeConst {
 public:
  // Bits of the flag word.
  enum Flag : U32 {
    readOnly = 0x4,        // the entity may not be changed on this side
    readOnlyProxy = 0x8,   // nor by the peer
    reactorActive = 0x10,  // a received record is being applied
    muted = 0x20,          // until the peer names the entity again
    mutedByOwner = 0x100,
    deferred = 0x100000,
    flowOutRunning = 0x400000,
    sendEnable = 0x4000000,
    alwaysDefer = 0x8000000,    // in deferred mode: leave every change to a pass
    createdAgain = 0x10000000,  // by a received record, which sets constructor arguments
    notification = ~(0x5700000u | createdAgain),
    // What the adapters of children take over.
    inherited = readOnly | readOnlyProxy | mutedByOwner | deferred | sendEnable | alwaysDefer,
    // Changes are just sent while none of these is set, but sendEnable.
    special = readOnly | reactorActive | muted | mutedByOwner | createdAgain | sendEnable,
  };
  enum SyncMode : U32 { unsynchronized, synchronized, synchronizing };

  StreamAdapter(Entity& entity, AttrLog& log, U32 flags, U64 entityId);

  Entity* entity() const { return entity_; }
  AttrLog* log() const { return log_; }  // null once the entity has left it
  U64 entityId() const { return entityId_; }
  bool isOfPeer() const { return entityId_ & 1; }  // which has made the entity
  U32 flags() const { return flags_; }
  void flagsIs(U32 flags) {
    flags_ = flags;
    wantPass();
  }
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
  // Sends what is marked from an attribute on. Returns the attribute to go on at, 0 when nothing is left.
  AttributeId handleAttrFlowOut(AttributeId from);
  // Whatever is under way starts again from its beginning.
  void freeResyncState();
  FlowOut const* flowOut() const { return flowOut_.get(); }

  // ---- Receiving

  // Applies the record that `in` has the body of. An error leaves the entity as it was.
  void handleAttrDeserialization(AttributeId id, NboAttrLog::In& in);
  void handleAttrTransaction(AttributeId id, NboAttrLog::Marker marker);

 protected:
  ~StreamAdapter() override = default;

 private:
  friend class AttrLog;
  using Transfer = FlowOut::Transfer;
  class Applying;
  class CreatingAgain;

  bool isStreamAdapter() const override { return true; }
  void nyxOnChange(AttributeId id, void const* key) override;
  void handleSpecially(std::size_t place, void const* key);
  bool isApplied(std::size_t place, void const* key) const;
  [[noreturn]] void throwReadOnly(NyxAttr const& a) const;
  void onNotificationException(AttributeId id) override;
  void onParent() override;
  void onZeroReferences() override;

  // ---- Sending

  // A record went out, there was no room for it, or it names an entity that has no id yet.
  enum class Outcome { sent, full, waits };

  bool isSilent() const { return !log_ || (flags_ & (muted | mutedByOwner)) || !(flags_ & sendEnable); }
  bool isPassing() const { return flags_ & flowOutRunning; }
  bool mayWrite() const;
  FlowOut& flowOut();
  void wantPass();
  NyxAttr const& attribute(std::size_t place) const { return attributes_[place].attribute; }
  Collection const& collection(NyxAttr const& a) const { return a.collection(entity_); }
  Entity* child(NyxAttr const& a, void const* key) const;

  Outcome write(std::size_t place, void const* key);
  Outcome writeValue(std::size_t place);
  Outcome writeElement(std::size_t place, void const* key);
  Outcome writeChild(std::size_t place, void const* key);
  Outcome writeText(std::size_t place, void const* key, String8 const& text);
  void header(AttributeId id, U32 length = 0, U32 kind = 0);
  void putRemoval(std::size_t place, void const* key);
  void putCreation(NyxAttr const& owner, Entity& child, U64 childId);
  bool putPiece(FlowOut::TextUnderWay& text);
  bool continueText();
  bool dropText(std::size_t place, void const* key);

  void putMarker(std::size_t place, NboAttrLog::Marker marker);

  void mark(std::size_t place, void const* key, Outcome why);
  void unmark(std::size_t place, void const* key);
  bool isDirty(std::size_t place, void const* key) const;
  bool isSynced(std::size_t place) const;
  bool takeOwed(std::size_t place, void const* key);
  Transfer* transfer(std::size_t place) const;
  Transfer& newTransfer(std::size_t place);
  void settle(std::size_t place);  // after its Transfer has changed

  void passCollection(std::size_t place);
  bool walk(std::size_t place);
  void endTransfer(std::size_t place);

  // ---- Receiving

  [[noreturn]] void refuse() const;
  void read(NyxType const& type, void* value, NboAttrLog::In& in);
  AttributeId openEnvelope(AttributeId id, NboAttrLog::In& in, char const*& argumentsEnd);
  void applyValue(std::size_t place, NboAttrLog::In& in);
  void applyText(std::size_t place, NboAttrLog::In& in);
  void applyElement(std::size_t place, NboAttrLog::In& in);
  void applyRemoval(std::size_t place, NboAttrLog::In& in, char const* argumentsEnd);
  void applyChild(std::size_t place, NboAttrLog::In& in, char const* argumentsEnd);
  void applySyncMode(U32 mode);
  void prepareArguments(NyxAttr const& owner, Values& values, U64 id);
  void bindChild(NyxAttr const& owner, void const* key);
  void remove(std::size_t place, void const* key);
  void apply(Call mutator, void const* const* arguments, std::size_t place, void const* key);
  void received(std::size_t place, void const* key);
  void markElements(std::size_t place);
  void sweepElements(std::size_t place);

  Entity* entity_;
  AttrLog* log_;
  U64 entityId_;
  U32 flags_;
  SyncMode syncMode_ = unsynchronized;
  bool isRoot_ = false;     // joined to the log on this side
  bool isWaiting_ = false;  // for an entity id, in the log's queue
  StreamedAttrs const& attributes_;
  std::unique_ptr<FlowOut> flowOut_;
  std::unique_ptr<FlowIn> flowIn_;
  // What the peer has told, while reactorActive is set.
  struct {
    std::size_t place;
    void const* key;
  } applied_{};
  U64 childId_ = 0;  // of the child whose creation is being applied
  // Constructor arguments whose next change the peer has told.
  std::bitset<FlowOut::kMostAttributes> expected_;
};

}  // namespace Nyx
