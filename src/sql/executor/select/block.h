#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "sql/executor/select/projection.h"
#include "sql/executor/select/row_window.h"
#include "sql/executor/select/where_filter.h"
#include "sql/planner/block_plan.h"

namespace vorlane {

class GroupRows;
class RowSorter;

// Runs all that follows FROM in one SELECT block: WHERE, groups, windows, DISTINCT, ORDER BY, OFFSET and
// LIMIT, and the select list. Rows are kept only where the block needs them all at once, and no more are
// asked for than it needs. It refers to what its maker keeps, and serves any number of runs on one thread.
class SelectBlock {
 public:
  // Of a plan that is there: this costs next to nothing. The evaluator has the scope of the plan.
  SelectBlock(const BlockPlan& plan, const RowEvaluator& evaluate);
  // With a plan of its own. `known` is of the columns, or of none: it lets WHERE test first what cannot fail.
  SelectBlock(const SelectStmt& select, const std::vector<SourceColumn>& columns,
              const RowEvaluator& evaluate, size_t row_width, std::span<const KnownColumn> known = {});
  SelectBlock(const SelectStmt& select, const std::vector<SourceColumn>& columns, const ColumnScope& scope,
              const StatementContext& context)
      : SelectBlock(select, columns, {context, scope}, columns.size()) {}
  SelectBlock(const SelectBlock&) = delete;
  SelectBlock& operator=(const SelectBlock&) = delete;
  ~SelectBlock();

  const std::vector<SourceColumn>& output() const noexcept { return plan_.output; }
  RowWindow window() const { return {select_.offset, select_.limit, evaluate_.context}; }

  // Whether it hands on each row as soon as that comes.
  bool keeps_no_rows() const noexcept { return plan_.keeps_no_rows(); }
  // Whether any row came to a group in the last run.
  bool has_grouped_rows() const noexcept;

  // Whether the next rows meet WHERE anyway.
  void trust_rows(bool meet_where) noexcept { rows_meet_where_ = meet_where; }
  // By how many of the first keys of ORDER BY the rows of a run come in order. If by all, no more are asked
  // for than LIMIT wants, and else none behind a page that is full.
  void expect_order(uint32_t keys) noexcept { sorted_keys_ = keys; }

  // The columns that ORDER BY reads, where that may end a run: then `expect_sorted_values` wants rows in one
  // of which they have the same as in each that is still to come.
  std::vector<uint32_t> sorted_columns() const;
  void expect_sorted_values(const BatchProducer& rows);

  // These make the result of the rows that `produce` gives, and hand it to the sink as a BatchProducer does:
  // of the rows of the source,
  void run(const BatchProducer& produce, const BatchSink& sink);
  // of those that WHERE has let pass,
  void run_after_where(const BatchProducer& produce, const BatchSink& sink);
  // or of such rows in the order of ORDER BY, where the block has neither DISTINCT, groups nor windows.
  void run_after_order(const BatchProducer& produce, const BatchSink& sink);

 private:
  // For LIMIT 0, where no row comes to a name that means nothing.
  void check_names() const;
  void filter(const BatchProducer& produce, const BatchSink& sink);
  void select_with_windows(const BatchProducer& produce, const BatchSink& sink);
  void select_from(const BatchProducer& produce, const BatchSink& sink);
  void select_compared(const BatchProducer& produce, const BatchSink& sink);
  void read_compared(const BatchProducer& produce, const BatchSink& sink);

  const std::unique_ptr<const BlockPlan> own_plan_;  // may be null
  const BlockPlan& plan_;
  const SelectStmt& select_ = plan_.select;
  const RowEvaluator evaluate_;
  const std::span<const KnownColumn> known_;  // of the columns of the source
  Projection items_{plan_.items, evaluate_};
  Projection compared_{plan_.compared, evaluate_};
  // Each is made when a run comes to it first.
  std::optional<WhereFilter> where_;
  bool rows_meet_where_ = false;
  uint32_t sorted_keys_ = 0;
  std::unique_ptr<GroupRows> groups_;
  RowSorter* sorter_ = nullptr;  // of the run
};

}  // namespace vorlane
