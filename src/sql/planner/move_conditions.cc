#include "sql/planner/move_conditions.h"

#include <algorithm>
#include <iterator>
#include <span>
#include <utility>

#include "base/ascii.h"
#include "sql/eval/bind_names.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/constant_values.h"
#include "sql/planner/equalities.h"
#include "sql/planner/join_conditions.h"
#include "sql/planner/missing_partners.h"
#include "sql/planner/null_rejection.h"
#include "sql/planner/replace_columns.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/table_columns.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

// Of a condition that never fails.
bool is_always_true(const Expr& condition) {
  const auto* literal = condition.as<LiteralExpr>();
  return literal != nullptr && is_true(literal->value);
}

JoinType without_unmatched_left_rows(JoinType type) noexcept {
  if (!keeps_unmatched_left_rows(type)) return type;
  return type == JoinType::Left ? JoinType::Inner : JoinType::Right;
}
JoinType without_unmatched_right_rows(JoinType type) noexcept {
  if (!keeps_unmatched_right_rows(type)) return type;
  return type == JoinType::Right ? JoinType::Inner : JoinType::Left;
}

// An OR can only be tested where all its tables are together. What is equal in each of its sides joins them
// by their keys before, and what each says of one table leaves out rows of that:
//
//   a.x = b.x AND a.y = c.y AND b.n = 1 OR a.x = b.x AND a.y = c.y AND b.n = 2 AND c.n = 2
void add_common_parts(const JoinDraft& draft, const Expr& condition, std::vector<JoinCondition>& parts) {
  if (!is_disjunction(condition)) return;
  const auto add = [&](Expr part) {
    draft.find_sources(parts.emplace_back(JoinCondition{.expr = std::move(part), .is_safe = true}),
                       draft.scope);
  };
  for (const BinaryExpr* equality : find_equalities(condition)) add(*equality);
  for (uint32_t source = 0; source < draft.count(); ++source) {
    const auto is_of_other = [&](const Expr& node) {
      return node.as<InputRefExpr>() && !draft.reads(node, source);
    };
    auto part = find_part(condition, [&](const Expr& expr) { return !any_expr(expr, is_of_other); });
    if (part && *part != condition && draft.reads(*part, source)) add(*std::move(part));
  }
}

// Whether a join may fail for each row that comes to it, though others are to leave that out.
bool fails_for_unwanted_rows(const JoinDraft& draft) {
  for (uint32_t join = 1; join < draft.count(); ++join)
    if (draft.is_lateral(join) ||
        (!is_inner(draft.type_of(join)) && !draft.plan.sources[join].has_safe_conditions()))
      return true;
  return false;
}

// A condition that may fail is tested behind the joins, and tried before them. Its part that cannot fail is
// tested there, too: keys and indexes know it.
std::vector<JoinCondition> find_early_parts(const JoinDraft& draft,
                                            const std::vector<JoinCondition>& conditions) {
  std::vector<JoinCondition> parts;
  const bool may_give_up = !fails_for_unwanted_rows(draft);
  const auto add = [&](Expr expr, bool is_attempt) {
    draft.find_sources(parts.emplace_back(JoinCondition{.expr = std::move(expr),
                                                        .is_safe = true,
                                                        .is_attempt = is_attempt,
                                                        .may_give_up = is_attempt && may_give_up}),
                       draft.scope);
  };
  const auto is_made = [&](uint32_t source) { return draft.plan.sources[source].kind == JoinItem::Made; };
  for (const JoinCondition& condition : conditions) {
    if (condition.is_safe && !condition.is_attempt) add_common_parts(draft, condition.expr, parts);
    if (condition.is_safe || !draft.knows(condition)) continue;
    if (auto part = find_safe_part(condition.expr, draft.known)) {
      add_common_parts(draft, *part, parts);
      add(*std::move(part), /*is_attempt=*/false);
    }
    // What is made hears of a search by itself (`note_search`). To try it on all rows takes long.
    const bool is_heard = has_search(condition.expr) && std::ranges::any_of(condition.sources, is_made);
    if (!is_heard && !any_expr(condition.expr, varies_by_call)) add(condition.expr, /*is_attempt=*/true);
  }
  return parts;
}

