#include "sql/executor/write/insert_row.h"

#include "sql/eval/cast.h"
#include "sql/eval/eval.h"

namespace vorlane {

void RowBuilder::build(std::span<const Expr> values, std::span<Value> row) const {
  for (size_t i = 0; i < values.size(); ++i) assign(i, eval_constant(values[i], context_), row);
  fill_in(row);
}

void RowBuilder::build(const Batch& rows, size_t place, std::span<Value> row) const {
  for (size_t i = 0; i < plan_.targets.size(); ++i) assign(i, rows.columns[i].at(place), row);
  fill_in(row);
}

inline void RowBuilder::assign(size_t i, Value&& value, std::span<Value> row) const {
  const TableColumn& column = table_.columns[plan_.targets[i]];
  if (value.tag() == column.data_type.tag && column.data_type.dimension == 0)
    row[column.position] = std::move(value);
  else
    row[column.position] = convert(std::move(value), column);
}

void RowBuilder::fill_in(std::span<Value> row) const {
  for (const TableColumn* column : plan_.defaults)
    row[column->position] = convert(eval_constant(column->default_value->expr, context_), *column);
  compute_all(generated_, row, context_);
}

Value RowBuilder::convert(Value value, const TableColumn& column) const {
  return coerce_for_column(std::move(value), column.data_type, column.name, table_.strict);
}

}  // namespace vorlane
