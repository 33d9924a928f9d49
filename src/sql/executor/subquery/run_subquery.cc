#include "sql/executor/subquery/run_subquery.h"

#include <algorithm>
#include <utility>

#include "base/make_room.h"
#include "sql/eval/comparison.h"
#include "sql/eval/membership.h"
#include "sql/executor/kept_parts.h"
#include "sql/executor/repeatable.h"
#include "sql/executor/select/execute_select.h"
#include "sql/executor/subquery/subquery_plan.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/shorten_quantified.h"
#include "sql/planner/wanted_rows.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/sql_error.h"
#include "sql/value/value_set.h"
#include "txn/visit_scope.h"

namespace vorlane {
namespace {

// Calls `visit` with each batch of the subquery's only column, and gives the collation of that.
template <class Visit>
Collation read_batches(SubqueryPlan& plan, Visit visit) {
  const std::vector<SourceColumn>& columns = plan.hand_to([&](Batch& batch) {
    poll_cancel(plan.cancel());
    if (!batch.columns.empty()) visit(batch);
    return true;
  });
  if (columns.size() != 1) throw SqlError(SqlError::SubqueryMultipleColumns);
  return columns.front().collation;
}

// The same with each value.
template <class Visit>
Collation read_column(SubqueryPlan& plan, Visit visit) {
  return read_batches(plan, [&visit](const Batch& batch) {
    for (const uint16_t place : batch.rows) visit(batch.columns.front().at(place));
  });
}

Expr read_only_value(SubqueryPlan& plan) {
  LiteralExpr result;
  size_t count = 0;
  read_column(plan, [&](Value value) {
    result.value = std::move(value);
    ++count;
  });
  if (count > 1) throw SqlError(SqlError::SubqueryMultipleRows);
  return result;
}

Expr read_in_set(SubqueryPlan& plan, const InSubqueryExpr& expr) {
  auto values = std::make_shared<ValueSet>();
  const Collation collation = read_batches(plan, [&](Batch& batch) { values->add(batch, plan.cancel()); });
  return make_in_set(*expr.operand, std::move(values), expr.negated, collation);
}

Expr read_quantified(SubqueryPlan& plan, const QuantifiedExpr& expr) {
  ColumnRows rows(1);
  const Collation collation = read_batches(plan, [&](const Batch& batch) { rows.append(batch); });
  return quantify_over(expr, rows, collation, plan.cancel());
}

// The node that has taken the place of an IN, ANY or ALL.
struct KeptComparison final : KeptPart {
  KeptComparison(Expr asked, Expr result) : asked(std::move(asked)), result(std::move(result)) {}

