#include "sql/executor/ddl/definition_checks.h"

#include <fmt/format.h>
#include <tsl/robin_set.h>

#include "base/ascii.h"
#include "sql/schema/foreign_key.h"
#include "sql/schema/referencing_keys.h"
#include "sql/tree/walk.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

using Names = tsl::robin_set<std::string, BytesHash, std::equal_to<>>;

bool computes_from(const Expr& expr, const Names& columns, std::string_view own_name) {
  const auto is_other = [&](const Text& name) {
    const std::string lower = ascii_lower(name);
    return lower != own_name && columns.contains(lower);
  };
  switch (expr.kind()) {
    case ExprKind::Column:
      return is_other(expr.as<ColumnExpr>()->name);
    case ExprKind::QualifiedColumn:
      return is_other(expr.as<QualifiedColumnExpr>()->column);
    case ExprKind::Binary:
    case ExprKind::Unary:
    case ExprKind::Cast:
    case ExprKind::Function:
    case ExprKind::Case:
    case ExprKind::Coalesce:
      return any_child(expr, [&](const Expr& child) { return computes_from(child, columns, own_name); });
    default:
      return false;
  }
}

}  // namespace

void check_generated_columns(const TableSchema& table) {
  Names generated;
  for (const TableColumn& column : table.columns)
    if (column.generated_kind) generated.insert(column.name);
  for (const TableColumn& column : table.columns)
    if (column.generated && computes_from(column.generated->expr, generated, column.name))
      throw SqlError(SqlError::GeneratedColumnReference, column.name);
}

void check_foreign_keys(const TableSchema& table, const Catalog& catalog) {
  for (const TableForeignKey& key : table.foreign_keys) {
    const TableSchema* const parent = find_parent(catalog, table, key);
    // Other sessions do not see a TEMP table, and it goes with its own.
    if (parent == nullptr || (is_temp_table(parent->name) && !is_temp_table(table.name)))
      throw SqlError(SqlError::Unsupported,
                     fmt::format("FOREIGN KEY references non-existent table '{}'", key.foreign_table));
    const auto resolved = try_resolve_foreign_key(*parent, key);
    if (resolved) continue;
    if (resolved.failure().kind() != SqlError::ForeignKeyViolation) throw SqlError(resolved.failure());
    throw SqlError(SqlError::Unsupported, resolved.failure().text());
  }
}

}  // namespace vorlane
