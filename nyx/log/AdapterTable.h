// The stream adapters of a log by the ids of their entities.
#pragma once

#include <vector>

#include "nyx/log/StreamAdapter.h"

namespace Nyx {

// Each has a slot of its own, the first free one from where its id belongs.
class AdapterTable {
 public:
  StreamAdapter* find(U64 id) const { return slots_[place(id)].adapter.get(); }
  // The id has no adapter yet.
  void insert(U64 id, Ptr<StreamAdapter> adapter) {
    if (4 * (count_ + 1) > 3 * slots_.size()) grow();
    slots_[place(id)] = {id, std::move(adapter)};
    ++count_;
  }
  void erase(U64 id) {
    std::size_t at = place(id);
    if (!slots_[at].adapter) return;
    --count_;
    Ptr<StreamAdapter> const gone = std::move(slots_[at].adapter);
    // Those behind it may belong further forward.
    for (at = next(at); slots_[at].adapter; at = next(at)) {
      Slot moved = std::move(slots_[at]);
      slots_[place(moved.id)] = std::move(moved);
    }
  }
  template <class F>
  void each(F&& f) const {
    for (Slot const& slot : slots_)
      if (slot.adapter) f(*slot.adapter);
  }

 private:
  struct Slot {
    U64 id = 0;
    Ptr<StreamAdapter> adapter;
  };

  std::size_t next(std::size_t at) const { return (at + 1) & (slots_.size() - 1); }
  // Where the id is, or else could be. The golden ratio spreads ids that follow one another. The peer chooses
  // half of the ids, so where each 4096 of them begin is a secret: it must not foresee which belong together.
  std::size_t place(U64 id) const {
    constexpr U64 kGoldenRatio = 0x9e3779b97f4a7c15;
    U64 const group = (id >> 12) * secret_;
    std::size_t at = std::size_t((id * kGoldenRatio + (group ^ group >> 32) * secret_) >> shift_);
    while (slots_[at].adapter && slots_[at].id != id) at = next(at);
    return at;
  }
  void grow() {
    std::vector<Slot> old(2 * slots_.size());
    old.swap(slots_);
    --shift_;
    for (Slot& slot : old)
      if (slot.adapter) slots_[place(slot.id)] = std::move(slot);
  }
  static U64 secretOfProcess();

  std::vector<Slot> slots_ = std::vector<Slot>(16);  // always a power of two
  int shift_ = 64 - 4;
  std::size_t count_ = 0;
  U64 const secret_ = secretOfProcess();
};

}  // namespace Nyx
