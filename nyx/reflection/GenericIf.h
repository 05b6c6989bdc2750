// Generic access: views, through which code that knows none of the types reads and changes values and
// entities. Each type has its view class as `T::GenericIf_`; all of them work from the tables of the types.
// Views are counted objects: make them with `new` and hold them with a Ptr.
#pragma once

#include <initializer_list>
#include <memory>
#include <vector>

#include "nyx/Entity.h"
#include "nyx/Error.h"

namespace Nyx {

// ---- The errors of generic access. Each is thrown before anything has changed.

class GenericIfException : public Exception {
  using Exception::Exception;
};
// A change through a const view.
class ConstException : public GenericIfException {
  using GenericIfException::GenericIfException;
};
// A key, value or argument that is missing or of another type.
class TypeException : public GenericIfException {
  using GenericIfException::GenericIfException;
};
// An index given to an attribute that takes none.
class BadIndexAttrException : public GenericIfException {
  using GenericIfException::GenericIfException;
};
class OpNotSupportedException : public GenericIfException {
  using GenericIfException::GenericIfException;
};
class UnknownAttrException : public GenericIfException {
  using GenericIfException::GenericIfException;
};
// More arguments than there are parameters.
class UnknownArgException : public GenericIfException {
  using GenericIfException::GenericIfException;
};

// ---- Views

// A view is a reactor too, so that clients can be told of the changes of an entity.
class GenericIf : public Entity::NotifieeConst {
 public:
  struct AttributeOp {
    // The key of a collection's element is given as index, a new value as argument. An element that holds its
    // own key is set without index. A function's arguments are a List given as index, also when there are
    // none; what creates a child is a List of constructor arguments, its key among them, given as argument.
    enum OpId : S32 {
      get = 0,  // calls a function
      count = 1,
      stamp = 2,  // changes with each insertion into the collection and each removal
      contains = 3,
      compare = 100,  // on attribute 0 of a value: whether it equals the one given as index
      set = 128,      // creates a child
      remove = 129,   // a child or an element, which is the result
    };
    AttributeId id;
    OpId op = get;
  };

  class List;   // of arguments, each as a view; null is no entity
  class List_;  // the view of a List

  // A place in a collection. It goes on from its key, whatever has changed in the meantime. A view of nothing
  // has no elements.
  class AttributeIteratorConst {
   public:
    explicit operator bool() const { return bool(key_); }  // not past the end
    Ptr<GenericIf const> key() const { return key_; }
    Ptr<GenericIf> value() const;  // null once the element is gone
    AttributeIteratorConst& operator++();

   private:
    friend class GenericIf;
    AttributeIteratorConst(GenericIf const& view, NyxAttr const& collection, bool isConst);
    void moveTo(void const* key);
    Collection const& elements() const;

    Ptr<GenericIf const> view_;
    NyxAttr const* collection_;
    bool isConst_;
    Ptr<GenericIf const> key_;
  };

  NyxType const* type() const { return &type_; }
  bool isConst() const { return isConst_; }
  // What is viewed, as an object of that type. A type error when it is none, which says what it was given
  // for. A value ends with its view.
  void* voidPtrIs(NyxType const* type, char const* purpose = "a view") const {
    if (type != &type_) checkBase(type, purpose);
    return object();
  }
  template <class T>
  T* as() const {
    return static_cast<T*>(voidPtrIs(&typeOf<T>()));
  }
  virtual String8 strRep() const = 0;

  AttributeId attributeId(String8 const& name) const;
  String8 attributeString(AttributeId id) const;  // "unknown" for an id that the type does not have

  // ---- For a pointer to const, each view is a const one.

  Ptr<GenericIf> clone() { return type_.view(object(), isConst_); }
  Ptr<GenericIf const> clone() const { return type_.view(object(), true); }
  // Returns null for an entity that is missing, and for what has no result.
  Ptr<GenericIf> attributeOp(AttributeOp const& op, Ptr<GenericIf const> const& index = {},
                             Ptr<GenericIf> const& argument = {}) {
    return operate(op, index, argument, isConst_);
  }
  Ptr<GenericIf> attributeOp(AttributeOp const& op, Ptr<GenericIf const> const& index = {},
                             Ptr<GenericIf> const& argument = {}) const {
    return operate(op, index, argument, true);
  }
  // Walks through a collection from its first element.
  AttributeIteratorConst attributeIteratorConst(AttributeId id) { return first(id, isConst_); }
  AttributeIteratorConst attributeIteratorConst(AttributeId id) const { return first(id, true); }
  // Walks from the element with exactly that key, or from the next one where the model says so.
  AttributeIteratorConst attributeIteratorKeyConst(AttributeId id, Ptr<GenericIf const> const& key) {
    return from(id, key, isConst_);
  }
  AttributeIteratorConst attributeIteratorKeyConst(AttributeId id, Ptr<GenericIf const> const& key) const {
    return from(id, key, true);
  }

