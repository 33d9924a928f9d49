#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "sql/executor/query_context.h"
#include "sql/executor/write/foreign_key_check.h"
#include "sql/executor/write/referring_rows.h"
#include "sql/executor/write/table_rows.h"
#include "sql/executor/write/triggers.h"

namespace vorlane {

class RowConstraints;
class SetClause;

// A table of which one statement changes rows. Every row that comes, changes or goes does so here, so this is
// the place for whatever must know of each. It fires the row triggers that it is handed, tests NOT NULL,
// CHECK, the row's own foreign keys and RESTRICT, and writes; what that means for the rows that refer to it
// is left to RowMutation.
//
// All that it is given outlives it. A failure may leave a row half written.
class ChangedTable {
 public:
  ChangedTable(const QueryContext& queries, const TableSchema& table);
  ChangedTable(const ChangedTable&) = delete;
  ChangedTable& operator=(const ChangedTable&) = delete;

  const TableSchema& schema() const noexcept { return rows_.table(); }
  const RowConstraints& constraints() const noexcept { return constraints_; }

  // Nothing when there is no such row any more.
  std::optional<Row> read(std::string_view key) { return rows_.read(key); }
  std::optional<Row> read(std::string_view key, const DecodePlan& columns) {
    return rows_.read(key, columns);
  }

  void insert(const Row& row, Triggers& triggers);
  // The same, unless another row keeps it out. Of several, one that it meets in `first` is told.
  std::optional<Collision> try_insert(const Row& row, const IndexDef* first, Triggers& triggers);

  // `set` has made the new row. Both fail with `Unsupported` when a BEFORE trigger has touched the row.
  void update(const TargetRow& row, const SetClause& set, Triggers& triggers);
  void remove(const TargetRow& row, Triggers& triggers);
  // After either of them, once the rows that refer to it have followed.
  void finish(const TargetRow& row, Triggers& triggers) {
    triggers.after_row(&row.old_row, row.new_row_or_null());
  }

  // Whether no trigger and no other table looks at the rows that go, or that `set` changes.
  bool removes_unseen(const Triggers& of_delete) { return of_delete.empty() && referring_rows().empty(); }
  bool updates_unseen(const SetClause& set, const Triggers& of_update);

  // Only for such rows. What changes must be in no CHECK, nor in anything else that TableRows names.
  void update_unseen(std::string_view key, const SetClause& set, std::span<const Value> row,
                     std::span<const Value> changed) {
    rows_.update_cells(key, set, row, changed);
  }
  void remove_unseen(std::string_view key, const Row& row) { rows_.remove(key, row); }
  // Removes all rows, and returns how many there were.
  uint64_t clear();

  // Around the changes of many rows, see TableRows. New ones are unseen where no trigger fires for them.
  template <class Change>
  void let_entries_wait(Unseen unseen, size_t rows, Change&& change) {
    rows_.let_entries_wait(unseen, rows, std::forward<Change>(change));
  }

  // One for each foreign key that refers to the table.
  std::span<ReferringRows> referring_rows();
  // For a stored row that may have lost its parent by this key, which is one of the table's.
  void check_parent(const TableForeignKey& key, std::span<const Value> row);

 private:
  void admit(const Row& row, Triggers& triggers);
  void announce(const TargetRow& row, Triggers& triggers);
  void check_own_keys(std::span<const Value> row);
  void check_changed_keys(const TargetRow& row, const SetClause& set);
  void check_restrictions(const TargetRow& row);
  void store(const Row& row, Triggers& triggers);

  const QueryContext& queries_;
  const RowConstraints& constraints_;
  TableRows rows_;
  std::vector<ForeignKeyCheck> own_keys_;                // in the order of the table's foreign keys
  std::optional<std::vector<ReferringRows>> referring_;  // new rows do not need them
};

}  // namespace vorlane
