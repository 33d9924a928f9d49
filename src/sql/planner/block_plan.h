#pragma once

#include <optional>
#include <vector>

#include "sql/eval/bind_names.h"
#include "sql/planner/group_plan.h"
#include "sql/planner/order_keys.h"
#include "sql/tree/query.h"

namespace vorlane {

// Whether the block has GROUP BY, HAVING or aggregate calls.
bool is_grouped(const SelectStmt& select);

// The plan of what follows WHERE in a SELECT block. It holds no parameter and never changes: any number of
// threads may run it. The block and the columns outlive it.
struct BlockPlan {
  // What the select list is evaluated over.
  enum Kind : uint8_t { Rows, Groups, Windows };

  // `scope` finds in the columns of the source what the names of the block mean. Rows have `row_width`
  // values: these columns, and perhaps more behind them.
  BlockPlan(const SelectStmt& select, const std::vector<SourceColumn>& columns, const ColumnScope& scope,
            SuppliedRows supplied, size_t row_width);

  const SelectStmt& select;
  const std::vector<SourceColumn>& columns;
  const size_t row_width;
  const Kind kind;
  std::vector<SourceColumn> output;
  const OrderKeys order;

  std::optional<GroupPlan> groups;  // of that kind

  // The rest is not for the kind Windows. All expressions are bound, and read a row of the source or a group.

  std::vector<Expr> items;  // one for each output column
  // Whether these are worked out before DISTINCT and ORDER BY. If not, what OFFSET and LIMIT cut away is
  // never projected.
  bool projects_first = false;
  // What is made of each row for DISTINCT and ORDER BY: the items or else the row itself, and behind that the
  // keys that are not among these. Empty where there is neither.
  std::vector<Expr> compared;
  std::vector<SortBy> sort_by;  // in these

 private:
  void plan_rows(const ColumnScope& scope, SuppliedRows supplied);
  void plan_groups(const ColumnScope& scope, SuppliedRows supplied);
  void collate_window_results(const ColumnScope& scope);
  void plan_comparing(std::vector<Expr> order_by);
  uint32_t compared_column(Expr bound);
};

}  // namespace vorlane
