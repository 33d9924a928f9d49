#pragma once

#include <optional>
#include <span>
#include <vector>

#include "sql/eval/bind_names.h"
#include "sql/schema/table_schema.h"
#include "sql/tree/expr.h"

namespace vorlane {

// The columns by which the trees of a table lie. What an index computes is a column as well, behind those of
// the table, and so is a text under another collation than its column's. With the columns id and email:
//
//   CREATE INDEX ON usr (LOWER(email), id)         columns 2 and 0
//   CREATE INDEX ON usr (email COLLATE NOCASE)     column 3
//
// So what serves `email = 'x'` and `ORDER BY email` also serves `LOWER(email) = 'x'`. Made once and kept with
// the schema.
class TreeKeys {
 public:
  struct OfIndex {
    // Those of the index, and behind them those of the primary key. They end before a key whose values may be
    // of several types.
    std::vector<ColumnPosition> columns = {};
    size_t own = 0;        // so many are the index's
    size_t in_entry = 0;   // so many stand in the key of each entry: none but in a B-tree
    size_t described = 0;  // so many EXPLAIN knows
    // The parts of the predicate of a partial index, as `bind_to_run` leaves them.
    std::vector<Expr> predicate = {};

    std::span<const ColumnPosition> own_columns() const noexcept { return {columns.data(), own}; }
    std::span<const ColumnPosition> entry_columns() const noexcept { return {columns.data(), in_entry}; }
    std::span<const ColumnPosition> described_columns() const noexcept { return {columns.data(), described}; }
  };

  explicit TreeKeys(const TableSchema& table);
  static const TreeKeys& of(const TableSchema& table);

  const TableSchema& table() const noexcept { return table_; }
  const std::vector<ColumnPosition>& primary() const noexcept { return primary_; }
  const OfIndex& of_index(const IndexDef& index) const noexcept {
    return indexes_[&index - table_.indexes.data()];
  }

  bool is_of_table(ColumnPosition column) const noexcept { return column < table_.columns.size(); }
  // Also of what is none of the table: its type, its collation, and whether it may be NULL.
  const TableColumn& column(ColumnPosition position) const noexcept {
    return is_of_table(position) ? table_.columns[position]
                                 : computed_[position - table_.columns.size()].column;
  }

  // The column that an expression is, if it is one, whatever COLLATE says around it.
  std::optional<ColumnPosition> find(const Expr& expr, SuppliedRows supplied) const;
  // The same column where its values compare under this collation.
  std::optional<ColumnPosition> with_collation(ColumnPosition column, Collation collation) const;

  // Whether the keys of the column lie like its values. A few of these may be of another type.
  bool has_order(ColumnPosition column) const noexcept;
  // Whether EXPLAIN tells that a comparison of this expression, which is the column, leads to an index.
  bool is_described(ColumnPosition column, const Expr& expr) const;

  // Whether an index has worked out the expression, as it was parsed, for every row.
  bool have_worked_out(const Expr& written) const;

 private:
  struct Computed {
    TableColumn column;
    const Expr* written = nullptr;  // null: a column of the table
    Expr bound = {};
    bool has_order = true;
    ColumnPosition collated = 0;  // that column
  };

  OfIndex read(const IndexDef& index);
  std::optional<ColumnPosition> add(const Expr& expr);
  ColumnPosition add(KeyColumn key);
  ColumnPosition add(Computed computed);

  const TableSchema& table_;
  const ColumnScope& scope_;
  std::vector<Computed> computed_;
  std::vector<ColumnPosition> primary_;
  std::vector<OfIndex> indexes_;  // in the order of the table's
};

}  // namespace vorlane
