// The operations on attributes, one function for each sort of attribute, and what is made from lists of
// arguments. Everything that is given is read before anything changes.
#include <cctype>

#include "nyx/Text.h"
#include "nyx/reflection/GenericIf.h"

namespace Nyx {

namespace {

using OpId = GenericIf::AttributeOp::OpId;

// What a view holds, as the functions of the tables take it. Null is no entity; a value must be given.
Value valueIn(GenericIf const* given, NyxType const& type, char const* name) {
  if (type.kind != TypeKind::entity) {
    // An empty view is an error here, though for an entity it stands for null. The type check on
    // the line above keeps the two cases apart.
    if (!given) GenericIf::throwTypeException(name, type.shortName(), nullptr);
    return {type, given->voidPtrIs(&type, name)};
  }
  // The tables take an entity by the address of a Ptr to it, not by the address of the entity
  // itself, so the bare pointer from the view is wrapped first.
  Ptr<Entity> const entity = given ? static_cast<Entity*>(given->voidPtrIs(&type, name)) : nullptr;
  return {type, &entity};
}

GenericIf::List const& listIn(GenericIf const* view, std::string_view called) {
  // The type has to be the List itself, since the cast below takes a bare pointer on trust.
  if (!view || view->type() != GenericIf::List::_fwkType())
    GenericIf::throwTypeException(std::string(called), "Nyx::GenericIf::List_", view);
  // The reference leads to what the view shows, so the caller must hold the view until the list
  // has been read.
  return *static_cast<GenericIf::List const*>(view->voidPtrIs(GenericIf::List::_fwkType()));
}

// The arguments of a constructor or function, from the view of a List.
struct ListedArguments : Values {
  ListedArguments(GenericIf const* view, std::span<Parameter const> parameters, std::string_view called)
      : Values(parameters.size()) {
    GenericIf::List const& list = listIn(view, called);
    for (Parameter const& p : parameters) {
      // size() counts what has been added so far, so it is also the index of the next argument.
      // With two parameters and a list of one, the second round finds 1 == 1 and the error names
      // the second parameter.
      if (size() == list.size()) GenericIf::throwTypeException(p.name, p.type.shortName(), nullptr);
      add(valueIn(list[size()].get(), p.type, p.name));
    }
    // Too few arguments have thrown in the loop, so a difference here means too many: three given
    // for two parameters compare as 3 > 2.
    if (list.size() > parameters.size()) GenericIf::throwUnknownArgException(std::string(called));
  }
};

// The key that a view gives. When there is none, the error names what keys the elements:
// "dedoduvPortConfig[portId]", or for boxed ones "portSerdes[portSerdes_PortMode]".
void const* keyGiven(NyxAttr const& collection, GenericIf const* index) {
  if (index) return index->voidPtrIs(collection.keyType, collection.name);
  std::string name = "nyx_index";
  if (collection.kind == AttrKind::array) name = "nyxIndex1";
  if (collection.keyAttribute) name = collection.keyAttribute;
  // This works on whichever name has won above: keyAttribute goes before nyxIndex1, and that
  // before nyx_index. For the collection portSerdes, the key portMode becomes PortMode and then
  // portSerdes_PortMode.
  if (collection.is(AttrTraits::boxed)) {
    name[0] = char(std::toupper(name[0]));
    name = std::string(collection.name) + '_' + name;
  }
  GenericIf::throwTypeException(std::string(collection.name) + '[' + name + ']',
                                collection.keyType->shortName(), nullptr);
}

// What an attribute holds; null when that is no entity.
Ptr<GenericIf> viewOf(NyxAttr const& a, void const* value, bool isConst) {
  // The value of an entity attribute is a Ptr that has to be unwrapped before it can be viewed. A
  // constEntity attribute gives a const view even when the object itself may be changed.
  if (a.type.kind != TypeKind::entity) return a.type.view(value, isConst);
  return NyxType::genericIf(entityAt(value).get(), isConst || a.is(AttrTraits::constEntity));
}

// One operation on one attribute, made for a single call. It owns neither the object nor the
// views, so it must not be kept beyond GenericIf::operate().
class Operation {
 public:
  Operation(NyxType const& type, NyxAttr const& attribute, void* object, bool isConst, OpId op,
            GenericIf const* index, GenericIf const* argument)
      : type_(type),
        a_(attribute),
        object_(object),
        isConst_(isConst),
        op_(op),
        index_(index),
        argument_(argument) {}

  Ptr<GenericIf> run() const {
    // Collections and functions go first because they have a use for the index: a key for the one,
    // the list of arguments for the other. What remains refuses an index before anything is read
    // or changed.
    if (a_.isCollection()) return onCollection();
    if (a_.kind == AttrKind::function) return onFunction();
    if (index_) GenericIf::throwBadIndexAttrException(a_.name);
    return a_.kind == AttrKind::child ? onChild() : onSingle();
  }

