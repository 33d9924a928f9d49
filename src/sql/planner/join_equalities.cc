#include "sql/planner/join_equalities.h"

#include <algorithm>

#include "sql/eval/comparison.h"
#include "sql/value/check_stack.h"

namespace vorlane {
namespace {

// Whether two equalities say the same. Which operand comes first may decide how texts compare.
bool are_same(const BinaryExpr& one, const BinaryExpr& other) {
  return one == other || (*one.left == *other.right && *one.right == *other.left &&
                          resolve_comparison_collation(*one.left, *one.right, {}) ==
                              resolve_comparison_collation(*other.left, *other.right, {}));
}

}  // namespace

const BinaryExpr* as_equality(const JoinCondition& condition) {
  const auto* binary = condition.expr.as<BinaryExpr>();
  return binary != nullptr && binary->op == BinOp::Eq ? binary : nullptr;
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

}  // namespace vorlane