  const Expr asked;
  const Expr result;
};

KeptSize measure_comparison(const Expr& result) {
  KeptSize size;
  if (const auto* set = result.as<InSetExpr>()) {
    const KeyTable& table = set->values->table();
    size.add(table.keys());
    size.bytes += table.bytes() - table.keys().bytes();
  } else {
    const Expr& array = *std::get<Box<Expr>>(result.as<QuantifiedExpr>()->right);
    for (const Value& element : array.as<BoundColumnExpr>()->value.as_array()) size.add(element);
  }
  return size;
}

// A condition of a block of which some rows are left out before it.
bool never_fails(const std::optional<Expr>& condition) {
  if (!condition) return true;
  return std::ranges::all_of(split_conjuncts(*condition),
                             [](const Expr* part) { return is_safe_condition(*part) || is_name(*part); });
}

// Whether no row of a subquery that is left out could have failed.
bool may_leave_out_rows(const SelectStmt& subquery) {
  const auto is_safe_join = [](const JoinClause& join) { return never_fails(join.on_clause); };
  return subquery.from.is_named() && never_fails(subquery.where_clause) && never_fails(subquery.having) &&
         std::ranges::all_of(subquery.joins, is_safe_join) && !any_expr(subquery, is_subquery);
}

// The value that every row has there, unless it is NULL, or has a COLLATE, or nobody knows how it is
// compared.
std::optional<Value> known_operand(const Expr& operand, const StatementContext& context,
                                   const ColumnScope* around) {
  if (any_expr(operand, is_outer_value) || effective_collation(operand, {})) return std::nullopt;
  auto value = constant_value(operand, context);
  if (!value || value->is_null()) return std::nullopt;
  // A text of OLD or NEW is compared as a column of that name around it, if there is one.
  const auto is_supplied = [&](const Expr& node) { return SuppliedRows::of(context).have(node); };
  if (value->tag() == ValueTag::Text && around == nullptr && any_expr(operand, is_supplied))
    return std::nullopt;
  return value;
}

Expr run_anew(const QueryContext& queries, Expr& expr) {
  OuterReferences none(queries.context);
  SubqueryPlan plan(queries, expr, none);
  return run_subquery(plan, expr);
}

// Making a set takes about as long as reading its rows, so the set is kept and not these.
Expr recall_or_compare(const QueryContext& queries, Expr& expr) {
  const auto is_asked = [&](const KeptComparison& part) { return part.asked == expr; };
  if (const auto kept = queries.parts->find<KeptComparison>(is_asked)) return kept->result;
  QueryContext without_parts = queries;
  without_parts.parts = nullptr;
  const VisitScope visits(queries.txn);
  Expr result = run_anew(without_parts, expr);
  if (visits.count() > kFewEntries && is_repeatable(subquery_of(expr), queries.catalog))
    queries.parts->keep(std::make_shared<KeptComparison>(expr, result), measure_comparison(result));
  return result;
}

}  // namespace

SelectStmt& subquery_of(Expr& expr) {
  if (auto* exists = expr.as<ExistsExpr>()) return *exists->subquery;
  if (auto* scalar = expr.as<ScalarSubqueryExpr>()) return *scalar->subquery;
  if (auto* in = expr.as<InSubqueryExpr>()) return *in->subquery;
  return *std::get<Box<SelectStmt>>(expr.as<QuantifiedExpr>()->right);
}

std::optional<MemberTest> as_member_test(const Expr& expr) {
  if (const auto* in = expr.as<InSubqueryExpr>()) return MemberTest{*in->operand, *in->subquery, in->negated};
  const auto* quantified = expr.as<QuantifiedExpr>();
  const auto* subquery = quantified != nullptr ? std::get_if<Box<SelectStmt>>(&quantified->right) : nullptr;
  const bool is_all = subquery != nullptr && quantified->quantifier == Quantifier::All;
  if (subquery == nullptr || quantified->op != (is_all ? BinOp::NotEq : BinOp::Eq)) return std::nullopt;
  return MemberTest{*quantified->left, **subquery, is_all};
}

std::pair<BinOp, Quantifier> comparison_of(const Expr& expr) {
  if (const auto* quantified = expr.as<QuantifiedExpr>()) return {quantified->op, quantified->quantifier};
  if (expr.as<InSubqueryExpr>()->negated) return {BinOp::NotEq, Quantifier::All};
  return {BinOp::Eq, Quantifier::Any};
}

std::optional<Expr> look_up_member(const QueryContext& queries, const Expr& expr, const ColumnScope* around) {
  const auto test = as_member_test(expr);
  if (!test || !may_leave_out_rows(test->subquery)) return std::nullopt;
  const auto value = known_operand(test->operand, queries.context, around);
  if (!value) return std::nullopt;

  auto values = std::make_shared<ValueSet>();
  Collation collation = Collation::Binary;
  // One row of a kind is enough, and one with NULL counts only where none has the value.
  for (const bool asks_for_null : {false, true}) {
    const StreamPtr rows = open_select(queries, test->subquery);
    if (rows->columns.size() != 1 || rows->columns.front().data_type.tag != value->tag()) return std::nullopt;
    collation = rows->columns.front().collation;
    // The first row would be equal to the column, and perhaps not to the operand.
    if (around != nullptr && effective_collation(test->operand, *around).value_or(collation) != collation)
      return std::nullopt;
    const Expr column = InputRefExpr{0, collation};
    const Expr is_wanted =
        asks_for_null ? Expr(IsNullExpr{boxed(column)}) : binary(column, BinOp::Eq, LiteralExpr{*value});
    if (!rows->narrow({.conditions = {is_wanted}, .limit = 1, .most_entries = kFewEntries}))
      return std::nullopt;
    bool is_found = false;
    rows->hand_to([&](Batch& batch) {
      values->add(batch, queries.cancel());
      is_found |= !batch.rows.empty();
      return !is_found;
    });
    if (is_found) break;
  }
  return make_in_set(test->operand, std::move(values), test->negated, collation);
}

void limit_rows(Expr& expr) {
  const bool exists = expr.as<ExistsExpr>() != nullptr;
  if (!exists && expr.as<ScalarSubqueryExpr>() == nullptr) return;
  SelectStmt& subquery = subquery_of(expr);
  if (!subquery.limit) subquery.limit = LiteralExpr{Value::integer(exists ? 1 : 2)};
}

Expr run_subquery(const QueryContext& queries, Expr& expr, const ColumnScope* around) {
  if (auto found = look_up_member(queries, expr, around)) return *std::move(found);
  const bool compares = expr.as<InSubqueryExpr>() || expr.as<QuantifiedExpr>();
  if (compares && may_be_kept_part(queries, subquery_of(expr))) return recall_or_compare(queries, expr);
  return run_anew(queries, expr);
}

Expr run_subquery(SubqueryPlan& plan, const Expr& expr) {
  if (const auto* exists = expr.as<ExistsExpr>())
    return LiteralExpr{Value::boolean(plan.has_row() != exists->negated)};
  if (expr.as<ScalarSubqueryExpr>()) return read_only_value(plan);
  if (const auto* in = expr.as<InSubqueryExpr>()) return read_in_set(plan, *in);
  return read_quantified(plan, *expr.as<QuantifiedExpr>());
}

BoundColumnExpr run_subquery_as_array(SubqueryPlan& plan) {
  std::vector<Value> values;
  const Collation collation = read_column(plan, [&](Value value) {
    make_room(values, 1, plan.cancel());
    values.push_back(std::move(value));
  });
  return {Value::array(std::move(values)), collation};
}

}  // namespace vorlane
