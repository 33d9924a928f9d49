#include "sql/executor/write/set_clause.h"

#include <algorithm>
#include <utility>

#include "base/cancel.h"
#include "base/ordered_set.h"
#include "sql/encoding/index_entry.h"
#include "sql/eval/bind_names.h"
#include "sql/eval/cast.h"
#include "sql/eval/eval_batch.h"
#include "sql/value/column_rows.h"
#include "sql/value/sql_error.h"

namespace vorlane {

SetClause::SetClause(const TableSchema& table, std::span<const Assignment> assignments,
                     InputSlotSource* slots)
    : SetClause(table) {
  slots_ = slots;
  for (const Assignment& assignment : assignments)
    assign(table.resolve_column(assignment.column), assignment.value);
}

void SetClause::assign(ColumnPosition column, Expr value) {
  if (table_->columns[column].generated_kind)
    throw SqlError(SqlError::CannotUpdateGeneratedColumn, table_->columns[column].name);
  bind_names(value, *scope_);
  values_.push_back(std::move(value));
  targets_.push_back(column);
  if (assigns(column)) return;
  columns_.insert(std::ranges::lower_bound(columns_, column), column);
  for (const IndexEncoder& index : index_encoders(*table_))
    if (index.reads_any({&column, 1})) index.add_columns_to(entry_columns_);
  make_ordered_set(entry_columns_);
}

Row SetClause::apply(const Row& row, const StatementContext& context) const {
  return apply({.statement = context, .scope = *scope_, .row = row, .slots = slots_});
}

Row SetClause::apply(const EvalContext& context) const {
  Row changed(context.row.begin(), context.row.end());
  assign_values(context, changed);
  compute_all(*generated_, changed, context.statement);
  return changed;
}

void SetClause::assign_values(const EvalContext& context, Row& changed) const {
  for (size_t i = 0; i < values_.size(); ++i)
    changed[targets_[i]] = convert(eval_expr(values_[i], context), targets_[i]);
}

ColumnRows SetClause::new_values(const ColumnRows& rows, const StatementContext& context) const {
  const RowEvaluator evaluate{context, *scope_, slots_};
  BatchProjection projection(values_, evaluate);
  std::vector<ColumnBuffer> columns(rows.width());
  const BatchSink append = [&](Batch& values) {
    append_values(values, columns);
    return true;
  };
  rows.hand_to([&](Batch& batch) {
    poll_cancel(context.cancel);
    try {
      return projection.pass(batch, append);
    } catch (const SqlError&) {
      // Values and conversions have not failed in their turns. Row by row, the first one does.
      Row row;
      for (const uint16_t place : batch.rows) {
        batch.read_row(place, row);
        apply(row, context);
      }
      throw;
    }
  });
  for (ColumnBuffer& column : columns) column.append_nulls(rows.size() - column.size());
  return {std::move(columns), rows.size()};
}

void SetClause::append_values(const Batch& values, std::span<ColumnBuffer> columns) const {
  for (size_t i = 0; i < targets_.size(); ++i) {
    const ColumnPosition target = targets_[i];
    const Column& from = values.columns[i];
    ColumnBuffer overruled;  // by a later value for the same column
    ColumnBuffer& to =
        std::count(targets_.begin() + i, targets_.end(), target) > 1 ? overruled : columns[target];
    if (from.form < Column::Values && from.type == table_->columns[target].data_type.tag)
      to.append(from, values.rows);
    else
      for (const uint16_t place : values.rows) to.push_back(convert(from.at(place), target));
  }
}

Value SetClause::convert(Value value, ColumnPosition position) const {
  const TableColumn& column = table_->columns[position];
  return coerce_for_column(std::move(value), column.data_type, column.name, table_->strict);
}

bool SetClause::assigns(ColumnPosition column) const noexcept {
  return std::ranges::binary_search(columns_, column);
}

bool SetClause::assigns_any(std::span<const ColumnPosition> columns) const noexcept {
  return std::ranges::any_of(columns, [this](ColumnPosition column) { return assigns(column); });
}

std::vector<ColumnPosition> SetClause::touched_columns() const {
  std::vector<ColumnPosition> touched = columns_;
  for (const GeneratedColumn& generated : *generated_)
    if (std::ranges::find_first_of(generated.reads(), touched) != generated.reads().end())
      touched.push_back(generated.column().position);
  return touched;
}

}  // namespace vorlane
