// What is otherwise for the changes that an attribute log makes because its peer has told of them.
#pragma once

#include <exception>
#include <utility>

namespace Nyx {

class Entity;

// While it lives, the next child that a mutator would make is this one, which comes back to the tree.
class Returning {
 public:
  explicit Returning(Entity& child) { next_ = &child; }
  ~Returning() { next_ = nullptr; }
  Returning(Returning const&) = delete;
  static Entity* take() { return std::exchange(next_, nullptr); }

 private:
  static inline constinit thread_local Entity* next_ = nullptr;
};

// While it lives, the errors that reactors let out end no change: the first of them is kept there. With null
// they reach whoever makes the change. It is so while reactors run, whoever has told of what they hear: what
// they change themselves fails to them.
class ReactorErrors {
 public:
  explicit ReactorErrors(std::exception_ptr* first) : outer_(std::exchange(kept_, first)) {}
  ~ReactorErrors() { kept_ = outer_; }
  ReactorErrors(ReactorErrors const&) = delete;
  // For a handler of such an error, which goes on to the caller while nobody keeps any.
  static void take() {
    if (!kept_) throw;
    if (!*kept_) *kept_ = std::current_exception();
  }

 private:
  static inline constinit thread_local std::exception_ptr* kept_ = nullptr;
  std::exception_ptr* const outer_;
};

}  // namespace Nyx
