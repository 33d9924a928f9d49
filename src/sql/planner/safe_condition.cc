#include "sql/planner/safe_condition.h"

#include <algorithm>
#include <initializer_list>
#include <ranges>
#include <string_view>
#include <utility>
#include <vector>

#include "sql/eval/bind_names.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/fold_constants.h"
#include "sql/planner/indexed_search.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"

namespace vorlane {
namespace {

using Columns = std::span<const KnownColumn>;

struct SafeCall {
  std::string_view name;
  std::initializer_list<ValueTag> arguments;  // it never fails for these types
  ValueTag result;
};

// ABS fails for the least INTEGER, STRFTIME for infinity, and whatever expects a date for most texts. REPLACE
// may make a text for which there is no memory.
constexpr SafeCall kSafeCalls[] = {
    {"ABS", {ValueTag::Real}, ValueTag::Real},
    {"DATE", {ValueTag::Date}, ValueTag::Date},
    {"DATE", {ValueTag::Timestamp}, ValueTag::Date},
    {"INSTR", {ValueTag::Text, ValueTag::Text}, ValueTag::Integer},
    {"LENGTH", {ValueTag::Text}, ValueTag::Integer},
    {"LOWER", {ValueTag::Text}, ValueTag::Text},
    {"LTRIM", {ValueTag::Text}, ValueTag::Text},
    {"RTRIM", {ValueTag::Text}, ValueTag::Text},
    {"SUBSTR", {ValueTag::Text, ValueTag::Integer}, ValueTag::Text},
    {"SUBSTR", {ValueTag::Text, ValueTag::Integer, ValueTag::Integer}, ValueTag::Text},
    {"SUBSTRING", {ValueTag::Text, ValueTag::Integer}, ValueTag::Text},
    {"SUBSTRING", {ValueTag::Text, ValueTag::Integer, ValueTag::Integer}, ValueTag::Text},
    {"TRIM", {ValueTag::Text}, ValueTag::Text},
    {"UPPER", {ValueTag::Text}, ValueTag::Text},
};

const Value* literal_of(ValueTag type, const Expr& expr) {
  const auto* literal = expr.as<LiteralExpr>();
  return literal != nullptr && literal->value.tag() == type ? &literal->value : nullptr;
}

// Whether each value of the type has a text.
bool has_text(ValueTag type) noexcept {
  return is_number(type) || is_temporal(type) || type == ValueTag::Text || type == ValueTag::Boolean;
}

// What an operator gives for operands of these types, unless it may fail: two INTEGERs may be too large.
std::optional<ValueTag> type_of_operation(const BinaryExpr& operation, ValueTag left, ValueTag right) {
  if (operation.op == BinOp::Concat)
    return has_text(left) && has_text(right) ? std::optional(ValueTag::Text) : std::nullopt;
  if (operation.op == BinOp::JsonGet || operation.op == BinOp::JsonGetText) {
    const bool is_document = left == ValueTag::Jsonb || left == ValueTag::Json;
    const bool is_look_up =
        literal_of(ValueTag::Text, *operation.right) || literal_of(ValueTag::Integer, *operation.right);
    if (!is_document || !is_look_up) return std::nullopt;
    return operation.op == BinOp::JsonGet ? left : ValueTag::Text;
  }
  if (!is_number(left) || !is_number(right)) return std::nullopt;
  const bool is_whole = left == ValueTag::Integer && right == ValueTag::Integer;
  switch (operation.op) {
    case BinOp::Add:
    case BinOp::Sub:
    case BinOp::Mul:
      return is_whole ? std::nullopt : std::optional(ValueTag::Real);
    case BinOp::Div:
    case BinOp::Mod: {
      const Value* divisor = literal_of(ValueTag::Integer, *operation.right);
      if (divisor == nullptr || divisor->as_integer() <= 0) return std::nullopt;
      return left;
    }
    default:
      return std::nullopt;
  }
}

// The type of what an expression gives beside NULL, where it fails for no row; ValueTag::Null for any type.
std::optional<ValueTag> find_safe_type(const Expr& expr, Columns columns) {
  check_stack();
  std::vector<ValueTag> operands;
  const auto may_fail = [&](const Expr& operand) {
    const auto type = find_safe_type(operand, columns);
    operands.push_back(type.value_or(ValueTag::Null));
    return !type;
  };
  switch (expr.kind()) {
    case ExprKind::Column:
    case ExprKind::QualifiedColumn:
    case ExprKind::Parameter:
      return ValueTag::Null;
    case ExprKind::Literal:
      return expr.as<LiteralExpr>()->value.tag();
    case ExprKind::BoundColumn:
      return expr.as<BoundColumnExpr>()->value.tag();
    case ExprKind::InputRef: {
      const uint32_t index = expr.as<InputRefExpr>()->index;
      return index < columns.size() ? std::optional(columns[index].type()) : std::nullopt;
    }
    case ExprKind::Collate:
    case ExprKind::Coalesce:
      if (any_child(expr, may_fail)) return std::nullopt;
      return std::ranges::count(operands, operands.front()) == std::ssize(operands) ? operands.front()
                                                                                    : ValueTag::Null;
    case ExprKind::Binary:
      if (any_child(expr, may_fail)) return std::nullopt;
      return type_of_operation(*expr.as<BinaryExpr>(), operands[0], operands[1]);
    case ExprKind::Cast:
      if (expr.as<CastExpr>()->data_type != DataType(ValueTag::Text) || any_child(expr, may_fail) ||
          !has_text(operands[0]))
        return std::nullopt;
      return ValueTag::Text;
    case ExprKind::Function: {
      const FunctionCall& call = *expr.as<FunctionExpr>()->call;
      if (call.distinct || call.filter || any_child(expr, may_fail)) return std::nullopt;
      for (const SafeCall& safe : kSafeCalls)
        if (safe.name == call.name.view() && std::ranges::equal(safe.arguments, operands)) return safe.result;
      return std::nullopt;
    }
    default:
      return std::nullopt;
  }
}

bool is_operand(const Expr& expr, Columns columns) { return find_safe_type(expr, columns).has_value(); }

bool is_safe_like(const LikeExpr& like, Columns columns) {
  const Value* pattern = literal_of(ValueTag::Text, *like.pattern);
  const Value* escape = like.escape ? literal_of(ValueTag::Text, *like.escape) : nullptr;
  return (!like.escape || (escape != nullptr && escape->as_text().size() == 1)) && pattern != nullptr &&
         pattern->as_text().size() <= kShortPattern &&
         find_safe_type(*like.operand, columns) == ValueTag::Text;
}

// ANY and ALL fail over what is no array.
bool is_safe_quantified(const QuantifiedExpr& comparison, Columns columns) {
  const auto* array = std::get_if<Box<Expr>>(&comparison.right);
  return array != nullptr && literal_of(ValueTag::Array, **array) != nullptr &&
         is_comparison(comparison.op) && is_operand(*comparison.left, columns);
}

// The second condition for those rows for which the first one is true.
Expr guard(Expr first, Expr second) {
  CaseExpr guarded;
  guarded.branches.push_back({std::move(first), std::move(second)});
  return guarded;
}

// Whether it takes longer to test than what compares columns and constants.
bool takes_long(const Expr& condition) {
  return any_expr(condition, [](const Expr& node) {
    const auto* binary = node.as<BinaryExpr>();
    return is_search(node) || node.as<LikeExpr>() || node.as<FunctionExpr>() || node.as<CastExpr>() ||
           (binary != nullptr && binary->op == BinOp::Concat);
  });
}

bool is_truth_type(ValueTag type) noexcept { return type == ValueTag::Boolean || type == ValueTag::Integer; }

}  // namespace

bool is_safe_condition(const Expr& expr, Columns columns) {
  check_stack();
  const auto unsafe = [&](const Expr& child) { return !is_safe_condition(child, columns); };
  const auto complex = [&](const Expr& child) { return !is_operand(child, columns); };
  if (const auto* binary = expr.as<BinaryExpr>()) {
    if (binary->op == BinOp::And || binary->op == BinOp::Or) return !any_child(expr, unsafe);
    if (is_search(expr)) return is_safe_search(*binary, columns);
    return is_comparison(binary->op) && !any_child(expr, complex);
  }
  if (const auto* unary = expr.as<UnaryExpr>())
    return unary->op == UnOp::Not && is_safe_condition(*unary->operand, columns);
  switch (expr.kind()) {
    case ExprKind::IsNull:
    case ExprKind::IsNotNull:
    case ExprKind::IsDistinctFrom:
    case ExprKind::Between:
    case ExprKind::InList:
    case ExprKind::InSet:
      return !any_child(expr, complex);
    case ExprKind::Like:
      return is_safe_like(*expr.as<LikeExpr>(), columns);
    case ExprKind::Quantified:
      return is_safe_quantified(*expr.as<QuantifiedExpr>(), columns);
    case ExprKind::InputRef:
      return is_truth_value(expr, columns);
    case ExprKind::Coalesce:
      return is_truth_value(expr, columns) && !any_child(expr, [&](const Expr& child) {
               return !child.as<LiteralExpr>() && !is_safe_condition(child, columns);
             });
    default:
      return false;
  }
}

bool has_search(const Expr& condition) { return any_expr(condition, is_search); }

bool may_be_safe(const Expr& condition, Columns columns) {
  check_stack();
  const auto* binary = condition.as<BinaryExpr>();
  if (binary != nullptr && (binary->op == BinOp::And || binary->op == BinOp::Or))
    return may_be_safe(*binary->left, columns) && may_be_safe(*binary->right, columns);
  return is_safe_condition(condition, columns) || (is_search(condition) && !expr_has_subquery(condition));
}

std::optional<Expr> find_safe_part(const Expr& condition, Columns columns) {
  check_stack();
  const auto* joined = condition.as<BinaryExpr>();
  if (joined == nullptr || (joined->op != BinOp::And && joined->op != BinOp::Or))
    return (condition.as<LiteralExpr>() && is_truth_value(condition)) || is_safe_condition(condition, columns)
               ? std::optional(condition)
               : std::nullopt;
  auto left = find_safe_part(*joined->left, columns), right = find_safe_part(*joined->right, columns);
  if (left && right)
    return BinaryExpr{boxed(*std::move(left)), joined->op, boxed(*std::move(right)), joined->collation};
  if (joined->op == BinOp::Or) return std::nullopt;
  return left ? std::move(left) : std::move(right);
}

bool is_truth_value(const Expr& expr, Columns columns) {
  if (const auto* literal = expr.as<LiteralExpr>())
    return literal->value.is_null() || is_truth_type(literal->value.tag());
  if (const auto* column = expr.as<InputRefExpr>())
    return column->index < columns.size() && is_truth_type(columns[column->index].type());
  if (expr.as<CoalesceExpr>())
    return !any_child(expr, [&](const Expr& child) { return !is_truth_value(child, columns); });
  return gives_boolean(expr);
}

Expr as_truth_value(Expr condition, const ColumnScope& scope, Columns columns) {
  Expr bound = condition;
  bind_names(bound, scope);
  return is_truth_value(bound, columns) ? condition : as_truth_value(std::move(condition));
}

Expr as_truth_value(Expr condition) {
  if (is_truth_value(condition)) return condition;
  CaseExpr truth;
  truth.branches.push_back({std::move(condition), LiteralExpr{Value::boolean(true)}});
  return truth;
}

Expr conjoin(std::vector<Expr> conjuncts) {
  // AND refuses what is no truth value, and a lone condition must do the same.
  Expr joined = gives_boolean(conjuncts.front())
                    ? std::move(conjuncts.front())
                    : binary(LiteralExpr{Value::boolean(true)}, BinOp::And, std::move(conjuncts.front()));
  for (size_t i = 1; i < conjuncts.size(); ++i)
    joined = binary(std::move(joined), BinOp::And, std::move(conjuncts[i]));
  return joined;
}

void add_conditions(std::vector<Expr> conditions, std::optional<Expr>& where) {
  if (conditions.empty()) return;
  if (where) conditions.insert(conditions.begin(), as_truth_value(*std::move(where)));
  where = conjoin(std::move(conditions));
}

Expr with_safe_parts_first(Expr condition, Columns columns, const Expr* answered) {
  check_stack();
  auto* const joined = condition.as<BinaryExpr>();
  if (joined == nullptr || (joined->op != BinOp::And && joined->op != BinOp::Or)) return condition;
  if (joined->op == BinOp::Or) {
    joined->left = make_box<Expr>(with_safe_parts_first(std::move(*joined->left), columns));
    joined->right = make_box<Expr>(with_safe_parts_first(std::move(*joined->right), columns));
    return condition;
  }
  std::vector<Expr> compared, longer, rest;
  for (const Expr* part : split_conjuncts(condition)) {
    std::optional<Expr> safe_part = find_safe_part(*part, columns);
    if (safe_part != *part) rest.push_back(with_safe_parts_first(*part, columns));
    if (!safe_part || (answered != nullptr && *safe_part == *answered)) continue;
    (takes_long(*safe_part) ? longer : compared).push_back(*std::move(safe_part));
  }
  std::optional<Expr> guarded;
  const auto put_first = [&](Expr part) {
    guarded = guarded ? guard(std::move(part), *std::move(guarded)) : std::move(part);
  };
  if (!rest.empty()) put_first(conjoin(std::move(rest)));
  for (Expr& part : longer | std::views::reverse) put_first(std::move(part));
  if (!compared.empty()) put_first(conjoin(std::move(compared)));
  return guarded ? *std::move(guarded) : LiteralExpr{Value::boolean(true)};
}

Expr with_safe_parts_first(Expr condition, size_t columns, const StatementContext& context) {
  const std::vector<KnownColumn> unknown(columns);
  if (is_safe_condition(condition, unknown)) return condition;
  fold_lasting_constants(condition, context);
  return with_safe_parts_first(std::move(condition), unknown);
}

}  // namespace vorlane
