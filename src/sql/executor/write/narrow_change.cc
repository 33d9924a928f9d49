#include "sql/executor/write/narrow_change.h"

#include <algorithm>

#include "base/cancel.h"
#include "sql/encoding/row_key.h"
#include "sql/executor/write/row_constraints.h"
#include "sql/tree/expr_traits.h"
#include "sql/value/column_rows.h"

namespace vorlane {
namespace {

// Reads some columns of kept rows, one row at a time, into a row as wide as the table.
class CellReader {
 public:
  CellReader(const ColumnRows& rows, std::span<const ColumnPosition> columns) : values_(rows.width()) {
    for (const ColumnPosition position : columns) columns_.push_back({position, rows.column(position)});
  }

  const Row& read(size_t row) {
    for (const auto& [position, column] : columns_) values_[position] = column.at(row);
    return values_;
  }

 private:
  struct PlacedColumn {
    ColumnPosition position;
    Column column;
  };

  std::vector<PlacedColumn> columns_;
  Row values_;
};

// Calls `visit(key, number of the row)`.
template <class Visit>
void for_each_key(const TableSchema& table, const ColumnRows& rows, Visit visit) {
  CellReader parts(rows, table.primary_key);
  std::string key;
  for (size_t row = 0; row < rows.size(); ++row) {
    key.clear();
    encode_row_key(parts.read(row), table.primary_key, key);
    visit(key, row);
  }
}

// An index of vectors is told of each changed row, and has no entries that say what it reads.
bool has_vector_index(const TableSchema& table) {
  return index_encoders(table).size() != table.indexes.size();
}

std::vector<ColumnPosition> indexed_columns(const TableSchema& table) {
  std::vector<ColumnPosition> columns;
  for (const IndexEncoder& index : index_encoders(table)) {
    columns.insert(columns.end(), index.key_columns().begin(), index.key_columns().end());
    columns.insert(columns.end(), index.predicate_columns().begin(), index.predicate_columns().end());
  }
  return columns;
}

bool has_checks(const TableSchema& table) {
  return !table.check_constraints.empty() ||
         std::ranges::any_of(table.columns,
                             [](const TableColumn& column) { return column.check.has_value(); });
}

void check_not_null(const TableSchema& table, const SetClause& set, const ColumnRows& values,
                    const CancelFlag* cancel) {
  const auto is_nullable = [&](ColumnPosition column) { return table.columns[column].nullable; };
  if (std::ranges::all_of(set.columns(), is_nullable)) return;
  const RowConstraints& constraints = RowConstraints::of(table);
  CellReader cells(values, set.columns());
  CancelTicker ticker(cancel);
  for (size_t row = 0; row < values.size(); ++row) {
    ticker.tick();
    constraints.check_not_null(set.columns(), cells.read(row));
  }
}

}  // namespace

bool changes_cells_only(const TableSchema& table, const SetClause& set) {
  const auto changes = [&](const TableForeignKey& key) { return set.assigns_any(key.columns); };
  return generated_columns(table).empty() && !has_checks(table) && !has_vector_index(table) &&
         !set.assigns_any(table.primary_key) && !set.assigns_any(indexed_columns(table)) &&
         std::ranges::none_of(table.foreign_keys, changes);
}

std::optional<std::vector<ColumnPosition>> columns_read_by_update(const TableSchema& table,
                                                                  const UpdateStmt& update,
                                                                  const SetClause& set) {
  if (!changes_cells_only(table, set)) return std::nullopt;
  std::vector<ColumnPosition> columns;
  for (const Assignment& assignment : update.assignments) {
    if (expr_has_subquery(assignment.value)) return std::nullopt;
    for (const ColumnPosition column : expr_column_positions(assignment.value, table))
      columns.push_back(column);
  }
  return columns;
}

std::optional<std::vector<ColumnPosition>> columns_read_by_delete(const TableSchema& table) {
  if (table.has_virtual_columns || has_vector_index(table)) return std::nullopt;
  return indexed_columns(table);
}

void update_narrow_row(ChangedTable& table, std::string_view key, const SetClause& set,
                       const EvalContext& context) {
  Row values(context.row.size());
  set.assign_values(context, values);
  RowConstraints::of(table.schema()).check_not_null(set.columns(), values);
  table.update_cells(key, set.columns(), values);
}

uint64_t update_narrow_rows(const QueryContext& queries, ChangedTable& table, const TargetSearch& search,
                            const SetClause& set) {
  const TableSchema& schema = table.schema();
  if (const std::optional<std::string> key = search.named_key(queries.context)) {
    const std::optional<Row> row = table.read(*key);
    if (row)
      update_narrow_row(table, *key, set,
                        {.statement = queries.context, .scope = table_scope(schema), .row = *row});
    return row ? 1 : 0;
  }
  const ColumnRows found = search.find_narrow(queries);
  const ColumnRows values = set.new_values(found, queries.context);
  check_not_null(schema, set, values, queries.cancel());
  CellReader cells(values, set.columns());
  for_each_key(schema, found, [&](std::string_view key, size_t row) {
    table.update_cells(key, set.columns(), cells.read(row));
  });
  return found.size();
}

uint64_t remove_narrow_rows(const QueryContext& queries, ChangedTable& table, const TargetSearch& search) {
  if (const std::optional<std::string> key = search.named_key(queries.context)) {
    const std::optional<Row> row = table.read(*key);
    if (row) table.remove_unseen(*key, *row);
    return row ? 1 : 0;
  }
  const ColumnRows found = search.find_narrow(queries);
  CellReader cells(found, indexed_columns(table.schema()));
  for_each_key(table.schema(), found,
               [&](std::string_view key, size_t row) { table.remove_unseen(key, cells.read(row)); });
  return found.size();
}

}  // namespace vorlane
