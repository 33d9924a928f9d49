#include "sql/executor/subquery/prepared_select.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "sql/planner/output_columns.h"
#include "sql/planner/safe_condition.h"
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

void prepare_columns(std::vector<SelectColumn>& columns, SubquerySlots& slots) {
  for (SelectColumn& column : columns) {
    if (column.kind != SelectColumn::Expression || !expr_has_subquery(column.expr)) continue;
    column.alias = output_name(column);
    slots.prepare(column.expr);
  }
}

void prepare_having(SelectStmt& select, const ColumnScope& scope, SubquerySlots& slots) {
  if (!select.having || !expr_has_subquery(*select.having)) return;
  slots.prepare(*select.having);
  // With slots it can only be evaluated over the rows of the source.
  expand_aliases(*select.having, select.columns, scope);
}

// What names a column of the output is never evaluated.
void prepare_order(std::vector<OrderByItem>& items, SubquerySlots& slots) {
  for (OrderByItem& item : items)
    if (item.output_name || item.output_ordinal)
      item.expr = Expr();
    else
      slots.prepare(item.expr);
}

}  // namespace

bool contains_subquery(const SelectStmt& select) {
  return any_child(select.columns, expr_has_subquery) || any_child(select.where_clause, expr_has_subquery) ||
         any_child(select.group_by, expr_has_subquery) || any_child(select.having, expr_has_subquery) ||
         any_child(select.order_by, expr_has_subquery) || any_child(select.limit, expr_has_subquery) ||
         any_child(select.offset, expr_has_subquery);
}

bool is_simple_block(const SelectStmt& select) { return select.joins.empty() && !contains_subquery(select); }

PreparedSelect::PreparedSelect(const QueryContext& queries, SelectStmt block, const ColumnScope& scope)
    : select(std::move(block)) {
  const bool may_vary = any_expr(select, is_volatile);
  const OuterRow row(scope, select);
  SubquerySlots made(queries, row);
  if (select.where_clause) made.prepare(*select.where_clause);
  prepare_columns(select.columns, made);
  for (Expr& key : select.group_by) prepare_group_key(key, made);
  prepare_having(select, scope, made);
  prepare_order(select.order_by, made);
  slots = made.share();
  if (!slots.empty()) take_plain_condition();
  lasts = may_vary ? Lasts::OneRun : made.lasts();
}

void PreparedSelect::take_plain_condition() {
  auto plain = take_plain_conditions(select.where_clause);
  if (!plain) return;
  plain_condition = plain_condition
                        ? binary(as_truth_value(*std::move(plain_condition)), BinOp::And, *std::move(plain))
                        : std::move(plain);
}

std::shared_ptr<const PreparedSelect> PreparedSelect::with_block(SelectStmt narrower) const {
  auto prepared = std::make_shared<PreparedSelect>(*this);
  prepared->select = std::move(narrower);
  prepared->take_plain_condition();
  return prepared;
}

SelectStmt PreparedSelect::with_whole_where() const {
  SelectStmt whole = select;
  if (plain_condition)
    whole.where_clause = whole.where_clause
                             ? binary(*plain_condition, BinOp::And, *std::move(whole.where_clause))
                             : plain_condition;
  return whole;
}

std::vector<uint32_t> PreparedSelect::slot_columns() const {
  std::vector<uint32_t> columns;
  for (const auto& slot : slots) {
    std::ranges::copy(slot->references.positions(), std::back_inserter(columns));
    any_expr(std::as_const(slot->subquery), [&](const Expr& node) {
      if (const auto column = plain_column(node)) columns.push_back(*column);  // of the operand
      return false;
    });
  }
  return columns;
}

OpenBlock::OpenBlock(const BlockPlan& plan, const RowEvaluator& evaluate)
    : evaluate_(evaluate), block_(plan, evaluate_) {}

OpenBlock::OpenBlock(const SelectStmt& select, const std::vector<SourceColumn>& columns,
                     const RowEvaluator& evaluate)
    : evaluate_(evaluate), block_(select, columns, evaluate_, columns.size()) {}

OpenBlock::OpenBlock(const QueryContext& queries, std::shared_ptr<const PreparedSelect> prepared,
                     const std::vector<SourceColumn>& columns, const ColumnScope& scope)
    : prepared_(std::move(prepared)),
      slots_(std::in_place, queries, prepared_->slots),
      evaluate_{queries.context, scope, slots_->empty() ? nullptr : &*slots_},
      width_(columns.size()),
      block_(prepared_->select, columns, evaluate_, width_ + slots_->vary()) {}

void OpenBlock::run(const BatchProducer& produce, const BatchSink& sink) {
  if (!is_prepared()) return block_.run(produce, sink);
  if (!prepared_->plain_condition) return run_after_plain_condition(produce, sink);
  if (!plain_filter_)
    plain_filter_.emplace(
        plain_condition_.emplace(with_safe_parts_first(evaluate_.bind(*prepared_->plain_condition),
                                                       evaluate_.scope.size(), evaluate_.context)),
        evaluate_);
  const BatchProducer passing = [this, &produce](const BatchSink& next) {
    produce([this, &next](Batch& batch) { return plain_filter_->pass(batch, next); });
  };
  run_after_plain_condition(passing, sink);
}

void OpenBlock::run_after_plain_condition(const BatchProducer& produce, const BatchSink& sink, RowsLie lie) {
  if (!is_prepared()) return block_.run_after_where(produce, sink);
  const BatchProducer announced = [this, &produce](const BatchSink& next) {
    produce([this, &next](Batch& batch) {
      slots_->work_ahead(batch);
      return next(batch);
    });
  };
  if (!slots_->vary()) return block_.run(announced, sink, lie);
  block_.run(slots_->number_rows(announced, width_), sink, lie);
}

}  // namespace vorlane
