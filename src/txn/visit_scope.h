#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

namespace vorlane {

class Txn;

// The counters that watch one transaction. Each belongs to a VisitScope.
class VisitCounters {
 public:
  void add(uint64_t entries) noexcept { add(&Counter::entries, entries); }
  void add_pairs(uint64_t pairs) noexcept { add(&Counter::pairs, pairs); }
  void add_look_ups(uint64_t rows) noexcept { add(&Counter::look_ups, rows); }
  bool empty() const noexcept { return counters_.empty(); }

 private:
  friend class VisitScope;

  struct Counter {
    std::atomic<uint64_t> entries{0}, pairs{0}, look_ups{0};
  };

  void add(std::atomic<uint64_t> Counter::* count, uint64_t more) noexcept {
    for (const auto& counter : counters_) ((*counter).*count).fetch_add(more, std::memory_order_relaxed);
  }

  std::vector<std::shared_ptr<Counter>> counters_;
};

// Counts the tree entries that a transaction, and the readers taken from it meanwhile, step over as long as
// the scope lasts, the rows that it looks up, and the pairs that joins try. Scopes may overlap: each counts
// everything.
class VisitScope {
 public:
  explicit VisitScope(Txn& txn);
  ~VisitScope();
  VisitScope(const VisitScope&) = delete;
  VisitScope& operator=(const VisitScope&) = delete;

  uint64_t count() const noexcept { return counter_->entries.load(std::memory_order_relaxed); }
  uint64_t count_pairs() const noexcept { return counter_->pairs.load(std::memory_order_relaxed); }
  uint64_t count_look_ups() const noexcept { return counter_->look_ups.load(std::memory_order_relaxed); }

 private:
  Txn& txn_;
  const std::shared_ptr<VisitCounters::Counter> counter_;  // readers may outlive the scope
};

}  // namespace vorlane
