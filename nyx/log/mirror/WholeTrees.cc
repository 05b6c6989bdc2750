/*
 * Keeps what one end held when its tree became whole, and compares that with the copy when the
 * other end hears so. join() notes the entities and their versions before the log hears of the
 * root. hasRun() follows each pass, and once the log calls the tree whole it queues the texts
 * under the root's id; compare() takes the oldest of that queue when the copy is announced. A
 * mismatch is left in failure for the caller to look at.
 */
#include "nyx/log/mirror/WholeTrees.h"

#include "nyx/Reflection.h"
#include "nyx/Testing.h"

namespace Nyx::Mirror {

class WholeTrees::Listener : public Dir::NotifieeConst {
 public:
  Listener(WholeTrees& trees, int side) : trees_(trees), side_(side) {}

 private:
  // A copy that arrives at one side was joined by the other, hence the negation.
  void onWhole(Ptr<Entity> const& copy) override { trees_.compare(!side_, *copy); }

  WholeTrees& trees_;
  int const side_;
};

static Entity const& rootOf(Entity const& entity) {
  return entity.parent() ? rootOf(*entity.parent()) : entity;
}

WholeTrees::WholeTrees(Link const& link) : link_(link) {
  for (int side = 0; side < 2; ++side)
    listeners_.push_back(Testing::watch<Listener>(link.ends[side].arrivals, *this, side));
}

// Stands here because Listener is complete only here, and destroying the pointers to it needs
// that.
WholeTrees::~WholeTrees() = default;

void WholeTrees::join(int side, Ptr<Entity> const& root) {
  if (root->nyxNboAttrLogSa(&link_.ends[side].log->out())) return;
  Entities all;
  collect(root, all);
  // The number of runs dates the tree for isLater(). collect() puts the root first, so held[0] is
  // the root wherever it is used below. Marks keep nothing alive: a root may die before its tree
  // is whole.
  Joined& joined = joined_[side][root.get()] = {runs_[side], {}};
  for (Ptr<Entity> const& entity : all) joined.held.push_back({new Mark(entity), entity->version()});
}

void WholeTrees::clear() {
  for (int side = 0; side < 2; ++side) joined_[side].clear(), told_[side].clear();
}

void WholeTrees::hasRun(int side) {
  ++runs_[side];
  AttrLog const& log = *link_.ends[side].log;
  auto const isOver = [&](auto const& joined) {
    Entity const* const root = joined.second.held[0].entity->entity();
    return !root || log.isWhole(*root);
  };
  // All snapshots are taken before any entry goes: isLater() and waits() look into joined_, and
  // trees that become whole in one pass may refer to each other. A dead root leaves without a
  // snapshot.
  for (auto const& joined : joined_[side])
    if (Entity const* const root = joined.second.held[0].entity->entity(); root && isOver(joined))
      told_[side][log.adapter(*root)->entityId()].push_back(tree(side, joined.second));
  std::erase_if(joined_[side], isOver);
}

WholeTrees::Tree WholeTrees::tree(int side, Joined const& joined) {
  Tree tree;
  for (auto const& [mark, version] : joined.held) {
    Entity* const entity = mark->entity();
    if (!entity || &rootOf(*entity) != joined.held[0].entity->entity() || isLater(side, *entity, joined.runs))
      continue;
    // An entity changed since the join gets empty texts: compare() then asks only that it exists.
    if (StreamAdapter const* const adapter = link_.ends[side].log->adapter(*entity))
      tree[adapter->entityId()] = entity->version() == version ? texts(side, *entity, joined.runs) : Texts();
    else if (!isChangedByPeer[side] && !waits(side, *entity, joined.runs))
      failure = entity->fullName().str() + " has not been told, though its tree is said to be whole";
  }
  return tree;
}

// Calls f with what the constructors of an entity and of its owners refer to, until that answers true.
template <class F>
static bool refersTo(Entity const& entity, F f) {
  for (Entity const* owner = &entity; owner; owner = owner->parent())
    for (NyxAttr const* const a : StreamedAttrs::of(*owner->fwkType()).referenceArguments())
      if (Ptr<Entity> const& argument = entityAt(a->field(const_cast<Entity*>(owner))))
        if (f(*argument)) return true;
  return false;
}

// Whether an entity, or what it has to wait for, was joined later than a tree: that is whole without it.
bool WholeTrees::isLater(int side, Entity const& entity, int runs) const {
  auto const joined = joined_[side].find(&rootOf(entity));
  // A tree joined after 5 runs is later than one joined after 3; two joined after the same number
  // are not later than each other.
  if (joined != joined_[side].end() && joined->second.runs > runs) return true;
  return refersTo(entity, [&](Entity const& argument) { return isLater(side, argument, runs); });
}

// Whether the peer need not know an entity yet: it is later, or stands in a tree that nobody has joined or in
// one of the peer, or is a change of one that is whole already; or what its constructor refers to waits so.
bool WholeTrees::waits(int side, Entity const& entity, int runs) const {
  End const& end = link_.ends[side];
  if (isLater(side, entity, runs)) return true;
  if (end.log->adapter(entity) || entity.hasLeftTree()) return false;
  Entity const& root = rootOf(entity);
  // hasRun() drops a tree once it is whole, so a joined root that is absent from joined_ is whole
  // already: what is new in its tree is a mere change and may still wait.
  bool const isArriving = root.nyxNboAttrLogSa(&end.log->out()) && joined_[side].contains(&root);
  if (!isArriving || end.arrivals->has(root)) return true;
  return refersTo(entity, [&](Entity const& argument) { return waits(side, argument, runs); });
}

WholeTrees::Texts WholeTrees::texts(int side, Entity& entity, int runs) const {
  AttrLog const& log = *link_.ends[side].log;
  Texts all;
  auto const add = [&](std::string const& place, Ptr<GenericIf> const& held) {
    if (!held) return;
    if (held->type()->kind != TypeKind::entity) {
      all[place] = held->strRep().str();
      return;
    }
    Entity const& other = *held->as<Entity>();
    StreamAdapter const* const adapter = log.adapter(other);
    // Both ends write the same number for one entity, as its two ids differ in the lowest bit: 6
    // at side 0 stays 6, and 7 at side 1 becomes 6.
    if (adapter)
      all[place] = "#" + std::to_string(adapter->entityId() ^ side);
    else if (!other.hasLeftTree() && !waits(side, other, runs))
      all[place] = "something that has not been told";
  };
  Ptr<GenericIf> const view = NyxType::genericIf(&entity);
  entity.fwkType()->eachAttribute([&](NyxAttr const& a) {
    if (!a.isStored()) return;
    if (!a.isCollection()) return add(a.name, view->attributeOp({a.id}));
    for (auto at = view->attributeIteratorConst(a.id); at; ++at)
      if (a.kind != AttrKind::array || at.value()->strRep() != "0")  // a slot that may be missing
        add(std::string(a.name) + '[' + at.key()->strRep().str() + ']', at.value());
  });
  return all;
}

void WholeTrees::compare(int side, Entity const& copy) {
  AttrLog const& there = *link_.ends[!side].log;
  std::deque<Tree>& told = told_[side][there.adapter(copy)->entityId() ^ 1];
  if (told.empty()) {
    failure = copy.fullName().str() + " is said to be whole for no reason";
    return;
  }
  Tree const tree = std::move(told.front());
  // Taken off before the next check, so that the queue keeps step with the announcements even when
  // the texts do not count.
  told.pop_front();
  if (isChangedByPeer[side]) return;
  for (auto const& [id, texts] : tree) {
    Entity* const entity = there.entity(id ^ 1);
    if (!entity) failure = "#" + std::to_string(id) + " is missing in " + copy.fullName().str();
    if (!entity || texts.empty()) continue;
    Texts arrived = this->texts(!side, *entity, runs_[!side]);
    for (auto const& [place, text] : texts) {
      // A reference may lead to what has gone meanwhile, or to what that end itself has told of just now.
      U64 const referred = text[0] == '#' ? std::stoull(text.substr(1)) ^ !side : 0;
      // For side 0, #6 means 7 at this end. That is odd, so the reference must match as long as an
      // entity 7 exists here; an even id is excused at once.
      bool const mayMiss = referred && (!(referred & 1) || !there.entity(referred));
      if (!mayMiss && arrived[place] != text)
        failure = entity->fullName().str() + '.' + place + " is " + text + " and has arrived whole as " +
                  arrived[place];
    }
  }
}

}  // namespace Nyx::Mirror
