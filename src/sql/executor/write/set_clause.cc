#include "sql/executor/write/set_clause.h"

#include <algorithm>
#include <utility>

#include "sql/eval/bind_names.h"
#include "sql/eval/cast.h"
#include "sql/value/sql_error.h"

namespace vorlane {

SetClause::SetClause(const TableSchema& table, std::span<const Assignment> assignments,
                     InputSlotSource* slots)
    : SetClause(table) {
  slots_ = slots;
  for (const Assignment& assignment : assignments) {
    const auto column = table.find_column(assignment.column);
    if (!column) throw SqlError(SqlError::ColumnNotFound, assignment.column);
    assign(*column, assignment.value);
  }
}

void SetClause::assign(ColumnPosition column, Expr value) {
  if (table_->columns[column].generated_kind)
    throw SqlError(SqlError::CannotUpdateGeneratedColumn, table_->columns[column].name);
  bind_names(value, *scope_);
  values_.push_back({column, std::move(value)});
  if (!assigns(column)) columns_.insert(std::ranges::lower_bound(columns_, column), column);
}

Row SetClause::apply(const Row& row, const StatementContext& context) const {
  return apply({.statement = context, .scope = *scope_, .row = row, .slots = slots_});
}

Row SetClause::apply(const EvalContext& context) const {
  Row changed(context.row.begin(), context.row.end());
  assign_values(context, changed);
  for (const GeneratedColumn& generated : *generated_)
    changed[generated.column().position] = generated.compute(changed, context.statement);
  return changed;
}

void SetClause::assign_values(const Row& row, const StatementContext& context, Row& changed) const {
  assign_values({.statement = context, .scope = *scope_, .row = row, .slots = slots_}, changed);
}

void SetClause::assign_values(const EvalContext& context, Row& changed) const {
  for (const auto& [column, value] : values_)
    changed[column] =
        coerce_for_column(eval_expr(value, context), table_->columns[column].data_type, table_->strict);
}

bool SetClause::assigns(ColumnPosition column) const noexcept {
  return std::ranges::binary_search(columns_, column);
}

bool SetClause::assigns_any(std::span<const ColumnPosition> columns) const noexcept {
  return std::ranges::any_of(columns, [this](ColumnPosition column) { return assigns(column); });
}

}  // namespace vorlane