 private:
  Ptr<GenericIf> onSingle() const {
    if (op_ == OpId::get) return read();
    if (op_ != OpId::set || !a_.is(AttrTraits::changeable)) refuse();
    // The new value is read completely before the setter runs, because the setter may tell others,
    // who may let go of the argument.
    Value const value = newValue();
    void const* const arguments[] = {value.get()};
    NyxAttr const& target = a_.kind == AttrKind::alias ? *type_.attribute(a_.aliasOf[0]) : a_;
    // A setter takes the whole value of its attribute. An alias of a field inside that value
    // cannot use it, so the field is assigned in place, and so is an attribute that has no setter.
    if (target.set && !a_.aliasOf[1])
      target.set(object_, arguments, nullptr);
    else
      a_.type.operations.assign(place(), value.get());
    return {};
  }

  // Setting a child creates it from a list of constructor arguments and returns the new entity.
  // Removing hands back what the remove function returns.
  Ptr<GenericIf> onChild() const {
    switch (op_) {
      case OpId::get:
        return read();
      case OpId::set:
        return create();
      case OpId::remove:
        return resultOf(a_.remove, nullptr);
      default:
        refuse();
    }
  }

  Ptr<GenericIf> onFunction() const {
    // A function is called by getting it, with its arguments in the place of the index.
    if (op_ != OpId::get) refuse();
    return resultOf(a_.get, ListedArguments(index_, a_.parameters, a_.name));
  }

  Ptr<GenericIf> onCollection() const {
    switch (op_) {
      case OpId::get:
        return element();
      case OpId::count:
        return numberView(elements().count());
      case OpId::stamp:
        return numberView(elements().stamp());
      case OpId::contains:
        return numberView(elements().find(key()) != nullptr);
      case OpId::set:
        return setElement();
      case OpId::remove:
        return removeElement();
      default:
        refuse();
    }
  }

  Ptr<GenericIf> element() const {
    // The key is read before the access is counted, so a call without a key throws and counts
    // nothing.
    void const* const wanted = key();
    countAccess();
    void const* const found = elements().find(wanted);
    // A missing element reads as a fresh value of its type, not as an error. That temporary lives
    // to the end of this statement, so the view has to be made within it.
    return view(found ? found : Value(a_.type).get());
  }

  // Elements that have their key themselves are given without it.
  Ptr<GenericIf> setElement() const {
    if (a_.keyAttribute && index_) GenericIf::throwBadIndexAttrException(a_.name);
    if (a_.ownsEntities()) return create();
    Values arguments(2);
    // The setter takes the key and then the element, or the element alone when it carries its key.
    if (!a_.keyAttribute) arguments.add(Value(*a_.keyType, key()));
    arguments.add(newValue());
    a_.set(object_, arguments, nullptr);
    return {};
  }

  Ptr<GenericIf> removeElement() const {
    void const* const arguments[] = {key()};
    return resultOf(a_.remove, arguments);
  }

  // Here the list comes as the argument, whereas onFunction() finds its list in the index.
  Ptr<GenericIf> create() const {
    return resultOf(a_.set, ListedArguments(argument_, a_.creationParameters(), a_.name));
  }

  void const* key() const { return keyGiven(a_, index_); }
  Value newValue() const { return valueIn(argument_, a_.type, a_.name); }
  Collection const& elements() const { return a_.collection(object_); }

  // The value of a single attribute.
  Ptr<GenericIf> read() const {
    // With a getter, neither the counting nor the lookup below takes place.
    if (a_.get) return resultOf(a_.get, nullptr);
    countAccess();
    return view(place());
  }
  // Where a single value lies. An alias stands for another attribute, or for a field of its value.
  void* place() const {
    // An alias of "x" alone gives the place of x in the object. An alias of "x" and "y" goes on to
    // the field y within the value of x.
    if (a_.kind != AttrKind::alias) return a_.field(object_);
    NyxAttr const& target = *type_.attribute(a_.aliasOf[0]);
    void* const at = target.field(object_);
    return a_.aliasOf[1] ? target.type.attribute(a_.aliasOf[1])->field(at) : at;
  }
  void countAccess() const {
    // A value may have attributes too, but it is no Entity, and the cast would be wrong for it.
    if (type_.kind == TypeKind::entity) static_cast<Entity*>(object_)->nyxAccessed();
  }

  Ptr<GenericIf> resultOf(Call function, void const* const* arguments) const {
    // There is no value of type void to make room for, so the function gets no place for a result
    // and the caller an empty view.
    if (&a_.type == &typeOf<void>()) return function(object_, arguments, nullptr), Ptr<GenericIf>();
    Value result(a_.type);
    function(object_, arguments, result.get());
    return view(result.get());
  }
  Ptr<GenericIf> view(void const* value) const { return viewOf(a_, value, isConst_); }
  template <class T>
  Ptr<GenericIf> numberView(T number) const {
    return newView<T>(&number, isConst_);
  }

