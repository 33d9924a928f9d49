#include "sql/tree/expr_traits.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/ascii.h"
#include "base/utf8.h"
#include "sql/tree/functions.h"
#include "sql/tree/walk.h"
#include "sql_json_path/parser.h"

namespace vorlane {
namespace {

Reads what_it_reads(std::string_view name) noexcept {
  for (const FunctionKind kind : {FunctionKind::Scalar, FunctionKind::ForeignScalar})
    if (const FunctionTraits* const function = find_function(name, kind)) return function->reads;
  return Reads::Nothing;
}

const Text* text_literal(const Expr& expr) {
  const auto* literal = expr.as<LiteralExpr>();
  return literal != nullptr && literal->value.tag() == ValueTag::Text ? &literal->value.as_text() : nullptr;
}

bool is_text_now(const Expr& expr) {
  const Text* moment = text_literal(expr);
  return moment != nullptr && equals_ignore_case(trim_white_space(*moment), "now");
}

bool may_be(const Expr& expr, std::initializer_list<ValueTag> tags) {
  const auto type = static_type(expr);
  return !type || std::ranges::find(tags, type->tag) != tags.end();
}

// `@@` also searches texts, where no path is involved.
bool operator_uses_session_time_zone(const BinaryExpr& expr) {
  switch (expr.op) {
    case BinOp::JsonPathExistsTz:
    case BinOp::JsonPathMatchTz:
      return true;
    case BinOp::JsonPathExists:
      return jsonpath_arg_depends_on_time_zone(&*expr.right);
    case BinOp::JsonPathMatch:
      return may_be(*expr.left, {ValueTag::Json, ValueTag::Jsonb}) && may_be(*expr.right, {ValueTag::Text}) &&
             jsonpath_arg_depends_on_time_zone(&*expr.right);
    default:
      return false;
  }
}

// The names that SQL knows as aggregates, ours or not.
bool has_aggregate_name(std::string_view name) noexcept {
  name = name.substr(name.rfind('.') + 1);
  return find_function(name, FunctionKind::Aggregate) != nullptr ||
         find_function(name, FunctionKind::ForeignAggregate) != nullptr;
}

std::optional<std::string_view> refused_in_partial_predicate(const Expr& expr) {
  if (is_subquery(expr)) return "subqueries";
  switch (expr.kind()) {
    case ExprKind::QualifiedColumn:
      return "cross-table references";
    case ExprKind::CountStar:
      return "aggregates";
    case ExprKind::Parameter:
      return "bound parameters";
    case ExprKind::WindowFunction:
      return "window functions";
    case ExprKind::Function: {
      const FunctionCall& call = *expr.as<FunctionExpr>()->call;
      if (is_aggregate_function(call.name, call.args.size())) return "aggregates";
      if (is_volatile_call(call.name, call.args)) return "non-deterministic functions";
      return std::nullopt;
    }
    default:
      return std::nullopt;
  }
}

// A text that is not known yet may turn out to be 'now'.
bool may_read_clock(const Expr& expr) {
  const auto* function = expr.as<FunctionExpr>();
  if (function == nullptr) return false;
  const FunctionCall& call = *function->call;
  const bool reads_text = what_it_reads(call.name) == Reads::ClockForNow;
  return reads_text && (call.args.empty() || call.args[0].kind() != ExprKind::Literal);
}

// Whether each call may give something else, even for the same row.
bool changes_with_call(const Expr& expr) {
  const auto* function = expr.as<FunctionExpr>();
  return function != nullptr && what_it_reads(function->call->name) == Reads::AnewEachCall;
}

}  // namespace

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

bool is_aggregate_function(std::string_view name, size_t argument_count) noexcept {
  return has_function(name, FunctionKind::Aggregate, argument_count);
}

bool expr_contains_aggregate(const Expr& expr) {
  if (expr.kind() == ExprKind::CountStar) return true;
  if (expr.kind() == ExprKind::WindowFunction) return false;
  const auto* function = expr.as<FunctionExpr>();
  if (function != nullptr && is_aggregate_function(function->call->name, function->call->args.size()))
    return true;
  return any_child(expr, expr_contains_aggregate);
}

bool expr_contains_aggregate_or_window(const Expr& expr) {
  return expr.kind() == ExprKind::WindowFunction || expr_contains_aggregate(expr) ||
         any_child(expr, expr_contains_aggregate_or_window);
}

bool is_subquery(const Expr& expr) {
  switch (expr.kind()) {
    case ExprKind::InSubquery:
    case ExprKind::Exists:
    case ExprKind::ScalarSubquery:
      return true;
    case ExprKind::Quantified:
      return std::holds_alternative<Box<SelectStmt>>(expr.as<QuantifiedExpr>()->right);
    default:
      return false;
  }
}

bool expr_has_subquery(const Expr& expr) { return any_expr(expr, is_subquery); }

bool is_outer_value(const Expr& expr) noexcept {
  const auto* parameter = expr.as<ParameterExpr>();
  return parameter != nullptr && parameter->collation.has_value();
}

bool expr_has_parameter(const Expr& expr) {
  return any_expr(expr, [](const Expr& node) { return node.kind() == ExprKind::Parameter; });
}

bool is_volatile_call(std::string_view name, std::span<const Expr> args) {
  switch (what_it_reads(name)) {
    case Reads::Nothing:
    case Reads::SessionZone:
    case Reads::SessionZoneByPath:
      return false;
    case Reads::ClockForOneArgument:
      return args.size() == 1;
    case Reads::ClockForNow:
      return args.empty() || is_text_now(args.front());
    case Reads::ZoneRules:
    case Reads::Clock:
    case Reads::AnewEachCall:
      break;
  }
  return true;
}

std::optional<Text> find_volatile_call(const Expr& expr) {
  std::optional<Text> found;
  any_expr(expr, [&](const Expr& node) {
    const auto* function = node.as<FunctionExpr>();
    if (function == nullptr || !is_volatile_call(function->call->name, function->call->args)) return false;
    found = function->call->name;
    return true;
  });
  return found;
}

bool function_uses_session_time_zone(std::string_view name, std::span<const Expr> args) {
  const Reads reads = what_it_reads(name);
  if (reads != Reads::SessionZoneByPath) return reads == Reads::SessionZone;
  return jsonpath_arg_depends_on_time_zone(args.size() < 2 ? nullptr : &args[1]);
}

// A path that is computed, or that is none, may depend on anything.
bool jsonpath_arg_depends_on_time_zone(const Expr* path) {
  while (path != nullptr) {
    const auto* collate = path->as<CollateExpr>();
    const auto* cast = path->as<CastExpr>();
    if (collate != nullptr)
      path = &*collate->operand;
    else if (cast != nullptr && cast->data_type.tag == ValueTag::Text)
      path = &*cast->operand;
    else
      break;
  }
  const Text* text = path != nullptr ? text_literal(*path) : nullptr;
  if (text == nullptr) return true;
  const auto parsed = parse_json_path(*text);
  return !parsed || depends_on_time_zone(*parsed);
}

std::optional<DataType> static_type(const Expr& expr) {
  if (const auto* literal = expr.as<LiteralExpr>()) return literal->value.data_type();
  if (const auto* bound = expr.as<BoundColumnExpr>()) return bound->value.data_type();
  if (const auto* cast = expr.as<CastExpr>()) return cast->data_type;
  check_stack();
  if (const auto* collate = expr.as<CollateExpr>()) return static_type(*collate->operand);
  if (const auto* function = expr.as<FunctionExpr>()) {
    const FunctionTraits* const traits = find_function(function->call->name, FunctionKind::Scalar);
    if (traits != nullptr && traits->result) return *traits->result;
  }
  return std::nullopt;
}

bool gives_boolean(const Expr& expr) {
  switch (expr.kind()) {
    case ExprKind::Binary: {
      const BinOp op = expr.as<BinaryExpr>()->op;
      return is_comparison(op) || op == BinOp::And || op == BinOp::Or;
    }
    case ExprKind::Unary:
      return expr.as<UnaryExpr>()->op == UnOp::Not;
    case ExprKind::IsNull:
    case ExprKind::IsNotNull:
    case ExprKind::IsDistinctFrom:
    case ExprKind::Between:
    case ExprKind::InList:
    case ExprKind::InSet:
    case ExprKind::InSubquery:
    case ExprKind::Exists:
    case ExprKind::Like:
    case ExprKind::Quantified:
      return true;
    default:
      return false;
  }
}

std::optional<Instability> find_instability(const Expr& expr) {
  std::optional<Instability> found;
  any_expr(expr, [&](const Expr& node) {
    if (const auto* function = node.as<FunctionExpr>()) {
      const FunctionCall& call = *function->call;
      if (is_volatile_call(call.name, call.args))
        found = Instability{call.name};
      else if (function_uses_session_time_zone(call.name, call.args))
        found = Instability{};
    } else if (const auto* operation = node.as<BinaryExpr>()) {
      if (operator_uses_session_time_zone(*operation)) found = Instability{};
    }
    return found.has_value();
  });
  return found;
}

// Only what computes is looked into, so `SUM(a) IS NULL` passes: it fails when it is evaluated.
std::optional<std::string> check_aggregates_and_windows(const Expr& expr, std::string_view context) {
  const auto* function = expr.as<FunctionExpr>();
  if (expr.kind() == ExprKind::WindowFunction)
    return fmt::format("window functions are not allowed in {}", context);
  if (expr.kind() == ExprKind::CountStar || (function != nullptr && has_aggregate_name(function->call->name)))
    return fmt::format("aggregate functions are not allowed in {}", context);

  std::optional<std::string> found;
  switch (expr.kind()) {
    case ExprKind::Binary:
    case ExprKind::Unary:
    case ExprKind::Cast:
    case ExprKind::Case:
    case ExprKind::Coalesce:
    case ExprKind::Function:
      any_child(expr, [&](const Expr& child) {
        found = check_aggregates_and_windows(child, context);
        return found.has_value();
      });
      break;
    default:
      break;
  }
  return found;
}

std::optional<std::string> check_volatile_and_time_zone(const Expr& expr, std::string_view context) {
  const auto instability = find_instability(expr);
  if (!instability) return std::nullopt;
  if (instability->volatile_function)
    return fmt::format("volatile function {}() not allowed in {}", instability->volatile_function->view(),
                       context);
  return fmt::format("session-time-zone-dependent JSON path evaluation not allowed in {}", context);
}

std::optional<std::string> check_partial_predicate(const Expr& expr) {
  std::optional<std::string_view> found;
  any_expr(expr, [&](const Expr& node) {
    found = refused_in_partial_predicate(node);
    return found.has_value();
  });
  if (!found) {
    const auto instability = find_instability(expr);
    if (!instability) return std::nullopt;
    found = instability->volatile_function ? "non-deterministic functions"
                                           : "session-time-zone-dependent JSON path evaluation";
  }
  return fmt::format("partial index predicate cannot contain {}", *found);
}

bool expr_may_read_clock(const Expr& expr) { return any_expr(expr, may_read_clock); }

bool expr_is_constant(const Expr& expr) {
  return !any_expr(expr, needs_row) && !expr_may_read_clock(expr) && !find_instability(expr);
}

bool expr_changes_with_call(const Expr& expr) { return any_expr(expr, changes_with_call); }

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
      return any_child(expr.as<FunctionExpr>()->call->args, expr_contains_window_function);
    default:
      return any_child(expr, expr_contains_window_function);
  }
}

}  // namespace vorlane
