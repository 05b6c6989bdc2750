// The two directions of an attribute log, as sequences of records.
//
// A record is its length (32 bits), a header, transaction token 1, the body and transaction token 3. Whatever
// the header says, the length tells where the next record starts.
#pragma once

#include "nyx/LogItems.h"
#include "nyx/NyxType.h"

namespace Nyx {

class AttrLog;

// A received reference to an entity of another type than declared.
class AttrLogEntityException : public Exception {
  using Exception::Exception;
};

namespace NboAttrLog {

// Each end sees its own ids as even and the other's as odd. 0 is no entity, 1 the connection itself.
inline U64 fromPeer(U64 id) { return id < 2 ? id : id ^ 1; }

struct MsgHeader {
  U64 entityId = 0;
  AttributeId attributeId = 0;  // negated for a removal
  bool isOpen = true;           // does not state the body's length
  U32 length = 0;
  U32 kind = 0;

  static constexpr std::size_t kSize = 8 + 4 + 1 + 4 + 4 + 1;  // ends with a byte that is always 0
  void write(char* to) const {
    store(entityId, to);
    store(attributeId, to + 8);
    store(U8(isOpen), to + 12);
    store(length, to + 13);
    store(kind, to + 17);
    store(U8(0), to + 21);
  }
  static MsgHeader read(char const* from) {
    return {load<U64>(from), load<U32>(from + 8), load<U8>(from + 12) != 0, load<U32>(from + 13),
            load<U32>(from + 17)};
  }
};
constexpr U8 kStart = 1, kEnd = 3;                            // the transaction tokens around the body
constexpr std::size_t kFrameSize = 4 + MsgHeader::kSize + 2;  // a record without its body
constexpr std::size_t kLongestRecord = 256 << 20;

// The record's kind where the attribute id alone does not tell it.
constexpr U32 kChildCreation = 0x97;
enum class Marker : U32 {
  begin = 0x100,  // of a whole collection
  abort = 0x101,  // of a text that goes in pieces
  end = 0x102,
  keep = 0x103,  // with a key: the element is there, and follows later
};

constexpr AttributeId kSyncMode = 0x87;
constexpr AttributeId kWholeEntity = 0x88;
constexpr AttributeId kEnvelope = 0x90;

class Out : public PtrInterface, public ItemWriter {
 public:
  explicit Out(AttrLog* log = nullptr) : log_(log) {}

  // Begins a record. It is on the log once it has been ended; one that was not, or is too long, is dropped.
  void nextHeaderIs(MsgHeader const& header) {
    at_ = queue_.end();
    char* const at = next(kFrameSize - 1);
    header.write(at + 4);
    store(kStart, at + 4 + MsgHeader::kSize);
  }
  void end() {
    put(kEnd);
    std::size_t const size = at_ - queue_.end();
    if (size > kLongestRecord) throw AttrLogRecordException("a record is too long");
    store(U32(size - 4), queue_.end());
    queue_.add(size);
    ++count_;
  }
  U64 count() const { return count_; }  // of records written so far

  // Written records that have not been taken yet.
  ByteQueue& records() { return queue_; }

  // The id of an entity on this log; 0 for null, and while the peer does not know it.
  U64 entityId(Entity const* entity) const;
  AttrLog* log() const { return log_; }  // null once it has ended

 private:
  friend class Nyx::AttrLog;
  AttrLog* log_;
  U64 count_ = 0;
};

// Reads one record's body.
class In : public ItemReader {
 public:
  In(char const* from, char const* end, AttrLog* log = nullptr) : ItemReader(from, end), log_(log) {}

  // Null for id 0, and for an entity that is not there any more.
  Entity* nextEntity(NyxType const& type);
  U64 nextEntityId();

 private:
  AttrLog* log_;
};

template <Modelled T>
Ptr<Out> const& operator<<(Ptr<Out> const& to, T const& value) {
  typeOf<T>().operations.write(typeOf<T>(), &value, *to);
  return to;
}

}  // namespace NboAttrLog
}  // namespace Nyx
