#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

namespace vorlane {

class Txn;

// What is thrown where a turn has taken more work than it may. It is no error of any kind, so nobody but who
// has begun the turn catches it, or takes what was made until then for the whole.
struct TurnEnded {
  const void* turn;
};

// The work of a turn so far, on all threads. Counted in entries that a tree scan steps over.
class TurnWork {
 public:
  static constexpr uint64_t kLookUp = 8;  // takes as long as so many of them

  TurnWork(uint64_t most, std::shared_ptr<TurnWork> around) : most_(most), around_(std::move(around)) {}

  // Throws `TurnEnded` when this is too much, for the outermost turn of which it is.
  void add(uint64_t work) {
    const TurnWork* ended = nullptr;
    for (TurnWork* turn = this; turn != nullptr; turn = turn->around_.get())
      if (turn->done_.fetch_add(work, std::memory_order_relaxed) + work >
          turn->most_.load(std::memory_order_relaxed))
        ended = turn;
    if (ended != nullptr) throw TurnEnded{ended};
  }

 private:
  friend class Turn;

  std::atomic<uint64_t> done_{0}, most_;
  const std::shared_ptr<TurnWork> around_;  // may be null
};

// One of several ways to the same rows. Nobody knows how long a way is until it has been gone, so each may
// take so much work, and then the next one has its turn:
//
//   Turn turn(txn, most_work);
//   if (turn.take([&] { run(result); })) return hand_on(result);
//
// What a way had in its hands when its turn ended is dropped, as after a cancellation. The work is all that
// the transaction reads meanwhile, its new readers too, and the pairs that joins try. Turns may lie in each
// other.
class Turn {
 public:
  Turn(Txn& txn, uint64_t most_work);
  ~Turn();
  Turn(const Turn&) = delete;
  Turn& operator=(const Turn&) = delete;

  // False: the way took more work than it may. What comes behind it may take any.
  template <class Way>
  bool take(const Way& way) {
    bool is_done = true;
    try {
      way();
    } catch (const TurnEnded& ended) {
      if (ended.turn != work_.get()) throw;
      is_done = false;
    }
    stay();
    return is_done;
  }

  // What it has done so far.
  uint64_t work() const noexcept { return work_->done_.load(std::memory_order_relaxed); }

  // Twice as much, also of what this one has done at a stroke.
  uint64_t most_for_next() const noexcept;

  // From now on it lasts as long as it takes.
  void stay() noexcept { work_->most_.store(UINT64_MAX, std::memory_order_relaxed); }

 private:
  Txn& txn_;
  const uint64_t most_work_;
  const std::shared_ptr<TurnWork> work_;  // readers may outlive the turn
};

}  // namespace vorlane
