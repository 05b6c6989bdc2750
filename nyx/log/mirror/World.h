// Random histories of two processes that mirror their trees over an attribute log, now and then with a third
// one behind the second. Whatever has happened on the way: once all has arrived, they hold the same.
#pragma once

#include "nyx/log/mirror/Link.h"
#include "nyx/log/mirror/RandomTree.h"
#include "nyx/log/mirror/WholeTrees.h"

namespace Nyx::Mirror {

struct Step {
  enum Kind { change, fill, create, join, leave, end, react, send, run, again, forget, reconnect, settle };
  Kind kind;
  int side;
  U64 seed;  // for all that the step draws
};

struct History {
  U64 seed;  // for the types and the options of the logs
  std::vector<Step> steps;
};
History historyOf(U64 seed);

// Plays a history. Empty when all goes well.
std::string failureOf(History const& history, Tell tell = nullptr);

class World {
 public:
  World(U64 seed, Tell tell);

  void run(Step const& step);
  // Lets everything arrive and compares.
  void settle(Random& random);
  void joinAll();
  void sayAgain(Random& random);

 private:
  class Reaction;
  class Listener;
  class Forwarder;
  // Who makes changes: one side everywhere, A and B each in what it has joined, or both everywhere.
  enum class Writer { a, b, c, eachItsOwn, anybody };

  void connect(Link& link);
  void writerIs(Writer writer);
  bool isOneWriter() const { return writer_ < Writer::eachItsOwn; }
  bool mayChange(int side) const { return isOneWriter() ? int(writer_) == side : side < 2; }

  End const& end(int side) const { return links_[side / 2].ends[side > 0]; }  // B has another one towards C
  std::vector<End*> ends(int side);
  Entities own(int side) const;
  Entities known(int side) const;
  Ptr<Entity> copyOf(int side, Entity const& entity) const;
  void create(int side, Random& random);
  void join(int side, Ptr<Entity> const& root);
  void leave(int side, Ptr<Entity> const& root);
  void end(int side, Ptr<Entity> const& root);
  void change(int side, Random& random);
  void fill(int side, Random& random);
  void reconnect(int changes, Random& random);
  bool run(Link& link, int side);
  void drain();
  void tell(int side, std::string const& text) const;

  Tell tell_;
  Random random_;
  Cast cast_;
  std::size_t const record_;  // the most bytes of one
  bool const isAuthority_;    // who has joined an entity decides about it
  Writer writer_ = Writer::eachItsOwn;
  bool hasWaiting_ = false, hasLost_ = false;  // when last compared
  bool hasRefused_ = false;                    // since A and B have connected
  std::string refused_;                        // while only one side made changes
  std::vector<Link> links_;                    // from A to B, perhaps from B to C
  std::optional<WholeTrees> wholeTrees_;       // between A and B
  Entities roots_[3];                          // that a side has made; C makes none
  struct {
    Ptr<Mark> entity;
    NyxAttr const* attribute = nullptr;
  } lastChange_[3];
  Ptr<Entity> held_[3];  // by somebody who may make a root of it once it has lost its parent
  Ptr<Forwarder> forwarder_;
  bool isRelay_ = false;  // B joins to C what A has joined once it is whole, else at once
  std::vector<Ptr<Reaction>> reactions_;
};

}  // namespace Nyx::Mirror
