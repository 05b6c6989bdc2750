// What is otherwise for the changes that an attribute log makes because its peer has told of them.
#pragma once

#include <exception>
#include <utility>

#include "nyx/Integers.h"

namespace Nyx {

class Entity;

// While it lives, the next child that a mutator would make is this one, which comes back to the tree. A log
// says so (StreamAdapter::bringBack()), and the mutator takes it in place of a new one (construct()).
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
    explicit Change(Entity const* changed) : changed_(changed), outer_(std::exchange(current_, this)) {}
    ~Change() { current_ = outer_; }
    Change(Change const&) = delete;

   private:
    friend ReactorErrors;
    Entity const* const changed_;
    U32 const depth_ = ReactorErrors::depth_;
    Change const* const outer_;
  };

  // While it lives, reactors are told of a change, and what is changed meanwhile is their own.
  class OwnChanges {
   public:
    OwnChanges() { ++depth_; }
    ~OwnChanges() { --depth_; }
    OwnChanges(OwnChanges const&) = delete;
  };

  // Whether an error is about what the peer changes, for a handler of one that an entity's reactors let out.
  static bool areOfPeersChange(Entity const& changed) {
    return kept_ && current_ && current_->changed_ == &changed && current_->depth_ == depth_;
  }
  // For a handler of such an error.
  static void keep() {
    if (!*kept_) *kept_ = std::current_exception();
  }

 private:
  static inline constinit thread_local std::exception_ptr* kept_ = nullptr;
  static inline constinit thread_local Change const* current_ = nullptr;
  static inline constinit thread_local U32 depth_ = 0;
  std::exception_ptr* const outer_;
};

}  // namespace Nyx
