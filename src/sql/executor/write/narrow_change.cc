#include "sql/executor/write/narrow_change.h"

#include <algorithm>

#include "base/cancel.h"
#include "base/scratch.h"
#include "sql/executor/write/row_constraints.h"
#include "sql/tree/expr_traits.h"
#include "sql/value/column_rows.h"

namespace vorlane {
namespace {

// Rows as wide as the table, each with its key in the table's tree.
class KeyedRows {
 public:
  explicit KeyedRows(size_t width) : rows_(width) {}

  void add(std::string_view key, Row& values) {
    keys_ += key;
    key_ends_.push_back(keys_.size());
    rows_.append_row(values);
  }

  size_t size() const noexcept { return rows_.size(); }

  // Calls `visit(key, row)`.
  template <class Visit>
  void for_each(const CancelFlag* cancel, Visit visit) const {
    CancelTicker ticker(cancel);
    Scratch<Row> row;
    for (size_t i = 0, begin = 0; i < size(); begin = key_ends_[i++]) {
      ticker.tick();
      rows_.read_row(i, *row);
      visit(std::string_view(keys_).substr(begin, key_ends_[i] - begin), *row);
    }
    row->clear();
  }

 private:
  std::string keys_;
  std::vector<size_t> key_ends_;
  ColumnRows rows_;
};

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

}  // namespace

std::optional<std::vector<ColumnPosition>> columns_read_by_update(const TableSchema& table,
                                                                  const UpdateStmt& update,
                                                                  const SetClause& set) {
  const auto changes = [&](const TableForeignKey& key) { return set.assigns_any(key.columns); };
  if (!generated_columns(table).empty() || has_checks(table) || has_vector_index(table) ||
      set.assigns_any(table.primary_key) || set.assigns_any(indexed_columns(table)) ||
      std::ranges::any_of(table.foreign_keys, changes))
    return std::nullopt;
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

uint64_t update_narrow_rows(const QueryContext& queries, ChangedTable& table, const TargetSearch& search,
                            const SetClause& set) {
  const RowConstraints& constraints = RowConstraints::of(table.schema());
  KeyedRows changes(table.schema().columns.size());
  Row values(table.schema().columns.size());
  search.for_each_row(queries, table, [&](std::string_view key, Row& row) {
    set.assign_values(row, queries.context, values);
    constraints.check_not_null(set.columns(), values);
    changes.add(key, values);
  });
  changes.for_each(queries.cancel(), [&](std::string_view key, const Row& row) {
    table.update_cells(key, set.columns(), row);
  });
  return changes.size();
}

uint64_t remove_narrow_rows(const QueryContext& queries, ChangedTable& table, const TargetSearch& search) {
  KeyedRows found(table.schema().columns.size());
  search.for_each_row(queries, table, [&](std::string_view key, Row& row) { found.add(key, row); });
  found.for_each(queries.cancel(),
                 [&](std::string_view key, const Row& row) { table.remove_unseen(key, row); });
  return found.size();
}

}  // namespace vorlane