  [[noreturn]] static void throwConstException(std::string const& text);
  [[noreturn]] static void throwTypeException(std::string const& name);
  // Names the type that was expected, too. Null when nothing was given.
  [[noreturn]] static void throwTypeException(std::string const& name, std::string_view expected,
                                              GenericIf const* given);
  [[noreturn]] static void throwBadIndexAttrException(std::string const& name);
  [[noreturn]] static void throwOpNotSupportedException(std::string const& name, AttributeOp::OpId op);
  [[noreturn]] static void throwUnknownAttrException(std::string const& name);
  [[noreturn]] static void throwUnknownArgException(std::string const& name);

 protected:
  GenericIf(NyxType const& type, bool isConst) : type_(type), isConst_(isConst) {}
  ~GenericIf() override = default;

  // The object that the type's tables work on; null for a view of nothing.
  virtual void* object() const = 0;
  virtual Ptr<GenericIf> operate(AttributeOp const& op, Ptr<GenericIf const> const& index,
                                 Ptr<GenericIf> const& argument, bool isConst) const;

 private:
  void checkBase(NyxType const* type, char const* purpose) const;  // an entity passes for one of its bases
  void* validObject() const;                                       // a type error for a view of nothing
  NyxAttr const& attribute(AttributeId id) const;
  NyxAttr const& collection(AttributeId id) const;
  AttributeIteratorConst first(AttributeId id, bool isConst) const;
  AttributeIteratorConst from(AttributeId id, Ptr<GenericIf const> const& key, bool isConst) const;

  NyxType const& type_;
  bool const isConst_;
};

// A view of a value holds a copy of it. Nothing leads back to where the value came from.
class GenericIfValue : public GenericIf {
 public:
  String8 strRep() const override;

 protected:
  template <class T>
  GenericIfValue(NyxType const& type, T const& value, bool isConst)
      : GenericIf(type, isConst), value_(value) {}
  ~GenericIfValue() override = default;

  void* object() const override { return value_.get(); }
  Ptr<GenericIf> operate(AttributeOp const& op, Ptr<GenericIf const> const& index,
                         Ptr<GenericIf> const& argument, bool isConst) const override;

 private:
  mutable Value value_;  // a view's constness is that of its flag
};

// A view of a counted object, which it keeps alive. An object of another type is none: a view of nothing.
class GenericIfPtrInterface : public GenericIf {
 public:
  explicit GenericIfPtrInterface(Ptr<PtrInterface> const& object, bool isConst = false, bool hears = true)
      : GenericIfPtrInterface(PtrInterface::nyxType, object, isConst, hears) {}

  PtrInterface* obj() const { return object_.get(); }
  void objIs(PtrInterface* object) { notifierIs(Ptr<PtrInterface const>(object)); }
  void notifierIs(Ptr<PtrInterface const> const& object) override;
  String8 strRep() const override;

 protected:
  // Only an entity has something to tell.
  GenericIfPtrInterface(NyxType const& type, Ptr<PtrInterface> const& object, bool isConst, bool hears);
  ~GenericIfPtrInterface() override = default;

  void* object() const override { return object_.get(); }

 private:
  Ptr<PtrInterface> object_;
};

// A view of an entity. Derive from an entity type's view to be told of the entity's changes.
class GenericIfEntity : public GenericIfPtrInterface {
 public:
  // Shows no more than what all entities have, of which nothing changes.
  explicit GenericIfEntity(Ptr<Entity> const& entity, bool isConst = false, bool hears = true)
      : GenericIfEntity(Entity::nyxType, entity, isConst, hears) {}
  // For clients that do not know the type: shows the entity as one of it. Its own fwkType() shows everything.
  GenericIfEntity(NyxType const& type, Ptr<Entity> const& entity, bool isConst = false, bool hears = true);

  Entity* obj() const { return static_cast<Entity*>(GenericIfPtrInterface::obj()); }
  void notifierIs(Ptr<PtrInterface const> const& entity) override;
  String8 strRep() const override;

  // An attribute has changed: a single one, or several elements of a collection.
  virtual void onAttribute(AttributeId) {}
  // One element of a collection has changed.
  virtual void onAttribute(AttributeId id, Ptr<GenericIf const> const& /*key*/) { onAttribute(id); }

