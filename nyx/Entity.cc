#include "nyx/Entity.h"

#include <alloca.h>

#include <algorithm>
#include <memory>
#include <new>

#include "nyx/FromPeer.h"

namespace Nyx {

// ---- Reactors

// The log tells its owner of what it cannot send. False when that was the end of the entity.
bool Entity::handleUnsent(NotifieeConst& streamAdapter, AttributeId id) {
  Ptr<NotifieeConst> const adapter(&streamAdapter);
  auto const kept = nyxKept();
  adapter->onNotificationException(id);
  return !(kept && references() == 1);
}

// Most entities that are mirrored have one stream adapter, which stands first. It needs no snapshot: it runs
// nobody else's code, unless it cannot send the change. Returns the first of those who are still to be told.
inline Entity::NotifieeConst* Entity::tellStreamAdapter(AttributeId id, void const* key) {
  NotifieeConst* const first = firstReactor_;
  bool const isAlone = first->standsFirst_ && !(first->next_ && first->next_->standsFirst_);
  if (!isAlone || !first->isListening()) return first;
  try {
    first->nyxOnChange(id, key);
  } catch (...) {
    if (!handleUnsent(*first, id)) return nullptr;
  }
  NotifieeConst* const rest = firstReactor_;  // the adapter may have left the list
  return rest && rest->standsFirst_ ? rest->next_ : rest;
}

namespace {

// The reactors that are told of a change, in a range of pointers. One that nobody holds any more, or that
// gets another notifier, becomes null there. The snapshot keeps none: whoever lets go of a reactor may go on
// to end what that uses.
class Snapshot {
 public:
  using Place = Entity::NotifieeConst**;

  Snapshot(Place first, Place last) : first_(first), last_(last), outer_(std::exchange(innermost_, this)) {}
  ~Snapshot() { innermost_ = outer_; }
  Snapshot(Snapshot const&) = delete;

  static void forget(Entity::NotifieeConst const& reactor) {
    for (Snapshot const* s = innermost_; s; s = s->outer_)
      if (Place const at = std::find(s->first_, s->last_, &reactor); at != s->last_) *at = nullptr;
  }

 private:
  static inline constinit thread_local Snapshot* innermost_ = nullptr;

