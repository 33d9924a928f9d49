#include "sql/executor/subquery/grouped_runs.h"

#include <algorithm>
#include <utility>

#include "sql/planner/table_columns.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {

bool GroupedRuns::suits(const SelectStmt& block) {
  if (block.columns.size() != 1 || block.columns.front().kind != SelectColumn::Expression) return false;
  const Expr& item = block.columns.front().expr;
  return expr_contains_aggregate(item) && !expr_contains_window_function(item);
}

GroupedRuns::GroupedRuns(const TableSchema& table, const SelectStmt& block, const StatementContext& context)
    : context_(context),
      run_column_(static_cast<uint32_t>(table.columns.size())),
      select_(group_by_run(block)),
      block_(select_, source_columns(table), {context, table_scope(table)},
             run_column_ + 1 + outer_parameters_.size()),
      runs_(1 + outer_parameters_.size()) {}

SelectStmt GroupedRuns::group_by_run(SelectStmt block) {
  SelectStmt grouped{.columns = std::move(block.columns), .where_clause = std::move(block.where_clause)};
  replace_outer_values(grouped.columns.front().expr);
  if (grouped.where_clause) replace_outer_values(*grouped.where_clause);
  const InputRefExpr run{run_column_};
  grouped.columns.push_back({.kind = SelectColumn::Expression, .expr = run});
  grouped.group_by.push_back(run);
  return grouped;
}

void GroupedRuns::replace_outer_values(Expr& expr) {
  if (!is_outer_value(expr)) return for_each_child(expr, [&](Expr& child) { replace_outer_values(child); });
  const ParameterExpr outer = *expr.as<ParameterExpr>();
  const size_t index = std::ranges::find(outer_parameters_, outer.number) - outer_parameters_.begin();
  if (index == outer_parameters_.size()) outer_parameters_.push_back(outer.number);
  expr = InputRefExpr{static_cast<uint32_t>(run_column_ + 1 + index), outer.collation};
}

void GroupedRuns::clear() noexcept {
  runs_.clear();
  source_rows_.clear();
  its_runs_.clear();
}

uint32_t GroupedRuns::add_run() {
  const auto run = static_cast<uint32_t>(runs_.size());
  next_run_.clear();
  next_run_.push_back(Value::integer(run));
  for (const uint32_t number : outer_parameters_) next_run_.push_back(context_.parameters[number - 1]);
  runs_.append_row(next_run_);
  return run;
}

void GroupedRuns::run(const ColumnRows& source, const Take& take) {
  const auto take_groups = [&take](Batch& groups) {
    for (const uint16_t place : groups.rows)
      take(groups.columns[1].at(place).as_integer(), groups.columns[0].at(place));
    return true;
  };
  block_.run([&](const BatchSink& sink) { hand_rows_to(source, sink); }, take_groups);
}

void GroupedRuns::hand_rows_to(const ColumnRows& source, const BatchSink& sink) const {
  std::vector<ColumnBuffer> further(runs_.width());
  std::span<const uint32_t> runs = its_runs_;
  Batch wide;
  const auto widen = [&](Batch& batch) {
    wide = batch;
    for (size_t i = 0; i < further.size(); ++i) {
      further[i].gather(runs_.column(i), runs.first(batch.size));
      wide.columns.push_back(further[i].view());
    }
    runs = runs.subspan(batch.size);
    return sink(wide);
  };
  source.hand_to(widen, source_rows_);
}

}  // namespace vorlane
