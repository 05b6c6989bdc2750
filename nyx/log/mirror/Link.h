// A connection of two ends in one process, whose bytes move in any portions.
#pragma once

#include "nyx/AttrLog.h"
#include "nyx/log/mirror/RandomTree.h"

namespace Nyx::Mirror {

// What a history must not lead to.
struct Failure {
  std::string what;
};

// What some reactors let out.
struct ReactorError {};

using Tell = std::function<void(std::string const&)>;  // null: nobody listens

struct End {
  std::string name;
  Ptr<Dir> arrivals = new Dir;
  Ptr<AttrLog> log;
  bool mayWrite = true;  // not while only others make changes
  U64 records = 0;       // written so far
  std::size_t seen = 0;  // bytes of the output that have been looked at
};

class Link {
 public:
  struct Options {
    AttrLog::Options log;
    U32 recordsOfPass;  // after so many a pass has to stop
    bool isDirect;      // the ends take the bytes from each other
  };

  Link(char firstName, Tell tell) : tell_(std::move(tell)) {
    for (End& end : ends) end.name = firstName++;
  }

  // Both ends start again, with what earlier connections have left.
  void connect(Options const& options);
  void send(int from, std::size_t bytes);
  bool run(int side);  // false when there was nothing to do
  // Fails when somebody has written who had nothing to say, or has refused a record.
  void check();

  End ends[2];

 private:
  void look(End& end);

  Tell tell_;
  bool isDirect_ = false;
};

}  // namespace Nyx::Mirror
