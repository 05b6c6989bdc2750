// What is otherwise for the changes that an attribute log makes because its peer has told of them.
#pragma once

#include <exception>

#include "nyx/Reference.h"

namespace Nyx {

// While it lives, the next child that a mutator would make is this one, which comes back to the tree.
class Returning {
 public:
  explicit Returning(Ptr<Entity> child);
  ~Returning() { next_ = nullptr; }
  Returning(Returning const&) = delete;
  static Ptr<Entity> take();

 private:
  static constinit thread_local Entity* next_;
  Ptr<Entity> const child_;
};

// While it lives, the errors that reactors let out end no change: the first of them is kept there.
class ReactorErrors {
 public:
  explicit ReactorErrors(std::exception_ptr& first) : outer_(std::exchange(kept_, &first)) {}
  ~ReactorErrors() { kept_ = outer_; }
  ReactorErrors(ReactorErrors const&) = delete;
  // For a handler of such an error, which goes on to the caller while nobody keeps any.
  static void take();

 private:
  static constinit thread_local std::exception_ptr* kept_;
  std::exception_ptr* const outer_;
};

}  // namespace Nyx
