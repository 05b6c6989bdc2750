// The two directions of an attribute log, as sequences of records.
//
//   record   length of what follows (U32), header, 1 (U8), body, 3 (U8)
//   header   id of an entity (U64), id of an attribute (U32, negated for a removal), whether the length of
//            the body is not stated (U8), else that length (U32), kind (U32), 0 (U8)
//
// Whatever the header says, the first length tells where the next record starts.
//
// ---- Bodies
//
// Numbers go in network byte order, enumerators as U32, texts as their length (U32) and their bytes, values
// as their fields, entities as their ids. A record about the connection has 1 as entity, all others have the
// entity and the attribute that they are about:
//
//   attribute  kind   what it tells            body
//   0x88       0      a root comes             number of type names (U8), the names, the type's own before
//                                              those of its bases; constructor arguments; id
//   -0x88      0      a root has gone          its id
//   A          0      a value or reference     it
//   A          0      a text, or a part of it  whether it is the last one (U8), the characters
//   A          0      an element               key, value; what holds its own key goes alone; in a map
//                                              of texts the value is a text as above, and a key has up to
//                                              49,118 bytes. For a slot that an array does not have, the
//                                              header states the key's length only
//   -A         0      a removal                key; nothing for a single child
//   A          0x97   a child                  constructor arguments, the key or name first; id
//   A          0x100  a collection comes       nothing: what is not named before 0x102 goes then, and until
//                                              a child is named, the other end tells nothing of it
//   A          0x101  a text starts again      nothing: its parts so far do not count
//   A          0x102  a collection has come    nothing
//   A          0x103  something comes later    key, if it has one: what the peer has there stays until
//                                              then, and is told if the peer alone decides about it
//   0x87       0      a root has come whole    1 (U32); 2 stands for 0x100 of all single children and of all
//                                              collections but arrays, 0 and 1 also for 0x102
//   0x90       0      a child, for peers of    length up to the end of the attributes (U16), and up to the
//                     any version              end of the constructor arguments or 0 (U16); attributes, of
//                                              which the first known one is meant (U32 each); a number
//                                              (U32); the child as above. -0x90 is a removal: the attributes
//                                              are negated, and the key follows them at once. This end reads
//                                              these, but writes none.
//
// Attributes and further arguments that a peer does not know, and entities that it does not have any more,
// are passed over. What is not told of a new entity has the default value of its type. A root or child that
// is told once more goes on, perhaps with other arguments.
//
// ---- Ids
//
// An entity has the id that the end gave it which has told of it first. Each end counts up its own, which are
// even, and sees those of the other as odd; a record has them as its sender sees them. 0 is no entity. An id
// stays with its entity until that ends, also while it is off the log, so references to it go on.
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
  keep = 0x103,  // something is there, or an element under a key, and follows later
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
    auto const size = std::size_t(at_ - queue_.end());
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
  U64 lastEntityId();  // at the end, behind arguments that only a newer peer knows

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