// Whether a condition that may fail drops the NULLs that stand for a missing row: it can be asked.
bool drops_missing_row(const JoinDraft& draft, const JoinCondition& condition) {
  if (condition.sources.size() != 1) return false;
  Expr of_nulls = condition.expr;
  replace_columns(of_nulls, [](const InputRefExpr&) { return LiteralExpr(); });
  if (expr_has_parameter(of_nulls) || !expr_is_constant(of_nulls)) return false;  // the plan may last longer
  const auto value = try_constant(of_nulls, draft.context);
  return value && !is_true(*value);
}

// Of the joins before `end`, whose rows pass the condition only where it is true.
void drop_unmatched_rows(JoinDraft& draft, const JoinCondition& condition, uint32_t end) {
  for (const uint32_t source : condition.sources) {
    const auto is_of_source = [&](uint32_t column) { return draft.source_of[column] == source; };
    const bool drops = condition.is_attempt
                           ? drops_missing_row(draft, condition)
                           : condition.is_safe && rejects_nulls(condition.expr, is_of_source);
    if (source >= end || !drops) continue;
    for (uint32_t join = std::max(source, 1U); join < end; ++join) {
      JoinType& type = draft.plan.sources[join].type;
      type = join == source ? without_unmatched_left_rows(type) : without_unmatched_right_rows(type);
    }
  }
}

// An outer join need not keep rows without a partner that a later condition drops:
//
//   before  o LEFT JOIN c ON c.id = o.cid LEFT JOIN d ON d.id = c.did WHERE d.name LIKE 'N7%'
//   after   o JOIN c ON c.id = o.cid JOIN d ON d.id = c.did WHERE d.name LIKE 'N7%'
void simplify_outer_joins(JoinDraft& draft, const std::vector<JoinCondition>& where) {
  for (const JoinCondition& condition : where) drop_unmatched_rows(draft, condition, draft.count());
  for (uint32_t join = draft.count() - 1; join > 0; --join)
    if (!keeps_unmatched_left_rows(draft.type_of(join)))
      for (const JoinCondition& condition : draft.plan.sources[join].on)
        drop_unmatched_rows(draft, condition, join);
}

// Takes a part of an ON to where it can be applied earlier than with the whole ON; false when there is no
// such place.
bool move_on(JoinDraft& draft, JoinCondition& condition, uint32_t join) {
  const JoinType type = draft.type_of(join);
  if (is_always_true(condition.expr)) return true;
  // A constant that is not true leaves no row of the source that the join adds.
  const bool is_of_source =
      condition.sources.empty() ? !any_expr(condition.expr, is_name) : condition.sources.front() == join;
  if (is_of_source && passes_left_rows(type) && !draft.is_lateral(join)) {
    draft.filters[join].push_back(condition.as_tested());
    return true;
  }
  if (is_inner(type)) return move_down(draft, condition, join);
  return type == JoinType::Right && !condition.sources.empty() && condition.sources.back() < join &&
         move_down(draft, condition, join - 1);
}

void note_search(JoinDraft& draft, const JoinCondition& condition) {
  if (condition.sources.size() != 1 || draft.has_unknown_name(condition.expr) ||
      !may_be_safe(condition.expr, draft.known))
    return;
  JoinPlan::Source& source = draft.plan.sources[condition.sources.front()];
  if (source.kind == JoinItem::Made && draft.reaches(condition.sources.front(), draft.count() - 1))
    source.searches.push_back(counted_from(source.first_column, condition.expr));
}

// A part of a WHERE or ON that goes beside parts of others: AND refuses what is no truth value, and a lone
// condition does not.
Expr as_part(std::span<const Expr* const> conjuncts, size_t i) {
  return conjuncts.size() == 1 ? as_truth_value(*conjuncts[i]) : *conjuncts[i];
}

