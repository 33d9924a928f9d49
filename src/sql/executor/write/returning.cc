#include "sql/executor/write/returning.h"

#include "base/cancel.h"
#include "sql/eval/bind_names.h"
#include "sql/eval/eval.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/table_columns.h"
#include "sql/schema/table_scope.h"

namespace vorlane {
namespace {

const Row* address_of(const std::optional<Row>& row) noexcept { return row ? &*row : nullptr; }

}  // namespace

Returning::Returning(const TableSchema& table, std::span<const SelectColumn> items)
    : scope_(std::shared_ptr<void>(), &table_scope(table)),
      columns_(output_columns(items, source_columns(table), *scope_)),
      items_(items.begin(), items.end()) {
  for (SelectColumn& item : items_) bind_names(item.expr, *scope_);
}

Relation Returning::apply(std::span<const ChangedRow> rows, const StatementContext& context) const {
  Relation result(columns_);
  CancelTicker ticker(context.cancel);
  for (const ChangedRow& row : rows) {
    ticker.tick();
    Row values = make_row(row, context);
    result.rows.append_row(values);
  }
  return result;
}

Row Returning::make_row(const ChangedRow& changed, const StatementContext& context) const {
  const TriggerRows sides{scope_, address_of(changed.old_row), address_of(changed.new_row)};
  const Row& row = changed.new_row ? *changed.new_row : *changed.old_row;
  const EvalContext in_sight{.statement = context, .scope = *scope_, .row = row, .trigger_rows = &sides};
  Row output;
  output.reserve(columns_.size());
  for (const SelectColumn& item : items_) {
    if (item.kind == SelectColumn::Expression)
      output.push_back(eval_expr(item.expr, in_sight));
    else if (item.kind == SelectColumn::AllColumns)
      append(&row, output);
    else
      append(item.kind == SelectColumn::AllFromOld ? sides.old_row : sides.new_row, output);
  }
  return output;
}

void Returning::append(const Row* row, Row& output) const {
  if (row != nullptr)
    output.insert(output.end(), row->begin(), row->end());
  else
    output.resize(output.size() + scope_->size());
}

std::optional<Returning> plan_returning(const TableSchema& table,
                                        const std::optional<std::vector<SelectColumn>>& items) {
  if (!items) return std::nullopt;
  return Returning(table, *items);
}

Outcome make_outcome(const MutationResult& changed, const std::optional<Returning>& returning,
                     const StatementContext& context) {
  if (!returning) return {.count = changed.count};
  return {changed.count, returning->apply(changed.rows, context)};
}

}  // namespace vorlane
