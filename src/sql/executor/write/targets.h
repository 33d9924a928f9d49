#pragma once

#include <string_view>
#include <variant>
#include <vector>

#include "sql/executor/query_context.h"
#include "sql/executor/subquery/outer_row.h"
#include "sql/executor/write/row_mutation.h"
#include "sql/schema/catalog.h"

namespace vorlane {

// What INSERT, UPDATE and DELETE mean by the name that they give. WITH has no say in it. Fails with
// `TableNotFound`, and with `CannotModifyView` for a materialised view.
using ChangeTarget = std::variant<TablePtr, std::shared_ptr<const ViewDef>>;
ChangeTarget find_target(const Catalog& catalog, std::string_view name);

// The same where it must be a table: any view fails with `CannotModifyView`.
TablePtr find_target_table(const Catalog& catalog, std::string_view name);

// The rows for which WHERE is true, all of them when there is none. They are read before anything changes, so
// that a statement never meets what it has written itself. `row` is what subqueries see of the table.
std::vector<TargetRow> find_target_rows(const QueryContext& queries, const TableSchema& table,
                                        const OuterRow& row, const std::optional<Expr>& where);

}  // namespace vorlane
