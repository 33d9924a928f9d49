#include "sql/executor/select/select_from_table.h"

#include <algorithm>

#include "sql/eval/bind_names.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/block.h"
#include "sql/executor/window/select_windows.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/table_columns.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"

namespace vorlane {
namespace {

// Whether ORDER BY asks for the order in which the table's tree has its rows.
bool orders_by_key(const SelectStmt& select, const TableSchema& table) {
  if (select.order_by.size() != 1 || select.order_by.front().descending) return false;
  const TableColumn& first = table.columns[table.primary_key.front()];
  const ValueTag type = first.data_type.tag;
  return named_position(select.order_by.front().expr, table_scope(table)) == first.position &&
         first.comparison_collation() == Collation::Binary && type != ValueTag::Interval &&
         type != ValueTag::Array && type != ValueTag::Vector;
}

TableRead plan_read(const TableSchema& table, const SelectStmt& select, const StatementContext& context) {
  TableRead read{.where = select.where_clause ? &*select.where_clause : nullptr,
                 .columns = find_block_columns(select, table)};
  read.first_by_key = !select.order_by.empty();
  if (select.limit && keeps_rows_apart(select) && (!read.first_by_key || orders_by_key(select, table)))
    read.limit = std::max<uint64_t>(RowWindow(select.offset, select.limit, context).end(), 1);
  return read;
}

// The rows that a block gets of its table. As soon as they are many, they lose the columns that it does not
// read: for a few rows that would cost more than it saves.
class BlockRows {
 public:
  // Behind the columns there is room for results that will be appended.
  BlockRows(const TableSchema& table, std::optional<std::vector<ColumnPosition>> read_columns, size_t results)
      : table_(table), kept_(std::move(read_columns)), results_(results) {}

  void add(Row& row) {
    if (narrow_columns_)
      rows_.push_back(narrow(row));
    else
      rows_.push_back(std::move(row));
    if (rows_.size() == kMany && kept_) narrow_all();
  }

  Relation select(const SelectStmt& select, const StatementContext& context) && {
    const std::vector<SourceColumn>& columns = narrow_columns_ ? *narrow_columns_ : source_columns(table_);
    return process_select_rows(std::move(rows_), {.select = select,
                                                  .statement = context,
                                                  .source_columns = columns,
                                                  .row_width = columns.size(),
                                                  .where_applied = true,
                                                  .scope = narrow_columns_ ? nullptr : &table_scope(table_)});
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
  const std::optional<std::vector<ColumnPosition>> kept_;  // nothing: all columns
  const size_t results_;
  std::vector<Row> rows_;
  std::optional<std::vector<SourceColumn>> narrow_columns_;  // once the rows are narrow
};

// Where the output columns come from, when the block makes one row of each row that it reads, and of nothing
// but stored columns, each once.
std::optional<std::vector<DecodeTarget>> plain_outputs(const SelectStmt& select, const TableSchema& table) {
  if (!select.order_by.empty() || !keeps_rows_apart(select)) return std::nullopt;
  std::vector<DecodeTarget> outputs;
  std::vector<bool> is_used(table.columns.size());
  const auto append = [&](uint32_t position) {
    if (position >= table.columns.size() || table.columns[position].is_virtual() || is_used[position])
      return false;
    is_used[position] = true;
    outputs.push_back({static_cast<ColumnPosition>(position), static_cast<uint32_t>(outputs.size())});
    return true;
  };
  for (const SelectColumn& item : select.columns) {
    if (item.kind == SelectColumn::Expression) {
      if (!append(named_position(item.expr, table_scope(table)))) return std::nullopt;
    } else {
      for (uint32_t position = 0; position < table.columns.size(); ++position)
        if (!append(position)) return std::nullopt;
    }
  }
  return outputs;
}

// Such a block: values go from the stored bytes into the result at once.
Relation read_outputs(Txn& txn, const TableSchema& table, const SelectStmt& select,
                      const std::vector<DecodeTarget>& outputs, const StatementContext& context) {
  const RowWindow window(select.offset, select.limit, context);
  std::vector<Row> rows;
  const ColumnDecoder decoder(table, outputs);
  TableRead read = plan_read(table, select, context);
  read.columns.emplace();
  scan_stored_rows(txn, table, std::move(read), context, [&](const PathRows& found, const Row&) {
    decoder.decode(found.key(), found.row(), rows.emplace_back(outputs.size()), context);
  });
  window.cut(rows);
  return {output_columns(select.columns, source_columns(table), table_scope(table)), std::move(rows)};
}

}  // namespace

bool keeps_rows_apart(const SelectStmt& select) {
  const auto combines = [](const SelectColumn& item) { return expr_contains_aggregate_or_window(item.expr); };
  return select.group_by.empty() && !select.having && !select.distinct &&
         std::ranges::none_of(select.columns, combines);
}

Relation select_from_table(Txn& txn, const TableSchema& table, const SelectStmt& select,
                           const StatementContext& context) {
  if (const auto outputs = plain_outputs(select, table))
    return read_outputs(txn, table, select, *outputs, context);
  const TableRead read = plan_read(table, select, context);
  const auto produce = [&](const RowSink& sink) {
    RowBatch batch(sink);
    scan_table(txn, table, read, context, [&](std::string_view, Row& row) { std::swap(row, batch.next()); });
    batch.flush();
  };
  const std::vector<SourceColumn>& columns = source_columns(table);
  if (auto added_up = add_up_select_rows(produce, {.select = select,
                                                   .statement = context,
                                                   .source_columns = columns,
                                                   .row_width = columns.size(),
                                                   .where_applied = true,
                                                   .scope = &table_scope(table)}))
    return *std::move(added_up);

  BlockRows rows(table, read.columns, count_window_calls(select));
  scan_table(txn, table, read, context, [&](std::string_view, Row& row) { rows.add(row); });
  return std::move(rows).select(select, context);
}

}  // namespace vorlane
