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
  void add(uint64_t entries) noexcept {
    for (const auto& counter : counters_) counter->fetch_add(entries, std::memory_order_relaxed);
  }
  bool empty() const noexcept { return counters_.empty(); }

 private:
  friend class VisitScope;

  std::vector<std::shared_ptr<std::atomic<uint64_t>>> counters_;
};

// Counts the tree entries that a transaction, and the readers taken from it meanwhile, step over as long as
// the scope lasts. Scopes may overlap: each counts everything.
class VisitScope {
 public:
  explicit VisitScope(Txn& txn);
  ~VisitScope();
  VisitScope(const VisitScope&) = delete;
  VisitScope& operator=(const VisitScope&) = delete;

  uint64_t count() const noexcept { return counter_->load(std::memory_order_relaxed); }

 private:
  Txn& txn_;
  const std::shared_ptr<std::atomic<uint64_t>> counter_;  // readers may outlive the scope
};

}  // namespace vorlane
