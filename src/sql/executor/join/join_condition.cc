#include "sql/executor/join/join_condition.h"

#include "sql/eval/bind_names.h"

namespace vorlane {
namespace {

const InputRefExpr* column_of(const Expr& expr, size_t width) {
  const auto* column = expr.as<InputRefExpr>();
  return column != nullptr && column->index < width ? column : nullptr;
}

std::optional<JoinKey> key_of(const Expr& expr, uint32_t left_width, size_t width) {
  const auto* comparison = expr.as<BinaryExpr>();
  if (comparison == nullptr || comparison->op != BinOp::Eq) return std::nullopt;
  const InputRefExpr* a = column_of(*comparison->left, width);
  const InputRefExpr* b = column_of(*comparison->right, width);
  if (a == nullptr || b == nullptr || (a->index < left_width) == (b->index < left_width)) return std::nullopt;
  const bool left_first = a->index < left_width;
  if (!left_first) std::swap(a, b);
  return JoinKey{a->index, b->index - left_width, left_first,
                 comparison->collation.value_or(Collation::Binary)};
}

}  // namespace

JoinCondition::JoinCondition(const std::optional<Expr>& on, const ColumnScope& joined, uint32_t left_width)
    : expr(on) {
  if (!expr) return;
  bind_names(*expr, joined);
  std::vector<const Expr*> conjuncts = {&*expr};
  while (!conjuncts.empty()) {
    const Expr& next = *conjuncts.back();
    conjuncts.pop_back();
    const auto* both = next.as<BinaryExpr>();
    if (both != nullptr && both->op == BinOp::And) {
      conjuncts.push_back(&*both->right);
      conjuncts.push_back(&*both->left);
    } else if (const auto key = key_of(next, left_width, joined.size())) {
      keys.push_back(*key);
    } else {
      only_keys = false;
    }
  }
}

}  // namespace vorlane
