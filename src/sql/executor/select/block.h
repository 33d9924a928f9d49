#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "sql/eval/row_evaluator.h"
#include "sql/executor/row_batch.h"
#include "sql/executor/sort/order_keys.h"
#include "sql/planner/relation.h"
#include "sql/tree/query.h"

namespace vorlane {

// All that follows FROM in one SELECT block: WHERE, groups, windows, DISTINCT, ORDER BY, OFFSET and LIMIT,
// and the select list. It refers to what its maker keeps. What follows WHERE is bound by the first run and
// serves the later ones.
struct SelectBlock {
  // `scope` finds in the columns of the source what the names of the block mean.
  SelectBlock(const SelectStmt& select, const std::vector<SourceColumn>& columns, const ColumnScope& scope,
              const StatementContext& context)
      : SelectBlock(select, columns, {context, scope}, columns.size()) {}
  // For rows with more values behind these columns, and for expressions that read slots.
  SelectBlock(const SelectStmt& select, const std::vector<SourceColumn>& columns,
              const RowEvaluator& evaluate, size_t row_width);
  SelectBlock(const SelectBlock&) = delete;
  SelectBlock& operator=(const SelectBlock&) = delete;
  ~SelectBlock();

  // Rows are kept only where the block needs them all at once, and no more are asked for than it needs.
  Relation run(const BatchProducer& produce) const;
  // The same for rows that WHERE has let pass.
  Relation run_after_where(const BatchProducer& produce) const;
  // The same where the block only adds them up. Nothing, and no row has been asked for, when it does more.
  std::optional<Relation> add_up(const BatchProducer& produce) const;

  // The two steps of a block that makes a row of each row, and neither sorts nor cuts them: those that WHERE
  // lets pass, and what the select list makes of such rows. Both refer to the block.
  BatchProducer filter(BatchProducer produce) const;
  BatchProducer project(BatchProducer produce) const;

  const SelectStmt& select;
  const std::vector<SourceColumn>& columns;
  const RowEvaluator evaluate;
  const size_t row_width;
  const std::vector<SourceColumn> output;
  const OrderKeys order;

 private:
  struct Steps;
  const std::unique_ptr<Steps> steps_;
};

// Whether the block has GROUP BY, HAVING or aggregate calls.
bool is_grouped(const SelectStmt& select);

// Whether OFFSET and LIMIT are the same in every run of one statement.
bool has_fixed_window(const SelectStmt& select);

// Keeps the rows for which the condition is true.
void filter_rows(ColumnRows& rows, const Expr& condition, const RowEvaluator& evaluate);
// The same for a condition that is bound: moves them to the front, and gives that.
std::span<Row> keep_rows(std::span<Row> rows, const Expr& condition, const RowEvaluator& evaluate);

// OFFSET and LIMIT of a block or of a set operation, as numbers. A negative one counts as 0.
struct RowWindow {
  uint64_t offset = 0;
  uint64_t limit = UINT64_MAX;

  RowWindow(const std::optional<Expr>& offset, const std::optional<Expr>& limit,
            const StatementContext& context);

  // How many rows must be in order before the window is cut.
  uint64_t end() const noexcept { return limit > UINT64_MAX - offset ? UINT64_MAX : offset + limit; }
  void cut(std::vector<Row>& rows) const;
};

}  // namespace vorlane
