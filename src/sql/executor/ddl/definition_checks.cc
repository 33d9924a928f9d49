#include "sql/executor/ddl/definition_checks.h"

#include <fmt/format.h>
#include <tsl/robin_set.h>

#include "base/ascii.h"
#include "sql/eval/eval.h"
#include "sql/schema/foreign_key.h"
#include "sql/schema/referencing_keys.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/functions.h"
#include "sql/tree/walk.h"
#include "sql/value/refuse.h"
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

// Fails where the node itself, whatever its operands, has no value for a row of `scope`.
void check_node(const Expr& expr, const ColumnScope& scope) {
  if (const auto* column = expr.as<ColumnExpr>()) {
    scope.resolve(column->name);
  } else if (const auto* qualified = expr.as<QualifiedColumnExpr>()) {
    scope.resolve_qualified(qualified->table, qualified->column);
  } else if (const auto* function = expr.as<FunctionExpr>()) {
    const FunctionCall& call = *function->call;
    if (!has_function(call.name, FunctionKind::Scalar, call.args.size()))
      refuse_scalar_call(call.name, call.args.size());
  } else if (expr.kind() == ExprKind::CountStar || expr.kind() == ExprKind::WindowFunction ||
             is_subquery(expr)) {
    eval_constant(expr, StatementContext());  // the evaluator has the words for it
  }
}

void check_computable(const Expr& expr, const ColumnScope& scope) {
  for_each_child(expr, [&](const Expr& child) { check_computable(child, scope); });
  check_node(expr, scope);
}

}  // namespace

void check_expressions(const TableSchema& table) {
  const auto check = [&](const Expr& expr) { check_computable(expr, table_scope(table)); };
  for (const TableColumn& column : table.columns) {
    for_each_child(column.generated, check);
    for_each_child(column.check, check);
  }
  for_each_child(table.check_constraints, check);
}

void check_expressions(const TableSchema& table, const IndexDef& index) {
  const auto check = [&](const Expr& expr) { check_computable(expr, table_scope(table)); };
  for (const IndexKey& key : index.keys)
    if (const auto* computed = std::get_if<StoredExpr>(&key)) check(computed->expr);
  for_each_child(index.predicate, check);
}

void check_generated_columns(const TableSchema& table) {
  Names generated;
  for (const TableColumn& column : table.columns)
    if (column.generated_kind) generated.insert(column.name);
  for (const TableColumn& column : table.columns)
    if (column.generated && computes_from(column.generated->expr, generated, column.name))
      throw SqlError(SqlError::GeneratedColumnReference, column.name);
}

void check_has_type(const TableColumn& column) {
  if (column.data_type.tag == ValueTag::Null)
    throw SqlError(SqlError::TypeMismatch, fmt::format("one type in key column '{}'", column.name),
                   "several");
}

void check_key_types(const TableSchema& table, const IndexDef& index) {
  for (const IndexKey& key : index.keys)
    if (const auto* plain = std::get_if<KeyColumn>(&key)) check_has_type(table.columns[plain->position]);
}

void check_foreign_keys(const TableSchema& table, const Catalog& catalog) {
  for (const TableForeignKey& key : table.foreign_keys) {
    const TableSchema* const parent = find_parent(catalog, table, key);
    // Other sessions do not see a TEMP table, and it goes with its own.
    if (parent == nullptr || (is_temp_table(parent->name) && !is_temp_table(table.name)))
      refuse(fmt::format("FOREIGN KEY references non-existent table '{}'", key.foreign_table));
    const auto resolved = try_resolve_foreign_key(*parent, key);
    if (resolved) continue;
    if (resolved.failure().kind() != SqlError::ForeignKeyViolation) throw SqlError(resolved.failure());
    refuse(resolved.failure().text());
  }
}

}  // namespace vorlane
