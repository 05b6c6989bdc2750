// What the model says of its types: one constant NyxType for each, with a row for each attribute. All code
// that works on any type (text, generic access, introspection, attribute logs) works from these tables.
#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <new>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "nyx/String.h"

namespace Nyx {

namespace NboAttrLog {
class In;
class Out;
}  // namespace NboAttrLog

class Collection;
class Dir;
class Entity;
class GenericIf;
class NyxType;
class StreamedAttrs;
class TextReader;
struct NyxAttr;
template <class T>
class ValueView;
template <class T, class BaseView>
class ObjectView;

using AttributeId = U32;

// A member function whose types are not known: takes the address of each argument and of a place for the
// result. A null result is not wanted.
using Call = void (*)(void* object, void const* const* arguments, void* result);

// What can be done with a value by code that does not know its C++ type. Where the value is a reference to an
// entity, it is a Ptr<Entity>, whatever the type of the entity.
struct Operations {
  std::size_t size;
  bool (*equal)(void const* a, void const* b);
  bool (*less)(void const* a, void const* b);  // null: without order
  U32 (*hash)(void const* value);              // null: without hash
  void (*create)(void* at);                    // the default value
  void (*copy)(void* at, void const* from);
  void (*assign)(void* value, void const* from);
  void (*destroy)(void* value);  // null: nothing to do
  void (*print)(NyxType const& type, void const* value, std::string& to);
  void (*parse)(NyxType const& type, void* value, TextReader& from);
  void (*write)(NyxType const& type, void const* value, NboAttrLog::Out& to);
  void (*read)(NyxType const& type, void* value, NboAttrLog::In& from);
  // Reads a value and hands it to a mutator.
  void (*readAndSet)(NyxType const& type, NboAttrLog::In& from, Call set, void* object);
};

// What a function takes, or what makes an entity.
struct Parameter {
  char const* name;
  NyxType const& type;
  NyxAttr const* attribute = nullptr;  // of the entity that is made; null for its name and for functions
};

enum class AttrKind : U8 {
  value,       // a field of a value, a changeable value or a counter of an entity
  reference,   // to an entity owned elsewhere
  child,       // an owned entity
  children,    // owned entities by one of their attributes
  values,      // values by one of their fields
  references,  // references by an attribute of the entity
  map,         // values under a key of their own
  referenceMap,
  array,
  constant,
  derived,
  alias,
  function,
};

// Further properties of an attribute, as bits.
enum class AttrTraits : U16 {
  argument = 1,             // given to the constructor
  changeable = 2,           // has a mutator
  fixed = 4,                // derived from what never changes
  hidden = 8,               // left out when a value is printed
  constEntity = 16,         // refers to an entity that may only be read
  boxed = 32,               // children that are never compared when created again
  defaultCollection = 128,  // the one collection that stands for its entity
  virtualMutators = 256,
  orNext = 512,  // a walk from a key that is not there starts at the next one
};
constexpr AttrTraits operator|(AttrTraits a, AttrTraits b) { return AttrTraits(U16(a) | U16(b)); }

// One attribute of a type.
struct NyxAttr {
  char const* name;
  AttributeId id;
  AttrKind kind;
  AttrTraits traits{};
  NyxType const& type;                      // of the value or element; what a function returns
  NyxType const* keyType = nullptr;         // collections
  char const* keyAttribute = nullptr;       // collections by an attribute of their element
  void* (*field)(void* object) = nullptr;   // where the value, reference, child or collection lies
  Call get = nullptr;                       // without a field: computes the value
  Call set = nullptr;                       // the mutator; without one a changeable field is assigned
  Call remove = nullptr;                    // children and elements
  Call tell = nullptr;                      // children: the reactors hear of it
  std::array<AttributeId, 2> aliasOf{};     // another attribute, and perhaps a field of its value
  std::span<Parameter const> parameters{};  // functions

