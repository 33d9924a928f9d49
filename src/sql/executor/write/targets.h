#pragma once

#include <functional>
#include <string_view>
#include <vector>

#include "sql/executor/query_context.h"
#include "sql/executor/subquery/outer_row.h"
#include "sql/executor/write/row_mutation.h"
#include "sql/planner/table_read.h"
#include "sql/schema/catalog.h"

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
  using Visit = std::function<void(std::string_view key, Row& row)>;

  // `name` is what the statement calls the table. With `columns` it can find narrow rows, too.
  TargetSearch(const TableSchema& table, std::string_view name, const std::optional<Expr>& where,
               std::optional<std::vector<ColumnPosition>> columns, SuppliedRows supplied);

  // Those for which WHERE is true by now, all of them when there is none. They are read before anything
  // changes, so that a statement never meets what it has written itself.
  std::vector<TargetRow> find(const QueryContext& queries, ChangedTable& table) const;

  // The same rows one by one, of which only these columns may have been read. `visit` may move their values
  // away, and changes no tree.
  bool finds_narrow_rows() const noexcept { return is_narrow_; }
  void for_each_row(const QueryContext& queries, ChangedTable& table, const Visit& visit) const;

  // What subqueries see of the table.
  OuterRow outer_row() const;

 private:
  bool visit_by_key(const QueryContext& queries, ChangedTable& table, const Visit& visit) const;
  void visit_with_subqueries(const QueryContext& queries, const Visit& visit) const;

  const TableSchema& table_;
  const std::string_view name_;
  const std::optional<Expr>& where_;
  const bool is_narrow_;
  std::optional<TableRead> read_;  // nothing: the plan depends on what subqueries give
};

}  // namespace vorlane
