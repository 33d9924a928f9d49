#pragma once

#include <optional>
#include <vector>

#include "sql/eval/bind_names.h"
#include "sql/planner/group_plan.h"
#include "sql/planner/order_keys.h"
#include "sql/tree/query.h"

namespace vorlane {

// A call of a window function, as it is written but for its aggregate calls.
struct WindowItem {
  WindowCall call;
  Collation collation;  // of its first argument, and so of its result
};

// The plan of what follows WHERE in a SELECT block. It holds no parameter and never changes: any number of
// threads may run it. The block outlives it.
struct BlockPlan {
  // `scope` finds in the columns of the source what the names of the block mean. Rows have `row_width`
  // values: these columns, and perhaps more behind them.
  BlockPlan(const SelectStmt& select, const std::vector<SourceColumn>& columns, const ColumnScope& scope,
            SuppliedRows supplied, size_t row_width);

  const SelectStmt& select;
  std::vector<SourceColumn> output;
  OrderKeys order;

  // The rows of the source become those of groups, if there are any; behind the values of either come the
  // results of the windows. All that follows is bound, and reads the rows as they are then.
  std::optional<GroupPlan> groups;
  std::vector<WindowItem> windows;
  size_t width;  // with these results

  std::vector<Expr> items;  // one for each output column
  // Whether these are worked out before DISTINCT and ORDER BY. If not, what OFFSET and LIMIT cut away is
  // never projected.
  bool projects_first = false;
  // What is made of each row for DISTINCT and ORDER BY: the items or else the row itself, and behind that the
  // keys that are not among these. Empty where there is neither.
  std::vector<Expr> compared;
  std::vector<SortBy> sort_by;  // in these

  // Whether each row of the result is made as soon as one of the source comes.
  bool keeps_no_rows() const noexcept { return !groups && windows.empty() && compared.empty(); }

 private:
  void plan_rows(const SelectStmt& block, size_t wildcard_width, const GroupSource& source);
  void plan_groups(const GroupSource& source);
  void plan_windows(const std::vector<SourceColumn>& columns, const GroupSource& source);
  void take_window_calls(Expr& expr, const ColumnScope& scope);
  void plan_comparing(std::vector<Expr> order_by);
  uint32_t compared_column(Expr bound);
};

// Whether it makes its rows of groups. Without GROUP BY that is one for all rows.
bool is_grouped(const SelectStmt& select);

}  // namespace vorlane
