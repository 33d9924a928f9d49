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
// only those that pass are joined. The block tests the joined rows as ever, so a row stays for which a
// condition fails.
class SourceFilter {
 public:
  // The block has `prepared`. All outlive this.
  SourceFilter(Txn& txn, const PreparedSelect& prepared, const JoinPlan& plan, OpenBlock& block);

  bool has(uint32_t source) const { return !attempts_[source].as<AllOfExpr>()->conditions.empty(); }
  // Whether the block comes to all joined rows.
  bool wants_all_rows() const noexcept { return wants_all_rows_; }

  // Those of the rows of a kept source that pass. Nothing where the tests take twice as long as what the
  // joins have to do for the rows: they may come to few of them.
  std::optional<ColumnRows> test(uint32_t source, const ColumnRows& rows, double work_behind) const;
  // The same of about so many rows that stream into the joins. Some of each batch are not tested: they tell
  // how many partners a row has.
  void test_between(uint32_t source, uint64_t expected_rows, const BatchProducer& read,
                    const BatchSink& join);
  // A sink for the joined rows, on their way to the next one, which outlives it.
  BatchSink behind(const BatchSink& next);

 private:
  void leave_out_rows(uint32_t source, Batch& batch) const;

  Txn& txn_;
  const JoinPlan& plan_;
  OpenBlock& block_;
  const bool wants_all_rows_;
  std::vector<Expr> attempts_;  // by source
  uint64_t joined_rows_ = 0;
};

}  // namespace vorlane
