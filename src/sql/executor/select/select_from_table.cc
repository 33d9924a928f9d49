#include "sql/executor/select/select_from_table.h"

#include <algorithm>

#include "sql/executor/scan/nearest_rows.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/block.h"
#include "sql/executor/select/projection.h"
#include "sql/executor/window/select_windows.h"
#include "sql/planner/table_columns.h"
#include "sql/planner/table_select.h"
#include "sql/schema/table_scope.h"

namespace vorlane {
namespace {

// How many rows the block takes at most; at least 1.
uint64_t row_limit(const TableSelect& plan, const StatementContext& context) {
  if (!plan.limited_by) return UINT64_MAX;
  return std::max<uint64_t>(RowWindow(plan.select.offset, plan.select.limit, context).end(), 1);
}

// The rows that a block gets of its table. As soon as they are many, they lose the columns that it does not
// read: for a few rows that would cost more than it saves.
class BlockRows {
 public:
  // Behind the columns there is room for results that will be appended.
  BlockRows(const TableSchema& table, const std::optional<std::vector<ColumnPosition>>& read_columns,
            size_t results)
      : table_(table), kept_(read_columns), results_(results) {}

  void add(Row& row) {
    if (narrow_columns_)
      rows_.push_back(narrow(row));
    else
      rows_.push_back(std::move(row));
    if (rows_.size() == kMany && kept_) narrow_all();
  }

  void reverse() { std::ranges::reverse(rows_); }

  Relation select(const SelectStmt& select, const StatementContext& context) && {
    const auto run = [&](const std::vector<SourceColumn>& columns, const ColumnScope& scope) {
      return SelectBlock(select, columns, scope, context).run_after_where(all_at_once(rows_));
    };
    if (narrow_columns_) return run(*narrow_columns_, scope_of(*narrow_columns_));
    return run(source_columns(table_), table_scope(table_));
  }

 private:
  static constexpr size_t kMany = 1000;

  Row narrow(Row& row) const {
    Row kept;
    kept.reserve(kept_->size() + results_);
    for (const ColumnPosition position : *kept_) kept.push_back(std::move(row[position]));
    return kept;
  }

  void narrow_all() {
    for (Row& row : rows_) row = narrow(row);
    narrow_columns_.emplace();
    for (const ColumnPosition position : *kept_) narrow_columns_->push_back(source_columns(table_)[position]);
  }

  const TableSchema& table_;
  const std::optional<std::vector<ColumnPosition>>& kept_;  // nothing: all columns
  const size_t results_;
  std::vector<Row> rows_;
  std::optional<std::vector<SourceColumn>> narrow_columns_;  // once the rows are narrow
};

Relation read_plain_output(Txn& txn, const TableSelect& plan, const StatementContext& context) {
  const RowWindow window(plan.select.offset, plan.select.limit, context);
  Relation result{plan.plain->columns, {}};
  for (TableScan scan(txn, plan.read, context, std::max<uint64_t>(window.end(), 1)); scan.next();)
    scan.decode_with(plan.plain->decoder, result.rows.emplace_back(result.columns.size()));
  window.cut(result.rows);
  return result;
}

// Nothing when the block needs all its rows at once.
std::optional<Relation> add_up_rows(Txn& txn, const TableSelect& plan, const StatementContext& context) {
  if (!is_grouped(plan.select)) return std::nullopt;
  const TableSchema& table = plan.read.table();
  return SelectBlock(plan.select, source_columns(table), table_scope(table), context)
      .add_up([&](const RowSink& sink) {
        RowBatch batch(sink);
        for (TableScan scan(txn, plan.read, context); scan.next();) std::swap(scan.decode(), batch.next());
        batch.flush();
      });
}

// Nothing unless the block wants some rows by their distance.
std::optional<Relation> select_nearest(Txn& txn, const TableSelect& plan, const StatementContext& context) {
  if (!plan.nearest) return std::nullopt;
  const RowWindow window(plan.select.offset, plan.select.limit, context);
  if (window.limit == 0) return std::nullopt;
  const TableSchema& table = plan.read.table();
  const SelectBlock block(plan.select, source_columns(table), table_scope(table), context);
  std::vector<Row> rows = find_nearest_rows(txn, plan, window.end(), context);
  window.cut(rows);
  return Relation{block.output,
                  Projection(plan.select.columns, block.columns, block.evaluate).apply(std::move(rows))};
}

}  // namespace

Relation select_from_table(Txn& txn, const TableSelect& plan, const StatementContext& context) {
  if (plan.plain) return read_plain_output(txn, plan, context);
  if (auto nearest = select_nearest(txn, plan, context)) return *std::move(nearest);
  if (auto added_up = add_up_rows(txn, plan, context)) return *std::move(added_up);

  BlockRows rows(plan.read.table(), plan.columns, count_window_calls(plan.select));
  TableScan scan(txn, plan.read, context, row_limit(plan, context));
  while (scan.next()) rows.add(scan.decode());
  if (scan.is_backward()) rows.reverse();
  return std::move(rows).select(plan.select, context);
}

}  // namespace vorlane
