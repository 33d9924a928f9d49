#include "sql/executor/window/frame.h"

#include <algorithm>

#include "sql/eval/eval.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

bool is_column(const Expr& expr) { return is_name(expr) || expr.as<InputRefExpr>(); }

int64_t constant_distance(const Expr& expr, const StatementContext& context) {
  if (expr_has_subquery(expr) || expr_contains_aggregate_or_window(expr) || any_expr(expr, is_column))
    throw invalid_value("ROWS frame offset must not depend on rows or aggregates");
  const Value distance = eval_constant(expr, context);
  if (distance.tag() != ValueTag::Integer || distance.as_integer() < 0)
    throw invalid_value("ROWS frame offset must be a nonnegative integer");
  return std::min(distance.as_integer(), Frame::kUnbounded);
}

int64_t resolve_bound(const FrameBound& bound, const StatementContext& context) {
  switch (bound.kind) {
    case FrameBound::UnboundedPreceding:
      return -Frame::kUnbounded;
    case FrameBound::Preceding:
      return -constant_distance(*bound.offset, context);
    case FrameBound::CurrentRow:
      return 0;
    case FrameBound::Following:
      return constant_distance(*bound.offset, context);
    case FrameBound::UnboundedFollowing:
      return Frame::kUnbounded;
  }
  return 0;
}

}  // namespace

WindowFrame effective_frame(const WindowSpec& spec) {
  if (!spec.frame) {
    const auto end = spec.order_by.empty() ? FrameBound::UnboundedFollowing : FrameBound::CurrentRow;
    return {FrameUnits::Range, {FrameBound::UnboundedPreceding, {}}, {end, {}}};
  }
  const FrameBound::Kind start = spec.frame->start.kind, end = spec.frame->end.kind;
  if (start == FrameBound::UnboundedFollowing || end == FrameBound::UnboundedPreceding || start > end)
    throw invalid_value("invalid window frame bounds");
  return *spec.frame;
}

Frame resolve_frame(const WindowFrame& frame, const StatementContext& context) {
  const bool is_range = frame.units == FrameUnits::Range;
  if (is_range && (frame.start.offset || frame.end.offset))
    throw SqlError(SqlError::Unsupported, "RANGE with numeric offset");
  const int64_t start = resolve_bound(frame.start, context), end = resolve_bound(frame.end, context);
  return {start, end, is_range && (start == 0 || end == 0)};
}

}  // namespace vorlane
