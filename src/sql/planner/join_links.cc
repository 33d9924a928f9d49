#include "sql/planner/join_links.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <utility>
#include <vector>

#include "sql/eval/comparison.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/equalities.h"
#include "sql/planner/move_conditions.h"
#include "sql/planner/replace_columns.h"
#include "sql/planner/row_order.h"
#include "sql/planner/table_columns.h"
#include "sql/planner/tree_keys.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

void write_equalities(JoinDraft& draft, uint32_t join) {
  const auto is_never_null = [&](const Expr& side) {
    const auto* column = side.as<InputRefExpr>();
    if (column == nullptr) return false;
    const auto& known = draft.known[column->index];
    return known.table != nullptr && !known.table->may_be_null(known.position) &&
           (known.source == join || draft.reaches(known.source, join - 1));
  };
  for (JoinCondition& condition : draft.plan.sources[join].on)
    if (condition.is_safe) condition.expr = with_equalities(std::move(condition.expr), is_never_null);
}

// Whether it says that two columns are equal of which equal values are the same.
bool equates_values(const JoinDraft& draft, const JoinCondition& condition) {
  const BinaryExpr* equality = as_equality(condition.expr);
  return equality != nullptr && equality->left->as<InputRefExpr>() && equality->right->as<InputRefExpr>() &&
         condition.columns.size() == 2 &&
         draft.known[condition.columns.front()].type() == draft.known[condition.columns.back()].type() &&
         std::ranges::all_of(condition.columns, [&](uint32_t column) {
           return equals_only_itself(draft.known[column], draft.scope.collation_of(column));
         });
}

void find_same_columns(JoinDraft& draft) {
  for (const JoinPlan::Source& source : draft.plan.sources)
    for (const JoinCondition& condition : source.on)
      if (is_inner(source.type) && equates_values(draft, condition))
        draft.plan.same_columns.emplace_back(condition.columns.front(), condition.columns.back());
}

// What must equal a reference is one, too: where p.id = m.project AND m.project = t.project, p.id =
// t.project. So a row that names no parent can go before it meets others like it, whichever comes first.
// What a LEFT JOIN says is not true of all rows, and beside one the others keep their places.
void add_implied_keys(JoinDraft& draft) {
  const uint32_t last = draft.count() - 1;
  if (last < 2 || !draft.are_safe(1, draft.count()) || !draft.passes_down(last, 0)) return;
  const bool is_transitive = draft.has_only_inner_joins();
  std::vector<std::pair<uint32_t, uint32_t>> equal;
  for (JoinPlan::Source& source : draft.plan.sources)
    for (JoinCondition& condition : source.on)
      if (is_inner(source.type) && equates_values(draft, condition)) {
        condition.is_transitive = is_transitive;
        equal.emplace_back(condition.columns.front(), condition.columns.back());
        equal.emplace_back(condition.columns.back(), condition.columns.front());
      }
  const auto is_id = [&](uint32_t column) {
    return draft.plan.sources[draft.source_of[column]].has_id(column);
  };
  const auto name = [&](uint32_t column) { return InputRefExpr{column, draft.scope.collation_of(column)}; };
  for (size_t i = 0; i < equal.size(); ++i)
    for (size_t j = 0; j < equal.size(); ++j) {
      const auto [key, reference] = equal[i];
      const auto [same, sibling] = equal[j];
      if (same != reference || !is_id(key) || is_id(reference) || is_id(sibling) ||
          draft.source_of[key] == draft.source_of[sibling] ||
          std::ranges::count(equal, std::pair(key, sibling)) > 0)
        continue;
      equal.emplace_back(key, sibling);
      JoinCondition implied{binary(name(key), BinOp::Eq, name(sibling)), {}, {}, true, is_transitive};
      draft.find_sources(implied, draft.scope);
      move_down(draft, implied, last);
    }
}

// Looks in one condition of a join for what leads from one of its two sources to the other.
class LinkSearch {
 public:
  LinkSearch(const JoinDraft& draft, uint32_t join, const JoinCondition& condition)
      : draft_(draft), join_(join), condition_(condition) {}

  // Whether it can lead anywhere at all.
  bool may_lead() const {
    return condition_.sources.size() == 2 && !draft_.is_lateral(join_) && !expr_has_subquery(condition_.expr);
  }

  // By an equality that is true wherever this part of a condition is.
  std::optional<JoinPlan::Link> find_link_in(const Expr& part, uint32_t to) const {
    for (const BinaryExpr* equality : find_equalities(part))
      for (const auto& [side, key] :
           {std::pair(&equality->left, &equality->right), std::pair(&equality->right, &equality->left)})
        if (auto link = find_link(**side, **key, to)) return link;
    return std::nullopt;
  }

  // What an order says of one of its two sources.
  std::vector<JoinPlan::Bound> find_bounds(uint32_t to) const {
    std::vector<JoinPlan::Bound> bounds;
    if (draft_.plan.sources[to].table == nullptr || !may_lead()) return bounds;
    const auto add = [&](const Expr& side, const Expr& key, BinOp op) {
      auto link = find_link(side, key, to);
      if (link && has_column(*link)) bounds.push_back({*std::move(link), op});
    };
    for (const auto& [low, high] : find_orders(condition_.expr)) {
      add(low, high, BinOp::LtEq);
      add(high, low, BinOp::GtEq);
    }
    return bounds;
  }

