#pragma once

#include <map>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "sql/executor/scan/read_rows.h"
#include "sql/executor/select/block.h"
#include "sql/executor/subquery/prepared_select.h"
#include "sql/executor/subquery/subquery_slots.h"

namespace vorlane {

// A SELECT block that is ready to run. Where it has subqueries, the plain condition is tested before the rows
// come to its SelectBlock, and the slots hear which rows come. It refers to what its maker keeps, and serves
// any number of runs on one thread.
class OpenBlock {
 public:
  // Without subqueries, as for a SelectBlock.
  OpenBlock(const BlockPlan& plan, const RowEvaluator& evaluate);
  OpenBlock(const SelectStmt& select, const std::vector<SourceColumn>& columns, const RowEvaluator& evaluate,
            std::span<const KnownColumn> known);

  // `known` may be empty.
  OpenBlock(const QueryContext& queries, std::shared_ptr<const PreparedSelect> prepared,
            const std::vector<SourceColumn>& columns, const ColumnScope& scope,
            std::span<const KnownColumn> known = {});

  const std::vector<SourceColumn>& output() const noexcept { return block_.output(); }
  const StatementContext& context() const noexcept { return evaluate_.context; }
  RowWindow window() const { return block_.window(); }
  bool has_grouped_rows() const noexcept { return block_.has_grouped_rows(); }
  bool has_subqueries() const noexcept { return prepared_ != nullptr; }
  // Whether rows get numbers as they come, since a subquery may give one row another value each time.
  bool numbers_rows() const noexcept { return slots_ && slots_->vary(); }

  // The condition on the one table that the block reads, for all runs.
  BoundCondition& plain_condition() noexcept { return plain_condition_; }

  // Leaves out rows before they are joined. The condition is made of parts of WHERE, and outlives this.
  void leave_out_early(const Expr& condition, Batch& batch);
  // Whether the next rows meet all of WHERE anyway.
  void trust_rows(bool meet_where) noexcept { block_.trust_rows(meet_where); }
  // By how many keys of ORDER BY the rows of a run come in order.
  void expect_order(uint32_t keys) noexcept { block_.expect_order(keys); }

  // What the rows of a run may have by which ORDER BY sorts, as for a SelectBlock.
  std::vector<uint32_t> sorted_columns() const { return block_.sorted_columns(); }
  void expect_sorted_values(const BatchProducer& rows) { block_.expect_sorted_values(rows); }

  // These make the result as those of a SelectBlock do: of the rows of the source,
  void run(const BatchProducer& produce, const BatchSink& sink);
  // of those that meet the plain condition, which without subqueries is all of WHERE,
  void run_after_plain_condition(const BatchProducer& produce, const BatchSink& sink);
  // or, where it numbers no rows, of those that `filter` lets pass, as they come or in the order of ORDER BY.
  void run_after_where(const BatchProducer& produce, const BatchSink& sink) {
    block_.run_after_where(produce, sink);
  }
  void run_after_order(const BatchProducer& produce, const BatchSink& sink) {
    block_.run_after_order(produce, sink);
  }

  // Of rows that meet the plain condition, hands on those for which all of WHERE is true.
  void filter(const BatchProducer& produce, const BatchSink& sink);

 private:
  bool hand_on(Batch& batch, uint64_t& few, const BatchSink& sink);

  const std::shared_ptr<const PreparedSelect> prepared_;  // null: the block has no subqueries,
  std::optional<SubquerySlots> slots_;                    // and so no slots
  const RowEvaluator evaluate_;
  const size_t width_ = 0;                    // of the source, where there may be
  const std::span<const KnownColumn> known_;  // of its columns
  SelectBlock block_;
  BoundCondition plain_condition_;
  std::optional<WhereFilter> plain_filter_, early_filter_;  // made when a run comes to them first
  std::map<const Expr*, WhereFilter> early_conditions_;     // the same
};

}  // namespace vorlane
