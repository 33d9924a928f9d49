#include "sql/executor/set_operation.h"

#include <tsl/robin_map.h>

#include <iterator>

#include "base/cancel.h"
#include "sql/eval/row_evaluator.h"
#include "sql/executor/select/block.h"
#include "sql/executor/sort/ordered_rows.h"
#include "sql/executor/sort/row_set.h"
#include "sql/planner/order_keys.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

std::vector<Row> unite(std::vector<Row> left, std::vector<Row> right) {
  left.insert(left.end(), std::make_move_iterator(right.begin()), std::make_move_iterator(right.end()));
  return left;
}

// Keeps the left rows that the right side has, or those that it lacks, each once.
void keep_distinct(std::vector<Row>& left, const std::vector<Row>& right, bool wanted,
                   const std::vector<Collation>& collations, CancelTicker& ticker) {
  RowSet others(collations), seen(collations);
  for (const Row& row : right) {
    ticker.tick();
    others.insert(row);
  }
  std::erase_if(left, [&](const Row& row) {
    ticker.tick();
    return others.contains(row) != wanted || !seen.insert(row);
  });
}

// The same where each row counts: one on the right stands for one on the left.
void keep_counted(std::vector<Row>& left, const std::vector<Row>& right, bool wanted,
                  const std::vector<Collation>& collations, CancelTicker& ticker) {
  tsl::robin_map<Row, uint64_t, RowHash, RowEqual> counts;
  for (const Row& row : right) {
    ticker.tick();
    ++counts[collation_key_row(collations, row)];
  }
  std::erase_if(left, [&](const Row& row) {
    ticker.tick();
    const auto found = counts.find(collation_key_row(collations, row));
    const bool has_partner = found != counts.end() && found->second > 0;
    if (has_partner) --found.value();
    return has_partner != wanted;
  });
}

std::vector<Row> combine(const CompoundSelect& compound, std::vector<Row> left, std::vector<Row> right,
                         const std::vector<Collation>& collations, const CancelFlag* cancel) {
  CancelTicker ticker(cancel);
  if (compound.op == SetOp::Union) {
    OrderedRows united{unite(std::move(left), std::move(right)), {}};
    if (!compound.all) united.remove_repeats(collations, cancel);
    return std::move(united.rows);
  }
  const bool wanted = compound.op == SetOp::Intersect;
  (compound.all ? keep_counted : keep_distinct)(left, right, wanted, collations, ticker);
  return left;
}

SortValues sort_values(const std::vector<OrderByItem>& items, const std::vector<SourceColumn>& columns,
                       const std::vector<Row>& rows, const StatementContext& context) {
  const ColumnScope scope = scope_of(columns);
  const RowEvaluator evaluate{context, scope};
  OrderKeys order(items, columns, scope);
  std::vector<Expr> exprs;
  for (size_t i = 0; i < items.size(); ++i)
    exprs.push_back(order.outputs[i] ? InputRefExpr{*order.outputs[i]} : evaluate.bind(items[i].expr));
  SortValues values(std::move(order.keys), rows.size());
  CancelTicker ticker(evaluate.cancel());
  for (const Row& row : rows) {
    ticker.tick();
    for (const Expr& expr : exprs) values.push_back(evaluate(expr, row));
  }
  return values;
}

}  // namespace

Relation execute_set_operation(const CompoundSelect& compound, Relation left, Relation right,
                               const StatementContext& context) {
  poll_cancel(context.cancel);
  if (left.columns.size() != right.columns.size())
    throw SqlError(SqlError::CompoundColumnCountMismatch, left.columns.size(), right.columns.size());

  OrderedRows result{combine(compound, left.rows.to_rows(), right.rows.to_rows(), collations_of(left.columns),
                             context.cancel),
                     {}};
  const RowWindow window(compound.offset, compound.limit, context);
  if (!compound.order_by.empty())
    result.keys = sort_values(compound.order_by, left.columns, result.rows, context);
  result.sort(window.end(), context.cancel);
  window.cut(result.rows);
  return {std::move(left.columns), std::move(result.rows)};
}

}  // namespace vorlane
