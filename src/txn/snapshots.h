#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <utility>

#include "base/ids.h"
#include "txn/commit/commit_slot.h"
#include "txn/table_names.h"

namespace vorlane {

// One committed state of the database.
struct Snapshot {
  CommitSlot slot;
  uint64_t generation = 0;                      // the commits since the database was opened
  std::shared_ptr<TableNameCache> table_names;  // those of its directory
};

// The committed state in force and the older ones that somebody still reads.
//
// Every read transaction pins one, so pinning takes no lock: a reader counts itself in, then looks whether
// the state is still the one in force. A state whose count is zero may be overwritten, but not before another
// one has taken its place; who counted himself in too late sees that one and tries again. For this the two
// steps on each side must be seen by all threads in one order, which is what the default order of atomics
// gives.
class Snapshots {
  struct Place {
    Snapshot snapshot;
    alignas(64) std::atomic<uint64_t> readers{0};  // apart from what they read
  };

 public:
  // Keeps a state, and the pages that it reaches, from being overwritten.
  class Pin {
   public:
    Pin(const Pin& other) noexcept : place_(other.place_) { place_->readers.fetch_add(1); }
    Pin(Pin&& other) noexcept : place_(std::exchange(other.place_, nullptr)) {}
    Pin& operator=(Pin other) noexcept {
      std::swap(place_, other.place_);
      return *this;
    }
    ~Pin() {
      if (place_ != nullptr) place_->readers.fetch_sub(1);
    }

    const Snapshot& operator*() const noexcept { return place_->snapshot; }
    const Snapshot* operator->() const noexcept { return &place_->snapshot; }

   private:
    friend class Snapshots;
    explicit Pin(Place& place) noexcept : place_(&place) {}

    Place* place_;
  };

  explicit Snapshots(Snapshot first);

  Pin pin() noexcept;

  // The rest is for the one who may commit. The state in force is good to read until the next but one
  // replaces it.
  const Snapshot& current() const noexcept { return current_.load()->snapshot; }

  // Makes room for the next state, so that nothing can fail when it is published.
  void reserve();
  void publish(Snapshot next) noexcept;

  // The transaction id of the oldest pinned state.
  std::optional<TxnId> oldest_pinned() const noexcept;

 private:
  std::deque<Place> places_;  // few: they are used again
  std::atomic<Place*> current_;
  Place* next_ = nullptr;  // for the next state, once there is room
};

}  // namespace vorlane
