// Entities: named objects with attributes, a parent, and reactors that are told of every change.
#pragma once

#include "nyx/Collection.h"
#include "nyx/NyxType.h"
#include "nyx/Reference.h"
#include "nyx/String.h"

namespace Nyx {

class AttrLog;
class GenericIfEntity;
class StreamAdapter;

class Entity : public PtrInterface {
 public:
  class NotifieeConst;
  using GenericIf_ = GenericIfEntity;
  static NyxType const nyxType;
  static NyxType const* _fwkType() { return &nyxType; }

  Name name() const { return name_; }
  Entity* parent() const { return parent_; }
  AttributeId parentAttrId() const { return parentAttrId_; }
  NyxAttr const* parentAttr() const;
  void const* keyInParent() const;  // the attribute that the parent keys it by; null for a single child
  // The way to this entity from the root of its tree, as in
  // 'sys'.dedoduvConfig['chip/0'].dedoduvPortConfig[5]
  // One that is much longer than `most` characters starts at an owner on the way.
  String8 fullName(std::size_t most = std::string::npos) const;
  String8 attributeString(AttributeId id) const;  // "unknown" for an id that no level of the type has
  virtual bool nyxHasAttrLogInterface() const { return true; }  // it can be mirrored

  U32 version() const { return version_; }    // counts the changes, but not those of xInc and xDec
  U32 accesses() const { return accesses_; }  // counts the reads of attributes

  // Calls f with each owned entity, those of the base first, and with null for a single one that is missing.
  // They have to stay until it returns.
  template <class F>
  void eachChild(F&& f) const {
    fwkType()->eachAttribute([&](NyxAttr const& a) {
      if (a.kind == AttrKind::child) f(entityAt(a.field(const_cast<Entity*>(this))));
      if (a.kind != AttrKind::children) return;
      Collection const& all = a.collection(this);
      for (auto at = all.first(); at; at = all.behind(at.key)) f(entityAt(at.value));
    });
  }

  // Tells the reactors that the last reference has gone, whatever the argument.
  void zeroReferencesIs(bool);

  // ---- On attribute logs, each of which is named by its writing side

  using NyxNboAttrLogSa = StreamAdapter;
  // The entity's stream adapter on the log; null when it has none.
  virtual Ptr<NyxNboAttrLogSa const> nyxNboAttrLogSa(Ptr<NboAttrLog::Out const> const& out) const;
  virtual Ptr<NyxNboAttrLogSa> nyxNboAttrLogSa(Ptr<NboAttrLog::Out const> const& out);
  // Another one, on the log that the entity has come by.
  virtual Ptr<NyxNboAttrLogSa> nyxNboAttrLogSaForMsgChannel(Ptr<NyxNboAttrLogSa> const& adapter) const;
  // Joins an entity without a parent to the log, or tells the peer of one whose parent is there. One that is
  // on the log already only gets the notification bits. The unnamed arguments mean nothing.
  virtual ValidPtr<NyxNboAttrLogSa> nyxNboAttrLogSaIs(U32 flags, unsigned, Ptr<NboAttrLog::Out> const& out,
                                                      PtrInterface*);
  // Takes the entity off the log. Returns the adapter that it had.
  virtual Ptr<NyxNboAttrLogSa> nyxNboAttrLogSaDel(Ptr<NboAttrLog::Out const> const& out);

  // ---- For attribute logs, the templates of Mutators.h, and code that works from the tables of the types.
  // Applications need none of it.

  StreamAdapter* nyxStreamAdapter(AttrLog const& log) const;
  template <class F>
  void eachStreamAdapter(F&& f) const;  // as reactors, the latest first
  // Another child is about to take the place of this one, and reactors do not hear of it yet. The peers will:
  // what refers to this one must not lead to the other there.
  void nyxMakeWay() const;
  // The entity has lost its parent, or is the copy of a root that a peer has taken off. No log mirrors it any
  // more until it is joined as a root. References to it that are told from now on are null at the peer; those
  // told before stay.
  void hasLeftTreeIs(bool hasLeft);
  bool hasLeftTree() const;  // the entity, or something above it
  // Of a child: nobody has heard of it yet, so nothing has changed since its constructor.
  bool isJustMade() const { return isJustMade_; }
  void isJustMadeIs(bool isJustMade) { isJustMade_ = isJustMade; }

