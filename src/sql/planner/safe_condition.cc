#include "sql/planner/safe_condition.h"

#include <algorithm>
#include <initializer_list>
#include <ranges>
#include <string_view>
#include <utility>
#include <vector>

#include "sql/datetime/fields.h"
#include "sql/eval/bind_names.h"
#include "sql/eval/eval.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/equalities.h"
#include "sql/planner/fold_constants.h"
#include "sql/planner/indexed_search.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

using Columns = std::span<const KnownColumn>;

const Value* literal_of(ValueTag type, const Expr& expr) {
  const auto* literal = expr.as<LiteralExpr>();
  return literal != nullptr && literal->value.tag() == type ? &literal->value : nullptr;
}

// A function that fails for no arguments of these types.
struct SafeCall {
  std::string_view name;
  std::initializer_list<ValueTag> arguments;
  ValueTag result;        // ValueTag::Null: one of several
  bool of_field = false;  // the first argument is a constant that names a field of dates
};

constexpr SafeCall kSafeCalls[] = {
    {"ABS", {ValueTag::Real}, ValueTag::Real},
    {"CURRENT_DATE", {}, ValueTag::Date},
    {"CURRENT_TIMESTAMP", {}, ValueTag::Timestamp},
    {"DATE", {ValueTag::Date}, ValueTag::Date},
    {"DATE", {ValueTag::Timestamp}, ValueTag::Date},
    {"DATE_PART", {ValueTag::Text, ValueTag::Date}, ValueTag::Null, true},
    {"DATE_PART", {ValueTag::Text, ValueTag::Timestamp}, ValueTag::Null, true},
    {"EXTRACT", {ValueTag::Text, ValueTag::Date}, ValueTag::Null, true},
    {"EXTRACT", {ValueTag::Text, ValueTag::Timestamp}, ValueTag::Null, true},
    {"INSTR", {ValueTag::Text, ValueTag::Text}, ValueTag::Integer},
    {"LENGTH", {ValueTag::Text}, ValueTag::Integer},
    {"LOWER", {ValueTag::Text}, ValueTag::Text},
    {"LTRIM", {ValueTag::Text}, ValueTag::Text},
    {"NOW", {}, ValueTag::Timestamp},
    {"REPLACE", {ValueTag::Text, ValueTag::Text, ValueTag::Text}, ValueTag::Text},
    {"ROUND", {ValueTag::Real}, ValueTag::Real},
    {"ROUND", {ValueTag::Real, ValueTag::Integer}, ValueTag::Real},
    {"RTRIM", {ValueTag::Text}, ValueTag::Text},
    {"SUBSTR", {ValueTag::Text, ValueTag::Integer}, ValueTag::Text},
    {"SUBSTR", {ValueTag::Text, ValueTag::Integer, ValueTag::Integer}, ValueTag::Text},
    {"SUBSTRING", {ValueTag::Text, ValueTag::Integer}, ValueTag::Text},
    {"SUBSTRING", {ValueTag::Text, ValueTag::Integer, ValueTag::Integer}, ValueTag::Text},
    {"TIME", {ValueTag::Timestamp}, ValueTag::Time},
    {"TRIM", {ValueTag::Text}, ValueTag::Text},
    {"UPPER", {ValueTag::Text}, ValueTag::Text},
};

bool names_field(const Expr& expr) {
  const Value* name = literal_of(ValueTag::Text, expr);
  return name != nullptr && find_time_field(name->as_text());
}

// Whether each value of the type has a text.
bool has_text(ValueTag type) noexcept {
  return is_number(type) || is_temporal(type) || type == ValueTag::Text || type == ValueTag::Boolean;
}

// Whether each value of one type can be cast to the other. Not every DATE is a TIMESTAMP.
bool is_safe_cast(ValueTag from, ValueTag to) noexcept {
  if (to == ValueTag::Text) return has_text(from);
  if (is_number(to)) return is_number(from) || from == ValueTag::Boolean;
  return (from == to && has_text(from)) || (from == ValueTag::Timestamp && to == ValueTag::Date);
}

