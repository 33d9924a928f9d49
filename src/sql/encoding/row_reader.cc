#include "sql/encoding/row_reader.h"

#include <algorithm>

#include "sql/eval/bind_names.h"
#include "sql/eval/eval.h"
#include "sql/value/compare.h"

namespace vorlane {

RowReader::RowReader(const TableSchema& table, ScanCondition condition, const DecodePlan& wanted)
    : width_(table.columns.size()),
      wanted_(&wanted),
      condition_(std::move(condition)),
      tests_row_(std::ranges::any_of(condition_.filters,
                                     [](const ScanFilter& filter) { return !filter.column.in_key(); })) {
  if (!condition_.expr) return;
  scope_ = &table_scope(table);
  before_.emplace(table, expr_column_positions(*condition_.expr, table));
  tests_row_ |= before_->reads_row();
  after_.emplace(wanted).remove_columns(before_->columns());
  bind_names(*condition_.expr, *scope_, condition_.supplied);
}

bool RowReader::makes_expr_true(std::string_view key, std::string_view row, Row& values,
                                const StatementContext& context) const {
  values.resize(width_);
  before_->decode_row(key, row, values, context);
  return is_true(eval_expr(*condition_.expr, {.statement = context, .scope = *scope_, .row = values}));
}

}  // namespace vorlane
