#include "sql/tree/expr_traits.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/ascii.h"
#include "base/utf8.h"
#include "sql/tree/functions.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"
#include "sql_json_path/parser.h"

namespace vorlane {
namespace {

Reads listed_reads(std::string_view name) noexcept {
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

// A path that is computed, or that is none, may depend on anything.
bool may_need_time_zone(const Expr& path) {
  check_stack();
  if (const auto* collate = path.as<CollateExpr>()) return may_need_time_zone(*collate->operand);
  if (const auto* cast = path.as<CastExpr>(); cast != nullptr && cast->data_type.tag == ValueTag::Text)
    return may_need_time_zone(*cast->operand);
  const Text* text = text_literal(path);
  if (text == nullptr) return true;
  const auto parsed = parse_json_path(*text);
  return !parsed || depends_on_time_zone(*parsed);
}

bool call_reads(const FunctionCall& call, Reads least) {
  const std::vector<Expr>& args = call.args;
  const Reads reads = listed_reads(call.name);
  switch (reads) {
    case Reads::ClockForNow:
      if (args.empty() || is_text_now(args.front())) return least <= Reads::Clock;
      return least <= reads && !args.front().as<LiteralExpr>();
    case Reads::ClockForOneArgument:
      return least <= Reads::Clock && args.size() == 1;
    case Reads::SessionZoneByPath:
      return least <= Reads::SessionZone && (args.size() < 2 || may_need_time_zone(args[1]));
    default:
      return least <= reads;
  }
}

// `@@` also searches texts, where no path is involved.
bool reads_session_zone(const BinaryExpr& expr) {
  switch (expr.op) {
    case BinOp::JsonPathExistsTz:
    case BinOp::JsonPathMatchTz:
      return true;
    case BinOp::JsonPathExists:
      return may_need_time_zone(*expr.right);
    case BinOp::JsonPathMatch:
      return may_be(*expr.left, {ValueTag::Json, ValueTag::Jsonb}) && may_be(*expr.right, {ValueTag::Text}) &&
             may_need_time_zone(*expr.right);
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
      if (is_volatile(expr)) return "non-deterministic functions";
      return std::nullopt;
    }
    default:
      return std::nullopt;
  }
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

bool node_reads(const Expr& node, Reads least) {
  if (const auto* function = node.as<FunctionExpr>()) return call_reads(*function->call, least);
  const auto* operation = node.as<BinaryExpr>();
  return operation != nullptr && least <= Reads::SessionZone && reads_session_zone(*operation);
}

bool is_volatile(const Expr& node) { return node_reads(node, Reads::ZoneRules); }
bool varies_by_call(const Expr& node) { return node_reads(node, Reads::AnewEachCall); }

const Expr* find_reader(const Expr& expr, Reads least) {
  const Expr* found = nullptr;
  any_expr(expr, [&](const Expr& node) {
    if (node_reads(node, least)) found = &node;
    return found != nullptr;
  });
  return found;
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
      return is_comparison(op) || op == BinOp::And || op == BinOp::Or || op == BinOp::JsonContains ||
             op == BinOp::JsonPathMatch;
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
    case ExprKind::AllOf:
      return true;
    default:
      return false;
  }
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
  const Expr* const reader = find_reader(expr, Reads::SessionZone);
  if (reader == nullptr) return std::nullopt;
  if (is_volatile(*reader))
    return fmt::format("volatile function {}() not allowed in {}",
                       reader->as<FunctionExpr>()->call->name.view(), context);
  return fmt::format("session-time-zone-dependent JSON path evaluation not allowed in {}", context);
}

std::optional<std::string> check_partial_predicate(const Expr& expr) {
  std::optional<std::string_view> found;
  any_expr(expr, [&](const Expr& node) {
    found = refused_in_partial_predicate(node);
    return found.has_value();
  });
  if (!found && find_reader(expr, Reads::SessionZone))
    found = "session-time-zone-dependent JSON path evaluation";
  if (!found) return std::nullopt;
  return fmt::format("partial index predicate cannot contain {}", *found);
}

bool expr_is_constant(const Expr& expr) {
  return !any_expr(expr,
                   [](const Expr& node) { return needs_row(node) || node_reads(node, Reads::ClockForNow); });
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
      return any_child(expr.as<FunctionExpr>()->call->args, expr_contains_window_function);
    default:
      return any_child(expr, expr_contains_window_function);
  }
}

}  // namespace vorlane
