#include "sql/planner/missing_partners.h"

#include <algorithm>
#include <optional>

#include "sql/eval/comparison.h"
#include "sql/planner/equalities.h"
#include "sql/planner/null_rejection.h"

namespace vorlane {
namespace {

// Whether no partner has NULL there: the table allows none, or the join finds no row with it.
bool has_value_in_partners(const JoinDraft& draft, uint32_t column) {
  const KnownColumn& known = draft.known[column];
  if (known.table != nullptr && !known.table->may_be_null(known.position)) return true;
  const auto asks_for_value = [&](const JoinCondition& on) {
    return on.is_safe && rejects_nulls(on.expr, [&](uint32_t read) { return read == column; });
  };
  return std::ranges::any_of(draft.plan.sources[draft.source_of[column]].on, asks_for_value);
}

// The source of which a row of NULLs alone meets the condition. Nothing: others do, too.
std::optional<uint32_t> find_missing_source(const JoinDraft& draft, const JoinCondition& condition) {
  const auto* test = condition.expr.as<IsNullExpr>();
  if (test == nullptr || !test->operand->as<InputRefExpr>() || condition.columns.empty()) return std::nullopt;
  if (!has_value_in_partners(draft, condition.columns.front())) return std::nullopt;
  return condition.sources.front();
}

// Whether the rows that the join makes of a row and its partners can be dropped there, and it is written with
// their source on its right.
bool may_drop_partners(const JoinDraft& draft, uint32_t join) {
  return join > 0 && draft.type_of(join) == JoinType::Left && draft.are_safe(join, draft.count()) &&
         draft.passes_down(draft.count() - 1, join);
}

// Whether `<` has the order in which the least and the greatest value are found.
bool has_ends(ValueTag type) noexcept {
  return type == ValueTag::Text || is_number(type) || (is_temporal(type) && type != ValueTag::Interval);
}

bool compares_by_ends(const JoinDraft& draft, const JoinCondition& condition) {
  const auto* comparison = condition.expr.as<BinaryExpr>();
  if (comparison == nullptr || !is_comparison(comparison->op) || condition.sources.size() != 2) return false;
  const auto *left = comparison->left->as<InputRefExpr>(), *right = comparison->right->as<InputRefExpr>();
  return left != nullptr && right != nullptr && has_ends(draft.known[left->index].type()) &&
         draft.known[left->index].type() == draft.known[right->index].type() &&
         resolve_comparison_collation(*left, *right, {}) == Collation::Binary;
}

}  // namespace

void find_missing_partners(JoinDraft& draft, const std::vector<JoinCondition>& where) {
  for (const JoinCondition& condition : where) {
    const auto join = find_missing_source(draft, condition);
    if (!join || !may_drop_partners(draft, *join)) continue;
    draft.plan.sources[*join].drops_partners = true;
    // Beside equalities, only one condition may say which rows of the source are partners.
    const auto asks_for_more = [&](const JoinCondition& on) {
      return as_equality(on.expr) == nullptr && std::ranges::binary_search(on.sources, *join);
    };
    std::vector<JoinCondition>& on = draft.plan.sources[*join].on;
    const auto only = std::ranges::find_if(on, asks_for_more);
    if (only != on.end() && std::none_of(only + 1, on.end(), asks_for_more))
      only->ends_tell = compares_by_ends(draft, *only);
  }
}

}  // namespace vorlane
