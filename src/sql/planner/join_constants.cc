#include "sql/planner/join_constants.h"

#include <algorithm>
#include <utility>

#include "sql/eval/stands_still.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/equalities.h"
#include "sql/planner/move_conditions.h"
#include "sql/planner/replace_columns.h"
#include "sql/planner/row_order.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

// What a column equals in all rows of its source, by the conditions on that. Null: these do not say.
const BinaryExpr* find_constant(const JoinDraft& draft, uint32_t column) {
  if (!equals_only_itself(draft.known[column], draft.scope.collation_of(column))) return nullptr;
  const auto is_column = [&](const Expr& side) {
    const auto* read = side.as<InputRefExpr>();
    return read != nullptr && read->index == column;
  };
  const auto is_constant = [&](const Expr& side) {
    return stands_still(side, draft.supplied) && !any_expr(side, is_name) && is_bytewise(side);
  };
  for (const Expr& filter : draft.filters[draft.source_of[column]])
    if (const BinaryExpr* test = as_equality(filter))
      if ((is_column(*test->left) && is_constant(*test->right)) ||
          (is_column(*test->right) && is_constant(*test->left)))
        return test;
  return nullptr;
}

// What the test compares the column with, if that has the column's type. A parameter may have another one in
// another run.
const Expr* find_value(JoinDraft& draft, uint32_t column, const BinaryExpr& test) {
  const Expr& constant = test.left->as<InputRefExpr>() ? *test.right : *test.left;
  auto type = static_type(constant);
  if (!type) {
    type = type_in_run(constant, draft.context);
    draft.plan.typed_constants.push_back({constant, type->tag});
  }
  return type->tag == draft.known[column].type() ? &constant : nullptr;
}

// Whether the conditions leave the column one value at most. A DATE equals several texts, as '2024-01-01' and
// '2024-1-1'.
bool has_one_value(JoinDraft& draft, uint32_t column) {
  const BinaryExpr* const test = find_constant(draft, column);
  return test != nullptr &&
         (draft.known[column].type() != ValueTag::Text || find_value(draft, column, *test) != nullptr);
}

bool try_pass_on(JoinDraft& draft, const JoinPlan::Link& link) {
  const JoinPlan::Source& to = draft.plan.sources[link.to];
  const auto* key = link.key.as<InputRefExpr>();
  const uint32_t column = to.first_column + link.column;
  if (key == nullptr || !to.has_id(column)) return false;
  const uint32_t known = draft.plan.sources[link.from].first_column + key->index;
  const BinaryExpr* const test = find_constant(draft, known);
  if (test == nullptr || draft.known[known].type() != draft.known[column].type() ||
      find_constant(draft, column) != nullptr)
    return false;
  Expr same = *test;
  replace_columns(same, [&](const InputRefExpr& ref) { return InputRefExpr{column, ref.collation}; });
  draft.filters[link.to].push_back(std::move(same));
  return true;
}

// The same by a link from a column that has one value.
bool is_led_to_by_one_value(JoinDraft& draft, uint32_t column) {
  return std::ranges::any_of(draft.plan.links, [&](const JoinPlan::Link& link) {
    const auto* key = link.key.as<InputRefExpr>();
    if (key == nullptr || draft.plan.sources[link.to].first_column + link.column != column) return false;
    const uint32_t from = draft.plan.sources[link.from].first_column + key->index;
    return equals_only_itself(draft.known[column], draft.scope.collation_of(column)) &&
           draft.known[column].type() == draft.known[from].type() && has_one_value(draft, from);
  });
}

// The constant that a column equals in each joined row. Null: no source says so, or it is a text, which would
// lose its collation.
const Expr* find_value_in_joins(JoinDraft& draft, uint32_t column) {
  if (draft.known[column].type() == ValueTag::Text) return nullptr;
  for (uint32_t source = 0; source < draft.count(); ++source) {
    const auto same = draft.plan.find_column_in(source, column);
    const BinaryExpr* const test = same ? find_constant(draft, *same) : nullptr;
    if (test != nullptr && draft.reaches(source, draft.count() - 1)) return find_value(draft, *same, *test);
  }
  return nullptr;
}

// Moves down what a condition on several sources says of one, if that has the values of the others.
void pass_on(JoinDraft& draft, JoinCondition condition, uint32_t source) {
  bool has_all = true;
  replace_columns(condition.expr, [&](const InputRefExpr& column) -> Expr {
    if (const auto own = draft.plan.find_column_in(source, column.index))
      return InputRefExpr{*own, column.collation};
    const Expr* const value = find_value_in_joins(draft, column.index);
    has_all &= value != nullptr;
    return value != nullptr ? *value : Expr(column);
  });
  condition.sources = {source};
  if (has_all && !draft.is_lateral(source)) move_down(draft, condition, draft.count() - 1);
}

// Whether the conditions of the two sources say the same as a link between them.
bool tells_nothing(const JoinDraft& draft, const JoinPlan::Link& link) {
  const auto* key = link.key.as<InputRefExpr>();
  return key != nullptr &&
         find_constant(draft, draft.plan.sources[link.from].first_column + key->index) != nullptr &&
         find_constant(draft, draft.plan.sources[link.to].first_column + link.column) != nullptr;
}

}  // namespace

void pass_constants_on(JoinDraft& draft) {
  std::vector<const JoinPlan::Link*> waiting;
  for (const JoinPlan::Link& link : draft.plan.links) waiting.push_back(&link);
  while (!waiting.empty()) {
    const JoinPlan::Link& link = *waiting.back();
    waiting.pop_back();
    if (!try_pass_on(draft, link)) continue;
    for (const JoinPlan::Link& next : draft.plan.links)
      if (next.from == link.to) waiting.push_back(&next);
  }
}

void pass_conditions_on(JoinDraft& draft) {
  if (!draft.passes_down(draft.count() - 1, 0)) return;
  for (const JoinPlan::Source& join : draft.plan.sources)
    for (const JoinCondition& condition : join.on) {
      if (!is_inner(join.type) || !condition.is_safe || as_equality(condition.expr) != nullptr) continue;
      for (const uint32_t source : condition.sources) pass_on(draft, condition, source);
    }
}

void drop_needless_links(JoinDraft& draft) {
  std::erase_if(draft.plan.links, [&](const JoinPlan::Link& link) { return tells_nothing(draft, link); });
}

ValueTag type_in_run(const Expr& constant, const StatementContext& context) {
  const auto value = constant_value(constant, context);
  return value ? value->tag() : ValueTag::Null;
}

bool is_same_in_all_rows(JoinDraft& draft, uint32_t column) {
  const JoinPlan::Source& source = draft.plan.sources[draft.source_of[column]];
  const auto is_tested = [&](ColumnPosition part) {
    return find_constant(draft, source.first_column + part) != nullptr;
  };
  const auto is_known = [&](ColumnPosition part) { return has_one_value(draft, source.first_column + part); };
  return draft.reaches(draft.source_of[column], draft.count() - 1) &&
         (has_one_value(draft, column) || is_led_to_by_one_value(draft, column) ||
          (source.table != nullptr && std::ranges::all_of(source.table->primary_key, is_tested) &&
           std::ranges::all_of(source.table->primary_key, is_known)));
}

}  // namespace vorlane
