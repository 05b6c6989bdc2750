/*
 * Plays a history drawn from a seed against two ends, A and B, or three with a second link from B
 * to C, and reports the first failure as text. Each step draws from its own seed and changes
 * entities, joins or takes off trees, or moves bytes, and is followed by checks. settle() drains
 * the links and compares their ends; what it finds waiting or lost decides what later steps may do
 * and expect. writer_ says who makes changes at present, and from it follows which ends may write.
 */
#include "nyx/log/mirror/World.h"

#include "nyx/Error.h"
#include "nyx/Testing.h"
#include "nyx/log/mirror/Comparison.h"

namespace Nyx::Mirror {

// ---- Histories

History historyOf(U64 seed) {
  Random random(seed);
  History history{random.seed(), {}};
  int const often = random.oneIn(2) ? 5 : 1;
  std::vector<Step::Kind> kinds;
  // Each kind stands in the list as often as its weight. The list has 373 entries when often is 1
  // and 405 when it is 5, so about half of the steps are changes either way.
  for (auto [kind, times] : {std::pair(Step::change, 200),
                             {Step::fill, often},
                             {Step::create, 10},
                             {Step::join, 10},
                             {Step::leave, often},
                             {Step::end, often},
                             {Step::react, 2 * often},
                             {Step::send, 60},
                             {Step::run, 80},
                             {Step::again, often},
                             {Step::forget, often},
                             {Step::reconnect, often},
                             {Step::settle, 5}})
    kinds.insert(kinds.end(), times, kind);
  for (int side = 0; side < 2; ++side) history.steps.push_back({Step::create, side, random.seed()});
  // Adds 5 to 124 steps behind the two creations. The braces evaluate from left to right, which
  // keeps the order of the draws, and so the history, the same for every compiler.
  for (int n = 5 + random.below(120); n--;)
    history.steps.push_back({random.of(kinds), int(random.below(2)), random.seed()});
  return history;
}

// An empty result means that nothing failed. Each history ends alike: all roots are joined, also
// those never joined or taken off before, so that the last comparisons cover them. The first
// settle() must come before joinAll(), which goes by the hasWaiting_ that it leaves.
std::string failureOf(History const& history, Tell tell) {
  try {
    World world(history.seed, std::move(tell));
    for (Step const& step : history.steps) world.run(step);
    Random random(history.seed);
    world.settle(random);
    world.joinAll();
    world.settle(random);
    world.sayAgain(random);
    return "";
  } catch (Failure const& failure) {
    return failure.what;
  } catch (std::exception const& error) {
    return std::string("an error comes out: ") + error.what();
  }
}

// ---- Reactors

// Answers the first changes of an entity with others, or with errors.
class World::Reaction : public Entity::NotifieeConst {
 public:
  Reaction(World& world, int side, U64 seed) : world_(world), side_(side), random_(seed) {}

 private:
  void nyxOnChange(AttributeId, void const*) override {
    if (!answers_ || !(throws_ || world_.mayChange(side_))) return;
    // Counted down before the answer, since that may change the same entity and lead back here:
    // three answers are the limit, nested ones included.
    --answers_;
    if (world_.tell_) world_.tell_(throws_ ? "  a reactor throws" : "  a reactor answers");
    if (throws_) throw ReactorError();
    world_.change(side_, random_);
  }
  // Passes the reactor's error on to whoever made the change; World::change() catches it there.
  void onNotificationException(AttributeId) override { throw; }