// Whether a condition on joined rows may read a source. In a subquery, `m.day` is no day of a source that is
// not called m.
bool may_read(const JoinDraft& draft, const JoinCondition& condition, uint32_t source) {
  if (!std::ranges::binary_search(condition.sources, source)) return false;
  Expr with_columns = condition.expr;
  find_columns(with_columns, draft.scope, draft.supplied);
  const FromItem& item = from_item(draft.select, source);
  return draft.reads(with_columns, source) || any_expr(with_columns, [&](const Expr& node) {
           const auto* name = node.as<QualifiedColumnExpr>();
           return node.as<ColumnExpr>() ||
                  (name != nullptr && (equals_ignore_case(name->table, item.qualifier()) ||
                                       equals_ignore_case(name->table, item.name)));
         });
}

// Whether a row has a partner in a LEFT JOIN, which the key of the table tells behind all joins. Nothing
// where another condition reads partners: if nobody knows whether a row is one, that may drop it unheard.
std::optional<Expr> find_partner_test(const JoinDraft& draft, const std::vector<JoinCondition>& where,
                                      uint32_t join) {
  const JoinPlan::Source& source = draft.plan.sources[join];
  if (source.type != JoinType::Left || source.table == nullptr) return std::nullopt;
  const auto reads_partner = [&](const JoinCondition& condition) { return may_read(draft, condition, join); };
  for (uint32_t later = join + 1; later < draft.count(); ++later)
    if (draft.is_lateral(later) || std::ranges::any_of(draft.plan.sources[later].on, reads_partner))
      return std::nullopt;
  const ColumnPosition key = source.table->primary_key.front();
  const Expr name = ColumnExpr{source.columns[key].name};
  const bool has_name = named_position(name, draft.scope, draft.supplied) == source.first_column + key;
  return has_name && std::ranges::none_of(where, reads_partner)
             ? std::optional<Expr>(IsNotNullExpr{boxed(name)})
             : std::nullopt;
}

// What a LEFT JOIN asks about a partner, behind all joins. An attempt has asked before, so this only tells
// for whom that has failed.
Expr test_partner(const Expr& has_partner, Expr condition) {
  return AllOfExpr{.conditions = {CoalesceExpr{
                       {guard(has_partner, std::move(condition)), LiteralExpr{Value::boolean(true)}}}},
                   .was_tried = true};
}

// An inner join that asks what may fail does so behind all joins, as WHERE does: then it fails for the same
// rows in whichever order these are joined. So does a LEFT JOIN, about the partners that it finds. Leaves
// attempts in the place of such conditions, and adds them as they are written to `rest`. Gives how many
// attempts there are.
size_t take_failures(JoinDraft& draft, const std::vector<JoinCondition>& where, std::vector<Expr>& rest) {
  size_t tried = 0;
  for (uint32_t join = 1; join < draft.count(); ++join) {
    std::vector<JoinCondition>& on = draft.plan.sources[join].on;
    if (draft.plan.sources[join].has_safe_conditions() || !draft.passes_down(draft.count() - 1, join))
      continue;
    const std::optional<Expr> has_partner = find_partner_test(draft, where, join);
    if (!is_inner(draft.type_of(join)) && !has_partner) continue;
    const std::vector<const Expr*> conjuncts = split_conjuncts(*draft.select.joins[join - 1].on_clause);
    std::vector<JoinCondition> kept;
    for (size_t i = 0; i < conjuncts.size(); ++i) {
      JoinCondition behind{*conjuncts[i]};
      draft.find_sources(behind, draft.scope);
      // A name may mean something else among all sources, and chance decides once for each pair.
      const bool may_wait = !on[i].is_safe && draft.knows(on[i]) && behind.columns == on[i].columns &&
                            !any_expr(on[i].expr, varies_by_call) &&
                            (!has_partner || (gives_boolean(on[i].expr) && !has_search(on[i].expr)));
      if (may_wait) {
        Expr part = as_part(conjuncts, i);
        rest.push_back(has_partner ? test_partner(*has_partner, std::move(part)) : std::move(part));
        draft.plan.sources[join].fails_late |= has_partner.has_value();
        std::vector<JoinCondition> parts = find_early_parts(draft, {on[i]});
        tried += std::ranges::count(parts, true, &JoinCondition::is_attempt);
        std::ranges::move(parts, std::back_inserter(kept));
      } else {
        kept.push_back(std::move(on[i]));
      }
    }
    on = std::move(kept);
  }
  return tried;
}

