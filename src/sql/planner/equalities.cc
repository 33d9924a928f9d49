#include "sql/planner/equalities.h"

#include <algorithm>
#include <utility>

#include "sql/eval/comparison.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"

namespace vorlane {
namespace {

// Each takes a look-up of its own.
constexpr size_t kMostMembers = 100;

bool reads_row(const Expr& expr) {
  return any_expr(expr, [](const Expr& node) {
    return is_name(node) || node.as<InputRefExpr>() || is_outer_value(node);
  });
}

Expr equals_one_of(const InListExpr& list) {
  Expr any = binary(*list.operand, BinOp::Eq, list.list.front());
  for (size_t i = 1; i < list.list.size(); ++i)
    any = binary(std::move(any), BinOp::Or, binary(*list.operand, BinOp::Eq, list.list[i]));
  return any;
}

}  // namespace

const BinaryExpr* as_equality(const Expr& condition) {
  const auto* binary = condition.as<BinaryExpr>();
  return binary != nullptr && binary->op == BinOp::Eq ? binary : nullptr;
}

bool are_same(const BinaryExpr& one, const BinaryExpr& other, const ColumnScope& scope) {
  return one == other || (*one.left == *other.right && *one.right == *other.left &&
                          resolve_comparison_collation(*one.left, *one.right, scope) ==
                              resolve_comparison_collation(*other.left, *other.right, scope));
}

std::vector<const BinaryExpr*> find_equalities(const Expr& condition) {
  const auto* binary = condition.as<BinaryExpr>();
  if (binary == nullptr) return {};
  if (binary->op == BinOp::Eq) return {binary};
  if (binary->op != BinOp::And && binary->op != BinOp::Or) return {};
  check_stack();
  auto found = find_equalities(*binary->left);
  const auto others = find_equalities(*binary->right);
  if (binary->op == BinOp::And)
    found.insert(found.end(), others.begin(), others.end());
  else
    std::erase_if(found, [&](const BinaryExpr* one) {
      return std::ranges::none_of(others, [&](const BinaryExpr* other) { return are_same(*one, *other); });
    });
  return found;
}

bool is_bytewise(const Expr& operand) {
  return effective_collation(operand, {}).value_or(Collation::Binary) == Collation::Binary;
}

std::optional<EqualSides> find_equal_sides(const Expr& condition) {
  if (const BinaryExpr* equality = as_equality(condition))
    return EqualSides{*equality->left, *equality->right};
  if (const auto* distinct = condition.as<IsDistinctFromExpr>(); distinct && distinct->negated)
    return EqualSides{*distinct->left, *distinct->right, true};
  const auto* negation = condition.as<UnaryExpr>();
  const auto* differ = negation && negation->op == UnOp::Not ? negation->operand->as<BinaryExpr>() : nullptr;
  if (differ == nullptr || differ->op != BinOp::NotEq) return std::nullopt;
  return EqualSides{*differ->left, *differ->right};
}

Expr with_equalities(Expr condition, const std::function<bool(const Expr&)>& is_never_null) {
  check_stack();
  if (auto* const joined = condition.as<BinaryExpr>()) {
    if (joined->op != BinOp::And && joined->op != BinOp::Or) return condition;
    joined->left = make_box<Expr>(with_equalities(std::move(*joined->left), is_never_null));
    joined->right = make_box<Expr>(with_equalities(std::move(*joined->right), is_never_null));
  } else if (const auto* list = condition.as<InListExpr>()) {
    if (!list->negated && list->list.size() <= kMostMembers && std::ranges::any_of(list->list, reads_row))
      return equals_one_of(*list);
  } else if (const auto sides = find_equal_sides(condition)) {
    const auto& [left, right, counts_null] = *sides;
    Expr equal = binary(left, BinOp::Eq, right);
    if (!counts_null || is_never_null(left) || is_never_null(right)) return equal;
    return binary(std::move(equal), BinOp::Or,
                  binary(IsNullExpr{boxed(left)}, BinOp::And, IsNullExpr{boxed(right)}));
  }
  return condition;
}

}  // namespace vorlane
