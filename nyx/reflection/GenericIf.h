// Generic access: views, through which code that knows none of the types reads and changes values and
// entities. Each type has its view class as `T::GenericIf_`; all of them work from the tables of the types.
#pragma once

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

class GenericIf : public PtrInterface {
 public:
  struct AttributeOp {
    // The key of a collection's element is given as index, a new value as argument. A function's arguments
    // are a List given as index; what creates a child is a List of constructor arguments given as argument.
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
  class AttributeIteratorConst;

  NyxType const* type() const { return &type_; }
  bool isConst() const { return isConst_; }
  // What is viewed, as an object of that type. A type error when it is none.
  virtual void* voidPtrIs(NyxType const* type) const = 0;
  template <class T>
  T* as() const {
    return static_cast<T*>(voidPtrIs(&typeOf<T>()));
  }
  virtual String8 strRep() const = 0;
  virtual Ptr<GenericIf> clone() const = 0;

  AttributeId attributeId(String8 const& name) const;
  String8 attributeString(AttributeId id) const;  // "unknown" for an id that the type does not have
  // Null is the view of a missing entity, and the result of what has none.
  virtual Ptr<GenericIf> attributeOp(AttributeOp const& op, Ptr<GenericIf const> const& index = {},
                                     Ptr<GenericIf> const& argument = {});

  // Walks through a collection: from its first element, or on the element with exactly that key.
  AttributeIteratorConst attributeIteratorConst(AttributeId id) const;
  AttributeIteratorConst attributeIteratorKeyConst(AttributeId id, Ptr<GenericIf const> const& key) const;

  [[noreturn]] static void throwConstException(std::string const& text);
  [[noreturn]] static void throwTypeException(std::string const& name);
  [[noreturn]] static void throwBadIndexAttrException(std::string const& name);
  [[noreturn]] static void throwOpNotSupportedException(std::string const& name, AttributeOp::OpId op);
  [[noreturn]] static void throwUnknownAttrException(std::string const& name);
  [[noreturn]] static void throwUnknownArgException(std::string const& name);

 protected:
  GenericIf(NyxType const& type, bool isConst) : type_(type), isConst_(isConst) {}
  // The object that the type's tables work on; null for a view of nothing.
  virtual void* object() const = 0;

 private:
  NyxAttr const& attribute(AttributeId id) const;
  NyxAttr const& collection(AttributeId id) const;

  NyxType const& type_;
  bool const isConst_;
};

// A place in a collection. It goes on from its key, whatever has changed in the meantime.
class GenericIf::AttributeIteratorConst {
 public:
  explicit operator bool() const { return bool(key_); }  // not past the end
  Ptr<GenericIf const> const& key() const { return key_; }
  Ptr<GenericIf> value() const;  // null once the element is gone
  AttributeIteratorConst& operator++();

 private:
  friend class GenericIf;
  AttributeIteratorConst(GenericIf const* view, NyxAttr const& collection)
      : view_(view), collection_(&collection) {}
  void moveTo(void const* key);
  Collection const& elements() const;

  Ptr<GenericIf const> view_;
  NyxAttr const* collection_;
  Ptr<GenericIf const> key_;
};

// A view of a value holds a copy of it. Nothing leads back to where the value came from.
class GenericIfValue : public GenericIf {
 public:
  GenericIfValue(NyxType const& type, void const* value, bool isConst);  // null: the default value

  void* voidPtrIs(NyxType const* type) const override;
  String8 strRep() const override;
  Ptr<GenericIf> clone() const override;
  Ptr<GenericIf> attributeOp(AttributeOp const& op, Ptr<GenericIf const> const& index = {},
                             Ptr<GenericIf> const& argument = {}) override;

 protected:
  void* object() const override { return value_.get(); }

 private:
  mutable Value value_;  // a view's constness is that of its flag
};

// A view of a counted object, which it keeps alive. An object of another type is none: a view of nothing.
class GenericIfPtrInterface : public GenericIf {
 public:
  GenericIfPtrInterface(NyxType const& type, Ptr<PtrInterface> const& object, bool isConst)
      : GenericIf(type, isConst), object_(object && object->fwkType()->isA(type) ? object : nullptr) {}

  PtrInterface* obj() const { return object_.get(); }
  void* voidPtrIs(NyxType const* type) const override;
  String8 strRep() const override;
  Ptr<GenericIf> clone() const override;

 protected:
  void* object() const override { return object_.get(); }

 private:
  Ptr<PtrInterface> object_;
};

// A view of an entity. Derive from an entity type's view to be told of the entity's changes.
class GenericIfEntity : public GenericIfPtrInterface {
 public:
  GenericIfEntity(NyxType const& type, Ptr<Entity> const& entity, bool isConst);

  Entity* obj() const { return static_cast<Entity*>(GenericIfPtrInterface::obj()); }
  String8 strRep() const override;

  // A view hears of changes while it is switched on; a new one is off.
  void hasNotificationActiveIs(bool active);

  // An attribute has changed: a single one, or several elements of a collection.
  virtual void onAttribute(AttributeId) {}
  // One element of a collection has changed.
  virtual void onAttribute(AttributeId id, Ptr<GenericIf const> const& /*key*/) { onAttribute(id); }
  virtual void onNotificationException(AttributeId) {}  // onAttribute() has thrown for that attribute

  // Asked at each change. After `true` the view is told by handleNotification(), which the client's event
  // loop calls: this is the place to wake it.
  virtual bool isDeferred(AttributeId) { return false; }
  // Tells of what was held back. Of several changes in one collection, it tells that the collection changed;
  // once several attributes have changed, it tells of each single attribute.
  void handleNotification();
  // Tells of every attribute, as if all had changed.
  void replay();

 protected:
  ~GenericIfEntity() override;
  void handleZeroRef() override;

 private:
  struct HeldBack;
  class Listener;
  void tell(AttributeId id, Ptr<GenericIf const> const& key);
  void tell(HeldBack const& heldBack);

  Ptr<Listener> listener_;  // since the view was first switched on
};

// ---- The views that applications make and derive from

template <class T>
class ValueView : public GenericIfValue {
 public:
  using GenericIf_ = ValueView;
  explicit ValueView(T const& value = {}, bool isConst = false)
      : GenericIfValue(typeOf<T>(), &value, isConst) {}
  static Ptr<GenericIf> GenericIf_Is(T const& value, bool isConst) { return new ValueView(value, isConst); }

  void valIs(T const& value) { *static_cast<T*>(object()) = value; }
};

// The view of a derived type derives from that of its base.
template <class T, class BaseView>
class ObjectView : public BaseView {
 public:
  using GenericIf_ = ObjectView;
  explicit ObjectView(Ptr<T> const& object, bool isConst = false) : BaseView(T::nyxType, object, isConst) {}
  T* obj() const { return static_cast<T*>(BaseView::obj()); }

 protected:
  using BaseView::BaseView;
};

class GenericIf::List : public std::vector<Ptr<GenericIf const>> {
 public:
  using vector::vector;
  static NyxType const nyxType;
  static NyxType const* _fwkType() { return &nyxType; }
};

class GenericIf::List_ : public ValueView<List> {
 public:
  using ValueView::ValueView;
};

}  // namespace Nyx
