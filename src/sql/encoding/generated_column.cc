#include "sql/encoding/generated_column.h"

#include "sql/eval/bind_names.h"
#include "sql/eval/cast.h"
#include "sql/eval/eval.h"
#include "sql/schema/generation_order.h"
#include "sql/tree/expr_traits.h"

namespace vorlane {
namespace {

struct GeneratedColumns {
  explicit GeneratedColumns(const TableSchema& table) {
    for (const ColumnPosition column : generation_order(table))
      list.emplace_back(table, table.columns[column]);
  }

  std::vector<GeneratedColumn> list;
};

}  // namespace

GeneratedColumn::GeneratedColumn(const TableSchema& table, const TableColumn& column)
    : column_(column),
      scope_(table_scope(table)),
      strict_(table.strict),
      reads_(expr_column_positions(column.generated->expr, table)),
      expr_(column.generated->expr) {
  bind_names(expr_, scope_);
}

bool GeneratedColumn::may_read_clock() const { return find_reader(expr_, Reads::ClockForNow) != nullptr; }

Value GeneratedColumn::compute(std::span<const Value> row, const StatementContext& context) const {
  Value value = eval_expr(expr_, {.statement = context, .scope = scope_, .row = row});
  return coerce_for_column(std::move(value), column_.data_type, column_.name, strict_);
}

const std::vector<GeneratedColumn>& generated_columns(const TableSchema& table) {
  return table.attachments.get<GeneratedColumns>(table).list;
}

void compute_all(std::span<const GeneratedColumn> columns, std::span<Value> row,
                 const StatementContext& context) {
  for (const GeneratedColumn& generated : columns) row[generated.column().position] = Value();
  for (const GeneratedColumn& generated : columns)
    row[generated.column().position] = generated.compute(row, context);
}

}  // namespace vorlane
