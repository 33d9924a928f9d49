#include "sql/planner/expr_props.h"

#include <algorithm>

#include "sql/eval/eval.h"
#include "sql/parser/restrict.h"
#include "sql/parser/walk.h"
#include "sql/value/type_mismatch.h"

namespace vorlane {
namespace {

// A text that is not known yet may turn out to be 'now'.
bool may_read_clock(const Expr& expr) {
  const auto* function = expr.as<FunctionExpr>();
  if (function == nullptr) return false;
  const FunctionCall& call = *function->call;
  const bool reads_text = call.name == "DATE" || call.name == "TIME" || call.name == "DATETIME";
  return reads_text && (call.args.empty() || call.args[0].kind() != ExprKind::Literal);
}

// Whether each call may give something else, even for the same row.
bool changes_with_call(const Expr& expr) {
  const auto* function = expr.as<FunctionExpr>();
  if (function == nullptr) return false;
  const Text& name = function->call->name;
  return name == "RANDOM" || name == "RAND" || name == "CLOCK_TIMESTAMP";
}

// Whether the node itself, not one below it, has a value only beside a row.
bool needs_row(const Expr& expr) {
  switch (expr.kind()) {
    case ExprKind::InputRef:
    case ExprKind::Column:
    case ExprKind::QualifiedColumn:
    case ExprKind::CountStar:
    case ExprKind::InSubquery:
    case ExprKind::Exists:
    case ExprKind::ScalarSubquery:
    case ExprKind::WindowFunction:
      return true;
    case ExprKind::Quantified: {
      const auto& quantified = *expr.as<QuantifiedExpr>();
      return std::holds_alternative<Box<SelectStmt>>(quantified.right) || !is_comparison(quantified.op);
    }
    default:
      return false;
  }
}

}  // namespace

bool expr_is_constant(const Expr& expr) {
  return !any_expr(expr, needs_row) && !any_expr(expr, may_read_clock) && !find_instability(expr);
}

bool expr_is_stable(const Expr& expr) {
  return !any_expr(expr, needs_row) && !any_expr(expr, changes_with_call);
}

bool expr_contains_window_function(const Expr& expr) {
  switch (expr.kind()) {
    case ExprKind::WindowFunction:
      return true;
    case ExprKind::InList:
    case ExprKind::InSet:
    case ExprKind::InSubquery:
    case ExprKind::Between:
    case ExprKind::Like:
    case ExprKind::Collate:
      return false;
    case ExprKind::Function:
      return std::ranges::any_of(expr.as<FunctionExpr>()->call->args, expr_contains_window_function);
    default:
      return any_child(expr, expr_contains_window_function);
  }
}

std::optional<Value> try_constant(const Expr& expr, const StatementContext& statement) {
  return try_constant([&] { return eval_constant(expr, statement); });
}

int64_t eval_const_integer(const Expr& expr, const StatementContext& statement) {
  const Value value = eval_constant(expr, statement);
  if (value.tag() != ValueTag::Integer) throw type_mismatch("INTEGER", value);
  return value.as_integer();
}

}  // namespace vorlane
