#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "core/kept_memory.h"
#include "sql/value/result.h"

namespace vorlane {

class KeptResults;

// The place of one thing that was worked out of a committed state. Any thread may call it.
class SnapshotPlace {
 public:
  // Null unless it is there, and of this state.
  template <class T>
  std::shared_ptr<const T> find(uint64_t generation) const {
    return std::static_pointer_cast<const T>(find_any(generation));
  }

 private:
  friend class KeptResults;

  struct Stored {
    uint64_t generation;
    std::shared_ptr<const void> thing;
  };
  using Place = Kept<const Stored>;

  static constexpr uint64_t kNever = UINT64_MAX;

  std::shared_ptr<const void> find_any(uint64_t generation) const;

  std::shared_ptr<Place> place_;              // made before generation_ is set for the first time
  std::atomic<uint64_t> generation_{kNever};  // for which it was filled last: most queries take no lock
};

// What a query's result depends on, where it reads nothing but tables.
struct ResultKey {
  uint64_t generation;  // of the committed state
  std::span<const Value> parameters;
};

// The last result of one query that was worth keeping. Any thread may call it.
class KeptResult {
 public:
  // Parameters must have the same types and bits: a query may treat 1 and 1.0 differently.
  std::optional<QueryResult> find(const ResultKey& key) const;
  // Unless it is too large, or the first large one: most such queries never come again.
  void keep(KeptResults& all, const ResultKey& key, const QueryResult& result);

 private:
  SnapshotPlace place_;
  std::atomic<bool> had_large_one_{false};
};

// All results, and parts of them, that an open database keeps. They belong to the newest state that a
// statement has seen, so none holds rows that were deleted since. Any thread may call it.
class KeptResults {
 public:
  static KeptResults& of(DatabaseCore& database);
  explicit KeptResults(std::shared_ptr<KeptMemory> memory) : memory_(std::move(memory)) {}

  // For every statement: a newer generation ends what is kept.
  void advance_to(uint64_t generation) {
    if (generation > generation_.load(std::memory_order_relaxed)) wipe(generation);
  }

  // Whether anything of this state is kept.
  bool takes(uint64_t generation) const noexcept { return generation == generation_; }
  // Replaces what the place has, if so.
  void keep(SnapshotPlace& kept, uint64_t generation, std::shared_ptr<const void> thing, uint64_t bytes);

  // For whoever measures: from now on every query runs.
  void switch_off() { wipe(UINT64_MAX); }

 private:
  void wipe(uint64_t generation);

  const std::shared_ptr<KeptMemory> memory_;
  std::mutex mutex_;  // comes before that of the memory
  std::atomic<uint64_t> generation_{0};
  std::vector<std::weak_ptr<SnapshotPlace::Place>> filled_;
};

}  // namespace vorlane
