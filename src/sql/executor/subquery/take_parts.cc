#include <algorithm>
#include <utility>

#include "base/ascii.h"
#include "sql/eval/bind_names.h"
#include "sql/executor/select/plain_filter.h"
#include "sql/executor/select/source_name.h"
#include "sql/executor/select/views_with_joins.h"
#include "sql/executor/subquery/prepared_select.h"
#include "sql/executor/subquery/run_subquery.h"
#include "sql/executor/subquery/subquery_slots.h"
#include "sql/executor/subquery/tied_sources.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/row_order.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/table_select.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

// What SubquerySlots takes out of a subquery or a WHERE, to test it before the rest.

namespace vorlane {
namespace {

// Of what only the row around a subquery ties together. Each takes three times as long to prepare.
constexpr size_t kMostUntiedJoins = 3;

// Of the rows of a subquery, or of those that have some value.
bool is_count(const Expr& expr) {
  const auto* function = expr.as<FunctionExpr>();
  return expr.as<CountStarExpr>() ||
         (function != nullptr && function->call->name.view() == "COUNT" && !function->call->distinct);
}

// Whether it gives the same if each row comes several times.
bool ignores_copies(const Expr& value) {
  const auto* function = value.as<FunctionExpr>();
  return function != nullptr && function->call->args.size() == 1 &&
         (function->call->name.view() == "MIN" || function->call->name.view() == "MAX");
}

// What a subquery gives where it has no rows: NOT EXISTS, NOT IN and ALL are true then.
LiteralExpr answer_to_no_rows(const Expr& expr) {
  if (const auto* scalar = expr.as<ScalarSubqueryExpr>())
    return {is_count(scalar->subquery->columns.front().expr) ? Value::integer(0) : Value()};
  const auto* exists = expr.as<ExistsExpr>();
  return {
      Value::boolean(exists != nullptr ? exists->negated : comparison_of(expr).second == Quantifier::All)};
}

// Whether a subquery with this block gives the same if some of the sources that it joins are counted by
// themselves: it is a test, a count, or asks for a value of one row.
bool can_split(const Expr& subquery, const SelectStmt& block) {
  if (block.joins.empty() || block.joins.size() > kMostUntiedJoins || block.columns.size() != 1 ||
      !keeps_first_row(block) || block.limit || any_expr(block, varies_by_call))
    return false;
  const Expr& value = block.columns.front().expr;
  if (subquery.as<ScalarSubqueryExpr>()) {
    if (is_count(value) || ignores_copies(value)) return true;
    if (block.distinct) return false;  // several rows may be one
  }
  return (subquery.as<ExistsExpr>() || !has_wildcard(block)) &&
         !any_child(block.columns, expr_contains_aggregate_or_window);
}

// Whether the value hangs on the order of rows that may come as an index lies, where joined ones do not.
bool sees_order_of_index(const QueryContext& queries, const SelectStmt& written) {
  if (keeps_rows_apart(written)) return false;
  const std::optional<SelectStmt> joined = join_tables_of_views(queries, written);
  const SelectStmt& block = joined ? *joined : written;
  if (!block.joins.empty()) return false;
  const std::optional<JoinItem> table = find_joined_table(queries, block, block.from);
  return !table || sees_row_order(block, scope_of_items(std::span(&*table, 1)), table->known_columns(0),
                                  SuppliedRows::of(queries.context));
}

}  // namespace

// Whether a name in a subquery's block means a column of the row around it.
bool SubquerySlots::is_outer_name(const Expr& name, const SelectStmt& block) const {
  const auto is_elsewhere = [&](const FromItem& source) { return is_of_other_source(name, source); };
  if (!is_elsewhere(block.from) || !std::ranges::all_of(block.joins, is_elsewhere, &JoinClause::source))
    return false;
  const auto* column = name.as<QualifiedColumnExpr>();
  const auto position = row_->find_qualified(ascii_lower(column->table), ascii_lower(column->column));
  return position && position == named_position(name, row_->columns(), SuppliedRows::of(queries_.context));
}

// Takes out of a subquery's WHERE what reads nothing but the row around it, and cannot fail. Tested before
// the subquery, it spares runs, and what is left differs for fewer rows:
//
//   before  NOT EXISTS (SELECT 1 FROM client WHERE id = b.client AND b.price = 5)
//   after   CASE WHEN b.price = 5 THEN NOT EXISTS (SELECT 1 FROM client WHERE id = b.client) ELSE TRUE END
std::optional<SubquerySlots::OuterParts> SubquerySlots::take_outer_parts(Expr& subquery, Use use) const {
  const bool is_scalar = subquery.as<ScalarSubqueryExpr>() != nullptr;
  SelectStmt& block = subquery_of(subquery);
  const bool gives_rows_only = keeps_rows_apart(block);
  if (!block.where_clause || !(gives_rows_only || is_scalar)) return std::nullopt;
  const SuppliedRows supplied = SuppliedRows::of(queries_.context);
  const auto stays = [&](Expr part) {
    const auto is_own = [&](const Expr& node) {
      return is_subquery(node) || varies_by_call(node) || (is_name(node) && !is_outer_name(node, block)) ||
             (use != Use::Part && node.as<CollateExpr>());  // that would hold for a comparison around
    };
    if (!any_expr(part, is_name) || any_expr(part, is_own)) return true;
    bind_names(part, row_->columns(), supplied);
    return !is_safe_condition(part, row_->known());
  };
  std::vector<Expr> outer, own;
  for (const Expr* part : split_conjuncts(*block.where_clause)) (stays(*part) ? own : outer).push_back(*part);
  if (outer.empty()) return std::nullopt;
  OuterParts parts{conjoin(std::move(outer))};
  if (!is_scalar) {
    parts.value_without = answer_to_no_rows(subquery);
  } else if (!gives_rows_only) {
    block.where_clause = LiteralExpr{Value::boolean(false)};
    parts.value_without = subquery;
  }
  block.where_clause = own.empty() ? std::nullopt : std::optional(conjoin(std::move(own)));
  return parts;
}

// Sources that only the row around a subquery ties to what it selects are counted by themselves, which leaves
// less that differs from row to row:
//
//   before  n.id NOT IN (SELECT l.note FROM label l JOIN folder f ON f.id = n.folder)
//   after   CASE WHEN <count> THEN n.id NOT IN (SELECT l.note FROM label l)
//                WHEN <count> IS NULL THEN <before> ELSE TRUE END
//   count   (SELECT COUNT(*) FROM folder f WHERE f.id = n.folder)
//
// It is NULL if it fails. Where that or the rest does, the subquery as it was written tells whether anybody
// comes to what fails. Among tables, the rest is asked first if the count differs from row to row: an n.id
// that is no label's decides alone. A value is that of the rest where the count is 1; where it is more, only
// a MIN or MAX is.
std::optional<SubquerySlots::Untied> SubquerySlots::take_untied_sources(Expr& expr, Use use) {
  SelectStmt& block = subquery_of(expr);
  const auto reads_row = [this](const SelectStmt& reader) {
    const auto is_outer = [&](const Expr& node) { return is_name(node) && is_outer_name(node, reader); };
    return any_expr(reader.where_clause, is_outer) ||
           std::ranges::any_of(reader.joins,
                               [&](const JoinClause& join) { return any_expr(join.on_clause, is_outer); });
  };
  if (!can_split(expr, block) || !reads_row(block)) return std::nullopt;
  const bool is_scalar = expr.as<ScalarSubqueryExpr>() != nullptr;
  Untied untied{.whole = expr,
                .without_rows = answer_to_no_rows(expr),
                .is_count = is_scalar && is_count(block.columns.front().expr)};
  auto taken = split_untied(block);
  if (!taken) return std::nullopt;
  const bool is_value = is_scalar && !untied.is_count, is_of_one_row = is_value && keeps_rows_apart(block);
  if (is_value && sees_order_of_index(queries_, block)) {
    expr = std::move(untied.whole);
    return std::nullopt;
  }
  limit_rows(untied.whole);
  OuterReferences references = bind_outer_references(queries_, *row_, subquery_of(untied.whole));
  untied.whole = add_slot_for(std::move(untied.whole), std::move(references), use, /*is_guarded=*/true);
  const size_t first = slots_.size();
  untied.whole_slot.index = kFirstInputSlot + static_cast<uint32_t>(first - 1);

  // Whether one of several rows fails must not hang on which comes first.
  const bool counts =
      untied.is_count || is_of_one_row || (taken->where_clause && !is_safe_condition(*taken->where_clause));
  if (!counts) taken->columns.front().expr = LiteralExpr{Value::integer(1)};
  untied.may_wait = !is_scalar && reads_row(*taken) && reads_only_tables(queries_, block) &&
                    reads_only_tables(queries_, *taken);
  auto others = make_box<SelectStmt>(*std::move(taken));
  untied.count = counts ? Expr(ScalarSubqueryExpr{std::move(others)}) : ExistsExpr{std::move(others)};
  prepare(untied.count, Use::Conditional);
  for (size_t slot = first; slot < slots_.size(); ++slot) slots_[slot].query->instead = LiteralExpr();
  if (is_of_one_row) {
    const auto when = [&](int64_t rows) {
      return CaseBranch{binary(untied.count, BinOp::Eq, LiteralExpr{Value::integer(rows)}),
                        LiteralExpr{Value::boolean(rows > 0)}};
    };
    untied.count = CaseExpr{.branches = {when(1), when(0)}};
  }
  return untied;
}

// What a subquery gives of which the last slot gives the rest.
Expr SubquerySlots::answer_with(Untied untied, Expr rest) {
  std::optional<Expr>& instead = slots_.back().query->instead;
  if (untied.is_count) {
    instead = LiteralExpr();
    rest = CoalesceExpr{{binary(std::move(rest), BinOp::Mul, untied.count), untied.whole}};
  } else {
    instead = untied.whole_slot;
  }
  CaseExpr answer{.else_result = boxed(untied.without_rows)};
  if (untied.may_wait)
    answer.branches = {{binary(rest, BinOp::Eq, untied.without_rows), untied.without_rows}};
  answer.branches.push_back({untied.count, std::move(rest)});
  answer.branches.push_back({IsNullExpr{boxed(untied.count)}, untied.whole});
  return answer;
}

std::optional<Expr> take_plain_conditions(std::optional<Expr>& condition, const ColumnScope& scope,
                                          std::span<const KnownColumn> known, SuppliedRows supplied) {
  if (!condition) return std::nullopt;
  if (!reads_slot(*condition)) return std::exchange(condition, std::nullopt);
  const auto may_wait = [&](Expr part) {
    bind_names(part, scope, supplied);
    return !is_safe_condition(part, known) && !any_expr(part, varies_by_call);
  };
  std::vector<Expr> plain, others;
  for (const Expr* part : split_conjuncts(*condition)) {
    const bool has_slot = reads_slot(*part), waits = !has_slot && may_wait(*part);
    if (has_slot || waits) others.push_back(*part);
    if (!has_slot)
      plain.push_back(waits ? AllOfExpr{{*part}, /*is_attempt=*/true, /*may_give_up=*/true} : *part);
  }
  if (plain.empty()) return std::nullopt;
  condition = conjoin(std::move(others));
  return conjoin(std::move(plain));
}

}  // namespace vorlane
