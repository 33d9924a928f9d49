#pragma once

#include <optional>
#include <span>

#include "sql/schema/table_schema.h"
#include "sql/tree/query.h"
#include "sql/value/result.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// A row of a table as it was and as it is. A new row was nothing before, a deleted one is nothing now.
struct ChangedRow {
  std::optional<Row> old_row;
  std::optional<Row> new_row;
};

// What RETURNING makes of the rows that a statement has changed, in their order.
QueryResult build_returning_result(const TableSchema& table, std::span<const SelectColumn> items,
                                   std::span<const ChangedRow> rows, const StatementContext& context);

}  // namespace vorlane