  // Asked at each change. After `true` the view is told by handleNotification(), which the client's event
  // loop calls: this is the place to wake it. A view that goes to another entity forgets what it was to tell.
  virtual bool isDeferred(AttributeId) { return false; }
  // Tells of what was held back. Of several changes in one collection, it tells that the collection changed;
  // once several attributes have changed, it tells of each single attribute.
  void handleNotification();
  // Tells of every attribute, as if all had changed.
  void replay();

 protected:
  ~GenericIfEntity() override;

 private:
  struct HeldBack;
  void nyxOnChange(AttributeId id, void const* key) override;
  void holdBack(AttributeId id, Ptr<GenericIf const> const& key);
  void tell(AttributeId id, Ptr<GenericIf const> const& key);
  void tell(HeldBack const& heldBack);

  std::unique_ptr<HeldBack> heldBack_;
};

// ---- The views that applications make and derive from

// The view of a derived type derives from that of its base.
template <class T>
struct BaseOfValueView {
  using Type = GenericIfValue;
};
template <class T>
requires requires { typename T::nyxBase; }
struct BaseOfValueView<T> {
  using Type = ValueView<typename T::nyxBase>;
};

template <class T>
class ValueView : public BaseOfValueView<T>::Type {
  using Base = typename BaseOfValueView<T>::Type;

 public:
  using GenericIf_ = ValueView;
  explicit ValueView(T const& value = {}, bool isConst = false) : Base(typeOf<T>(), value, isConst) {}
  static Ptr<GenericIf> GenericIf_Is(T const& value, bool isConst) { return new ValueView(value, isConst); }
  // From a List of constructor arguments.
  static Ptr<GenericIf> genericIfListConstructor(Ptr<GenericIf const> const& list) {
    return typeOf<T>().genericIf(list.get(), false);
  }

  void valIs(T const& value) { *static_cast<T*>(this->object()) = value; }

 protected:
  template <class Derived>
  ValueView(NyxType const& type, Derived const& value, bool isConst) : Base(type, value, isConst) {}
  ~ValueView() override = default;
};

// `long` is another name for the model's integer of that width, and std::uint64_t may be a `long`.
template <class T>
using IntegerLike =
    std::conditional_t<std::is_signed_v<T>, std::conditional_t<sizeof(T) == sizeof(S64), S64, S32>,
                       std::conditional_t<sizeof(T) == sizeof(U64), U64, U32>>;
template <OneOf<long, unsigned long> T>
class ValueView<T> : public ValueView<IntegerLike<T>> {
 public:
  using ValueView<IntegerLike<T>>::ValueView;

 protected:
  ~ValueView() override = default;
};

template <class T, class BaseView>
class ObjectView : public BaseView {
 public:
  using GenericIf_ = ObjectView;
  // A view that need not be told of changes is made faster.
  explicit ObjectView(Ptr<T> const& object, bool isConst = false, bool hears = true)
      : BaseView(T::nyxType, object, isConst, hears) {}
  // From a List of constructor arguments, when the type has a factory.
  static Ptr<GenericIf> genericIfListConstructor(Ptr<GenericIf const> const& list) {
    return T::nyxType.genericIf(list.get(), false);
  }

  T* obj() const { return static_cast<T*>(BaseView::obj()); }
  void objIs(T* object) { BaseView::objIs(object); }

 protected:
  ObjectView(NyxType const& type, Ptr<T> const& object, bool isConst, bool hears)
      : BaseView(type, object, isConst, hears) {}
  ~ObjectView() override = default;
};

class GenericIf::List : public std::vector<Ptr<GenericIf const>> {
 public:
  using vector::vector;
  static NyxType const nyxType;
  static NyxType const* _fwkType() { return &nyxType; }
};

class GenericIf::List_ : public ValueView<List> {
 public:
  explicit List_(std::initializer_list<Ptr<GenericIf const>> arguments = {}) : ValueView(arguments) {}
  explicit List_(List const& arguments, bool isConst = false) : ValueView(arguments, isConst) {}

 protected:
  ~List_() override = default;
};

// ---- The views that the tables of the types make

template <class T>
struct ViewOfValue {
  using Type = ValueView<T>;
};
template <>
struct ViewOfValue<GenericIf::List> {
  using Type = GenericIf::List_;
};

template <class T>
Ptr<GenericIf> newView(void const* shown, bool isConst) {
  if constexpr (std::is_base_of_v<PtrInterface, T>) {
    return new typename T::GenericIf_(static_cast<T*>(const_cast<void*>(shown)), isConst, false);
  } else {
    using View = typename ViewOfValue<T>::Type;
    return shown ? new View(*static_cast<T const*>(shown), isConst) : new View(T(), isConst);
  }
}

}  // namespace Nyx