  // Callers may rely on how often each operation counts. log/Accesses_test.cc tells it for logs.
  void nyxAccessed(U32 times = 1) const { accesses_ += times; }
  void nyxChanged() { ++version_; }
  // For mutators that go on after somebody has heard of them, who may let go of the entity: keeps it until
  // they return. Null while nobody holds the entity, which is in its constructor then.
  Ptr<Entity const> nyxKept() const { return references() ? this : nullptr; }
  template <class R>
  void nyxTell(AttributeId id, void (R::*hook)()) {
    if (registered_) tellAll(id, R::Notifier::nyxType, static_cast<Hook>(hook));
  }
  template <class R, class K>
  void nyxTell(AttributeId id, void (R::*hook)(K), std::type_identity_t<K> const& key) {
    if (registered_)
      tellAll(id, R::Notifier::nyxType, &key, &hook,
              [](NotifieeConst& reactor, void const* hookAt, void const* keyAt) {
                auto const call = *static_cast<void (R::*const*)(K)>(hookAt);
                (static_cast<R&>(reactor).*call)(*static_cast<std::remove_cvref_t<K> const*>(keyAt));
              });
  }

 protected:
  explicit Entity(Name name = {}) : name_(std::move(name)) {}
  ~Entity() override;
  void handleZeroRef() final;
  virtual void handleParent() {}  // called when the parent has changed

  template <class T>
  typename Held<T>::Type read(T const& field) const {
    ++accesses_;
    return field;
  }
  template <class T, class V, class R>
  void set(T& field, V const& value, AttributeId id, void (R::*hook)()) {
    if (field == value) return;
    // The entity that a reference lets go of may end, and somebody hear of that.
    constexpr bool letsGo = std::is_base_of_v<Ptr<Entity>, T>;
    auto const kept = letsGo ? nyxKept() : Ptr<Entity const>();
    field = value;
    ++version_;
    nyxTell(id, hook);
  }
  // When the check throws, the old value comes back and nobody is told, though the version has moved.
  template <class T, class V, class R, class Check>
  void set(T& field, V const& value, AttributeId id, void (R::*hook)(), Check check) {
    if (field == value) return;
    T old = std::exchange(field, T(value));
    ++version_;
    try {
      check();
    } catch (...) {
      field = old;
      throw;
    }
    nyxTell(id, hook);
  }
  // Counters leave the version alone. Returns the new value.
  template <class T, class R>
  T add(T& field, T step, AttributeId id, void (R::*hook)()) {
    ++accesses_;
    T const sum = field += step;
    if (step != 0) nyxTell(id, hook);
    return sum;
  }

 private:
  friend class NotifieeConst;
  using Hook = void (NotifieeConst::*)();
  using KeyHook = void (*)(NotifieeConst&, void const* hook, void const* key);
  void tellAll(AttributeId id, NyxType const& notifier, Hook hook);
  void tellAll(AttributeId id, NyxType const& notifier, void const* key, void const* hook, KeyHook call);
  template <class Call>
  void tellAll(AttributeId id, NyxType const& notifier, void const* key, Call callHook);
  template <class Call>
  void eachReactor(NotifieeConst* first, AttributeId id, Call call);
  template <class Call>
  static void tellOne(NotifieeConst* listener, AttributeId id, Call call);
  static NotifieeConst* firstListener(NotifieeConst* of);
  NotifieeConst* tellStreamAdapter(AttributeId id, void const* key);
  bool handleUnsent(NotifieeConst& streamAdapter, AttributeId id);
  void link(NotifieeConst& reactor) const;
  void unlink(NotifieeConst& reactor) const;

  // For those who own a child: its place is where they hold it.
  friend void giveParent(Entity& child, Entity& parent, AttributeId id);
  friend void orphan(Entity& child);
  void parentIs(Entity* parent);

  void destroy();
  void deleteChildren();
  void deleteChildren(NyxAttr const& attribute);

  static NyxAttr const nyxAttributes[];

  AttributeId parentAttrId_ = 0;
  Name name_;
  Entity* parent_ = nullptr;
  U32 version_ = 0;
  mutable U32 accesses_ = 0;
  bool hasLeftTree_ = false;
  bool isJustMade_ = true;
  // The list has every bound reactor; only the registered ones are told of changes.
  mutable U32 registered_ = 0;
  mutable NotifieeConst* firstReactor_ = nullptr;
  mutable NotifieeConst* lastReactor_ = nullptr;
};

// A reactor watches one entity, its notifier, and keeps it alive unless it is weak. It is told of the changes
// that begin while it is registered and its notification is active. Reactors are counted objects: make them
// with `new` and hold them with a Ptr. One that nobody holds yet, or any more, is told nothing. A class of
// your own compiles on the stack too, where it hears nothing, unless it declares its destructor protected.
class Entity::NotifieeConst : public PtrInterface {
 public:
  using Hierarchy = Entity;  // the entities that the reactor fits