bool is_positive(const Expr& number) {
  const auto* literal = number.as<LiteralExpr>();
  return literal != nullptr && compare_numbers(literal->value, Value::integer(0)) > 0;
}

// The type of what an operator gives; nothing if it may fail for operands of these types. REALs become
// infinite where INTEGERs are too large.
std::optional<ValueTag> type_of_operation(const BinaryExpr& operation, ValueTag left, ValueTag right) {
  if (operation.op == BinOp::JsonGet || operation.op == BinOp::JsonGetText) {
    if (left != ValueTag::Jsonb) return std::nullopt;
    return operation.op == BinOp::JsonGet ? ValueTag::Jsonb : ValueTag::Text;
  }
  if (operation.op > BinOp::Mod || !is_number(left) || !is_number(right)) return std::nullopt;
  const bool divides = operation.op == BinOp::Div || operation.op == BinOp::Mod;
  const bool is_whole = left == ValueTag::Integer && right == ValueTag::Integer;
  if (divides ? !is_positive(*operation.right) : is_whole) return std::nullopt;
  return is_whole ? ValueTag::Integer : ValueTag::Real;
}

}  // namespace

std::optional<ValueTag> find_safe_type(const Expr& expr, Columns columns) {
  check_stack();
  const auto type_of = [&](const Expr& operand) { return find_safe_type(operand, columns); };
  const auto as_text = [&] {
    const bool may_fail = any_child(
        expr, [&](const Expr& operand) { return !has_text(type_of(operand).value_or(ValueTag::Null)); });
    return may_fail ? std::nullopt : std::optional(ValueTag::Text);
  };
  switch (expr.kind()) {
    case ExprKind::Column:
    case ExprKind::QualifiedColumn:
    case ExprKind::Parameter:
      return ValueTag::Null;
    case ExprKind::BoundColumn:
      return expr.as<BoundColumnExpr>()->value.tag();
    case ExprKind::Literal:
      return expr.as<LiteralExpr>()->value.tag();
    case ExprKind::InputRef: {
      const uint32_t index = expr.as<InputRefExpr>()->index;
      if (index >= kFirstInputSlot) return std::nullopt;
      return index < columns.size() ? columns[index].type() : ValueTag::Null;
    }
    case ExprKind::Case:
    case ExprKind::Collate:
    case ExprKind::Coalesce: {
      std::optional<ValueTag> common;
      const bool may_fail = any_child(expr, [&](const Expr& operand) {
        const auto type = type_of(operand);
        common = common && common != type ? ValueTag::Null : type;
        return !type;
      });
      if (may_fail) return std::nullopt;
      return expr.as<CaseExpr>() ? ValueTag::Null : common;
    }
    case ExprKind::Binary: {
      const auto& binary = *expr.as<BinaryExpr>();
      if (binary.op == BinOp::Concat) return as_text();
      if (gives_boolean(expr)) break;
      const auto left = type_of(*binary.left), right = type_of(*binary.right);
      return left && right ? type_of_operation(binary, *left, *right) : std::nullopt;
    }
    case ExprKind::Unary: {
      const auto& unary = *expr.as<UnaryExpr>();
      if (unary.op == UnOp::Not) break;
      const auto type = type_of(*unary.operand);
      return type == ValueTag::Real || is_positive(*unary.operand) ? type : std::nullopt;
    }
    case ExprKind::Cast: {
      const auto& cast = *expr.as<CastExpr>();
      const auto from = type_of(*cast.operand);
      return from && is_safe_cast(*from, cast.data_type.tag) ? std::optional(cast.data_type.tag)
                                                             : std::nullopt;
    }
    case ExprKind::Function: {
      const FunctionCall& call = *expr.as<FunctionExpr>()->call;
      const auto has_name = [&](const SafeCall& safe) { return safe.name == call.name.view(); };
      if (call.distinct || call.filter) return std::nullopt;
      if (std::ranges::none_of(kSafeCalls, has_name)) return std::nullopt;
      std::vector<std::optional<ValueTag>> arguments;
      for (const Expr& argument : call.args) arguments.push_back(type_of(argument));
      for (const SafeCall& safe : kSafeCalls)
        if (has_name(safe) && std::ranges::equal(safe.arguments, arguments) &&
            (!safe.of_field || names_field(call.args.front())))
          return safe.result;
      return std::nullopt;
    }
    default:
      break;
  }
  return gives_boolean(expr) && is_safe_condition(expr, columns) ? std::optional(ValueTag::Boolean)
                                                                 : std::nullopt;
}