  // Whether it leads to a column of the source itself.
  bool has_column(const JoinPlan::Link& link) const {
    return link.column < draft_.plan.sources[link.to].columns.size();
  }

 private:
  std::optional<JoinPlan::Link> find_link(const Expr& side, const Expr& key, uint32_t to) const {
    const uint32_t from = condition_.sources[condition_.sources.front() == to ? 1 : 0];
    if (!draft_.reads(side, to) || draft_.reads(side, from) || draft_.reads(key, to)) return std::nullopt;
    // Where an outer join puts NULLs in the place of a row, an expression may make any key of them.
    const bool has_all_keys = key.as<InputRefExpr>() || from == join_ || draft_.reaches(from, join_ - 1);
    if (draft_.is_lateral(to) || draft_.is_lateral(from) || !narrows(to) || !has_all_keys ||
        any_expr(key, varies_by_call))
      return std::nullopt;
    const JoinPlan::Source& source = draft_.plan.sources[to];
    JoinPlan::Link link{.to = to,
                        .column = ColumnScope::kMissing,
                        .side = counted_from(source.first_column, side),
                        .from = from,
                        .key = counted_from(draft_.plan.sources[from].first_column, key),
                        .is_transitive = condition_.is_transitive};
    const bool is_plain = effective_collation(side, {}) == Collation::Binary && is_bytewise(key);
    if (const auto* column = link.side.as<InputRefExpr>(); column != nullptr && is_plain)
      link.column = column->index;
    if (source.table != nullptr) link.side = with_column_names(std::move(link.side), *source.table);
    if (!has_column(link) && (source.table == nullptr || !find_computed(side, key, link)))
      return std::nullopt;
    return link;
  }

  // Finds what an index computes, or a text under another collation than its column's.
  bool find_computed(const Expr& side, const Expr& key, JoinPlan::Link& link) const {
    const TreeKeys& keys = TreeKeys::of(*draft_.plan.sources[link.to].table);
    auto column = keys.find(link.side, draft_.supplied);
    if (column && keys.column(*column).data_type.tag == ValueTag::Text) {
      const Collation collation = resolve_comparison_collation(side, key, {});
      column = keys.with_collation(*column, collation);
      link.side = CollateExpr{boxed(std::move(link.side)), collation};
    }
    // What may fail is worked out for no row that need not meet the condition.
    const bool never_fails = condition_.is_safe && !condition_.is_attempt;
    if (!column || keys.is_of_table(*column) || !(never_fails || keys.have_worked_out(link.side)))
      return false;
    link.column = *column;
    return true;
  }

  // Whether rows of a source without a partner in the join make neither a result nor an error.
  bool narrows(uint32_t source) const {
    const JoinType type = draft_.type_of(join_);
    if (source == join_) return passes_left_rows(type);
    return passes_right_rows(type) && draft_.reaches(source, join_ - 1) && draft_.are_safe(source, join_);
  }

  const JoinDraft& draft_;
  const uint32_t join_;
  const JoinCondition& condition_;
};

// Each part of an OR must lead to rows of the same source: ON m.id = f.sender OR m.id = f.receiver.
void add_links(JoinDraft& draft, uint32_t join, const JoinCondition& condition) {
  const LinkSearch search(draft, join, condition);
  if (!search.may_lead()) return;
  const std::vector<const Expr*> parts = split_disjuncts(condition.expr);
  for (const uint32_t to : condition.sources) {
    JoinPlan::EitherLink links;
    for (const Expr* part : parts)
      if (auto link = search.find_link_in(*part, to)) links.push_back(*std::move(link));
    if (links.size() < parts.size()) continue;
    if (links.size() == 1 && search.has_column(links.front()))
      draft.plan.links.push_back(std::move(links.front()));
    else if (draft.plan.sources[to].table != nullptr)
      draft.plan.either_links.push_back(std::move(links));
  }
}

// ON x.sent >= m.sent AND x.sent < m.sent + 7 tells the first and the last row of x that is of use.
void add_bounds(JoinDraft& draft, uint32_t join) {
  for (uint32_t to = 0; to <= join; ++to)
    for (const JoinCondition& condition : draft.plan.sources[join].on)
      std::ranges::move(LinkSearch(draft, join, condition).find_bounds(to),
                        std::back_inserter(draft.plan.bounds));
}

}  // namespace

void add_links(JoinDraft& draft) {
  for (uint32_t join = 1; join < draft.count(); ++join) write_equalities(draft, join);
  add_implied_keys(draft);
  find_same_columns(draft);
  for (uint32_t join = 1; join < draft.count(); ++join) {
    for (const JoinCondition& condition : draft.plan.sources[join].on) add_links(draft, join, condition);
    add_bounds(draft, join);
  }
}

}  // namespace vorlane
