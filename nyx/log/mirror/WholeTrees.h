// Checks that a peer is told that a tree is whole when it is, and not before.
#pragma once

#include <deque>

#include "nyx/log/mirror/Link.h"

namespace Nyx::Mirror {

// What of a tree counts is what nobody has changed since it was joined. Somebody may change it between the
// end that says that it is whole and the one that hears so: the texts are those of the moment when it is
// said.
class WholeTrees {
 public:
  explicit WholeTrees(Link const& link);
  ~WholeTrees();

  void join(int side, Ptr<Entity> const& root);  // before the log hears of it
  void hasRun(int side);
  void clear();  // the connection has ended

  bool isChangedByPeer[2] = {};  // what a side has joined
  std::string failure;

 private:
  class Listener;
  struct Held {
    Ptr<Mark> entity;
    U32 version;
  };
  struct Joined {
    int runs;  // of its end before
    std::vector<Held> held;
  };
  using Texts = std::map<std::string, std::string>;  // of attributes and elements
  using Tree = std::map<U64, Texts>;                 // by the ids of its entities

  bool isLater(int side, Entity const& entity, int runs) const;
  bool waits(int side, Entity const& entity, int runs) const;
  Texts texts(int side, Entity& entity, int runs) const;
  Tree tree(int side, Joined const& joined);
  void compare(int side, Entity const& copy);

  Link const& link_;
  int runs_[2] = {};
  std::map<Entity const*, Joined> joined_[2];
  std::map<U64, std::deque<Tree>> told_[2];  // by the root's id
  std::vector<Ptr<Listener>> listeners_;
};

}  // namespace Nyx::Mirror
