// A list whose members know their neighbours.
#pragma once

#include <utility>

namespace Nyx {

// Each member derives from Ring<T> too. It needs no memory to enter a ring, or another one, and leaves it
// when it ends.
template <class T>
class Ring {
 public:
  Ring() = default;
  Ring(Ring const&) = delete;
  Ring& operator=(Ring const&) = delete;
  ~Ring() { exit(); }

  bool isEmpty() const { return next_ == this; }
  T* first() { return isEmpty() ? nullptr : static_cast<T*>(next_); }
  T* last() { return isEmpty() ? nullptr : static_cast<T*>(previous_); }
  T* before(T& member) { return member.previous_ == this ? nullptr : static_cast<T*>(member.previous_); }
  void enter(Ring& other) {  // behind the last one
    exit();
    next_ = &other;
    previous_ = std::exchange(other.previous_, this);
    previous_->next_ = this;
  }
  void exit() {
    next_->previous_ = previous_;
    previous_->next_ = next_;
    next_ = previous_ = this;
  }

 private:
  Ring* next_ = this;
  Ring* previous_ = this;
};

}  // namespace Nyx
