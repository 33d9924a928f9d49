#include "sql/executor/join/computed_keys.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "sql/planner/column_condition.h"
#include "sql/planner/replace_columns.h"
#include "sql/tree/expr_traits.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// With fewer rows on one side it takes no longer to try all pairs.
constexpr size_t kFewRows = 3;

// Expressions that must be equal, each over the rows of its own side.
struct Equalities {
  std::vector<Expr> left, right;
  std::vector<JoinKey> keys;
};

// Whether a row's columns from `begin` to before `end` are all that the value depends on.
bool reads_only(const Expr& expr, size_t begin, size_t end) {
  bool reads_one = false;
  const bool reads_other = any_expr(expr, [&](const Expr& node) {
    const auto* column = node.as<InputRefExpr>();
    reads_one |= column != nullptr;
    return column != nullptr && (column->index < begin || column->index >= end);
  });
  return reads_one && !reads_other && !find_volatile_call(expr);
}

Equalities find_equalities(const Expr& condition, uint32_t left_width, size_t width) {
  Equalities found;
  for (const Expr* conjunct : split_conjuncts(condition)) {
    const auto* equality = conjunct->as<BinaryExpr>();
    if (equality == nullptr || equality->op != BinOp::Eq) continue;
    const bool left_first = reads_only(*equality->left, 0, left_width);
    const Expr& left = left_first ? *equality->left : *equality->right;
    const Expr& right = left_first ? *equality->right : *equality->left;
    if (!reads_only(left, 0, left_width) || !reads_only(right, left_width, width)) continue;

    const auto place = static_cast<uint32_t>(found.keys.size());
    found.keys.push_back({place, place, left_first, equality->collation.value_or(Collation::Binary)});
    found.left.push_back(left);
    replace_columns(found.right.emplace_back(right), [&](const InputRefExpr& column) {
      return InputRefExpr{column.index - left_width, column.collation};
    });
  }
  return found;
}

// Wherever the condition is true, one of these holds. None when it tells nothing of the kind.
std::vector<Equalities> find_alternatives(const Expr& on, uint32_t left_width, size_t width) {
  if (Equalities all = find_equalities(on, left_width, width); !all.keys.empty()) return {std::move(all)};
  for (const Expr* conjunct : split_conjuncts(on)) {
    std::vector<Equalities> alternatives;
    for (const Expr* part : split_disjuncts(*conjunct))
      alternatives.push_back(find_equalities(*part, left_width, width));
    if (std::ranges::none_of(alternatives, [](const Equalities& part) { return part.keys.empty(); }))
      return alternatives;
  }
  return {};
}

// Nothing when a key fails: testing the pairs reports that, if it comes so far.
std::optional<PackedRows> compute_keys(const std::vector<Expr>& keys, const PackedRows& rows,
                                       const RowEvaluator& evaluate) {
  PackedRows computed(keys.size());
  CancelTicker ticker(evaluate.cancel());
  try {
    for (size_t row = 0; row < rows.size(); ++row) {
      ticker.tick();
      PackedRows::NewRow values = computed.add();
      for (const Expr& key : keys) values.push_back(evaluate(key, rows[row]));
    }
  } catch (const SqlError&) {
    return std::nullopt;
  }
  return computed;
}

}  // namespace

std::optional<ComputedKeys> ComputedKeys::make(const Expr& on, const PackedRows& left,
                                               const PackedRows& right, const RowEvaluator& evaluate) {
  if (std::min(left.size(), right.size()) < kFewRows) return std::nullopt;
  ComputedKeys made;
  for (Equalities& equal :
       find_alternatives(on, static_cast<uint32_t>(left.width()), left.width() + right.width())) {
    auto left_keys = compute_keys(equal.left, left, evaluate),
         right_keys = compute_keys(equal.right, right, evaluate);
    if (!left_keys || !right_keys) return std::nullopt;
    Lookup& lookup = made.lookups_.emplace_back(
        Lookup{*std::move(left_keys), *std::move(right_keys), std::move(equal.keys)});
    if (lookup.keys.size() == 1)
      lookup.integers = IntegerIndex::make(lookup.left, lookup.right, lookup.keys[0], evaluate.cancel());
    if (!lookup.integers) lookup.any.emplace(lookup.right, lookup.keys, evaluate.cancel());
  }
  if (made.lookups_.empty()) return std::nullopt;
  return made;
}

std::span<const uint32_t> ComputedKeys::find(size_t left_row) {
  if (lookups_.size() == 1) return lookups_.front().find(left_row);
  found_.clear();
  for (Lookup& lookup : lookups_) {
    both_.clear();
    std::ranges::set_union(found_, lookup.find(left_row), std::back_inserter(both_));
    found_.swap(both_);
  }
  return found_;
}

}  // namespace vorlane
