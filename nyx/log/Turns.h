// Whose turn it is to write on a log: roots that come or go, and then whatever has something to send.
//
// Roots go in rounds. Those that come or go meanwhile wait for the next one, so each round ends, and then the
// peer knows all that have been joined together. Only between two rounds is it told that trees are whole.
#pragma once

#include "nyx/log/StreamAdapter.h"

namespace Nyx {

class Turns {
 public:
  explicit Turns(AttrLog& log) : log_(log) {}
  ~Turns();

  bool isEmpty() const {
    return roots_.isEmpty() && nextRoots_.isEmpty() && joined_.isEmpty() && arriving_.isEmpty() &&
           wanted_.isEmpty() && needed_.isEmpty();
  }
  // Lets the next one write. False when nobody can.
  bool sendNext();

  // ---- Who has something to write

  void wantRoot(StreamAdapter& root);  // the peer is to be told of it, perhaps once more
  void wantEnd(StreamAdapter& root);   // the peer is to be told that it has gone
  // The peer is to be told once the root has arrived with all that it holds.
  void wantWhole(StreamAdapter& root);
  void want(StreamAdapter& adapter);  // the entity has something to send
  // The trees on their way are not whole before the entity has sent all that it has to send by now.
  void need(StreamAdapter& adapter);
  // The same for one that goes for the first time. What its references wait for is needed too, if it comes in
  // time; what they are changed to later is not, or changes could put off the end for ever.
  void needNew(StreamAdapter& adapter);
  // What is told now belongs to trees that are on their way.
  bool isTellingNeeded() { return needed_.first() && needed_.first()->isPassing(); }

  // ---- Within a pass

  void beginPass();
  bool mayGoOn();  // the same answer until another record has been written

 private:
  using RootRecord = StreamAdapter::RootRecord;
  void beginRound();
  bool sendRoot();
  void gatherJoined();
  bool sendWhole();
  bool runPass();
  void runPass(StreamAdapter& passing, bool isNeeded);

  AttrLog& log_;
  Ring<RootRecord> roots_;      // of this round: on their way onto the log, or off it
  Ring<RootRecord> nextRoots_;  // the same, of the next one
  Ring<RootRecord> joined_;     // on the log, while their trees go
  Ring<RootRecord> arriving_;   // whole at the peer once what is needed has gone
  Ring<StreamAdapter> wanted_;  // have something to send
  Ring<StreamAdapter> needed_;  // the same, and no root is whole before that has gone
  U32 count_ = 0;               // while roots wait
  std::size_t owed_ = 0;        // bytes, to those that are needed
  U64 recordsSeen_ = 0;
  bool isStopped_ = false;  // the pass
};

}  // namespace Nyx
