#include "sql/planner/fold_constants.h"

#include "base/eager.h"
#include "sql/eval/membership.h"
#include "sql/eval/stands_still.h"
#include "sql/planner/constant_values.h"
#include "sql/planner/shorten_quantified.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/value_set.h"

namespace vorlane {
namespace {

// Up to here it takes no longer to compare with every member than to look one up.
constexpr size_t kShortList = unless_eager(8, 1);

bool is_no_literal(const Expr& expr) { return expr.kind() != ExprKind::Literal; }

void turn_list_into_set(Expr& expr) {
  auto* list = expr.as<InListExpr>();
  if (list == nullptr || list->list.size() <= kShortList || any_child(list->list, is_no_literal)) return;
  std::vector<Value> values;
  values.reserve(list->list.size());
  for (const Expr& member : list->list) values.push_back(member.as<LiteralExpr>()->value);
  expr = make_in_set(std::move(*list->operand), std::make_shared<ValueSet>(values, nullptr), list->negated,
                     Collation::Binary);
}

}  // namespace

void fold_constants(Expr& expr, const StatementContext& context) {
  if (expr.kind() == ExprKind::Literal) return;
  for_each_child(expr, [&](Expr& child) { fold_constants(child, context); });

  turn_list_into_set(expr);
  shorten_quantified(expr, context.cancel);
  // These mean more than their value: a collation, a type.
  const bool says_more = expr.kind() == ExprKind::Collate || expr.kind() == ExprKind::BoundColumn ||
                         expr.kind() == ExprKind::TypedNullRecord || is_outer_value(expr);
  if (says_more || any_child(expr, is_no_literal) || !stands_still(expr, SuppliedRows::of(context))) return;
  auto value = try_constant(expr, context);
  // So does the name of a text in OLD or NEW: it compares as a column does.
  if (!value || (expr.as<QualifiedColumnExpr>() && value->tag() == ValueTag::Text)) return;
  expr = LiteralExpr{*std::move(value)};
}

void fold_lasting_constants(Expr& expr, const StatementContext& context) {
  StatementContext without_rows = context;
  without_rows.trigger_rows = nullptr;
  fold_constants(expr, without_rows);
}

}  // namespace vorlane