  bool is(AttrTraits trait) const { return U16(traits) & U16(trait); }
  bool isCollection() const { return kind >= AttrKind::children && kind <= AttrKind::array; }
  bool ownsEntities() const { return kind == AttrKind::child || kind == AttrKind::children; }
  bool refersToEntities() const;
  // Whether the value lies in the object and may change once that exists: reactors and peers are told of it.
  bool isStored() const { return field && kind != AttrKind::alias; }
  bool notifies() const { return isStored() && is(AttrTraits::changeable); }
  Collection& collection(void const* object) const;  // the elements that an object has under the attribute
  // What the mutator of an owned entity takes: what its constructor does, but no name that is made from the
  // key.
  std::vector<Parameter> creationParameters() const;
};

enum class TypeKind : U8 { builtin, enumeration, value, counted, entity };

class NyxType {
 public:
  TypeKind kind;
  char const* nameSpace;  // "" for a type of the global namespace
  char const* longName;   // with the class that it is declared in
  Operations const& operations;
  std::size_t objectSize = 0;  // of an entity or another counted object
  NyxType const* base = nullptr;
  std::span<NyxAttr const> attributes{};  // its own, in the order of their ids
  std::span<char const* const> enumerators{};
  bool ownsEntities = false;         // under some of its own attributes
  NyxType const* keyType = nullptr;  // what it is keyed by where it is owned
  bool isNamed = false;              // takes a name as first constructor argument
  bool isRoot = false;               // can be made by name
  bool hasFactory = false;
  // Makes a value or entity from all its constructor arguments; the result is a Ptr<Entity> or the value.
  void (*make)(void const* const* arguments, void* result) = nullptr;
  // Makes the view of a value (null: the default one) or of an object of this type.
  Ptr<GenericIf> (*view)(void const* shown, bool isConst) = nullptr;
  // What attribute logs have made of the attributes, once one has met the type.
  mutable std::atomic<StreamedAttrs const*> streamedAttrs = nullptr;

  // The type with that full name; null when there is none.
  static NyxType const* type(std::string_view fullName);
  // An entity of a root type, made from its name alone. It stands in no directory, whatever is given:
  // Dir::newEntity() also puts it into one.
  Ptr<Entity> newEntity(Name const& name, Dir* = nullptr) const;
  // An entity from a record that has its name and constructor arguments.
  Ptr<Entity> newEntity(NboAttrLog::In& in) const;
  // Tells the peer of an entity that one of this type owns under the attribute.
  void childAttrLogIs(NyxAttr const& attribute, Ptr<PtrInterface> const& child,
                      Ptr<NboAttrLog::Out> const& out) const;

  // Views. From a value's address (null: the default value), from its text form, from a List of constructor
  // arguments (of values, and of entities that have a factory), and of an object as one of this type. The
  // text of an entity that is not there gives the view of none.
  Ptr<GenericIf> genericIf(void const* value, bool isConst) const;
  Ptr<GenericIf> genericIf(String8 const& text, bool isConst) const;
  Ptr<GenericIf> genericIf(char const* text, bool isConst) const;
  Ptr<GenericIf> genericIf(GenericIf const* list, bool isConst) const;
  Ptr<GenericIf> genericIf_(PtrInterface* object, bool isConst) const;
  // The view of an object as what it is; null for null.
  static Ptr<GenericIf> genericIf(PtrInterface* object, bool isConst);
  static Ptr<GenericIf> genericIf(PtrInterface const* object);

