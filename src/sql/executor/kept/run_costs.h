#pragma once

#include <algorithm>
#include <cstdint>

#include "base/eager.h"
#include "sql/planner/costs.h"
#include "txn/visit_scope.h"

namespace vorlane {

// For so many runs it does not pay to ask whether rows can be kept.
inline constexpr uint64_t kFewRuns = unless_eager(8, 1);

// Decides when the rows of a source are worth keeping for the runs of one plan that search it. Nobody knows
// how many will come: for a few it would be a waste, for thousands it is the only way.
//
// So what they cost is added up, in rows that are read in order. Once that is as much as reading the whole
// source, it is read and kept: of 10,000 rows, after some twenty runs that each step over 500. If no further
// run comes, this has doubled the work, and no more.
class RunCosts {
 public:
  explicit RunCosts(Txn& txn) : visits_(txn) {}

  uint64_t runs() const noexcept { return runs_; }
  uint64_t total() const noexcept { return total_; }
  uint64_t of_one_run() const noexcept { return runs_ > 0 ? total_ / runs_ : 0; }

  // Whether it pays by now to keep a source of this size. The more memory that takes, the more the runs must
  // have cost.
  bool outweigh(uint64_t rows, uint64_t columns) const noexcept {
    constexpr uint64_t kFewValues = 1 << 20, kMostPatience = 8;
    return total_ >= rows * std::clamp<uint64_t>(rows * columns / kFewValues, 1, kMostPatience);
  }

  // A run that is under way: it costs so much to begin it, and then what it steps over and looks up. One that
  // joins is taken to look up a row for each entry.
  class Run {
   public:
    // Without costs nothing happens.
    Run(RunCosts* costs, uint64_t beginning, bool joins = false) : costs_(costs), joins_(joins) {
      if (costs == nullptr) return;
      earlier_work_ = costs->count_work(joins);
      costs->total_ += beginning;
      ++costs->runs_;
    }
    ~Run() {
      if (costs_ != nullptr) costs_->total_ += costs_->count_work(joins_) - earlier_work_;
    }
    Run(const Run&) = delete;
    Run& operator=(const Run&) = delete;

   private:
    RunCosts* const costs_;
    const bool joins_;
    uint64_t earlier_work_ = 0;
  };

 private:
  // Rows that are kept make pairs without a step over an entry.
  uint64_t count_work(bool joins) const noexcept {
    const uint64_t steps = visits_.count() + visits_.count_pairs();
    return joins ? kRowsPerLookup * steps : steps + kRowsPerLookup * visits_.count_look_ups();
  }

  const VisitScope visits_;
  uint64_t total_ = 0;
  uint64_t runs_ = 0;
};

}  // namespace vorlane