  // An entity of a type that the reactor's hooks do not fit unbinds it, as null does. Where the pointer's
  // type tells so already, the call does not compile.
  virtual void notifierIs(Ptr<PtrInterface const> const& notifier);
  virtual void isRegisteredNotifieeIs(bool registered) const;
  void isWeakReferenceIs(bool weak);
  virtual void hasNotificationActiveIs(bool active);
  virtual Name name() const;  // of the notifier

  virtual void onZeroReferences() {}  // the notifier has lost its last reference
  // The hook for that attribute has thrown std::current_exception(). What is thrown here ends the
  // notification and reaches whoever has made the change; while a log applies what its peer has told, that is
  // the caller of run() or pump().
  virtual void onNotificationException(AttributeId) {}

  // Called for no reactor of an application.
  virtual void onParent() {}
  virtual void onVersion() {}

 protected:
  NotifieeConst() = default;
  ~NotifieeConst() override;

  template <class T>
  T* notifierAs() const {
    return notifier_ && notifier_->fwkType()->isA(T::nyxType)
               ? static_cast<T*>(const_cast<Entity*>(notifier_))
               : nullptr;
  }
  void handleZeroRef() final;
  virtual bool isStreamAdapter() const { return false; }
  // For a new reactor: it hears of the entity, but does not keep it.
  void nyxWatch(Entity const& entity);
  // Reactors that are for no type hear of every change here; the key is null for a single attribute.
  virtual void nyxOnChange(AttributeId, void const* /*key*/) {}

  // While it lives, the reactor is being told of something. One that nobody holds any more ends after that,
  // and hears of nothing else.
  class NyxTelling {
   public:
    explicit NyxTelling(NotifieeConst& reactor) : reactor_(reactor), wasHeld_(reactor.references()) {
      ++reactor.tellings_;
    }
    ~NyxTelling() {
      --reactor_.tellings_;
      if (isOver()) reactor_.handleZeroRef();
    }
    NyxTelling(NyxTelling const&) = delete;
    bool isOver() const { return wasHeld_ && !reactor_.references(); }

   private:
    NotifieeConst& reactor_;
    bool const wasHeld_;  // else it is in its constructor
  };

  NyxType const* notifierType_ = nullptr;

 private:
  friend class Entity;
  bool fits(Entity const& entity) const;
  void bind(Entity const* notifier);
  bool isListening() const { return isRegistered_ && isActive_; }
  // Takes the reactor out of its notifier's list for a change of its state, and puts it back at its new
  // place.
  template <class Change>
  void relink(Change change);

  Entity const* notifier_ = nullptr;
  NotifieeConst* next_ = nullptr;
  NotifieeConst* previous_ = nullptr;
  bool standsFirst_ = false;  // a stream adapter
  mutable bool isRegistered_ = false;
  bool isActive_ = true;
  bool isWeak_ = false;
  U32 tellings_ = 0;  // that are under way
};

template <class F>
void Entity::eachStreamAdapter(F&& f) const {
  for (NotifieeConst* r = firstReactor_; r && r->standsFirst_;) f(*std::exchange(r, r->next_));
}

// A pointer that never leads to a T, since neither type derives from the other.
template <class P, class T>
concept NeverPointsTo = requires(P const& pointer) {
  requires !std::is_base_of_v<std::remove_cvref_t<decltype(*pointer)>, T>;
  requires !std::is_base_of_v<T, std::remove_cvref_t<decltype(*pointer)>>;
};

// Base of the classes that declare hooks: `T` is the type that they watch, `Base` the one that it derives
// from. A change is told to the reactors whose class declares the hook or derives from the one that does.
template <class T, class Base = Entity>
class ReactorConst : public Base::NotifieeConst {
 public:
  using Notifier = T;
  using Hierarchy =
      std::conditional_t<std::is_same_v<Base, Entity>, T, typename Base::NotifieeConst::Hierarchy>;
  // Null too while the reactor watches an entity of another type with the same base.
  T const* notifier() const { return this->template notifierAs<T>(); }

  using Entity::NotifieeConst::notifierIs;
  template <class P>
  requires NeverPointsTo<P, Hierarchy>
  void notifierIs(P const& misfit) = delete;

 protected:
  ReactorConst() { this->notifierType_ = &T::nyxType; }
  ~ReactorConst() override = default;
};

// A reactor that may also change its notifier.
template <class T>
class Reactor : public T::NotifieeConst {
 public:
  T* notifier() const { return this->template notifierAs<T>(); }

 protected:
  ~Reactor() override = default;
};

}  // namespace Nyx
