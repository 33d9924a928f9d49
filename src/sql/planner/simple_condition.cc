#include "sql/planner/simple_condition.h"

#include <optional>

#include "sql/encoding/missing_column.h"
#include "sql/eval/bind_names.h"
#include "sql/eval/cast.h"
#include "sql/json/convert.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/constant_values.h"
#include "sql/planner/fold_constants.h"
#include "sql/planner/indexed_search.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"

namespace vorlane {
namespace {

// The column that an expression is, when its values are stored and compare bytewise; else null. Its name may
// already be a position.
const TableColumn* find_column(const Expr& expr, const TableSchema& table) {
  uint32_t position = ColumnScope::kMissing;
  if (const auto* column = expr.as<ColumnExpr>()) position = table_scope(table).find(column->name);
  if (const auto* input = expr.as<InputRefExpr>()) position = input->index;
  if (position >= table.columns.size()) return nullptr;
  const TableColumn& column = table.columns[position];
  return column.is_virtual() || column.collation != Collation::Binary ? nullptr : &column;
}

// A constant that brings no collation into the comparison.
std::optional<Value> written_value(const Expr& expr, const StatementContext& context) {
  const auto* bound = expr.as<BoundColumnExpr>();
  const auto* parameter = expr.as<ParameterExpr>();
  const bool is_written =
      expr.as<LiteralExpr>() || (bound != nullptr && bound->collation == Collation::Binary) ||
      (parameter != nullptr && parameter->collation.value_or(Collation::Binary) == Collation::Binary);
  return is_written ? constant_value(expr, context) : std::nullopt;
}

// Whether the column's values are compared with the constant as with one of their own kind.
bool is_of_kind(const Value& constant, const TableColumn& column) {
  const ValueTag type = column.data_type.tag;
  if (constant.is_null() || type == ValueTag::Interval || type == ValueTag::Vector) return false;
  if (is_temporal(type) && (constant.tag() == ValueTag::Integer || constant.tag() == ValueTag::Text))
    return coerce_to(constant, column.data_type).has_value();
  return constant.tag() == type || (is_number(constant.tag()) && is_number(type));
}

// Of `column + literal` and `column - literal`; else null.
const TableColumn* find_moved_column(const BinaryExpr& moved, const TableSchema& table) {
  const TableColumn* column = find_column(*moved.left, table);
  if (column == nullptr || !moved.right->as<LiteralExpr>() ||
      (moved.op != BinOp::Add && moved.op != BinOp::Sub))
    return nullptr;
  const ValueTag type = column->data_type.tag;
  return is_number(type) || (is_temporal(type) && type != ValueTag::Interval) ? column : nullptr;
}

bool is_simple_between(const Expr& where, const TableSchema& table, const StatementContext& context) {
  const auto* between = where.as<BetweenExpr>();
  if (between == nullptr) return false;
  const TableColumn* column = find_column(*between->operand, table);
  const auto *low = between->low->as<LiteralExpr>(), *high = between->high->as<LiteralExpr>();
  return column != nullptr && low != nullptr && high != nullptr && is_of_kind(low->value, *column) &&
         is_of_kind(high->value, *column) && has_one_default(*column, table, context);
}

// What a search looks for may come from a row around the query. No collation matters to it, so its value says
// all: as JSONB where the column is that, which every row would make of it anew.
void fold_searched_values(Expr& expr, const TableSchema& table, const StatementContext& context) {
  check_stack();
  for_each_child(expr, [&](Expr& child) { fold_searched_values(child, table, context); });
  if (!is_search(expr)) return;
  auto& search = *expr.as<BinaryExpr>();
  auto value = constant_value(*search.right, context);
  if (!value) return;
  const TableColumn* column = search.op == BinOp::JsonContains ? find_column(*search.left, table) : nullptr;
  if (column != nullptr && column->data_type.tag == ValueTag::Jsonb)
    value = try_as_jsonb(*value, context.cancel).value_or(*value);
  search.right = boxed(LiteralExpr{*std::move(value)});
}

}  // namespace

bool has_one_default(const TableColumn& column, const TableSchema& table, const StatementContext& context) {
  if (!column.default_value || table.is_key_column(column.position)) return true;
  return expr_is_constant(column.default_value->expr) &&
         try_constant([&] { return missing_column_value(column, table.strict, context); });
}

bool is_simple_comparison(const Expr& where, const TableSchema& table, const StatementContext& context) {
  const auto* comparison = where.as<BinaryExpr>();
  if (comparison == nullptr || !is_comparison(comparison->op)) return false;
  auto constant = written_value(*comparison->right, context);
  const Expr& other = constant ? *comparison->left : *comparison->right;
  if (!constant) constant = written_value(*comparison->left, context);
  if (!constant) return false;

  const auto* moved = other.as<BinaryExpr>();
  const TableColumn* column = moved != nullptr ? find_moved_column(*moved, table) : find_column(other, table);
  return column != nullptr && (moved != nullptr || is_of_kind(*constant, *column)) &&
         has_one_default(*column, table, context);
}

bool is_simple_condition(const Expr& where, const TableSchema& table, const StatementContext& context) {
  return is_simple_comparison(where, table, context) || is_simple_between(where, table, context);
}

Expr bind_to_run(Expr expr, const TableSchema& table, const StatementContext& context) {
  fold_constants(expr, context);
  bind_names(expr, table_scope(table), SuppliedRows::of(context));
  fold_searched_values(expr, table, context);
  return expr;
}

}  // namespace vorlane
