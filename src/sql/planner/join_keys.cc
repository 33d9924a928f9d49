#include "sql/planner/join_keys.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "sql/eval/eval_batch.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/equalities.h"
#include "sql/planner/replace_columns.h"
#include "sql/planner/safe_condition.h"
#include "sql/tree/expr_traits.h"

namespace vorlane {
namespace {

// Among the rows that are equal in other columns, more look-ups may take longer than to test all of them.
constexpr size_t kFewAlternatives = 4;

struct Equality {
  const Expr &left, &right;
  Collation collation;

  bool has_columns() const { return left.as<InputRefExpr>() && right.as<InputRefExpr>(); }
};

std::optional<Equality> find_equality(const Expr& condition, const JoinStep& step) {
  const BinaryExpr* equality = as_equality(condition);
  if (equality == nullptr) return std::nullopt;
  const Side first = side_of(*equality->left, step), second = side_of(*equality->right, step);
  if (first == Side::Neither || second == Side::Neither || first == second) return std::nullopt;
  const Collation collation = equality->collation.value_or(Collation::Binary);
  if (first == Side::Left) return Equality{*equality->left, *equality->right, collation};
  return Equality{*equality->right, *equality->left, collation};
}

// To the last look-up.
void add_key(const Equality& equality, const JoinStep& step, JoinKeys& keys) {
  const auto number = static_cast<uint32_t>(keys.left.size());
  keys.left.push_back(equality.left);
  keys.right.push_back(counted_from(step.first_column, equality.right));
  keys.look_ups.back().push_back({number, number, equality.collation});
}

// One look-up, by the equalities that are wanted.
template <class IsWanted>
JoinKeys find_equalities(const JoinStep& step, IsWanted is_wanted) {
  JoinKeys keys;
  for (const JoinCondition* condition : step.conditions) {
    const auto equality = find_equality(condition->expr, step);
    if (!equality || !is_wanted(*equality)) {
      keys.rest.push_back(condition);
      continue;
    }
    keys.look_ups.resize(1);
    add_key(*equality, step, keys);
  }
  return keys;
}

// TRUE or NULL.
Expr are_all_true(std::vector<Expr> conditions) {
  const Expr yes = LiteralExpr{Value::boolean(true)};
  return conditions.empty() ? yes : guard(conjoin(std::move(conditions)), yes);
}

// What conditions say of each side alone, as an equality: rows for which that is true are partners of all
// such rows on the other side. Nothing: they say nothing of that kind.
std::optional<std::pair<Expr, Expr>> find_sides(std::span<const Expr* const> conditions,
                                                const JoinStep& step) {
  std::vector<Expr> left, right;
  for (const Expr* condition : conditions)
    if (const Side side = side_of(*condition, step); side != Side::Neither)
      (side == Side::Left ? left : right).push_back(*condition);
  if (left.empty() && right.empty()) return std::nullopt;
  return std::pair(are_all_true(std::move(left)), are_all_true(std::move(right)));
}

// A look-up for each part of an OR. Nothing when one of them would find all rows, or none has an equality.
std::optional<JoinKeys> find_alternatives(const Expr& condition, const JoinStep& step) {
  JoinKeys keys{.rest = step.conditions};
  bool has_equality = false;
  for (const Expr* part : split_disjuncts(condition)) {
    keys.look_ups.emplace_back();
    const std::vector<const Expr*> conjuncts = split_conjuncts(*part);
    for (const Expr* conjunct : conjuncts)
      if (const auto equality = find_equality(*conjunct, step)) add_key(*equality, step, keys);
    has_equality |= !keys.look_ups.back().empty();
    if (!keys.look_ups.back().empty()) continue;
    const auto sides = find_sides(conjuncts, step);
    if (!sides) return std::nullopt;
    add_key({sides->first, sides->second, Collation::Binary}, step, keys);
  }
  if (!has_equality) return std::nullopt;
  return keys;
}

// Lets each look-up ask for these as well.
void add_to_each(const JoinKeys& keys, JoinKeys& alternatives) {
  for (const JoinKey& key : keys.look_ups.front()) {
    const auto number = static_cast<uint32_t>(alternatives.left.size());
    alternatives.left.push_back(keys.left[key.left]);
    alternatives.right.push_back(keys.right[key.right]);
    for (std::vector<JoinKey>& look_up : alternatives.look_ups)
      look_up.push_back({number, number, key.collation});
  }
}

}  // namespace

Side side_of(const Expr& expr, const JoinStep& step) {
  bool reads_left = false, reads_right = false;
  const bool reads_more = any_expr(expr, [&](const Expr& node) {
    const auto* column = node.as<InputRefExpr>();
    if (column == nullptr) return varies_by_call(node);
    (step.adds(column->index) ? reads_right : reads_left) = true;
    return column->index >= kFirstInputSlot;
  });
  if (reads_more || reads_left == reads_right) return Side::Neither;
  return reads_left ? Side::Left : Side::Right;
}

JoinKeys JoinKeys::find_columns(const JoinStep& step) {
  return find_equalities(step, [](const Equality& equality) { return equality.has_columns(); });
}

JoinKeys JoinKeys::find(const JoinStep& step) {
  if (step.id != nullptr) {
    JoinKeys keys = *find_alternatives(step.id->expr, step);
    if (keys.look_ups.size() == 1) std::erase(keys.rest, step.id);
    return keys;
  }
  JoinKeys keys = find_equalities(step, [](const Equality&) { return true; });
  for (const JoinCondition* condition : step.conditions) {
    auto alternatives =
        is_disjunction(condition->expr) ? find_alternatives(condition->expr, step) : std::nullopt;
    if (!alternatives || (!keys.look_ups.empty() && alternatives->look_ups.size() > kFewAlternatives))
      continue;
    if (!keys.look_ups.empty()) add_to_each(keys, *alternatives);
    return *std::move(alternatives);
  }
  return keys;
}

BatchProducer JoinKeys::values_of(const ColumnRows& right_rows, const RowEvaluator& evaluate) const {
  return [this, &right_rows, &evaluate](const BatchSink& sink) {
    BatchProjection keys(right, evaluate);
    right_rows.hand_to([&](Batch& batch) { return keys.pass(batch, sink); });
  };
}

}  // namespace vorlane