  bool isObject() const { return kind >= TypeKind::counted; }  // counted, not copied
  std::string_view shortName() const;
  std::string fullName() const;
  bool isA(NyxType const& other) const {
    for (NyxType const* t = this; t; t = t->base)
      if (t == &other) return true;
    return false;
  }
  std::vector<NyxType const*> const& derivedTypes() const;
  // The attribute that an entity of this type is keyed by where it is owned; null when there is none.
  NyxAttr const* fwkKey() const;
  // The attribute of this type or of one that it derives from; null when there is none.
  NyxAttr const* attribute(AttributeId id) const;
  NyxAttr const* attribute(std::string_view name) const;
  // Calls f with each attribute, those of the base first.
  template <class F>
  void eachAttribute(F&& f) const {
    if (base) base->eachAttribute(f);
    for (NyxAttr const& a : attributes) f(a);
  }
  // Calls f with each attribute that is a constructor argument. The name is none of them.
  template <class F>
  void eachArgument(F&& f) const {
    eachAttribute([&](NyxAttr const& a) {
      if (a.is(AttrTraits::argument)) f(a);
    });
  }
  std::vector<Parameter> constructorParameters() const;
};

// The types that one model file declares, and those whose type objects its registration asks for.
struct Module {
  char const* name;
  std::span<NyxType const* const> types;
  std::span<NyxType const* const> fetched;
};
extern std::span<Module const* const> const kModules;  // in the order in which they start

// ---- From a C++ type to its NyxType: a member of the model's classes, a function for all others.

template <class T>
struct Tag {};

// The builtin types.
template <class T>
struct Builtin {
  static NyxType const nyxType;
  static NyxType const* _fwkType() { return &nyxType; }
};

// clang-format off
template <> NyxType const Builtin<bool>::nyxType;
template <> NyxType const Builtin<U8>::nyxType;
template <> NyxType const Builtin<U16>::nyxType;
template <> NyxType const Builtin<U32>::nyxType;
template <> NyxType const Builtin<U64>::nyxType;
template <> NyxType const Builtin<S8>::nyxType;
template <> NyxType const Builtin<S16>::nyxType;
template <> NyxType const Builtin<S32>::nyxType;
template <> NyxType const Builtin<S64>::nyxType;
template <> NyxType const Builtin<double>::nyxType;
template <> NyxType const Builtin<String>::nyxType;
template <> NyxType const Builtin<Name>::nyxType;
template <> NyxType const Builtin<std::nullptr_t>::nyxType;
// clang-format on

template <class T, class... All>
concept OneOf = (std::is_same_v<T, All> || ...);

template <OneOf<bool, U8, U16, U32, U64, S8, S16, S32, S64, double, String, Name, std::nullptr_t> T>
constexpr NyxType const& nyxTypeOf(Tag<T>) {
  return Builtin<T>::nyxType;
}
// What a function without result returns.
constexpr NyxType const& nyxTypeOf(Tag<void>) { return Builtin<std::nullptr_t>::nyxType; }

template <class T>
concept Modelled = requires {
  T::nyxType;
}
|| requires { nyxTypeOf(Tag<T>()); };

template <Modelled T>
constexpr NyxType const& typeOf() {
  if constexpr (requires { T::nyxType; })
    return T::nyxType;
  else
    return nyxTypeOf(Tag<T>());
}

// The function for the tables that makes the view of a T. Generic access defines it.
template <class T>
Ptr<GenericIf> newView(void const* shown, bool isConst);

// ---- Values of any type

class Value {
 public:
  explicit Value(NyxType const& type) : type_(type), at_(place(type.operations.size)) {
    type.operations.create(at_);
  }
  Value(NyxType const& type, void const* from) : type_(type), at_(place(type.operations.size)) {
    type.operations.copy(at_, from);
  }
  template <Modelled T>
  explicit Value(T const& value) : type_(typeOf<T>()), at_(place(sizeof(T))) {
    new (at_) T(value);
  }
  Value(Value const& other) : Value(other.type_, other.at_) {}
  Value& operator=(Value const&) = delete;
  ~Value() {
    if (type_.operations.destroy) type_.operations.destroy(at_);
    if (at_ != near_) ::operator delete(at_);
  }
  Value& operator=(void const* from) {
    type_.operations.assign(at_, from);
    return *this;
  }
  NyxType const& type() const { return type_; }
  void* get() { return at_; }
  void const* get() const { return at_; }

 private:
  void* place(std::size_t size) { return size <= sizeof near_ ? near_ : ::operator new(size); }
  NyxType const& type_;
  void* at_;
  alignas(std::max_align_t) char near_[32];
};

// Up to so many values, and their addresses as functions without types take them.
class Values {
 public:
  explicit Values(std::size_t most)
      : far_(most > kFew ? new std::byte[most * kEach] : nullptr),
        all_(reinterpret_cast<Value*>(far_ ? far_.get() : near_)),
        addresses_(reinterpret_cast<void const**>(all_ + most)) {}
  Values(Values const&) = delete;
  ~Values() { std::destroy_n(all_, size_); }

  Value& add(auto const& typeOrValue) {
    Value* const added = new (all_ + size_) Value(typeOrValue);
    addresses_[size_++] = added->get();
    return *added;
  }
  Value& operator[](std::size_t i) { return all_[i]; }
  Value const& operator[](std::size_t i) const { return all_[i]; }
  std::size_t size() const { return size_; }
  Value const* begin() const { return all_; }
  Value const* end() const { return all_ + size_; }
  operator void const* const*() const { return addresses_; }

 private:
  static constexpr std::size_t kFew = 16;  // need no memory of their own
  static constexpr std::size_t kEach = sizeof(Value) + sizeof(void*);
  alignas(Value) std::byte near_[kFew * kEach];
  std::unique_ptr<std::byte[]> far_;
  Value* all_;
  void const** addresses_;
  std::size_t size_ = 0;
};

}  // namespace Nyx