  World& world_;
  int const side_;
  Random random_;
  // Draws from random_ while the object is built, so it has to be declared after it.
  bool const throws_ = random_.oneIn(4);
  int answers_ = 3;
};

// Children that are never compared have to be made anew on another log, with all below them and all whose
// constructors take one of these.
static bool isMadeAnew(Entity& entity) {
  Entity* const parent = entity.parent();
  bool result = parent && (entity.parentAttr()->is(AttrTraits::boxed) || isMadeAnew(*parent));
  entity.fwkType()->eachArgument([&](NyxAttr const& a) {
    Entity* const to = a.refersToEntities() ? entityAt(a.field(&entity)).get() : nullptr;
    result |= to && isMadeAnew(*to);
  });
  return result;
}

// Such a reference has to change when its target is made anew on another log, so sayAgain() then
// does not listen to an entity that has one.
static bool refersToMadeAnew(Entity& entity) {
  bool result = false;
  auto const look = [&](Ptr<Entity> const& to) { result |= to && isMadeAnew(*to); };
  entity.fwkType()->eachAttribute([&](NyxAttr const& a) {
    if (!a.refersToEntities()) return;
    if (!a.isCollection()) return look(entityAt(a.field(&entity)));
    Collection const& all = a.collection(&entity);
    for (auto at = all.first(); at; at = all.behind(at.key)) look(entityAt(at.value));
  });
  return result;
}

// Notes what it hears of.
class World::Listener : public Entity::NotifieeConst {
 public:
  Listener(std::string& heard, bool isNewLog) : heard_(heard), isNewLog_(isNewLog) {}

 private:
  void nyxOnChange(AttributeId id, void const*) override {
    Entity const& entity = *notifierAs<Entity>();
    NyxAttr const& attribute = *entity.fwkType()->attribute(id);
    // What has left its tree may change, and a boxed attribute gets a new child on a new log;
    // anything else counts as a change that nobody made.
    bool const isExpected = entity.hasLeftTree() || (isNewLog_ && attribute.is(AttrTraits::boxed));
    if (!isExpected) heard_ = entity.fullName().str() + '.' + attribute.name;
  }

  std::string& heard_;
  bool const isNewLog_;
};

// Joins what arrives in a directory to a further log.
class World::Forwarder : public Dir::NotifieeConst {
 public:
  Forwarder(Ptr<Dir> const& from, Ptr<AttrLog> const& to) : to_(to) {
    notifierIs(from);
    isRegisteredNotifieeIs(true);
  }

