#include "sql/planner/compile_filter.h"

#include <algorithm>

#include "sql/encoding/missing_column.h"
#include "sql/eval/bind_names.h"
#include "sql/eval/cast.h"
#include "sql/json/convert.h"
#include "sql/planner/constant_values.h"
#include "sql/planner/fold_constants.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/value/check_stack.h"

namespace vorlane {
namespace {

constexpr bool is_number(ValueTag type) noexcept {
  return type == ValueTag::Integer || type == ValueTag::Real;
}
constexpr bool is_temporal(ValueTag type) noexcept {
  return type >= ValueTag::Time && type <= ValueTag::Interval;
}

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
  if (const auto* literal = expr.as<LiteralExpr>()) return literal->value;
  if (const auto* bound = expr.as<BoundColumnExpr>();
      bound != nullptr && bound->collation == Collation::Binary)
    return bound->value;
  const auto* parameter = expr.as<ParameterExpr>();
  if (parameter == nullptr || parameter->number == 0 || parameter->number > context.parameters.size())
    return std::nullopt;
  return context.parameters[parameter->number - 1];
}

// A constant in the form in which the column's values are compared with it.
std::optional<Value> comparable_constant(const TableColumn& column, Value constant) {
  const ValueTag type = column.data_type.tag;
  if (is_temporal(type) && (constant.tag() == ValueTag::Integer || constant.tag() == ValueTag::Text)) {
    auto converted = coerce_to(std::move(constant), column.data_type);
    if (!converted) return std::nullopt;
    constant = *std::move(converted);
  }
  const bool alike = constant.tag() == type || (is_number(constant.tag()) && is_number(type));
  if (!alike || constant.is_null() || type == ValueTag::Interval || type == ValueTag::Vector)
    return std::nullopt;
  return constant;
}

// The filter on a column, once it is clear what the column is in rows from before it was added.
template <class Condition>
std::optional<ScanFilter> make_filter(const TableSchema& table, const TableColumn& column,
                                      Condition condition, const StatementContext& context) {
  Value missing;
  if (column.default_value && !table.is_key_column(column.position)) {
    if (!expr_is_constant(column.default_value->expr)) return std::nullopt;
    auto value = try_constant([&] { return missing_column_value(column, table.strict, context); });
    if (!value) return std::nullopt;
    missing = *std::move(value);
  }
  return ScanFilter{StoredColumn(table, column.position), std::move(missing), std::move(condition)};
}

// `column + literal op constant`, or the other way round.
std::optional<ScanFilter> compile_offset_comparison(const BinaryExpr& moved, BinOp op, Value constant,
                                                    bool constant_first, const TableSchema& table,
                                                    const StatementContext& context) {
  const TableColumn* column = find_column(*moved.left, table);
  const auto* operand = moved.right->as<LiteralExpr>();
  if (column == nullptr || operand == nullptr || (moved.op != BinOp::Add && moved.op != BinOp::Sub))
    return std::nullopt;
  const ValueTag type = column->data_type.tag;
  if (!is_number(type) && (!is_temporal(type) || type == ValueTag::Interval)) return std::nullopt;
  return make_filter(table, *column,
                     ColumnComparison{op, std::move(constant), {{moved.op, operand->value, constant_first}}},
                     context);
}

// `doc @> document`, on JSONB.
std::optional<ScanFilter> compile_containment_filter(const Expr& where, const TableSchema& table,
                                                     const StatementContext& context) {
  const auto* contains = where.as<BinaryExpr>();
  if (contains == nullptr || contains->op != BinOp::JsonContains) return std::nullopt;
  const TableColumn* column = find_column(*contains->left, table);
  const auto pattern = written_value(*contains->right, context);
  if (column == nullptr || column->data_type.tag != ValueTag::Jsonb || !pattern) return std::nullopt;
  const auto document = try_as_jsonb(*pattern, context.cancel);
  if (!document) return std::nullopt;
  return make_filter(table, *column, JsonbContainment{*document}, context);
}

// Whether testing the filter can fail, so that it must be tested even where another one has decided.
bool may_fail(const ScanFilter& filter) {
  const auto* comparison = std::get_if<ColumnComparison>(&filter.condition);
  return comparison != nullptr && comparison->offset;
}

// Appends the filters that together say what the condition says; false when there is a part without one.
bool append_filters(const Expr& condition, const TableSchema& table, const StatementContext& context,
                    std::vector<ScanFilter>& filters) {
  check_stack();
  if (const auto* both = condition.as<BinaryExpr>(); both != nullptr && both->op == BinOp::And)
    return append_filters(*both->left, table, context, filters) &&
           append_filters(*both->right, table, context, filters);
  auto filter = compile_where_scan_filter(condition, table, context);
  if (!filter) filter = compile_containment_filter(condition, table, context);
  if (filter) filters.push_back(*std::move(filter));
  return filter.has_value();
}

}  // namespace

std::optional<ScanFilter> compile_comparison_filter(const Expr& where, const TableSchema& table,
                                                    const StatementContext& context) {
  const auto* comparison = where.as<BinaryExpr>();
  if (comparison == nullptr || !is_comparison(comparison->op)) return std::nullopt;
  auto constant = written_value(*comparison->right, context);
  const bool constant_first = !constant;
  if (constant_first) constant = written_value(*comparison->left, context);
  if (!constant) return std::nullopt;

  const Expr& other = constant_first ? *comparison->right : *comparison->left;
  if (const auto* moved = other.as<BinaryExpr>())
    return compile_offset_comparison(*moved, comparison->op, *std::move(constant), constant_first, table,
                                     context);
  const TableColumn* column = find_column(other, table);
  if (column == nullptr) return std::nullopt;
  constant = comparable_constant(*column, *std::move(constant));
  if (!constant) return std::nullopt;
  const BinOp op = constant_first ? mirrored(comparison->op) : comparison->op;
  return make_filter(table, *column, ColumnComparison{op, *std::move(constant), {}}, context);
}

std::optional<ScanFilter> compile_between_filter(const Expr& where, const TableSchema& table,
                                                 const StatementContext& context) {
  const auto* between = where.as<BetweenExpr>();
  if (between == nullptr) return std::nullopt;
  const TableColumn* column = find_column(*between->operand, table);
  const auto *low = between->low->as<LiteralExpr>(), *high = between->high->as<LiteralExpr>();
  if (column == nullptr || low == nullptr || high == nullptr) return std::nullopt;
  auto from = comparable_constant(*column, low->value), to = comparable_constant(*column, high->value);
  if (!from || !to) return std::nullopt;
  return make_filter(table, *column, ColumnBetween{*std::move(from), *std::move(to), between->negated},
                     context);
}

std::optional<ScanFilter> compile_where_scan_filter(const Expr& where, const TableSchema& table,
                                                    const StatementContext& context) {
  auto filter = compile_comparison_filter(where, table, context);
  return filter ? std::move(filter) : compile_between_filter(where, table, context);
}

ScanCondition compile_scan_condition(const Expr& where, const TableSchema& table,
                                     const StatementContext& context) {
  ScanCondition condition{.expr = where, .supplied = SuppliedRows::of(context)};
  fold_constants(*condition.expr, context);
  Expr bound = *condition.expr;
  bind_names(bound, table_scope(table), condition.supplied);

  const bool complete = append_filters(bound, table, context, condition.filters);
  if (complete && (condition.filters.size() == 1 || std::ranges::none_of(condition.filters, may_fail)))
    condition.expr.reset();
  else
    condition.filters.clear();
  return condition;
}

}  // namespace vorlane
