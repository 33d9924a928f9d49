#include "sql/executor/join/join_condition.h"

#include <utility>

#include "sql/planner/column_condition.h"
#include "sql/planner/safe_condition.h"

namespace vorlane {
namespace {

const InputRefExpr* column_of(const Expr& expr, size_t width) {
  const auto* column = expr.as<InputRefExpr>();
  return column != nullptr && column->index < width ? column : nullptr;
}

std::optional<JoinKey> key_of(const Expr& expr, size_t left_width, size_t width) {
  const auto* comparison = expr.as<BinaryExpr>();
  if (comparison == nullptr || comparison->op != BinOp::Eq) return std::nullopt;
  const InputRefExpr* a = column_of(*comparison->left, width);
  const InputRefExpr* b = column_of(*comparison->right, width);
  if (a == nullptr || b == nullptr || (a->index < left_width) == (b->index < left_width)) return std::nullopt;
  const bool left_first = a->index < left_width;
  if (!left_first) std::swap(a, b);
  return JoinKey{a->index, static_cast<uint32_t>(b->index - left_width), left_first,
                 comparison->collation.value_or(Collation::Binary)};
}

}  // namespace

JoinCondition::JoinCondition(std::optional<Expr> on, size_t left_width, size_t right_width) {
  if (!on) return;
  std::vector<Expr> others;
  const std::vector<const Expr*> conjuncts = split_conjuncts(*on);
  for (const Expr* conjunct : conjuncts) {
    if (const auto key = key_of(*conjunct, left_width, left_width + right_width))
      keys.push_back(*key);
    else
      others.push_back(*conjunct);
  }
  if (others.size() == conjuncts.size())
    rest = std::move(on);
  else if (!others.empty())
    rest = conjoin(std::move(others));
}

}  // namespace vorlane
