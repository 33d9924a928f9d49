#include "sql/executor/write/targets.h"

#include <fmt/format.h>

#include <utility>

#include "base/ascii.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/value/sql_error.h"

namespace vorlane {

TablePtr find_target_table(const Catalog& catalog, std::string_view name) {
  if (catalog.find_view(name) != nullptr) throw SqlError(SqlError::CannotModifyView, name);
  if (catalog.objects().matviews.contains(ascii_lower(name)))
    throw SqlError(SqlError::CannotModifyView,
                   fmt::format("materialized view '{}' is read-only — use REFRESH MATERIALIZED VIEW", name));
  TablePtr table = catalog.find_table(name);
  if (table == nullptr) throw SqlError(SqlError::TableNotFound, name);
  return table;
}

std::vector<TargetRow> find_target_rows(WriteTxn& txn, const TableSchema& table,
                                        const std::optional<Expr>& where, const StatementContext& statement) {
  std::vector<TargetRow> rows;
  scan_table(txn, table, {.where = where ? &*where : nullptr}, statement,
             [&](std::string_view key, Row& row) {
               rows.push_back({std::string(key), std::move(row), std::nullopt});
             });
  return rows;
}

ExecutionResult make_result(const TableSchema& table,
                            const std::optional<std::vector<SelectColumn>>& returning,
                            const MutationResult& changed, const StatementContext& statement) {
  if (!returning) return RowsAffected{changed.count};
  return build_returning_result(table, *returning, changed.rows, statement);
}

}  // namespace vorlane