 private:
  void onEntity(Ptr<Entity> const& entity) override {
    if (!entity->hasLeftTree()) to_->join(entity);
  }
  Ptr<AttrLog> to_;
};

// ---- The world

World::World(U64 seed, Tell tell)
    : tell_(std::move(tell)),
      random_(seed),
      cast_(random_),
      record_(random_.oneIn(4) ? 256 : 64),
      isAuthority_(random_.oneIn(4)) {
  // wholeTrees_ keeps a reference to the first link, so adding the second must not make the vector
  // move its elements.
  links_.reserve(2);
  links_.emplace_back('A', tell_);
  connect(links_[0]);
  wholeTrees_.emplace(links_[0]);
  // Three worlds in four end here, with A and B. Otherwise B gets a second link, whose first end
  // is its own and whose other end is C, and passes on what arrives from A: as a relay, in run(),
  // or through the Forwarder.
  if (!random_.oneIn(4)) return;
  links_.emplace_back('B', tell_);
  connect(links_[1]);
  writerIs(Writer::eachItsOwn);
  isRelay_ = random_.oneIn(2);
  if (!isRelay_) forwarder_ = new Forwarder(links_[0].ends[1].arrivals, links_[1].ends[0].log);
}

void World::tell(int side, std::string const& text) const {
  if (tell_) tell_(end(side).name + ": " + text);
}

void World::connect(Link& link) {
  Link::Options options;
  options.isDirect = random_.oneIn(4);
  options.recordsOfPass = random_.of(std::vector{1, 2, 5, 1000000});
  options.log.maxMessageSize = record_;
  options.log.capacity = record_ * random_.of(std::vector{1, 1, 2, 4, 1000});
  options.log.isDeferred = random_.oneIn(2);
  options.log.alwaysDefer = random_.oneIn(2);
  options.log.isAuthority = isAuthority_;
  options.log.onRefused = [this](std::exception const& error) {
    if (tell_) tell_(std::string("  refused: ") + error.what());
    hasRefused_ = true;
    // With one writer and no authority there is nobody to conflict with, so a refusal is a
    // failure. It is only noted here, inside the log's callback, and thrown at the end of the
    // step.
    if (isOneWriter() && !isAuthority_) refused_ = error.what();
  };
  link.connect(options);
}

void World::writerIs(Writer writer) {
  if (writer == Writer::c && links_.size() == 1) writer = Writer::a;
  writer_ = writer;
  for (int i = 0; i < int(links_.size()); ++i) {
    // Changes run outwards from a single writer. For B, which is 1, the first link lets only its
    // second end write (1 > 0) and the second link only its first (1 <= 1): both are B's. Without
    // a single writer C's end has nothing to say, and with an authority every end may write.
    links_[i].ends[0].mayWrite = isAuthority_ || !isOneWriter() || int(writer) <= i;
    links_[i].ends[1].mayWrite = isAuthority_ || (isOneWriter() ? int(writer) > i : i == 0);
  }
  for (int side = 0; side < 2; ++side)
    wholeTrees_->isChangedByPeer[side] = writer != Writer::eachItsOwn && int(writer) != side;
  if (tell_)
    tell_(std::string("changes come from ") +
          std::array{"A", "B", "C", "each in its own trees", "everywhere"}[int(writer)]);
}

// ---- Entities

Entities World::own(int side) const {
  Entities all;
  for (Ptr<Entity> const& root : roots_[side]) collect(root, all);
  return all;
}

Entities World::known(int side) const {
  Entities all = own(side);
  for (Ptr<Entity> const& root : end(side).arrivals->entities()) collect(root, all);
  return all;
}

// What the other end of the first connection has of an entity.
Ptr<Entity> World::copyOf(int side, Entity const& entity) const {
  // The ids of an entity at the two ends of a connection differ in the lowest bit: 6 here is 7
  // there. The result is null when this end has no adapter for the entity.
  StreamAdapter const* const adapter = links_[0].ends[side].log->adapter(entity);
  return adapter ? links_[0].ends[!side].log->entity(adapter->entityId() ^ 1) : nullptr;
}

// Makes a root, or makes one of a child that has lost its parent.
void World::create(int side, Random& random) {
  NyxType const& type = *(random.oneIn(2) ? cast_.roots()[0] : random.of(cast_.roots()));
  Ptr<Entity> root = std::exchange(held_[side], nullptr);
  auto const hasLeftTree = [&] { return root && !root->parent() && root->hasLeftTree(); };
  // The other side may still refer to it. To join it changes those references, so nobody else may do that
  // meanwhile.
  bool const mayCross = hasLeftTree() && writer_ == Writer::eachItsOwn && !isAuthority_;
  if (mayCross) drain();
  // Asked again, because draining may have brought changes that put it into a tree once more.
  bool const comesBack = hasLeftTree();
  // Change keeps only a reference to the list of known entities. The temporary list lives until
  // the end of this statement, so the Change must not outlive it either.
  if (!comesBack) root = Change(random, known(side), 0).root(type);
  tell(side, "a new " + root->fwkType()->fullName() + ' ' + root->fullName().str());
  roots_[side].push_back(root);
  if (comesBack || random.oneIn(2)) join(side, root);
  if (mayCross) drain();
}

// Those that a side joins its roots to: B has one end of each connection.
std::vector<End*> World::ends(int side) {
  std::vector<End*> all = {&links_[0].ends[side]};
  if (side == 1 && links_.size() > 1) all.push_back(&links_[1].ends[0]);
  return all;
}

void World::join(int side, Ptr<Entity> const& root) {
  tell(side, "joins " + root->fullName().str());
  // Has to come first: WholeTrees takes a root that the log already holds for one joined before,
  // and notes nothing.
  wholeTrees_->join(side, root);
  for (End* end : ends(side)) end->log->join(root);
  // What refers to something that comes back is told again, whoever has changed it.
  for (Link& link : links_)
    for (End& end : link.ends) end.mayWrite = true;
}

void World::joinAll() {
  if (hasWaiting_) reactions_.clear();  // marks of one side in the trees of the other may go out now
  writerIs(Writer::eachItsOwn);
  for (int side = 0; side < 2; ++side)
    for (Ptr<Entity> const& root : roots_[side]) join(side, root);
}

void World::leave(int side, Ptr<Entity> const& root) {
  tell(side, "takes off " + root->fullName().str());
  for (End* end : ends(side)) end->log->leave(root);
}

// Lets go of a root, unless somebody else holds it too.
void World::end(int side, Ptr<Entity> const& root) {
  // The caller's pointer and the one in roots_ make two. The caller must pass a pointer of its own
  // and not the element of roots_, which is erased below while the reference is in use.
  if (root->references() > 2) return;
  tell(side, "ends " + root->fullName().str());
  std::erase(roots_[side], root);
}

void World::change(int side, Random& random) {
  Entities const known = this->known(side), mine = writer_ == Writer::eachItsOwn ? own(side) : known;
  if (mine.empty()) return;
  if (random.oneIn(4)) held_[side] = random.of(mine);
  // Often the same attribute once more: most faults lie where changes overtake each other.
  auto& [mark, attribute] = lastChange_[side];
  Entity* const last = mark ? mark->entity() : nullptr;
  auto const again = std::find(mine.begin(), mine.end(), last);
  Ptr<Entity> const entity = random.oneIn(2) && again != mine.end() ? *again : random.of(mine);
  auto const& attributes = cast_.attributes(*entity->fwkType());
  if (attributes.empty()) return;
  if (entity != last || std::find(attributes.begin(), attributes.end(), attribute) == attributes.end())
    attribute = random.of(attributes);
  // Noted before the change, because a reactor may answer it with another change on the same side,
  // which then overwrites this slot.
  mark = new Mark(entity);
  // The limit for texts is four times the record size: with 64, up to 255 characters, more than
  // one message may hold.
  Change change(random, known, 4 * record_);
  if (tell_) change.tell = [&](std::string const& text) { tell(side, text); };
  try {
    // Errors other than the three below travel on to failureOf() and end the history.
    change.apply(*entity, *attribute);
  } catch (RangeException const&) {      // a value that the entity refuses
  } catch (NameInUseException const&) {  // a reactor was faster
  } catch (ReactorError const&) {
  }
}

// Makes a child that the peers hear of only once it has changed.
void World::fill(int side, Random& random) {
  Entities const mine = own(side);
  // A reaction would answer while the owner is muted, and could throw past the line that ends the
  // muting.
  if (mine.empty() || !reactions_.empty()) return;
  Entity& owner = *random.of(mine);
  std::vector<NyxAttr const*> owning;
  for (NyxAttr const* const a : cast_.attributes(*owner.fwkType()))
    if (a->kind == AttrKind::children) owning.push_back(a);
  if (owning.empty()) return;
  NyxAttr const& a = *random.of(owning);
  auto const muteIs = [&](bool isMuted) {
    for (End* end : ends(side))
      if (StreamAdapter* const adapter = end->log->adapter(owner))
        adapter->flagsIs(isMuted ? adapter->flags() | StreamAdapter::mutedByOwner
                                 : adapter->flags() & ~StreamAdapter::mutedByOwner);
  };
  Entities before, after;
  // Holding these pointers also keeps removed children alive, so no new child can have the address
  // of an old one and be overlooked below.
  owner.eachChild([&](Ptr<Entity> const& child) { before.push_back(child); });
  tell(side, "makes a child that nobody hears of");
  Entities const known = this->known(side);
  Change change(random, known, 4 * record_);
  if (tell_) change.tell = [&](std::string const& text) { tell(side, text); };
  auto const set = [&](Entity& entity, NyxAttr const& attribute) {
    try {
      change.set(entity, attribute);
    } catch (RangeException const&) {  // a value that the entity refuses
    }
  };
  Ptr<Entity> const old = before.empty() ? nullptr : random.of(before);
  bool const replaces = old && old->keyInParent() && random.oneIn(2);
  muteIs(true);
  if (replaces)
    change.replace(*old);
  else
    set(owner, a);
  muteIs(false);
  owner.eachChild([&](Ptr<Entity> const& child) {
    if (child && std::find(before.begin(), before.end(), child) == before.end()) after.push_back(child);
  });
  for (Ptr<Entity> const& child : after) {
    for (NyxAttr const* const changed : cast_.attributes(*child->fwkType())) set(*child, *changed);
    if (replaces && random.oneIn(2)) continue;  // the peers hear all the same
    tell(side, "tells of it");
    for (End* end : ends(side))
      owner.fwkType()->childAttrLogIs(*child->parentAttr(), child, &end->log->out());
  }
}

// ---- Steps

void World::run(Step const& step) {
  Random random(step.seed);
  Link& link = random.of(links_);
  // A single writer makes the changes whatever the step says. Sending and running still go by the
  // side of the step, since bytes have to move at both ends.
  int const side = isOneWriter() ? int(writer_) : step.side;
  AttrLog const& log = *end(side).log;
  Ptr<Entity> const root = roots_[side].empty() ? nullptr : random.of(roots_[side]);
  switch (step.kind) {
    case Step::change:
      change(side, random);
      break;
    case Step::fill:
      fill(side, random);
      break;
    case Step::create:
      if (writer_ != Writer::c) create(side, random);
      break;
    case Step::join:
      if (root) join(side, root);
      break;
    case Step::leave:
      if (root) leave(side, root);
      if (root && random.oneIn(2)) join(side, root);
      break;
    case Step::end:
      if (root) end(side, root);
      break;
    case Step::react:
      if (Entities const all = known(side); !all.empty())
        reactions_.push_back(Testing::watch<Reaction>(random.of(all), *this, side, random.seed()));
      break;
    case Step::send:
      link.send(step.side, random.below(4 * record_));
      break;
    case Step::run:
      run(link, step.side);
      break;
    case Step::again:
      if (Entities const all = own(side); !all.empty())
        if (StreamAdapter* const adapter = log.adapter(*random.of(all))) adapter->doThis();
      break;
    case Step::forget:
      for (Ptr<Entity> const& entity : known(side))
        if (StreamAdapter* const adapter = log.adapter(*entity)) adapter->freeResyncState();
      break;
    case Step::reconnect:
      reconnect(random.below(10), random);
      break;
    case Step::settle:
      settle(random);
      // What waits goes out when its target comes back, which would be a change by another side.
      if (!hasWaiting_ && !hasLost_) writerIs(Writer(random.below(5)));
      break;
  }
  for (Link& each : links_) each.check();
  if (!refused_.empty()) throw Failure{"refused: " + refused_};
}

// While the connection is down, everybody changes everything. Then each side tells all that it has joined.
void World::reconnect(int changes, Random& random) {
  Entities joined[2];
  for (int side = 0; side < 2; ++side)
    for (Ptr<Entity> const& root : roots_[side])
      if (root->nyxNboAttrLogSa(&links_[0].ends[side].log->out())) joined[side].push_back(root);
  if (writer_ == Writer::c) drain();  // else B would be told of old and new states from two sides
  writerIs(Writer::anybody);
  int const ended = isRelay_ ? 2 : 1;  // a relay ends both
  for (int i = 0; i < ended; ++i)
    for (End& end : links_[i].ends) end.log = nullptr;
  wholeTrees_->clear();
  if (tell_) tell_("the connection ends");
  while (changes--) change(random.below(2), random);
  if (tell_) tell_("A and B connect again");
  for (int i = 0; i < ended; ++i) connect(links_[i]);
  hasRefused_ = false;
  writerIs(Writer::eachItsOwn);
  int const first = random.below(2);
  for (int const side : {first, 1 - first})
    for (Ptr<Entity> const& root : joined[side]) {
      // Goes past World::join(), which would let all ends write and so undo what writerIs() has
      // just set.
      wholeTrees_->join(side, root);
      for (End* end : ends(side)) end->log->join(root);
      if (random.oneIn(4)) drain();
    }
}

bool World::run(Link& link, int side) {
  bool const hasMoved = link.run(side);
  // Only the first link is watched for whole trees. What the checks find inside the callbacks of a
  // pass is thrown below, once the pass is over; a relay hands on new arrivals after each one.
  if (&link == &links_[0]) wholeTrees_->hasRun(side);
  if (isRelay_) links_[1].ends[0].log->joinAllOf(links_[0].ends[1].log);
  if (!wholeTrees_->failure.empty()) throw Failure{wholeTrees_->failure};
  return hasMoved;
}

void World::drain() {
  for (int round = 0; round < 20000; ++round) {
    bool hasMoved = false;
    for (Link& link : links_)
      for (int side = 0; side < 2; ++side) {
        // Output is asked for before it is sent, so a round counts as quiet only if no end had
        // work and none had bytes left to send.
        hasMoved |= run(link, side) || link.ends[side].log->hasOutput();
        // The portion changes with each round: 1, 8, 15 and so on, and with a record of 64 it
        // stays within 1 to 256. It is never 0, so bytes keep moving, and records are cut at
        // different places.
        link.send(side, 1 + round * 7 % (4 * record_));
      }
    if (!hasMoved) return;
  }
  throw Failure{"it never comes to rest"};
}

void World::settle(Random& random) {
  if (writer_ == Writer::anybody && !isAuthority_)
    reconnect(random.below(10), random);  // where both have written, they agree from then on
  if (tell_) tell_("all arrives");
  drain();
  if (tell_) tell_("all has arrived");
  Comparison first(links_[0], hasRefused_, isAuthority_);
  for (int side = 0; side < 2; ++side) first.compareRoots(side, roots_[side]);
  first.findLeftEntities();
  // Both results are kept beyond this call: they decide whether run() may change the writer, and
  // what joinAll() and sayAgain() do and tolerate.
  hasWaiting_ = first.hasWaiting();
  hasLost_ = first.hasLost();
  if (links_.size() == 1) return;
  Comparison second(links_[1], false, isAuthority_);
  // Towards C, B is the source of its own roots and of those that came from A, so both count as
  // roots of the second link's first end.
  Entities all = roots_[1];
  for (Ptr<Entity> const& root : links_[0].ends[1].arrivals->entities()) {
    all.push_back(root);
    bool const isPassedOn = root->nyxNboAttrLogSa(&links_[1].ends[0].log->out()) != nullptr;
    if (isRelay_ && links_[0].ends[1].log->adapter(*root) && !isPassedOn)
      throw Failure{root->fullName().str() + " has not been passed on"};
  }
  second.compareRoots(0, all);
  second.findLeftEntities();
}

static bool hasDoubles(Entities const& roots) {
  std::set<std::pair<NyxType const*, Name>> all;
  for (Ptr<Entity> const& root : roots) all.emplace(root->fwkType(), root->name());
  return all.size() < roots.size();
}

// Each side tells all that it has once more, over the same connection or a new one. Nobody may hear of it.
void World::sayAgain(Random& random) {
  // What waits could go out during the repetition and would be heard as a change.
  if (hasWaiting_) return;
  bool const isNewLog = !hasDoubles(roots_[0]) && !hasDoubles(roots_[1]) && random.oneIn(2);
  reactions_.clear();
  std::string heard;
  // Declared after the string that they write to, so that they are destroyed before it.
  std::vector<Ptr<Listener>> listeners;
  std::vector<std::pair<Ptr<Entity>, Ptr<Entity>>> copies[2];
  for (int side = 0; side < 2; ++side) {
    for (Ptr<Entity> const& entity : known(side))
      if (!isNewLog || !refersToMadeAnew(*entity))
        listeners.push_back(Testing::watch<Listener>(entity, heard, isNewLog));
    for (Ptr<Entity> const& entity : own(side))
      if (!isMadeAnew(*entity)) copies[side].emplace_back(entity, copyOf(side, *entity));
  }
  if (isNewLog) reconnect(0, random);
  for (int side = 0; side < 2; ++side)
    for (Ptr<Entity> const& entity : own(side))
      if (StreamAdapter* const adapter = links_[0].ends[side].log->adapter(*entity)) adapter->doThis();
  drain();
  // Copies are compared by identity: the repetition must find the entity that is there already,
  // not make a second one that looks the same.
  for (int side = 0; side < 2; ++side)
    for (auto const& [entity, copy] : copies[side])
      if (copyOf(side, *entity) != copy) throw Failure{entity->fullName().str() + " has got another copy"};
  // A new copy has no references to what has left its tree.
  if (!heard.empty() && !hasLost_) throw Failure{heard + " has changed, though nobody has changed it"};
}

}  // namespace Nyx::Mirror