  [[noreturn]] void refuse() const { GenericIf::throwOpNotSupportedException(a_.name, op_); }

  NyxType const& type_;
  NyxAttr const& a_;
  void* object_;
  bool isConst_;
  OpId op_;
  // Not to be read after a change, since those who hear of it may let go of them.
  GenericIf const* index_;
  GenericIf const* argument_;
};

}  // namespace

Ptr<GenericIf> GenericIf::operate(AttributeOp const& op, Ptr<GenericIf const> const& index,
                                  Ptr<GenericIf> const& argument, bool isConst) const {
  // This relies on the order of the enumerators: set and what follows it count as changes. An
  // operation that merely reads has to be declared before set, or const views refuse it.
  if (op.op >= AttributeOp::set && isConst) throwConstException("attempting to modify a const instance");
  void* const object = validObject();
  return Operation(type_, attribute(op.id), object, isConst, op.op, index.get(), argument.get()).run();
}

// ---- Iterators

// In its constructor nobody holds a view yet, and letting go of it would end it: a clone stands in.
GenericIf::AttributeIteratorConst::AttributeIteratorConst(GenericIf const& view, NyxAttr const& collection,
                                                          bool isConst)
    : view_(view.references() ? &view : view.clone()), collection_(&collection), isConst_(isConst) {}

GenericIf::AttributeIteratorConst GenericIf::first(AttributeId id, bool isConst) const {
  AttributeIteratorConst iterator(*this, collection(id), isConst);
  // An iterator without a key is at its end, so a null key from first() ends it at once.
  iterator.moveTo(iterator.elements().first().key);
  return iterator;
}

GenericIf::AttributeIteratorConst GenericIf::from(AttributeId id, Ptr<GenericIf const> const& key,
                                                  bool isConst) const {
  AttributeIteratorConst iterator(*this, collection(id), isConst);
  void const* const wanted = keyGiven(*iterator.collection_, key.get());
  // With elements 1 and 5 and a wanted key of 3, a collection without orNext finds nothing and the
  // iterator stays at its end. With orNext, from() chooses where to start.
  if (iterator.collection_->is(AttrTraits::orNext))
    iterator.moveTo(iterator.elements().from(wanted).key);
  else if (iterator.elements().find(wanted))
    iterator.moveTo(wanted);
  return iterator;
}

NyxAttr const& GenericIf::collection(AttributeId id) const {
  NyxAttr const& a = attribute(id);
  if (!a.isCollection()) throwOpNotSupportedException(a.name, AttributeOp::count);
  return a;
}

Collection const& GenericIf::AttributeIteratorConst::elements() const {
  static RbTreeMap<bool, bool> const none;
  // The object is asked for at each step, since it may be gone while the iterator lives on. Then
  // the empty map answers, whatever its types, and the iteration ends.
  if (void const* const shown = view_->object()) return collection_->collection(shown);
  return none;
}

void GenericIf::AttributeIteratorConst::moveTo(void const* key) {
  // The position is a view of the key and not a pointer to the element, so each step looks the
  // element up anew.
  key_ = key ? collection_->keyType->genericIf(key, true) : nullptr;
}

GenericIf::AttributeIteratorConst& GenericIf::AttributeIteratorConst::operator++() {
  // At its end the iterator stays where it is, so one more step does no harm.
  if (key_) moveTo(elements().behind(key_->voidPtrIs(collection_->keyType)).key);
  return *this;
}

Ptr<GenericIf> GenericIf::AttributeIteratorConst::value() const {
  void const* const found = key_ ? elements().find(key_->voidPtrIs(collection_->keyType)) : nullptr;
  // The element may have been removed since the last step. Then the value is null although the
  // iterator still has a key.
  return found ? viewOf(*collection_, found, isConst_) : nullptr;
}

// ---- Making values and entities from lists of arguments

Ptr<GenericIf> NyxType::genericIf(GenericIf const* list, bool) const {
  Ptr<GenericIf const> const held = list;  // it may be nobody else's
  bool const isValue = kind == TypeKind::value;
  if (!make || !(isValue || hasFactory))
    GenericIf::throwOpNotSupportedException(std::string(shortName()), OpId::set);
  // For a value, an empty list means the default, even when its constructor has parameters. The
  // cast picks the overload that takes the address of a value instead of a list.
  if (isValue && listIn(list, shortName()).empty())
    return genericIf(static_cast<void const*>(nullptr), false);
  // For an entity, an empty list gets this far and throws if the constructor wants anything.
  // Nothing has been made by then.
  ListedArguments const arguments(list, constructorParameters(), shortName());
  Value made(*this);
  make(arguments, made.get());
  if (isValue) return genericIf(made.get(), false);
  // What was made lies in a Ptr, which must hold the entity until the view has been made.
  return genericIf(entityAt(made.get()).get(), false);
}

}  // namespace Nyx
