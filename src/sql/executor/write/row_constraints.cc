#include "sql/executor/write/row_constraints.h"

#include "sql/eval/bind_names.h"
#include "sql/eval/eval.h"
#include "sql/value/compare.h"
#include "sql/value/sql_error.h"

namespace vorlane {

RowConstraints::RowConstraints(const TableSchema& table) : table_(&table), scope_(&table_scope(table)) {
  const auto bind = [this](const std::string& name, Expr expr) {
    bind_names(expr, *scope_);
    return Check{name, std::move(expr)};
  };
  for (const TableColumn& column : table.columns) {
    if (column.nullable && !column.check) continue;
    columns_.push_back({column.position, column.nullable, std::nullopt});
    if (column.check)
      columns_.back().check = bind(column.check_name.value_or(column.name), column.check->expr);
  }
  for (const TableCheckConstraint& check : table.check_constraints)
    checks_.push_back(bind(check.name.value_or(check.condition.sql), check.condition.expr));
}

void RowConstraints::check_new_row(std::span<const Value> row, const StatementContext& context) const {
  for (const ColumnConstraint& column : columns_) check_not_null(column, row);
  for (const ColumnConstraint& column : columns_)
    if (column.check) evaluate(*column.check, row, context);
  for (const Check& check : checks_) evaluate(check, row, context);
}

void RowConstraints::check_changed_row(std::span<const Value> row, const StatementContext& context) const {
  for (const ColumnConstraint& column : columns_) {
    check_not_null(column, row);
    if (column.check) evaluate(*column.check, row, context);
  }
  for (const Check& check : checks_) evaluate(check, row, context);
}

void RowConstraints::check_not_null(std::span<const ColumnPosition> columns,
                                    std::span<const Value> row) const {
  for (const ColumnPosition column : columns)
    if (!table_->columns[column].nullable && row[column].is_null())
      throw SqlError(SqlError::NotNullViolation, table_->columns[column].name);
}

void RowConstraints::check_not_null(const ColumnConstraint& column, std::span<const Value> row) const {
  if (!column.nullable && row[column.position].is_null()) check_not_null({&column.position, 1}, row);
}

void RowConstraints::evaluate(const Check& check, std::span<const Value> row,
                              const StatementContext& context) const {
  const Value value = eval_expr(check.expr, {.statement = context, .scope = *scope_, .row = row});
  if (!value.is_null() && !is_true(value)) throw SqlError(SqlError::CheckViolation, check.name);
}

}  // namespace vorlane
