#include "sql/planner/leading_column.h"

#include <algorithm>

#include "sql/eval/stands_still.h"
#include "sql/planner/group_plan.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/table_select.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"

namespace vorlane {
namespace {

ValueTag common_type(std::span<const ValueTag> types) {
  return std::ranges::count(types, types.front()) == std::ssize(types) ? types.front() : ValueTag::Null;
}

std::optional<ValueTag> type_of_operation(BinOp op, std::span<const ValueTag> operands) {
  const auto is_whole = [](ValueTag type) { return type == ValueTag::Integer; };
  if ((op != BinOp::Add && op != BinOp::Sub && op != BinOp::Mul) || !std::ranges::all_of(operands, is_number))
    return std::nullopt;
  return std::ranges::all_of(operands, is_whole) ? ValueTag::Integer : ValueTag::Real;
}

std::optional<ValueTag> type_of_call(std::string_view name, std::span<const ValueTag> operands) {
  if (name == "COUNT") return ValueTag::Integer;
  if (operands.empty()) return std::nullopt;
  if (name == "MIN" || name == "MAX") return operands.front();
  if (!std::ranges::all_of(operands, is_number)) return std::nullopt;
  if (name == "SUM") return operands.front();
  return name == "AVG" || name == "ROUND" ? std::optional(ValueTag::Real) : std::nullopt;
}

// Of an expression of which the operands have these types, and which only a group may have, or which fails
// only for numbers that are too large.
std::optional<ValueTag> type_of_node(const Expr& node, std::span<const ValueTag> operands) {
  if (node.as<CountStarExpr>()) return ValueTag::Integer;
  if (node.as<CaseExpr>()) return common_type(operands.subspan(1));  // behind its first condition
  if (const auto* binary = node.as<BinaryExpr>()) return type_of_operation(binary->op, operands);
  const auto* function = node.as<FunctionExpr>();
  return function != nullptr ? type_of_call(function->call->name.view(), operands) : std::nullopt;
}

// The same for what a condition may have, too.
std::optional<ValueTag> type_in_condition(Expr node, std::span<const ValueTag> operands) {
  std::vector<KnownColumn> known;
  for_each_child(node, [&](Expr& operand) {
    const auto number = static_cast<uint32_t>(known.size());
    known.push_back({.made_type = operands[number]});
    if (!operand.as<LiteralExpr>()) operand = InputRefExpr{number, Collation::Binary};
  });
  return find_safe_type(node, known);
}

// The type of the values that an expression has beside NULL, or ValueTag::Null for any. Nothing: it may fail
// for some row or group, even if no number becomes too large.
std::optional<ValueTag> find_type_in_group(const Expr& expr, const BlockOverSource& block) {
  check_stack();
  // A subquery runs only where its value is wanted.
  if (is_subquery(expr) || expr.as<InputRefExpr>()) return ValueTag::Null;
  if (const uint32_t position = named_position(expr, block.scope, block.supplied);
      position < block.known.size())
    return block.known[position].type();
  std::vector<ValueTag> operands;
  const auto may_fail = [&](const Expr& operand) {
    const auto type = find_type_in_group(operand, block);
    operands.push_back(type.value_or(ValueTag::Null));
    return !type;
  };
  if (any_child(expr, may_fail)) return std::nullopt;
  const auto type = type_of_node(expr, operands);
  return type ? type : type_in_condition(expr, operands);
}

// Whether no group can fail, and no row behind WHERE.
bool is_safe_behind_where(const BlockOverSource& block) {
  const SelectStmt& select = block.select;
  const auto may_fail = [&](const Expr& expr) { return !find_type_in_group(expr, block); };
  std::optional<Expr> having = select.having;
  if (having) expand_aliases(*having, select.columns, block.scope);
  const auto key_may_fail = [&](const Expr& key) {
    return may_fail(resolve_group_key(key, select.columns, block.scope));
  };
  const auto order_may_fail = [&](const OrderByItem& item) {
    return !item.output_name && !item.output_ordinal && may_fail(item.expr);
  };
  return !any_child(having, may_fail) && !any_child(select.columns, may_fail) &&
         !any_child(select.group_by, key_may_fail) && std::ranges::none_of(select.order_by, order_may_fail);
}

// Appends the column of each MIN and MAX. False when the expression reads the rows in another way.
bool append_extremes(const Expr& expr, SuppliedRows supplied, const FindColumn& find_column,
                     std::vector<LeadingColumn>& extremes) {
  if (!expr_contains_aggregate_or_window(expr)) return stands_still(expr, supplied);
  if (expr.as<CountStarExpr>() || expr.as<WindowFunctionExpr>()) return false;
  const auto* function = expr.as<FunctionExpr>();
  if (function == nullptr || !is_aggregate_function(function->call->name, function->call->args.size()))
    return !any_child(
        expr, [&](const Expr& child) { return !append_extremes(child, supplied, find_column, extremes); });

  const FunctionCall& call = *function->call;
  const bool is_max = call.name.view() == "MAX";
  if ((!is_max && call.name.view() != "MIN") || call.filter || call.args.size() != 1) return false;
  const uint32_t position = find_column(call.args.front());
  if (position >= ColumnScope::kAmbiguous) return false;
  extremes.push_back({.position = position, .descending = is_max, .is_extreme = true});
  return true;
}

}  // namespace

std::optional<LeadingColumn> find_leading_column(const BlockOverSource& block) {
  const SelectStmt& select = block.select;
  if (keeps_rows_apart(select)) return std::nullopt;
  // Values that the block takes for equal must be the same to the order, too.
  const auto is_exact = [&](const LeadingColumn& leading) {
    return leading.position < block.columns.size() && has_exact_equality(block.columns[leading.position]);
  };
  const auto find_named = [&](const Expr& expr) { return named_position(expr, block.scope, block.supplied); };
  if (const auto extremes = find_extremes(select, block.supplied, find_named); !extremes.empty())
    return extremes.size() == 1 && is_exact(extremes.front()) ? std::optional(extremes.front())
                                                              : std::nullopt;
  if (!select.limit || (select.order_by.empty() && select.group_by.empty()) ||
      any_child(select, expr_contains_window_function))
    return std::nullopt;

  LeadingColumn leading;
  if (select.order_by.empty()) {  // groups come by their keys
    const Expr& key = resolve_group_key(select.group_by.front(), select.columns, block.scope);
    leading.position = named_position(key, block.scope, block.supplied);
  } else {
    const OrderByItem& item = select.order_by.front();
    leading = {find_sorted_column(item, select, block.scope, block.supplied), item.descending,
               item.nulls_first};
  }
  const bool leads =
      is_exact(leading) && std::ranges::binary_search(find_group_columns(block), leading.position);
  return leads && is_safe_behind_where(block) ? std::optional(leading) : std::nullopt;
}

std::vector<LeadingColumn> find_extremes(const SelectStmt& select, SuppliedRows supplied,
                                         const FindColumn& find_column) {
  const bool has_one_group = select.group_by.empty() && !select.having && select.order_by.empty();
  if (!has_one_group || has_wildcard(select)) return {};
  std::vector<LeadingColumn> extremes;
  for (const SelectColumn& item : select.columns)
    if (!append_extremes(item.expr, supplied, find_column, extremes)) return {};
  return extremes;
}

}  // namespace vorlane
