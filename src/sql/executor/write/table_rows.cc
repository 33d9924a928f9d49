#include "sql/executor/write/table_rows.h"

#include <algorithm>

#include "sql/encoding/row_key.h"
#include "sql/encoding/row_patch.h"
#include "sql/executor/write/set_clause.h"
#include "sql/value/sql_error.h"

namespace vorlane {

TableRows::TableRows(WriteTxn& txn, const TableSchema& table, const StatementContext& context)
    : txn_(txn),
      table_(table),
      whole_row_(DecodePlan::of_whole_row(table)),
      layout_(whole_row_.stored().layout()),
      context_(context),
      rows_(txn.open_table(table.name)),
      vectors_(VectorWatch::of(txn, table)) {}

std::optional<Row> TableRows::read(std::string_view key, const DecodePlan& columns) {
  if (!fetch(key)) return std::nullopt;
  return columns.decode_row(key, stored_row_, context_);
}

std::optional<Collision> TableRows::find_collision(std::span<const Value> row, const IndexDef* first) {
  txn_.spill_beyond();  // every row may collide, and then nothing changes
  encode_key(row);
  if (first != nullptr) {
    for (OpenIndex& index : indexes())
      if (&index.encoder().index() == first)
        if (auto collision = find_collision_in(index, row)) return collision;
  }
  if (fetch(new_key_)) return Collision{nullptr, new_key_};
  for (OpenIndex& index : indexes())
    if (auto collision = find_collision_in(index, row)) return collision;
  return std::nullopt;
}

std::optional<Collision> TableRows::find_collision_in(OpenIndex& index, std::span<const Value> row) {
  if (!index.encoder().index().unique || !index.covers(row)) return std::nullopt;
  std::optional<std::string> key = index.find_conflict(row, new_key_);
  if (!key) return std::nullopt;
  return Collision{&index.encoder().index(), *std::move(key)};
}

void TableRows::insert(std::span<const Value> row) {
  encode(row);
  if (!txn_.insert_if_absent(rows_, new_key_, stored_row_)) throw SqlError(SqlError::DuplicateKey);
  for (OpenIndex& index : indexes())
    if (index.covers(row)) index.insert_entries(row, new_key_);
  if (vectors_) vectors_->inserted(row);
  finish_row();
}

void TableRows::update(std::string_view key, std::span<const Value> old_row, std::span<const Value> new_row) {
  encode(new_row);
  const bool key_changes = new_key_ != key;
  index_changes_.clear();
  for (const OpenIndex& index : indexes())
    index_changes_.push_back(index_change(index, old_row, new_row, key_changes));

  for (size_t i = 0; i < indexes().size(); ++i)
    if (index_changes_[i].removes_old) indexes()[i].remove_entries(old_row, key);
  if (key_changes) {
    txn_.remove(rows_, key);
    if (!txn_.insert_if_absent(rows_, new_key_, stored_row_)) throw SqlError(SqlError::DuplicateKey);
  } else {
    txn_.insert(rows_, key, stored_row_);
  }
  for (size_t i = 0; i < indexes().size(); ++i)
    if (index_changes_[i].inserts_new) indexes()[i].insert_entries(new_row, new_key_);
  if (vectors_) vectors_->updated(old_row, new_row);
  finish_row();
}

void TableRows::update_cells(std::string_view key, const SetClause& set, std::span<const Value> row,
                             std::span<const Value> changed) {
  write_cells(key, set.columns(), changed);
  if (set.entry_columns().empty()) return;
  new_row_.assign(row.begin(), row.end());
  for (const ColumnPosition column : set.columns()) new_row_[column] = changed[column];
  for (OpenIndex& index : indexes()) {
    if (!index.encoder().reads_any(set.columns())) continue;
    const IndexChange change = index_change(index, row, new_row_, false);
    if (change.removes_old) index.remove_entries(row, key);
    if (change.inserts_new) index.insert_entries(new_row_, key);
  }
  finish_row();
}

void TableRows::write_cells(std::string_view key, std::span<const ColumnPosition> columns,
                            std::span<const Value> changed) {
  if (!fetch(key)) throw StorageError(StorageError::DatabaseCorrupted);  // it was read a moment ago
  fetched_at_.reset();
  // A row from before ADD COLUMN gets its defaults.
  if (StoredRow(stored_row_).slots() < table_.slot_columns.size())
    layout_.encode(whole_row_.decode_row(key, stored_row_, context_), stored_row_);
  for (const ColumnPosition column : columns) {
    const size_t slot = table_.slot_of(column);
    if (try_overwrite_cell(stored_row_, layout_, slot, changed[column])) continue;
    set_encoded_row_column(stored_row_, slot, changed[column], patched_row_);
    stored_row_.swap(patched_row_);
  }
  check_row_size();
  txn_.insert(rows_, key, stored_row_);
}

void TableRows::remove(std::string_view key, std::span<const Value> row) {
  for (OpenIndex& index : indexes())
    if (index.covers(row)) index.remove_entries(row, key);
  txn_.remove(rows_, key);
  if (vectors_) vectors_->removed(row);
  finish_row();
}

uint64_t TableRows::clear() {
  const uint64_t count = txn_.clear_table(rows_);
  for (OpenIndex& index : indexes()) index.clear();
  if (vectors_) vectors_->cleared();
  return count;
}

void TableRows::collect_entries() {
  std::vector<OpenIndex*> waiting;
  for (OpenIndex& index : indexes())
    if (unseen_ == Unseen::Removals || !index.encoder().index().unique) waiting.push_back(&index);
  waiting_.emplace(waiting);
}

std::span<OpenIndex> TableRows::indexes() {
  if (!indexes_) indexes_ = open_indexes(txn_, table_, context_);
  return *indexes_;
}

// Fills stored_row_, unless it has this row already: a row is met, read and then changed.
bool TableRows::fetch(std::string_view key) {
  if (fetched_at_ == txn_.mutation_count() && fetched_key_ == key) return true;
  fetched_at_.reset();
  if (!txn_.get(rows_, key, stored_row_)) return false;
  fetched_key_ = key;
  fetched_at_ = txn_.mutation_count();
  return true;
}

// Fills new_key_.
void TableRows::encode_key(std::span<const Value> row) {
  new_key_.clear();
  encode_row_key(row, table_.primary_key, new_key_);
  if (new_key_.size() > WriteTxn::kMaxKey)
    throw SqlError(SqlError::KeyTooLarge, new_key_.size(), WriteTxn::kMaxKey);
}

// Fills new_key_ and stored_row_.
void TableRows::encode(std::span<const Value> row) {
  encode_key(row);
  fetched_at_.reset();
  layout_.encode(row, stored_row_);
  check_row_size();
}

void TableRows::check_row_size() const {
  if (stored_row_.size() > OverflowRef::kMaxLength)
    throw SqlError(SqlError::RowTooLarge, stored_row_.size(), OverflowRef::kMaxLength);
}

TableRows::IndexChange TableRows::index_change(const OpenIndex& index, std::span<const Value> old_row,
                                               std::span<const Value> new_row, bool key_changes) const {
  // So one that is `Kept` refuses only what could change its entries.
  if (!key_changes && !index.encoder().sees_change(old_row, new_row)) return {};
  const bool had_entry = index.covers(old_row);
  const bool has_entry = index.covers(new_row);
  const bool stays_equal = had_entry && has_entry && !key_changes &&
                           std::ranges::all_of(index.encoder().key_columns(), [&](ColumnPosition column) {
                             return values_identical(old_row[column], new_row[column]);
                           });
  if (stays_equal) return {};
  return {.removes_old = had_entry, .inserts_new = has_entry};
}

}  // namespace vorlane