namespace {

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
  return array != nullptr && find_safe_type(**array, columns) == ValueTag::Array &&
         is_comparison(comparison.op) && is_operand(*comparison.left, columns);
}

// Beside what compares numbers and short texts.
bool takes_long(const Expr& node) {
  const auto* binary = node.as<BinaryExpr>();
  return binary != nullptr ? binary->op >= BinOp::Concat : node.as<FunctionExpr>() || node.as<CastExpr>();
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
    case ExprKind::AllOf:
      return expr.as<AllOfExpr>()->is_attempt || !any_child(expr, unsafe);
    case ExprKind::Literal:
    case ExprKind::InputRef:
      return is_truth_value(expr, columns);
    case ExprKind::Coalesce:
      return is_truth_value(expr, columns) && !any_child(expr, unsafe);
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

std::optional<Expr> find_part(const Expr& condition, const std::function<bool(const Expr&)>& counts) {
  check_stack();
  const auto* joined = condition.as<BinaryExpr>();
  if (joined == nullptr || (joined->op != BinOp::And && joined->op != BinOp::Or))
    return counts(condition) ? std::optional(condition) : std::nullopt;
  auto left = find_part(*joined->left, counts), right = find_part(*joined->right, counts);
  if (left && right)
    return BinaryExpr{boxed(*std::move(left)), joined->op, boxed(*std::move(right)), joined->collation};
  if (joined->op == BinOp::Or) return std::nullopt;
  return left ? std::move(left) : std::move(right);
}

std::optional<Expr> find_safe_part(const Expr& condition, Columns columns) {
  return find_part(condition, [&](const Expr& part) { return is_safe_condition(part, columns); });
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
  return guard(std::move(condition), LiteralExpr{Value::boolean(true)});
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

Expr all_of(std::vector<Expr> conditions) {
  for (Expr& condition : conditions) condition = conjoin({std::move(condition)});
  return conditions.size() == 1 ? std::move(conditions.front()) : AllOfExpr{std::move(conditions)};
}

Expr guard(Expr first, Expr second) {
  CaseExpr guarded;
  guarded.branches.push_back({std::move(first), std::move(second)});
  return guarded;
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
  std::vector<Expr> compared, computed, rest;
  for (const Expr* part : split_conjuncts(condition)) {
    std::optional<Expr> safe_part = find_safe_part(*part, columns);
    if (safe_part != *part) rest.push_back(with_safe_parts_first(*part, columns));
    if (!safe_part || (answered != nullptr && *safe_part == *answered)) continue;
    (any_expr(*safe_part, takes_long) ? computed : compared).push_back(*std::move(safe_part));
  }
  std::optional<Expr> guarded;
  const auto put_first = [&](Expr part) {
    guarded = guarded ? guard(std::move(part), *std::move(guarded)) : std::move(part);
  };
  if (!rest.empty()) put_first(all_of(std::move(rest)));
  std::ranges::stable_partition(computed, [](const Expr& part) { return !has_search(part); });
  for (Expr& part : computed | std::views::reverse) put_first(std::move(part));
  if (!compared.empty()) put_first(conjoin(std::move(compared)));
  return guarded ? *std::move(guarded) : LiteralExpr{Value::boolean(true)};
}

Expr with_safe_parts_first(Expr condition, Columns columns, const StatementContext& context) {
  if (!is_safe_condition(condition, columns)) fold_lasting_constants(condition, context);
  return with_safe_parts_first(std::move(condition), columns);
}

}  // namespace vorlane
