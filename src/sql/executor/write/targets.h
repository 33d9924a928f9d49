#pragma once

#include <string_view>
#include <vector>

#include "sql/executor/query_context.h"
#include "sql/executor/subquery/outer_row.h"
#include "sql/executor/write/row_mutation.h"
#include "sql/schema/catalog.h"
#include "sql/value/statement_context.h"
#include "txn/write_txn.h"

namespace vorlane {

// The table whose rows a statement is to change, by the name that it gives. Fails with `CannotModifyView` and
// `TableNotFound`.
TablePtr find_target_table(const Catalog& catalog, std::string_view name);

// The rows for which WHERE is true, all of them when there is none. They are read before anything changes, so
// that a statement never meets what it has written itself. `row` is what subqueries see of the table.
std::vector<TargetRow> find_target_rows(const QueryContext& queries, const TableSchema& table,
                                        const OuterRow& row, const std::optional<Expr>& where);

// What the statement gives back: the rows of its RETURNING, else their number.
ExecutionResult make_result(const TableSchema& table,
                            const std::optional<std::vector<SelectColumn>>& returning,
                            const MutationResult& changed, const StatementContext& context);

}  // namespace vorlane