// What has to wait until all is joined stays in the WHERE of the plan, behind `rest`. So many parts of it are
// tried before.
void move_where(JoinDraft& draft, std::vector<JoinCondition> where, std::vector<Expr> rest, size_t tried) {
  draft.plan.where_may_fail = draft.plan.rest_may_fail = !rest.empty();
  const std::vector<const Expr*> conjuncts =
      where.empty() ? std::vector<const Expr*>() : split_conjuncts(*draft.select.where_clause);
  bool has_moved = !rest.empty();
  for (size_t i = 0; i < where.size(); ++i) {
    draft.plan.where_may_fail |= !where[i].is_safe;
    draft.plan.rest_may_fail |= !where[i].is_safe && !expr_has_subquery(where[i].expr);
    if (!where[i].is_safe) note_search(draft, where[i]);
    if (where[i].is_safe && move_down(draft, where[i], draft.count() - 1))
      has_moved = true;
    else
      rest.push_back(as_part(conjuncts, i));
  }
  draft.plan.has_tried_where = tried == rest.size();
  if (!has_moved)
    draft.plan.where = draft.select.where_clause;
  else if (!rest.empty())
    draft.plan.where = conjoin(std::move(rest));
}

void finish_source(JoinDraft& draft, uint32_t number) {
  JoinPlan::Source& source = draft.plan.sources[number];
  source.ends_join_if_empty = draft.reaches(number, draft.count() - 1) && draft.are_safe(1, number);
  for (JoinCondition& condition : source.on)
    if (!expr_has_subquery(condition.expr)) bind_names(condition.expr, source.scope, draft.supplied);

  std::vector<Expr> conditions;
  for (Expr& filter : draft.filters[number]) {
    Expr& condition = conditions.emplace_back(counted_from(source.first_column, std::move(filter)));
    if (source.table == nullptr)
      bind_names(condition, {}, draft.supplied);
    else
      condition = with_column_names(std::move(condition), *source.table);
  }
  if (source.where) conditions.push_back(*std::move(source.where));
  // An attempt mostly takes long, as a search does. It need only see the rows that the others leave.
  const auto is_quick = [](const Expr& part) { return !part.as<AllOfExpr>() && !has_search(part); };
  std::ranges::stable_partition(conditions, is_quick);
  if (!conditions.empty()) source.where = conjoin(std::move(conditions));
}

}  // namespace

void move_conditions(JoinDraft& draft, std::vector<JoinCondition> where) {
  std::vector<JoinCondition> early_parts = find_early_parts(draft, where);
  simplify_outer_joins(draft, where);
  simplify_outer_joins(draft, early_parts);
  std::vector<Expr> rest;
  size_t tried = take_failures(draft, where, rest);
  for (uint32_t join = 1; join < draft.count(); ++join) {
    std::vector<JoinCondition>& on = draft.plan.sources[join].on;
    for (JoinCondition& part : find_early_parts(draft, on)) move_on(draft, part, join);
    for (JoinCondition& condition : std::exchange(on, {}))
      if (!condition.is_safe || !move_on(draft, condition, join)) on.push_back(std::move(condition));
  }
  for (JoinCondition& part : early_parts) {
    const bool is_attempt = part.is_attempt;
    tried += move_down(draft, part, draft.count() - 1) && is_attempt;
  }
  find_missing_partners(draft, where);
  move_where(draft, std::move(where), std::move(rest), tried);
}

bool move_down(JoinDraft& draft, JoinCondition& condition, uint32_t join) {
  if (condition.sources.empty()) return is_always_true(condition.expr);
  const uint32_t last = condition.sources.back();
  if (condition.sources.size() == 1 && !draft.is_lateral(last)) {
    if (!draft.reaches(last, join)) return false;
    draft.filters[last].push_back(condition.as_tested());
    return true;
  }
  if (!draft.passes_down(join, last) || !is_inner(draft.type_of(last))) return false;
  draft.plan.sources[last].on.push_back(std::move(condition));
  return true;
}

void settle_conditions(JoinDraft& draft) {
  for (uint32_t source = 0; source < draft.count(); ++source) finish_source(draft, source);
}

}  // namespace vorlane
