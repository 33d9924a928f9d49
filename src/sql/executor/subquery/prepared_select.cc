#include "sql/executor/subquery/prepared_select.h"

#include <utility>

#include "sql/executor/select/block.h"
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

PreparedSelect::PreparedSelect(const QueryContext& queries, const SelectStmt& select,
                               const ColumnScope& scope)
    : queries_(queries), scope_(scope), row_(scope, select), slots_(queries, row_), select_(select) {
  if (select_.where_clause) slots_.prepare(*select_.where_clause);
  prepare_columns();
  for (Expr& key : select_.group_by) prepare_group_key(key, slots_);
  prepare_having();
  prepare_order();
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
  expand_aliases(*select_.having, select_.columns, scope_);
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

Relation PreparedSelect::process(const BatchProducer& produce, const std::vector<SourceColumn>& columns) {
  const RowEvaluator evaluate{queries_.context, scope_, &slots_};
  if (!slots_.vary()) return SelectBlock(select_, columns, evaluate, columns.size()).run(produce);
  std::vector<Row> rows;
  as_rows(produce)(append_to(rows));
  const size_t row_width = slots_.number_rows(rows, columns.size());
  return SelectBlock(select_, columns, evaluate, row_width).run(as_batches(all_at_once(rows)));
}

}  // namespace vorlane
