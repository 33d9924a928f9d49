#include "sql/encoding/row_reader.h"

#include <algorithm>

#include "sql/eval/bind_names.h"
#include "sql/eval/eval.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

std::vector<ColumnPosition> columns_read(const TableSchema& table, const ScanCondition& condition) {
  if (!condition.expr) return {};
  return expr_column_positions(*condition.expr, table);
}

}  // namespace

RowReader::RowReader(const TableSchema& table, ScanCondition condition, std::vector<ColumnPosition> columns)
    : scope_(&table_scope(table)),
      condition_(std::move(condition)),
      before_(table, columns_read(table, condition_)),
      after_(table, std::move(columns)) {
  after_.remove_columns(before_.columns());
  if (condition_.expr) bind_names(*condition_.expr, *scope_);
}

bool RowReader::read(std::string_view key, std::string_view row, Row& values,
                     const StatementContext& statement) const {
  for (const ScanFilter& filter : condition_.filters)
    if (!filter.passes(key, row, statement)) return false;

  values.resize(scope_->size());
  if (condition_.expr) {
    before_.decode_row(key, row, values, statement);
    const EvalContext context{.statement = statement, .scope = *scope_, .row = values};
    if (!is_true(eval_expr(*condition_.expr, context))) return false;
  }
  after_.decode_row(key, row, values, statement);
  return true;
}

}  // namespace vorlane
