#include "sql/planner/row_order.h"

#include <algorithm>

#include "sql/planner/output_columns.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/batch.h"

namespace vorlane {
namespace {

// Finds what in a block that makes groups depends on the order of their rows.
class OrderWatch {
 public:
  OrderWatch(const SelectStmt& select, const ColumnScope& scope, std::span<const KnownColumn> columns,
             SuppliedRows supplied)
      : select_(select), scope_(scope), columns_(columns), supplied_(supplied) {}

  bool sees_order() const {
    const auto sees = [this](const Expr& expr) { return this->sees(expr); };
    const bool has_groups = !select_.group_by.empty() || any_child(select_.columns, expr_contains_aggregate);
    return !has_groups || has_wildcard(select_) ||
           !std::ranges::all_of(select_.group_by, [this](const Expr& key) { return is_exact_key(key); }) ||
           any_child(select_.columns, sees) || any_child(select_.having, sees) ||
           any_child(select_.order_by, sees);
  }

 private:
  uint32_t position_of(const Expr& expr) const { return named_position(expr, scope_, supplied_); }

  // Whether it is a column of which equal values cannot be told apart, so that any of them may be the first.
  bool is_exact(const Expr& expr) const {
    const uint32_t position = position_of(expr);
    return position < columns_.size() &&
           equals_only_itself(columns_[position], scope_.collation_of(position));
  }

  bool is_exact_key(const Expr& key) const {
    const auto* name = key.as<ColumnExpr>();
    const bool is_hidden = name != nullptr && find_by_alias(select_.columns, name->name) != nullptr;
    return is_exact(key) && !is_hidden;
  }

  bool ignores_order(const FunctionCall& aggregate) const {
    if (aggregate.filter || aggregate.args.size() != 1) return false;
    const Expr& argument = aggregate.args.front();
    const uint32_t position = position_of(argument);
    if (position >= columns_.size()) return false;
    const std::string_view name = aggregate.name.view();
    if (name == "COUNT") return !aggregate.distinct || is_exact(argument);
    if (name == "SUM") return columns_[position].type() == ValueTag::Integer;
    return (name == "MIN" || name == "MAX") && is_exact(argument);
  }

  // A column that is no key has the value of the group's first row, and so has what a slot reads.
  bool sees(const Expr& expr) const {
    if (is_subquery(expr) || expr.as<InputRefExpr>() || expr.as<WindowFunctionExpr>()) return true;
    if (const auto* function = expr.as<FunctionExpr>())
      if (is_aggregate_function(function->call->name, function->call->args.size()))
        return !ignores_order(*function->call);
    if (const uint32_t position = position_of(expr); position < columns_.size())
      return std::ranges::none_of(select_.group_by,
                                  [&](const Expr& key) { return position_of(key) == position; });
    return any_child(expr, [this](const Expr& child) { return sees(child); });
  }

  const SelectStmt& select_;
  const ColumnScope& scope_;
  const std::span<const KnownColumn> columns_;
  const SuppliedRows supplied_;
};

}  // namespace

bool equals_only_itself(const KnownColumn& column, Collation collation) {
  const Column::Form form = form_of(column.type());
  return form == Column::Numbers || (form == Column::Texts && collation == Collation::Binary);
}

bool sees_row_order(const SelectStmt& select, const ColumnScope& scope, std::span<const KnownColumn> columns,
                    SuppliedRows supplied) {
  return OrderWatch(select, scope, columns, supplied).sees_order();
}

}  // namespace vorlane
