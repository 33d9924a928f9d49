#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "sql/executor/select/open_block.h"
#include "sql/planner/join_plan.h"
#include "sql/value/batch.h"
#include "sql/value/column_rows.h"

namespace vorlane {

// What a join may leave out of its sources, since a subquery in the WHERE behind it reads nothing else:
//
//   FROM payment p JOIN bill b ON b.client = p.client
//   WHERE NOT EXISTS (SELECT 1 FROM cleared WHERE payment = p.id)
//     AND NOT EXISTS (SELECT 1 FROM cleared WHERE bill = b.id)
//
// 50 clients have 400 payments and 400 bills each. So 40,000 rows are tested instead of 8 million pairs, and
// only those that pass are joined. A row stays for which a condition fails, and then the block tests the
// joined rows as ever.
class SourceFilter {
 public:
  // The block has `prepared`. All outlive this.
  SourceFilter(Txn& txn, const PreparedSelect& prepared, const JoinPlan& plan, OpenBlock& block);

  bool has(uint32_t source) const { return parts_[source].count() > 0; }
  // Whether the block comes to all joined rows.
  bool wants_all_rows() const noexcept { return wants_all_rows_; }

  // Those of the rows of a kept source that pass. Nothing where the tests take twice as long as what the
  // joins have to do for the rows: they may come to few of them. Nor where an outer join would put NULLs in
  // the place of the others, which pass.
  std::optional<ColumnRows> test(uint32_t source, const ColumnRows& rows, double work_behind);
  // The same of rows that stream into the joins. Few of them are joined as they are, and few are tested.
  // These tell whether it spares more work than it takes to test the others.
  void test_between(uint32_t source, const BatchProducer& read, const BatchSink& join);
  // A sink for the joined rows, on their way to the next one, which outlives it. The rows of all sources that
  // are kept have been tested.
  BatchSink behind(const BatchSink& next);
  // Whoever holds them back on that way says so.
  void count_joined(uint64_t rows) noexcept { joined_rows_ += rows; }
  // Before the first test for a run.
  void begin_run() noexcept { sure_parts_ = 0; }

 private:
  // The parts of WHERE that read one source, as they are and as an attempt.
  struct Parts {
    Expr all = AllOfExpr(), attempt = AllOfExpr{.is_attempt = true};
    bool read_references = false;  // all of them do: perhaps the joined rows name few of the source

    size_t count() const { return all.as<AllOfExpr>()->conditions.size(); }
  };

  bool leaves_out_missing(uint32_t source) const;
  ColumnRows find_passing(uint32_t source, const ColumnRows& rows, const Expr& condition) const;
  void leave_out_rows(uint32_t source, const Expr& condition, Batch& batch) const;

  Txn& txn_;
  const JoinPlan& plan_;
  OpenBlock& block_;
  const bool wants_all_rows_;
  std::vector<Parts> parts_;  // by source
  size_t all_parts_ = 0;      // of WHERE,
  size_t sure_parts_ = 0;     // and those that all rows of the run meet
  uint64_t joined_rows_ = 0;
};

}  // namespace vorlane
