// Counted objects and the pointers that hold them.
#pragma once

#include <cstddef>
#include <string_view>
#include <type_traits>
#include <utility>

#include "nyx/Integers.h"

namespace Nyx {

class GenericIfPtrInterface;
class NyxType;

// One for the whole process, also when an application hides its symbols.
struct [[gnu::visibility("default")]] VFPtrInterface {
  // While set, threads may share counted objects: their counts change with atomic instructions.
  static inline bool enableThreadSafePointers = false;
};

// A count of references. While threads may share what it counts, it changes with atomic instructions.
class ReferenceCount {
 public:
  U32 value() const { return __atomic_load_n(&count_, __ATOMIC_RELAXED); }
  void inc(bool isShared) {
    if (isShared) [[unlikely]]
      __atomic_add_fetch(&count_, 1, __ATOMIC_RELAXED);
    else
      ++count_;
  }
  // The count that is left.
  U32 dec(bool isShared) {
    if (isShared) [[unlikely]]
      return __atomic_sub_fetch(&count_, 1, __ATOMIC_ACQ_REL);
    return --count_;
  }

 private:
  U32 count_ = 0;
};

// Base of everything that Ptr can hold: destroyed when its last reference goes.
class PtrInterface {
 public:
  using GenericIf_ = GenericIfPtrInterface;

  PtrInterface() = default;
  PtrInterface(PtrInterface const&) = delete;
  PtrInterface& operator=(PtrInterface const&) = delete;

  void referencesInc() const { references_.inc(VFPtrInterface::enableThreadSafePointers); }
  void referencesDec() const {
    if (references_.dec(VFPtrInterface::enableThreadSafePointers) == 0)
      const_cast<PtrInterface*>(this)->handleZeroRef();
  }
  U32 references() const { return references_.value(); }

  static NyxType const nyxType;
  static NyxType const* _fwkType() { return &nyxType; }
  virtual NyxType const* fwkType() const { return &nyxType; }

 protected:
  virtual ~PtrInterface() = default;  // objects end with their last reference, nowhere else
  // The object counts as held while it ends, or a destructor that hands out a pointer to it would end it
  // once more.
  virtual void handleZeroRef() {
    references_.inc(false);  // no other thread has it
    delete this;
  }

 private:
  mutable ReferenceCount references_;
};

template <class T>
class Ptr {
 public:
  using element_type = T;

  constexpr Ptr() = default;
  constexpr Ptr(std::nullptr_t) {}
  Ptr(T* object) : object_(object) { hold(); }
  Ptr(Ptr const& other) : object_(other.object_) { hold(); }
  Ptr(Ptr&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  template <class U>
  requires std::is_convertible_v<U*, T*> Ptr(Ptr<U> const& other) : object_(other.get()) { hold(); }
  ~Ptr() {
    if (object_) object_->referencesDec();
  }
  Ptr& operator=(Ptr other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }

  T* get() const { return object_; }
  T* operator->() const { return object_; }
  T& operator*() const { return *object_; }
  explicit operator bool() const { return object_; }

  template <class U>
  bool operator==(Ptr<U> const& other) const {
    return object_ == other.get();
  }
  template <class U>
  bool operator==(U const* other) const {
    return object_ == other;
  }
  bool operator==(std::nullptr_t) const { return !object_; }

 private:
  void hold() const {
    if (object_) object_->referencesInc();
  }
  T* object_ = nullptr;
};

[[noreturn]] void throwNullPtr();

// A pointer that is never null.
template <class T>
class ValidPtr : public Ptr<T> {
 public:
  template <class U>
  requires std::is_convertible_v<U, Ptr<T>> ValidPtr(U const& other) : Ptr<T>(other) {
    if (!*this) throwNullPtr();
  }
};

template <class T, class U>
Ptr<T> dynamicCast(Ptr<U> const& from) {
  return Ptr<T>(dynamic_cast<T*>(from.get()));
}

}  // namespace Nyx

template <class T>
struct std::hash<Nyx::Ptr<T>> {
  std::size_t operator()(Nyx::Ptr<T> const& p) const { return std::hash<T*>()(p.get()); }
};
