#include "sql/planner/expression_key.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "sql/eval/bind_names.h"
#include "sql/eval/comparison.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/key_bounds.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"

namespace vorlane {
namespace {

// The type of all values of an expression; NULL stands for the unknown one.
ValueTag type_of_key(const Expr& key) {
  check_stack();
  if (const auto* collate = key.as<CollateExpr>()) return type_of_key(*collate->operand);
  if (const auto* cast = key.as<CastExpr>()) {
    const ValueTag type = cast->data_type.tag;
    return type == ValueTag::Integer || type == ValueTag::Real || type == ValueTag::Text ? type
                                                                                         : ValueTag::Null;
  }
  const bool gives_text = key.kind() == ExprKind::Function && static_type(key) == DataType(ValueTag::Text);
  return gives_text ? ValueTag::Text : ValueTag::Null;
}

constexpr bool is_commutative(BinOp op) noexcept {
  return op == BinOp::Add || op == BinOp::Mul || op == BinOp::And || op == BinOp::Or;
}

// Whether two expressions over a row of the table are the same but for the ways in which they name its
// columns and for the order of operands that may be exchanged.
class SameShape {
 public:
  SameShape(const ColumnScope& scope, SuppliedRows supplied) : scope_(scope), supplied_(supplied) {}

  bool operator()(const Expr& a, const Expr& b) const {
    check_stack();
    const uint32_t column = named_position(a, scope_, supplied_);
    if (column < scope_.size()) return column == named_position(b, scope_, supplied_);
    if (a.kind() != b.kind()) return false;
    if (const auto* binary = a.as<BinaryExpr>()) return same(*binary, *b.as<BinaryExpr>());
    if (const auto* unary = a.as<UnaryExpr>())
      return unary->op == b.as<UnaryExpr>()->op && (*this)(*unary->operand, *b.as<UnaryExpr>()->operand);
    if (const auto* cast = a.as<CastExpr>())
      return cast->data_type == b.as<CastExpr>()->data_type &&
             (*this)(*cast->operand, *b.as<CastExpr>()->operand);
    if (const auto* collate = a.as<CollateExpr>())
      return collate->collation == b.as<CollateExpr>()->collation &&
             (*this)(*collate->operand, *b.as<CollateExpr>()->operand);
    if (const auto* function = a.as<FunctionExpr>())
      return same(*function->call, *b.as<FunctionExpr>()->call);
    return a == b;
  }

 private:
  bool same(const BinaryExpr& a, const BinaryExpr& b) const {
    if (a.op != b.op) return false;
    if ((*this)(*a.left, *b.left) && (*this)(*a.right, *b.right)) return true;
    return is_commutative(a.op) && (*this)(*a.left, *b.right) && (*this)(*a.right, *b.left);
  }
  bool same(const FunctionCall& a, const FunctionCall& b) const {
    return a.name == b.name && std::ranges::equal(a.args, b.args, *this);
  }

  const ColumnScope& scope_;
  const SuppliedRows supplied_;
};

bool is_plain_constant(const Expr& expr) {
  return expr.as<LiteralExpr>() != nullptr || expr.as<ParameterExpr>() != nullptr ||
         expr.as<BoundColumnExpr>() != nullptr;
}

}  // namespace

std::optional<Value> find_expression_key(const Expr& key, std::span<const Expr* const> conjuncts,
                                         const TableSchema& table, const StatementContext& context) {
  const ValueTag type = type_of_key(key);
  if (type == ValueTag::Null) return std::nullopt;
  const ColumnScope& scope = table_scope(table);
  // An expression whose values do not compare bytewise, or are numbers, must be the very same.
  const bool strict = type != ValueTag::Text || explicit_collation(key);
  const SameShape same_shape(scope, SuppliedRows::of(context));

  for (const Expr* conjunct : conjuncts) {
    const auto* comparison = conjunct->as<BinaryExpr>();
    if (comparison == nullptr || comparison->op != BinOp::Eq) continue;
    const bool constant_first = is_plain_constant(*comparison->left);
    const Expr& constant = constant_first ? *comparison->left : *comparison->right;
    const Expr& matched = constant_first ? *comparison->right : *comparison->left;
    if (!is_plain_constant(constant)) continue;

    const bool must_be_identical = strict || explicit_collation(matched);
    if (must_be_identical ? matched != key : !same_shape(matched, key)) continue;
    const auto value = constant_value(constant, context);
    if (!value) continue;
    if (value->tag() == ValueTag::Text &&
        resolve_comparison_collation(*comparison->left, *comparison->right, scope) != Collation::Binary)
      continue;
    if (const auto bound = find_key_bound({.data_type = type}, BinOp::Eq, *value)) return bound->value;
  }
  return std::nullopt;
}

}  // namespace vorlane
