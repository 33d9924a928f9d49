#include "sql/executor/write/narrow_change.h"

#include <algorithm>
#include <numeric>

#include "base/cancel.h"
#include "base/eager.h"
#include "sql/encoding/row_key.h"
#include "sql/executor/sort/sort_columns.h"
#include "sql/executor/write/row_constraints.h"
#include "sql/tree/expr_traits.h"
#include "sql/value/column_rows.h"

namespace vorlane {
namespace {

// Into a row as wide as the table.
void read_cells(const ColumnRows& rows, size_t number, std::span<const ColumnPosition> columns, Row& row) {
  for (const ColumnPosition column : columns) row[column] = rows.at(number, column);
}

const std::string& key_of(const Row& row, const TableSchema& table, std::string& key) {
  key.clear();
  encode_row_key(row, table.primary_key, key);
  return key;
}

// An index of vectors is told of each changed row, and has no entries that say what it reads.
bool has_vector_index(const TableSchema& table) {
  return std::ranges::any_of(table.indexes, [](const IndexDef& index) { return !has_entries(index.kind); });
}

bool has_checks(const TableSchema& table) {
  return !table.check_constraints.empty() ||
         std::ranges::any_of(table.columns,
                             [](const TableColumn& column) { return column.check.has_value(); });
}

bool changes_cells_only(const TableSchema& table, const SetClause& set) {
  const auto changes = [&](const TableForeignKey& key) { return set.assigns_any(key.columns); };
  const auto may_collide = [&](const IndexEncoder& index) {
    return index.index().unique && index.reads_any(set.columns());
  };
  return generated_columns(table).empty() && !has_checks(table) && !has_vector_index(table) &&
         !set.assigns_any(table.primary_key) && std::ranges::none_of(index_encoders(table), may_collide) &&
         std::ranges::none_of(table.foreign_keys, changes);
}

void check_not_null(const TableSchema& table, const SetClause& set, const ColumnRows& values,
                    const CancelFlag* cancel) {
  const auto is_nullable = [&](ColumnPosition column) { return table.columns[column].nullable; };
  if (std::ranges::all_of(set.columns(), is_nullable)) return;
  const RowConstraints& constraints = RowConstraints::of(table);
  Row row(values.width());
  CancelTicker ticker(cancel);
  for (size_t i = 0; i < values.size(); ++i) {
    ticker.tick();
    read_cells(values, i, set.columns(), row);
    constraints.check_not_null(set.columns(), row);
  }
}

// The rows wait until they are written, with no more than that takes.
void forget_what_set_has_read(ColumnRows& found, const TargetSearch& search, const TableSchema& table,
                              const SetClause& set) {
  for (const ColumnPosition column : search.narrow_columns())
    if (std::ranges::count(table.primary_key, column) + std::ranges::count(set.entry_columns(), column) == 0)
      found.empty_column(column);
}

// The numbers of the rows in the order of the table, unless they are so few that nobody minds going to and
// fro, or lie in it already.
std::optional<LargeVector<uint32_t>> find_table_order(const ColumnRows& rows, const TableSchema& table,
                                                      const CancelFlag* cancel) {
  if (!WaitingEntries::are_worth_it(rows.size())) return std::nullopt;
  std::vector<SortColumn> keys;
  for (const ColumnPosition column : table.primary_key) keys.push_back({.values = rows.column(column)});
  LargeVector<uint32_t> order = sorted_rows(keys, rows.size(), UINT64_MAX, cancel);
  if (std::ranges::is_sorted(order)) return std::nullopt;
  return order;
}

ColumnRows last_rows(const ColumnRows& rows, size_t count) {
  std::vector<uint32_t> numbers(count);
  std::iota(numbers.begin(), numbers.end(), static_cast<uint32_t>(rows.size() - count));
  return rows.take(numbers);
}

// Now and then it lets go of the rows that are done, whose memory the written pages want.
void write_values(ChangedTable& table, const SetClause& set, ColumnRows found, ColumnRows values) {
  constexpr size_t kRowsInOneGo = unless_eager(8 * kBatchSize, 4);
  Row row(found.width()), changed(found.width());
  std::string key;
  for (;;) {
    const size_t left = found.size() > kRowsInOneGo ? found.size() / 4 : 0;
    for (size_t i = 0; i < found.size() - left; ++i) {
      read_cells(found, i, table.schema().primary_key, row);
      read_cells(found, i, set.entry_columns(), row);
      read_cells(values, i, set.columns(), changed);
      table.update_unseen(key_of(row, table.schema(), key), set, row, changed);
    }
    if (left == 0) break;
    found = last_rows(found, left);
    values = last_rows(values, left);
  }
}

}  // namespace

std::optional<std::vector<ColumnPosition>> columns_read_by_update(const TableSchema& table,
                                                                  std::span<const Assignment> assignments,
                                                                  const SetClause& set) {
  if (!changes_cells_only(table, set)) return std::nullopt;
  std::vector<ColumnPosition> columns;
  for (const Assignment& assignment : assignments) {
    if (expr_has_subquery(assignment.value)) return std::nullopt;
    for (const ColumnPosition column : expr_column_positions(assignment.value, table))
      columns.push_back(column);
  }
  columns.insert(columns.end(), set.entry_columns().begin(), set.entry_columns().end());
  return columns;
}

std::optional<std::vector<ColumnPosition>> columns_read_by_delete(const TableSchema& table) {
  if (table.has_virtual_columns || has_vector_index(table)) return std::nullopt;
  std::vector<ColumnPosition> columns;
  for (const IndexEncoder& index : index_encoders(table)) index.add_columns_to(columns);
  return columns;
}

void update_narrow_row(ChangedTable& table, std::string_view key, const SetClause& set,
                       const EvalContext& context) {
  Row changed(context.row.size());
  set.assign_values(context, changed);
  table.constraints().check_not_null(set.columns(), changed);
  table.update_unseen(key, set, context.row, changed);
}

uint64_t update_narrow_rows(const QueryContext& queries, ChangedTable& table, const TargetSearch& search,
                            const SetClause& set) {
  const TableSchema& schema = table.schema();
  const auto update_one = [&](std::string_view key, const Row& row) {
    update_narrow_row(table, key, set,
                      {.statement = queries.context, .scope = table_scope(schema), .row = row});
    return 1;
  };
  if (const std::optional<std::string> key = search.named_key(queries.context)) {
    const std::optional<Row> row = table.read(*key);
    return row ? update_one(*key, *row) : 0;
  }
  ColumnRows found = search.find_narrow(queries);
  const size_t count = found.size();
  if (count == 0) return 0;
  if (count == 1) {
    Row row(found.width());
    std::string key;
    found.read_row(0, row);
    return update_one(key_of(row, schema, key), row);
  }

  ColumnRows values = set.new_values(found, queries.context);
  check_not_null(schema, set, values, queries.cancel());
  forget_what_set_has_read(found, search, schema, set);
  if (const auto order = find_table_order(found, schema, queries.cancel())) {
    found = found.take(*order);
    values = values.take(*order);
  }
  table.let_entries_wait(Unseen::Changes, count,
                         [&] { write_values(table, set, std::move(found), std::move(values)); });
  return count;
}

uint64_t remove_narrow_rows(const QueryContext& queries, ChangedTable& table, const TargetSearch& search) {
  if (const std::optional<std::string> key = search.named_key(queries.context)) {
    const std::optional<Row> row = table.read(*key);
    if (row) table.remove_unseen(*key, *row);
    return row ? 1 : 0;
  }
  ColumnRows found = search.find_narrow(queries);
  if (const auto order = find_table_order(found, table.schema(), queries.cancel()))
    found = found.take(*order);
  Row row(found.width());
  std::string key;
  table.let_entries_wait(Unseen::Removals, found.size(), [&] {
    for (size_t i = 0; i < found.size(); ++i) {
      read_cells(found, i, search.narrow_columns(), row);
      table.remove_unseen(key_of(row, table.schema(), key), row);
    }
  });
  return found.size();
}

}  // namespace vorlane
