#include "sql/executor/subquery/prepared_select.h"

#include <utility>

#include "sql/planner/output_columns.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

// An INTEGER in GROUP BY is the position of a column only where it was written as one.
void prepare_group_key(Expr& key, SubquerySlots& slots) {
  if (key.as<LiteralExpr>()) return;
  slots.prepare(key);
  if (auto* result = key.as<LiteralExpr>()) key = BoundColumnExpr{std::move(result->value)};
}

}  // namespace

bool contains_subquery(const SelectStmt& select) {
  return any_child(select.columns, expr_has_subquery) || any_child(select.where_clause, expr_has_subquery) ||
         any_child(select.group_by, expr_has_subquery) || any_child(select.having, expr_has_subquery) ||
         any_child(select.order_by, expr_has_subquery);
}

bool is_simple_block(const SelectStmt& select) { return select.joins.empty() && !contains_subquery(select); }

PreparedSelect::PreparedSelect(const QueryContext& queries, SelectStmt select,
                               const std::vector<SourceColumn>& columns, const ColumnScope& scope)
    : columns_(columns),
      select_(std::move(select)),
      row_(scope, select_),
      slots_(queries, row_),
      evaluate_{queries.context, scope},
      serves_again_(!any_expr(select_, is_volatile)) {
  if (select_.where_clause) slots_.prepare(*select_.where_clause);
  prepare_columns();
  for (Expr& key : select_.group_by) prepare_group_key(key, slots_);
  prepare_having();
  prepare_order();
  serves_again_ &= !slots_.have_passing_constant();
}

void PreparedSelect::prepare_columns() {
  for (SelectColumn& column : select_.columns) {
    if (column.kind != SelectColumn::Expression || !expr_has_subquery(column.expr)) continue;
    column.alias = output_name(column);
    slots_.prepare(column.expr);
  }
}

void PreparedSelect::prepare_having() {
  if (!select_.having || !expr_has_subquery(*select_.having)) return;
  slots_.prepare(*select_.having);
  // With slots it can only be evaluated over the rows of the source.
  expand_aliases(*select_.having, select_.columns, evaluate_.scope);
}

// What names a column of the output is never evaluated.
void PreparedSelect::prepare_order() {
  for (OrderByItem& item : select_.order_by)
    if (item.output_name || item.output_ordinal)
      item.expr = Expr();
    else
      slots_.prepare(item.expr);
}

std::optional<Expr> PreparedSelect::take_plain_conditions() {
  return vorlane::take_plain_conditions(select_.where_clause);
}

const std::vector<SourceColumn>& PreparedSelect::bind() {
  if (auto plain = take_plain_conditions())
    plain_filter_.emplace(plain_condition_.emplace(evaluate_.bind(*std::move(plain))), evaluate_);
  const RowEvaluator with_slots{evaluate_.context, evaluate_.scope, has_slots() ? &slots_ : nullptr};
  return block_.emplace(select_, columns_, with_slots, columns_.size() + slots_.vary()).output();
}

void PreparedSelect::run(const BatchProducer& produce, const BatchSink& sink) {
  const BatchProducer passing = [this, &produce](const BatchSink& next) {
    const BatchSink ask = [this, &next](Batch& batch) {
      slots_.work_ahead(batch);
      return next(batch);
    };
    if (!plain_filter_) return produce(ask);
    produce([this, &ask](Batch& batch) { return plain_filter_->pass(batch, ask); });
  };
  if (!slots_.vary()) return block_->run(passing, sink);
  block_->run(slots_.number_rows(passing, columns_.size()), sink);
}

}  // namespace vorlane
