#include "sql/encoding/row_shape.h"

#include <algorithm>

#include "base/cancel.h"
#include "sql/eval/bind_names.h"
#include "sql/eval/eval.h"

namespace vorlane {
namespace {

std::vector<ColumnPosition> columns_read(const TableSchema& table, const std::vector<Expr>& outputs) {
  std::vector<ColumnPosition> columns;
  for (const Expr& output : outputs) {
    const auto read = expr_column_positions(output, table);
    columns.insert(columns.end(), read.begin(), read.end());
  }
  return columns;
}

std::vector<Expr> bound(const TableSchema& table, std::vector<Expr> outputs) {
  for (Expr& output : outputs) bind_names(output, table_scope(table));
  return outputs;
}

// The columns that the outputs are; none when one of them computes something or comes twice.
std::vector<ColumnPosition> distinct_columns(const std::vector<Expr>& outputs) {
  std::vector<ColumnPosition> columns;
  for (const Expr& output : outputs) {
    const auto* input = output.as<InputRefExpr>();
    if (input == nullptr || std::ranges::find(columns, input->index) != columns.end()) return {};
    columns.push_back(static_cast<ColumnPosition>(input->index));
  }
  return columns;
}

}  // namespace

ScanRowShape::ScanRowShape(const TableSchema& table, std::vector<Expr> outputs)
    : scope_(&table_scope(table)),
      outputs_(bound(table, outputs)),
      plan_(table, columns_read(table, outputs)),
      moved_(distinct_columns(outputs_)) {
  std::vector<DecodeTarget> targets;
  for (const ColumnPosition column : moved_) {
    if (table.columns[column].is_virtual()) return;
    targets.push_back({column, static_cast<uint32_t>(targets.size())});
  }
  if (!targets.empty()) direct_.emplace(table, targets);
}

Row ScanRowShape::decode_stored_row(std::string_view key, std::string_view row, Row& buffer,
                                    const StatementContext& statement) const {
  if (direct_) {
    Row output(moved_.size());
    direct_->decode(key, row, output, statement);
    return output;
  }
  buffer.resize(scope_->size());
  plan_.decode_row(key, row, buffer, statement);
  return project_row(buffer, statement);
}

Row ScanRowShape::project_row(std::span<Value> values, const StatementContext& statement) const {
  poll_cancel(statement.cancel);
  Row output;
  output.reserve(outputs_.size());
  if (!moved_.empty()) {
    for (const ColumnPosition column : moved_) output.push_back(std::move(values[column]));
    return output;
  }
  const EvalContext context{.statement = statement, .scope = *scope_, .row = values};
  for (const Expr& output_expr : outputs_) output.push_back(eval_expr(output_expr, context));
  return output;
}

}  // namespace vorlane
