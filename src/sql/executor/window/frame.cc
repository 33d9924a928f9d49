#include "sql/executor/window/frame.h"

#include <algorithm>

#include "sql/eval/eval.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/refuse.h"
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

Frame find_frame(const WindowSpec& spec, bool is_read, const StatementContext& context) {
  if (!spec.frame) return spec.order_by.empty() ? Frame() : Frame{.end = 0, .by_peers = true};
  const auto& [units, first, last] = *spec.frame;
  if (first.kind == FrameBound::UnboundedFollowing || last.kind == FrameBound::UnboundedPreceding ||
      first.kind > last.kind)
    throw invalid_value("invalid window frame bounds");
  const bool is_range = units == FrameUnits::Range;
  if (is_range && !is_read) return {};
  if (is_range && (first.offset || last.offset)) refuse("RANGE with numeric offset");
  const int64_t start = resolve_bound(first, context), end = resolve_bound(last, context);
  return {start, end, is_range && (start == 0 || end == 0)};
}

}  // namespace vorlane