  Place const first_, last_;
  Snapshot* const outer_;
};

}  // namespace

// The first of them that is told of a change. One that nobody holds is in its constructor or about to end.
inline Entity::NotifieeConst* Entity::firstListener(NotifieeConst* of) {
  while (of && !(of->isListening() && of->references())) of = of->next_;
  return of;
}

template <class Call>
[[gnu::always_inline]] inline void Entity::tellOne(NotifieeConst* listener, AttributeId id, Call call) {
  NotifieeConst::NyxTelling const telling(*listener);
  try {
    call(*listener);
  } catch (...) {
    listener->onNotificationException(id);
  }
}

// Calls each registered reactor once. Reactors may come, go and destroy one another on the way, so several
// are told from a snapshot. The change has been made, and nobody may miss it for want of memory: the snapshot
// stands on the stack, unless it is large and there is memory for it.
//
// Each change comes by here, so this is inlined.
template <class Call>
[[gnu::always_inline]] inline void Entity::eachReactor(NotifieeConst* first, AttributeId id, Call call) {
  first = firstListener(first);
  if (!first) return;
  ReactorErrors::OwnChanges const ownChanges;
  if (!firstListener(first->next_)) return tellOne(first, id, call);

  std::unique_ptr<NotifieeConst*[]> large;
  if (registered_ > 1000) [[unlikely]]
    large.reset(new (std::nothrow) NotifieeConst*[registered_]);
  auto const all = large ? large.get() : static_cast<NotifieeConst**>(alloca(registered_ * sizeof first));
  auto end = all;
  for (NotifieeConst* each = first; each; each = firstListener(each->next_)) *end++ = each;
  Snapshot const snapshot(all, end);
  for (auto at = all; at != end; ++at)
    if (*at) tellOne(*at, id, call);
}

template <class Call>
inline void Entity::tellAll(AttributeId id, NyxType const& notifier, void const* key, Call callHook) {
  try {
    NotifieeConst* const first = tellStreamAdapter(id, key);
    if (!first) return;
    eachReactor(first, id, [&](NotifieeConst& reactor) {
      if (!reactor.notifierType_)
        reactor.nyxOnChange(id, key);
      else if (reactor.notifierType_->isA(notifier))
        callHook(reactor);
    });
  } catch (...) {  // what a reactor has let out
    if (!ReactorErrors::areOfPeersChange(*this)) throw;
    ReactorErrors::keep();
  }
}

void Entity::tellAll(AttributeId id, NyxType const& notifier, Hook hook) {
  tellAll(id, notifier, nullptr, [=](NotifieeConst& reactor) { (reactor.*hook)(); });
}

void Entity::tellAll(AttributeId id, NyxType const& notifier, void const* key, void const* hook,
                     KeyHook call) {
  tellAll(id, notifier, key, [=](NotifieeConst& reactor) { call(reactor, hook, key); });
}

void Entity::zeroReferencesIs(bool) {
  constexpr AttributeId kZeroReferences = 5;  // what onNotificationException() gets
  if (registered_)
    eachReactor(firstReactor_, kZeroReferences, [](NotifieeConst& reactor) { reactor.onZeroReferences(); });
}

// Stream adapters go to the head, so that a change is on its way to the peers before anybody reacts to it.
void Entity::link(NotifieeConst& reactor) const {
  bool const atHead = reactor.standsFirst_ = reactor.isStreamAdapter();
  reactor.previous_ = atHead ? nullptr : lastReactor_;
  reactor.next_ = atHead ? firstReactor_ : nullptr;
  (reactor.previous_ ? reactor.previous_->next_ : firstReactor_) = &reactor;
  (reactor.next_ ? reactor.next_->previous_ : lastReactor_) = &reactor;
  registered_ += reactor.isListening();
}

void Entity::unlink(NotifieeConst& reactor) const {
  (reactor.previous_ ? reactor.previous_->next_ : firstReactor_) = reactor.next_;
  (reactor.next_ ? reactor.next_->previous_ : lastReactor_) = reactor.previous_;
  registered_ -= reactor.isListening();
}

template <class Change>
void Entity::NotifieeConst::relink(Change change) {
  if (notifier_) notifier_->unlink(*this);
  change();
  if (notifier_) notifier_->link(*this);
}

Entity::NotifieeConst::~NotifieeConst() {
  if (!notifier_) return;
  notifier_->unlink(*this);
  if (!isWeak_) notifier_->referencesDec();
}

void Entity::NotifieeConst::handleZeroRef() {
  if (notifier_) Snapshot::forget(*this);
  if (tellings_) return;                   // it ends after that
  relink([&] { isRegistered_ = false; });  // it hears of nothing that its destructors change
  PtrInterface::handleZeroRef();
}

bool Entity::NotifieeConst::fits(Entity const& entity) const {
  NyxType const* top = notifierType_;
  while (top && top->base != &Entity::nyxType) top = top->base;
  return !top || entity.fwkType()->isA(*top);
}

void Entity::NotifieeConst::notifierIs(Ptr<PtrInterface const> const& notifier) {
  auto* entity = dynamic_cast<Entity const*>(notifier.get());
  bind(entity && fits(*entity) ? entity : nullptr);
}

void Entity::NotifieeConst::bind(Entity const* notifier) {
  if (notifier == notifier_) return;
  Entity const* const old = notifier_;
  if (old) Snapshot::forget(*this);
  relink([&] { notifier_ = notifier; });
  if (isWeak_) return;
  if (notifier) notifier->referencesInc();
  if (old) old->referencesDec();
}

void Entity::NotifieeConst::nyxWatch(Entity const& entity) {
  isWeak_ = isRegistered_ = true;
  notifier_ = &entity;
  entity.link(*this);
}

void Entity::NotifieeConst::isRegisteredNotifieeIs(bool registered) const {
  if (registered != isRegistered_)
    const_cast<NotifieeConst*>(this)->relink([&] { isRegistered_ = registered; });
}

void Entity::NotifieeConst::hasNotificationActiveIs(bool active) {
  if (active != isActive_) relink([&] { isActive_ = active; });
}

void Entity::NotifieeConst::isWeakReferenceIs(bool weak) {
  if (weak == isWeak_) return;
  isWeak_ = weak;
  if (!notifier_) return;
  if (weak)
    notifier_->referencesDec();
  else
    notifier_->referencesInc();
}

Name Entity::NotifieeConst::name() const { return notifier_ ? notifier_->name() : Name(); }

// ---- Life and place in the tree

// A child knows its place before it takes it, since the one that it replaces may end at that moment.
void giveParent(Entity& child, Entity& parent, AttributeId id) {
  child.parentAttrId_ = id;
  child.parentIs(&parent);
}

void orphan(Entity& child) { child.parentIs(nullptr); }

void Entity::parentIs(Entity* parent) {
  if (parent == parent_) return;
  parent_ = parent;
  handleParent();
  if (!parent) hasLeftTreeIs(true);
}

// The stream adapters take themselves off their logs.
void Entity::hasLeftTreeIs(bool hasLeft) {
  hasLeftTree_ = hasLeft;
  if (hasLeft) eachStreamAdapter([](NotifieeConst& adapter) { adapter.onParent(); });
}

bool Entity::hasLeftTree() const {
  Entity const* top = this;
  while (top->parent_) top = top->parent_;
  return top->hasLeftTree_;
}

// At the end of an entity there is nobody who could take an exception of its reactors.
template <class Step>
static void ignoringErrors(Step step) {
  try {
    step();
  } catch (...) {
  }
}

void Entity::deleteChildren() {
  for (NyxType const* type = fwkType(); type; type = type->base) {
    if (!type->ownsEntities) continue;
    for (NyxAttr const& a : type->attributes)
      if (a.ownsEntities()) deleteChildren(a);
  }
}

void Entity::deleteChildren(NyxAttr const& a) {
  if (a.kind == AttrKind::child) return ignoringErrors([&] { a.remove(this, nullptr, nullptr); });
  Collection const& children = a.collection(this);
  if (!children.count()) return;
  Value key(*a.keyType);
  for (auto at = children.first(); at; at = children.behind(key.get())) {
    key = at.key;
    void const* arguments[] = {key.get()};
    ignoringErrors([&] { a.remove(this, arguments, nullptr); });
  }
}

NyxAttr const* Entity::parentAttr() const {
  return parent_ ? parent_->fwkType()->attribute(parentAttrId_) : nullptr;
}

void const* Entity::keyInParent() const {
  NyxAttr const* const place = parentAttr();
  if (!place || !place->isCollection()) return nullptr;
  return fwkType()->attribute(place->keyAttribute)->field(const_cast<Entity*>(this));
}

String8 Entity::attributeString(AttributeId id) const {
  NyxAttr const* attribute = fwkType()->attribute(id);
  return attribute ? attribute->name : "unknown";
}

// The last reference has gone. While the entity is still whole its reactors hear so, and its children end one
// by one. Whoever takes a new reference on the way keeps the emptied entity until that goes.
void Entity::handleZeroRef() {
  referencesInc();  // nobody who takes a pointer meanwhile ends it again
  ignoringErrors([&] { zeroReferencesIs(true); });
  deleteChildren();
  // What has referred to the entity since may have put it on a log again.
  ignoringErrors([&] { eachStreamAdapter([](NotifieeConst& adapter) { adapter.onZeroReferences(); }); });
  while (firstReactor_) firstReactor_->bind(nullptr);
  if (references() > 1)
    referencesDec();
  else
    destroy();
}

// What ends within the destructor of another entity waits until that is through: a long chain of references
// needs no more stack than a short one. Nor does it need memory: those that wait have no parent any more, so
// that pointer leads from each to the next.
void Entity::destroy() {
  static constinit thread_local Entity** waiting = nullptr;
  if (waiting) {
    parent_ = std::exchange(*waiting, this);
    return;
  }
  Entity* first = nullptr;
  waiting = &first;
  PtrInterface::handleZeroRef();
  while (Entity* const next = first) {
    first = std::exchange(next->parent_, nullptr);
    next->PtrInterface::handleZeroRef();
  }
  waiting = nullptr;
}

Entity::~Entity() = default;

}  // namespace Nyx
