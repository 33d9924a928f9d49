#pragma once

#include <optional>
#include <vector>

#include "sql/executor/row_batch.h"
#include "sql/executor/row_evaluator.h"
#include "sql/planner/relation.h"
#include "sql/tree/query.h"

namespace vorlane {

// The rows that FROM made for one SELECT block, and what to make of them.
struct SelectRowsContext {
  const SelectStmt& select;
  const StatementContext& statement;
  const std::vector<SourceColumn>& source_columns;
  size_t row_width;                    // the source columns and the values that were appended to each row
  InputSlotSource* slots = nullptr;    // the results of correlated subqueries; may be null
  bool where_applied = false;          // the rows are only those that WHERE lets pass
  const ColumnScope* scope = nullptr;  // of the source columns; null: nobody has made it yet
};

// Keeps the rows for which the condition is true.
void filter_rows(std::vector<Row>& rows, const Expr& condition, const RowEvaluator& evaluate);

// All that follows FROM: WHERE, grouping, DISTINCT, ORDER BY, OFFSET and LIMIT, and the select list.
Relation process_select_rows(std::vector<Row> rows, const SelectRowsContext& context);

// The same for rows that come some at a time. They are kept only where the block needs them all at once.
Relation process_select_rows(const RowProducer& produce, const SelectRowsContext& context);

// The same for rows that WHERE lets pass, where the block only adds them up. Nothing, and no row has been
// asked for, when it needs them all at once.
std::optional<Relation> add_up_select_rows(const RowProducer& produce, const SelectRowsContext& context);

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
