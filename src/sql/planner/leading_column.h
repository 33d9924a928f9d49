#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "sql/eval/bind_names.h"
#include "sql/planner/group_columns.h"
#include "sql/tree/query.h"

namespace vorlane {

// The column by which the first rows of a source make the first groups of a block:
//
//   SELECT day, sum(price) FROM bill GROUP BY day ORDER BY day DESC LIMIT 30
//
// The newest 500 bills may be of 12 days. Others may be of the last of these days, but none of the first 11.
// So 11 groups are whole, and no other comes before them.
struct LeadingColumn {
  uint32_t position = ColumnScope::kMissing;  // in the rows of the source
  bool descending = false;
  std::optional<bool> nulls_first = {};
  // The block has one group, and asks for nothing but MIN or MAX of the column: the first row tells it,
  // unless it has a NULL there.
  bool is_extreme = false;

  OrderByItem as_order() const {
    return {.expr = InputRefExpr{position, Collation::Binary},
            .descending = descending,
            .nulls_first = nulls_first};
  }
};

// The column that leads the groups of a block. Nothing also where a group that is not among the first ones
// may fail, for ORDER BY works out all of them; a sum that is too large is not counted among that. What WHERE
// says is the caller's affair.
std::optional<LeadingColumn> find_leading_column(const BlockOverSource& block);

// The column that an expression is, or ColumnScope::kMissing.
using FindColumn = std::function<uint32_t(const Expr& expr)>;

// The columns of MIN and MAX, each in its order, where a block asks for nothing else. Else none.
std::vector<LeadingColumn> find_extremes(const SelectStmt& select, SuppliedRows supplied,
                                         const FindColumn& find_column);

}  // namespace vorlane
