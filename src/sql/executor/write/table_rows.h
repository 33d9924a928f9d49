#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "sql/encoding/decode_plan.h"
#include "sql/encoding/row_layout.h"
#include "sql/executor/write/index_entries.h"
#include "sql/executor/write/waiting_entries.h"
#include "sql/schema/table_schema.h"
#include "sql/value/statement_context.h"
#include "txn/write_txn.h"
#include "vector/row_changes.h"

namespace vorlane {

class SetClause;

// Another row that keeps a new one out.
struct Collision {
  const IndexDef* index = nullptr;  // the UNIQUE one where they meet; null: their keys are equal
  std::string key;                  // of the other row
};

// The changes of a statement at whose index entries nobody looks before the last of them.
enum class Unseen : uint8_t { None, Changes, Removals };

// How a ChangedTable stores its rows together with their index entries. Each is known by its key in the
// table's tree.
class TableRows {
 public:
  TableRows(WriteTxn& txn, const TableSchema& table, const StatementContext& context);

  const TableSchema& table() const noexcept { return table_; }

  // Nothing when there is no such row any more.
  std::optional<Row> read(std::string_view key) { return read(key, whole_row_); }
  std::optional<Row> read(std::string_view key, const DecodePlan& columns);

  // There may be several: one in `first`, which may be null, goes before all others.
  std::optional<Collision> find_collision(std::span<const Value> row, const IndexDef* first);

  // Insertions and updates fail with `KeyTooLarge` and `RowTooLarge` before they change anything, and
  // half-way with `DuplicateKey` and `UniqueViolation`.
  void insert(std::span<const Value> row);

  // Both take the row as it is stored, for its index entries.
  void update(std::string_view key, std::span<const Value> old_row, std::span<const Value> new_row);
  void remove(std::string_view key, std::span<const Value> row);

  // For columns on which no key, UNIQUE index or generated column depends: `changed` has what `set` makes of
  // those that it names, and `row` at least its `entry_columns`.
  void update_cells(std::string_view key, const SetClause& set, std::span<const Value> row,
                    std::span<const Value> changed);

  // Returns how many there were.
  uint64_t clear();

  // Runs `change`, which changes so many rows, or more. If they are many and unseen, their entries wait until
  // it has ended, and are then written in the order of their indexes. Those of UNIQUE indexes keep other rows
  // out, and wait only where rows do nothing but go. When it fails, they are lost with what it has changed.
  template <class Change>
  void let_entries_wait(Unseen unseen, size_t rows, Change&& change) {
    const EndOfWait end{*this};
    unseen_ = unseen;
    finished_rows_ = 0;
    expect_rows(rows);
    change();
    if (waiting_) waiting_->write();
  }

 private:
  struct EndOfWait {
    TableRows& rows;
    ~EndOfWait() {
      rows.unseen_ = Unseen::None;
      rows.waiting_.reset();
    }
  };

  // What a change of a row means for an index.
  struct IndexChange {
    bool removes_old = false;
    bool inserts_new = false;
  };

  std::span<OpenIndex> indexes();
  void expect_rows(size_t count) {
    if (unseen_ != Unseen::None && WaitingEntries::are_worth_it(count)) collect_entries();
  }
  void collect_entries();
  void finish_row() {
    if (waiting_)
      waiting_->write_beyond(txn_.kept_pages() * kPageSize / 2);
    else
      expect_rows(++finished_rows_);
  }
  void write_cells(std::string_view key, std::span<const ColumnPosition> columns,
                   std::span<const Value> changed);
  bool fetch(std::string_view key);
  void encode_key(std::span<const Value> row);
  void encode(std::span<const Value> row);
  void check_row_size() const;
  std::optional<Collision> find_collision_in(OpenIndex& index, std::span<const Value> row);
  IndexChange index_change(const OpenIndex& index, std::span<const Value> old_row,
                           std::span<const Value> new_row, bool key_changes) const;

  WriteTxn& txn_;
  const TableSchema& table_;
  const DecodePlan& whole_row_;
  const RowLayout& layout_;
  const StatementContext& context_;
  OpenTable& rows_;
  std::optional<std::vector<OpenIndex>> indexes_;  // a change of cells does not need them
  Unseen unseen_ = Unseen::None;
  size_t finished_rows_ = 0;               // since they are unseen
  std::optional<WaitingEntries> waiting_;  // of some indexes
  std::optional<VectorWatch> vectors_;     // for the ANN indexes, which have no entries

  std::vector<IndexChange> index_changes_;  // of the row at hand, one for each index
  Row new_row_;                             // where only cells change
  std::string new_key_;
  std::string stored_row_;
  std::string patched_row_;

  // While stored_row_ is a row as it was fetched: its key, and the count of the transaction's changes then.
  std::string fetched_key_;
  std::optional<uint64_t> fetched_at_;
};

}  // namespace vorlane
