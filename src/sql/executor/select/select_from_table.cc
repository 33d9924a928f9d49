#include "sql/executor/select/select_from_table.h"

#include <algorithm>

#include "sql/executor/scan/best_ranked.h"
#include "sql/executor/scan/nearest_rows.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/block.h"
#include "sql/executor/select/projection.h"
#include "sql/executor/sort/best_rows.h"
#include "sql/executor/window/select_windows.h"
#include "sql/planner/select_label.h"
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

const SelectBlock& block_of(const TableSelect& plan, const StatementContext& context,
                            std::optional<SelectBlock>& kept) {
  const TableSchema& table = plan.read.table();
  return kept ? *kept : kept.emplace(plan.select, source_columns(table), table_scope(table), context);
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

  Relation select(const TableSelect& plan, const StatementContext& context,
                  std::optional<SelectBlock>& kept) && {
    if (!narrow_columns_)
      return block_of(plan, context, kept).run_after_where(as_batches(all_at_once(rows_)));
    return SelectBlock(plan.select, *narrow_columns_, scope_of(*narrow_columns_), context)
        .run_after_where(as_batches(all_at_once(rows_)));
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
  std::vector<Row> rows;
  for (TableScan scan(txn, plan.read, context, std::max<uint64_t>(window.end(), 1)); scan.next();)
    scan.decode_with(plan.plain->decoder, rows.emplace_back(plan.plain->columns.size()));
  window.cut(rows);
  return {plan.plain->columns, std::move(rows)};
}

// A tree knows how many entries it has.
Relation count_all_rows(Txn& txn, const TableSelect& plan, const StatementContext& context,
                        std::optional<SelectBlock>& kept) {
  txn.check();
  const uint64_t count = txn.open_tree(plan.read.table().name).entries;
  std::vector<Row> rows{{Value::integer(static_cast<int64_t>(count))}};
  RowWindow(plan.select.offset, plan.select.limit, context).cut(rows);
  return {block_of(plan, context, kept).output, std::move(rows)};
}

// The block over those rows only that have its least and greatest values. Nothing unless trees lead to them.
std::optional<Relation> select_extremes(Txn& txn, const TableSelect& plan, const StatementContext& context,
                                        std::optional<SelectBlock>& kept) {
  if (plan.extremes.empty()) return std::nullopt;
  std::vector<Row> rows;
  for (const TableRead& read : plan.extremes) {
    ChosenRead chosen = choose_read(txn, read, context, 1);
    if (!chosen.reads_first_rows_only) return std::nullopt;
    for (TableScan scan(txn, read, std::move(chosen), context); scan.next();) {
      // Equal values can differ, and the first one counts: a row must not bring one along for another column.
      const ColumnPosition column = read.first_by().columns.front();
      rows.emplace_back(read.table().columns.size())[column] = std::move(scan.decode()[column]);
    }
  }
  return block_of(plan, context, kept).run_after_where(as_batches(all_at_once(rows)));
}

// Nothing when the block needs all its rows at once.
std::optional<Relation> add_up_rows(Txn& txn, const TableSelect& plan, const StatementContext& context,
                                    std::optional<SelectBlock>& kept) {
  if (!is_grouped(plan.select)) return std::nullopt;
  return block_of(plan, context, kept).add_up([&](const BatchSink& sink) {
    TableScan(txn, plan.read, context).hand_to(sink);
  });
}

// The result of a block whose first rows are there, in order.
Relation project_window(const SelectBlock& block, const RowWindow& window, std::vector<Row> rows) {
  window.cut(rows);
  return {block.output,
          Projection(block.select.columns, block.columns, block.evaluate).apply(std::move(rows))};
}

// Of all other rows only the column is decoded that they are sorted by.
Relation select_best_rows(TableScan& scan, const SelectBlock& block, const ColumnDecoder& sorted_by) {
  const RowWindow window(block.select.offset, block.select.limit, block.evaluate.context);
  if (window.limit == 0) return Relation(block.output);
  BestRows best(block.order.keys.front(), window.end());
  Value value;
  while (scan.next()) {
    scan.decode_with(sorted_by, {&value, 1});
    if (best.wants(value)) best.add(std::move(value), std::move(scan.decode()));
  }
  return project_window(block, window, std::move(best).take(block.evaluate.cancel()));
}

// Whether the block lets go of rows while they come.
bool drops_rows(const SelectStmt& select) {
  return (select.distinct || select.limit) && !is_grouped(select) && count_window_calls(select) == 0;
}

Relation select_rows(Txn& txn, const TableSelect& plan, const StatementContext& context,
                     std::optional<SelectBlock>& kept) {
  const TableSchema& table = plan.read.table();
  ChosenRead chosen = choose_read(txn, plan.read, context, row_limit(plan, context));
  const bool reads_few = plan.limited_by && chosen.reads_first_rows_only;
  const bool keeps_equals_in_order =
      (plan.limited_by && chosen.has_ordering_tree) || plan.row_order != RowOrder::OfPath;
  if (const auto order = find_rank_order(plan, chosen.path, context)) {
    const RowWindow window(plan.select.offset, plan.select.limit, context);
    chosen.path = list_best_ranked(txn, table, chosen.path, *order, std::max<uint64_t>(window.end(), 1));
  }
  TableScan scan(txn, plan.read, std::move(chosen), context);

  if (const TableColumn* column =
          keeps_equals_in_order ? nullptr : find_top_column(plan.select, table, context)) {
    const DecodeTarget target{column->position, 0};
    return select_best_rows(scan, block_of(plan, context, kept), ColumnDecoder(table, {&target, 1}));
  }
  if (!reads_few && drops_rows(plan.select))
    return block_of(plan, context, kept).run_after_where([&](const BatchSink& sink) { scan.hand_to(sink); });

  BlockRows rows(table, plan.columns, count_window_calls(plan.select));
  while (scan.next()) rows.add(scan.decode());
  if (scan.is_backward()) rows.reverse();
  return std::move(rows).select(plan, context, kept);
}

// Nothing unless the block wants some rows by their distance.
std::optional<Relation> select_nearest(Txn& txn, const TableSelect& plan, const StatementContext& context,
                                       std::optional<SelectBlock>& kept) {
  if (!plan.nearest) return std::nullopt;
  const RowWindow window(plan.select.offset, plan.select.limit, context);
  if (window.limit == 0) return std::nullopt;
  const SelectBlock& block = block_of(plan, context, kept);
  return project_window(block, window, find_nearest_rows(txn, plan, window.end(), context));
}

}  // namespace

Relation select_from_table(Txn& txn, const TableSelect& plan, const StatementContext& context) {
  std::optional<SelectBlock> block;
  return select_from_table(txn, plan, context, block);
}

Relation select_from_table(Txn& txn, const TableSelect& plan, const StatementContext& context,
                           std::optional<SelectBlock>& kept) {
  if (plan.plain) return read_plain_output(txn, plan, context);
  if (auto nearest = select_nearest(txn, plan, context, kept)) return *std::move(nearest);
  if (counts_all_rows(plan.select)) return count_all_rows(txn, plan, context, kept);
  if (auto extremes = select_extremes(txn, plan, context, kept)) return *std::move(extremes);
  if (auto added_up = add_up_rows(txn, plan, context, kept)) return *std::move(added_up);
  return select_rows(txn, plan, context, kept);
}

}  // namespace vorlane
