#pragma once

#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "sql/executor/query_context.h"
#include "sql/executor/subquery/outer_row.h"
#include "sql/executor/write/row_mutation.h"
#include "sql/planner/table_read.h"
#include "sql/schema/catalog.h"
#include "sql/value/column_rows.h"

namespace vorlane {

// What INSERT, UPDATE and DELETE mean by the name that they give. WITH has no say in it. Fails with
// `TableNotFound`, and with `CannotModifyView` for a materialised view.
struct ChangeTarget {
  TablePtr table;  // one of the two is null
  std::shared_ptr<const ViewDef> view;
};
ChangeTarget find_target(const Catalog& catalog, std::string_view name);

// How the rows are found that an UPDATE or DELETE means. It never changes, and serves any number of runs. All
// that it is given outlives it.
class TargetSearch {
 public:
  // `name` is what the statement calls the table. With `columns` it can find narrow rows, too.
  TargetSearch(const TableSchema& table, std::string_view name, const std::optional<Expr>& where,
               std::optional<std::vector<ColumnPosition>> columns, SuppliedRows supplied);

  bool finds_all_rows() const noexcept { return !where_; }

  // Those for which WHERE is true by now, all of them when there is none. They are read before anything
  // changes, so that a statement never meets what it has written itself.
  std::vector<TargetRow> find(const QueryContext& queries, ChangedTable& table) const;

  // The same rows with nothing but their keys: all of them may be too long for the memory, as photos are.
  std::vector<TargetRow> find_keys(const QueryContext& queries) const;

  // The same rows, with NULL in all but these columns and those of the primary key.
  bool finds_narrow_rows() const noexcept { return narrow_columns_.has_value(); }
  std::span<const ColumnPosition> narrow_columns() const noexcept { return *narrow_columns_; }
  ColumnRows find_narrow(const QueryContext& queries) const;

  // Where WHERE says nothing but the key of one row. Who reads that through the ChangedTable leaves the
  // writer standing where the row is going to change.
  std::optional<std::string> named_key(const StatementContext& context) const {
    return read_ && read_->says_only_key() ? read_->bind_key(context) : std::nullopt;
  }

  // What subqueries see of the table.
  OuterRow outer_row() const;

 private:
  using Columns = std::optional<std::vector<ColumnPosition>>;  // nothing: all

  // A read of other columns than read_ has. It is made when triggers or other tables first want it.
  struct LateRead {
    std::once_flag is_made;
    std::optional<TableRead> read;
  };

  void scan(const QueryContext& queries, const Columns& columns, LateRead& late, const BatchSink& sink) const;
  void scan_with_subqueries(const QueryContext& queries, Columns columns, const BatchSink& sink) const;

  const TableSchema& table_;
  const std::string_view name_;
  const std::optional<Expr>& where_;
  const SuppliedRows supplied_;
  const Columns narrow_columns_;   // each once
  std::optional<TableRead> read_;  // nothing: the plan depends on what subqueries give
  mutable LateRead whole_read_, key_read_;
};

}  // namespace vorlane
