#include "sql/encoding/row_reader.h"

#include <algorithm>

#include "sql/eval/bind_names.h"
#include "sql/eval/eval.h"
#include "sql/value/compare.h"

namespace vorlane {

RowReader::RowReader(const TableSchema& table, ScanCondition condition,
                     std::optional<std::vector<ColumnPosition>> columns)
    : scope_(&table_scope(table)),
      whole_row_(&DecodePlan::of_whole_row(table)),
      condition_(std::move(condition)) {
  if (columns) after_.emplace(table, *std::move(columns));
  if (!condition_.expr) return;
  before_.emplace(table, expr_column_positions(*condition_.expr, table));
  if (!after_) after_ = *whole_row_;
  after_->remove_columns(before_->columns());
  bind_names(*condition_.expr, *scope_);
}

bool RowReader::read(std::string_view key, std::string_view row, Row& values,
                     const StatementContext& context) const {
  for (const ScanFilter& filter : condition_.filters)
    if (!filter.passes(key, row, context)) return false;

  values.resize(scope_->size());
  if (condition_.expr) {
    before_->decode_row(key, row, values, context);
    const EvalContext row_context{.statement = context, .scope = *scope_, .row = values};
    if (!is_true(eval_expr(*condition_.expr, row_context))) return false;
  }
  (after_ ? *after_ : *whole_row_).decode_row(key, row, values, context);
  return true;
}

}  // namespace vorlane
