#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "ann/metric.h"
#include "sql/eval/bind_names.h"
#include "sql/schema/table_schema.h"
#include "sql/tree/query.h"

namespace vorlane {

struct ColumnFilter;
struct IndexedColumn;

// The ORDER BY of a block that wants the rows whose vectors are nearest to something. It refers to the block.
struct NearestOrder {
  // Where the rows go that have no distance. An index leaves them out, but for the last of the three. Of the
  // rows 1 to 4, where 2 and 4 have no vector:
  //
  //   ORDER BY look <-> $1                   3, 1          sorted: 2, 4, 3, 1
  //   ORDER BY look <-> $1 NULLS LAST        3, 1          sorted: 3, 1, 2, 4
  //   ORDER BY look <-> $1 NULLS LAST, id    3, 1, 2, 4    sorted: the same
  enum Nulls : uint8_t { First, Last, LastById };

  const Expr& distance;
  ColumnPosition column;  // its left operand
  const Expr& target;     // its right one
  Metric metric;
  Nulls nulls;
};

// For a block over this table alone. Nothing unless it takes the first rows in such an order as they are.
std::optional<NearestOrder> find_nearest_order(const TableSchema& table, const SelectStmt& select,
                                               SuppliedRows supplied);

// How an ANN index answers such a block in one run.
struct IndexSearch {
  const IndexedColumn& column;
  Value query;  // a vector of its dimension
};

// Nothing when every row must be measured. Which of the two it is shows in the rows, so it depends on nothing
// but schema, statement and parameters. Fails with `InvalidValue` for a query of another dimension.
std::optional<IndexSearch> plan_index_search(const TableSchema& table, const SelectStmt& select,
                                             const NearestOrder& order, const StatementContext& context);

// Like an access path, these let all rows pass for which the WHERE is true, and perhaps others.
std::vector<ColumnFilter> find_column_filters(const IndexedColumn& column, const SelectStmt& select,
                                              const StatementContext& context);

}  // namespace vorlane
