// What is otherwise for the changes that an attribute log makes because its peer has told of them.
#pragma once

#include <exception>
#include <utility>

#include "nyx/Entity.h"

namespace Nyx {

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

// What reactors let out about a change that the peer has told of does not end it. What they let out about
// other changes, which are made meanwhile, reaches whoever makes them.
class ReactorErrors {
 public:
  // While it lives, the first error is kept there.
  explicit ReactorErrors(std::exception_ptr& first) : outer_(std::exchange(kept_, &first)) {}
  ~ReactorErrors() { kept_ = outer_; }
  ReactorErrors(ReactorErrors const&) = delete;

  // While it lives, the peer changes that entity.
  class Change {
   public:
    explicit Change(Ptr<Entity const> changed)
        : changed_(std::move(changed)),
          tellings_(changed_ ? changed_->tellings() : 0),
          outer_(std::exchange(current_, this)) {}
    ~Change() { current_ = outer_; }
    Change(Change const&) = delete;
    // Whether that is what the entity tells its reactors, and no change that one of them has made since.
    static bool isToldOf(Entity const& entity) {
      return kept_ && current_ && current_->changed_ == &entity && current_->tellings_ == entity.tellings();
    }

   private:
    static inline constinit thread_local Change const* current_ = nullptr;
    Ptr<Entity const> const changed_;
    U32 const tellings_;  // of earlier changes, whose reactors let the log run
    Change const* const outer_;
  };

  // For a handler of such an error.
  static void keep() {
    if (!*kept_) *kept_ = std::current_exception();
  }

 private:
  static inline constinit thread_local std::exception_ptr* kept_ = nullptr;
  std::exception_ptr* const outer_;
};

}  // namespace Nyx
