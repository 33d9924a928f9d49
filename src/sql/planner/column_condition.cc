#include "sql/planner/column_condition.h"

#include <algorithm>

#include "base/ascii.h"
#include "sql/eval/bind_names.h"
#include "sql/eval/comparison.h"
#include "sql/planner/constant_values.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"

namespace vorlane {
namespace {

void append_conjuncts(const Expr& expr, std::vector<const Expr*>& conjuncts) {
  const auto* binary = expr.as<BinaryExpr>();
  if (binary == nullptr || binary->op != BinOp::And) {
    conjuncts.push_back(&expr);
    return;
  }
  append_conjuncts(*binary->left, conjuncts);
  append_conjuncts(*binary->right, conjuncts);
}

// OLD and NEW stay the same while the body of a trigger runs.
bool reads_trigger_row(const Expr& expr, const StatementContext& context) {
  const auto* column = expr.as<QualifiedColumnExpr>();
  return column != nullptr && context.trigger_rows != nullptr &&
         (equals_ignore_case(column->table, "old") || equals_ignore_case(column->table, "new"));
}

// Whether a constant is more than a value that is written out, bound, called for or converted.
bool is_computed(const Expr& constant) {
  if (!expr_is_constant(constant)) return true;
  switch (constant.kind()) {
    case ExprKind::Literal:
    case ExprKind::Parameter:
    case ExprKind::BoundColumn:
    case ExprKind::Function:
    case ExprKind::Cast:
      return false;
    default:
      return true;
  }
}

class ConditionFinder {
 public:
  ConditionFinder(const TableSchema& table, const StatementContext& context)
      : table_(table), scope_(table_scope(table)), context_(context) {}

  void add(const Expr& conjunct) {
    if (const auto* comparison = conjunct.as<BinaryExpr>()) {
      add_comparison(*comparison);
    } else if (const auto* between = conjunct.as<BetweenExpr>()) {
      if (!between->negated) add_between(*between);
    } else if (const auto* list = conjunct.as<InListExpr>()) {
      if (!list->negated) add_list(*list);
    } else if (const auto* set = conjunct.as<InSetExpr>()) {
      if (!set->negated) add_set(*set);
    }
  }

  std::vector<ColumnCondition> take() && {
    std::ranges::stable_sort(conditions_, {}, &ColumnCondition::form);
    return std::move(conditions_);
  }

 private:
  void add_comparison(const BinaryExpr& comparison) {
    if (!is_comparison(comparison.op) || comparison.op == BinOp::NotEq) return;
    const Expr &left = *comparison.left, &right = *comparison.right;
    if (const auto column = find_column(left)) {
      if (auto value = find_value(left, right, right, *column))
        add(is_computed(right) ? ColumnCondition::Other : ColumnCondition::Comparison, *column, comparison.op,
            {*std::move(value)});
    } else if (const auto column = find_column(right)) {
      if (auto value = find_value(left, right, left, *column))
        add(is_computed(left) ? ColumnCondition::Other : ColumnCondition::Comparison, *column,
            mirrored(comparison.op), {*std::move(value)});
    }
  }

  void add_between(const BetweenExpr& between) {
    const auto column = find_column(*between.operand);
    if (!column) return;
    auto low = find_value(*between.operand, *between.low, *between.low, *column);
    auto high = find_value(*between.operand, *between.high, *between.high, *column);
    if (!low || !high) return;
    const bool computed = is_computed(*between.low) || is_computed(*between.high);
    const auto form = computed ? ColumnCondition::Other : ColumnCondition::Between;
    add(form, *column, BinOp::GtEq, {*std::move(low)});
    add(form, *column, BinOp::LtEq, {*std::move(high)});
  }

  void add_list(const InListExpr& list) {
    const auto column = find_column(*list.operand);
    if (!column) return;
    std::vector<Value> values;
    for (const Expr& member : list.list) {
      auto value = find_value(*list.operand, member, member, *column);
      if (!value) return;
      if (!value->is_null()) values.push_back(*std::move(value));
    }
    add(ColumnCondition::Other, *column, BinOp::Eq, std::move(values));
  }

  void add_set(const InSetExpr& set) {
    if (const auto column = find_column(*set.operand))
      add(ColumnCondition::Other, *column, BinOp::Eq, {set.values->begin(), set.values->end()});
  }

  void add(ColumnCondition::Form form, ColumnPosition column, BinOp op, std::vector<Value> values) {
    conditions_.push_back({form, column, op, std::move(values)});
  }

  std::optional<ColumnPosition> find_column(const Expr& expr) const {
    const uint32_t position = named_position(expr, scope_);
    if (position >= scope_.size()) return std::nullopt;
    return static_cast<ColumnPosition>(position);
  }

  // The value of `constant`, which is one of the two operands; nothing when they compare otherwise than the
  // column's values do.
  std::optional<Value> find_value(const Expr& left, const Expr& right, const Expr& constant,
                                  ColumnPosition column) const {
    auto value = constant_value(constant, context_);
    if (value && value->tag() == ValueTag::Text && table_.columns[column].data_type.tag == ValueTag::Text &&
        resolve_comparison_collation(left, right, scope_) != table_.columns[column].collation)
      return std::nullopt;
    return value;
  }

  const TableSchema& table_;
  const ColumnScope& scope_;
  const StatementContext& context_;
  std::vector<ColumnCondition> conditions_;
};

}  // namespace

std::vector<const Expr*> split_conjuncts(const Expr& where) {
  std::vector<const Expr*> conjuncts;
  append_conjuncts(where, conjuncts);
  return conjuncts;
}

std::optional<Value> constant_value(const Expr& expr, const StatementContext& context) {
  if (const auto* literal = expr.as<LiteralExpr>()) return literal->value;
  if (const auto* bound = expr.as<BoundColumnExpr>()) return bound->value;
  if (const auto* parameter = expr.as<ParameterExpr>()) {
    if (parameter->number == 0 || parameter->number > context.parameters.size()) return std::nullopt;
    return context.parameters[parameter->number - 1];
  }
  if (!expr_is_stable(expr) && !reads_trigger_row(expr, context)) return std::nullopt;
  return try_constant(expr, context);
}

std::vector<ColumnCondition> find_column_conditions(std::span<const Expr* const> conjuncts,
                                                    const TableSchema& table,
                                                    const StatementContext& context) {
  ConditionFinder finder(table, context);
  for (const Expr* conjunct : conjuncts) finder.add(*conjunct);
  return std::move(finder).take();
}

}  // namespace vorlane
