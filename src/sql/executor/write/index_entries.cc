#include "sql/executor/write/index_entries.h"

#include "sql/schema/foreign_key.h"

namespace vorlane {

void OpenIndex::insert_entries(std::span<const Value> row, std::string_view row_key) {
  for_each_index_entry(*encoder_, row, row_key, *context_, [this](const IndexEntry& entry) {
    if (!entry.exclusive)
      txn_->insert(*tree_, entry.key, entry.value);
    else if (!txn_->insert_if_absent(*tree_, entry.key, entry.value))
      throw unique_conflict(*table_, encoder_->index());
  });
}

void OpenIndex::remove_entries(std::span<const Value> row, std::string_view row_key) {
  for_each_index_entry(*encoder_, row, row_key, *context_,
                       [this](const IndexEntry& entry) { txn_->remove(*tree_, entry.key); });
}

std::optional<std::string> OpenIndex::find_conflict(std::span<const Value> row, std::string_view row_key) {
  Scratch<IndexEntry> entry;
  encoder_->encode_entry(row, row_key, *context_, *entry);
  std::string other_key;
  if (!entry->exclusive || !txn_->get(*tree_, entry->key, other_key)) return std::nullopt;
  return other_key;
}

std::vector<OpenIndex> open_indexes(WriteTxn& txn, const TableSchema& table,
                                    const StatementContext& context) {
  std::vector<OpenIndex> indexes;
  if (table.indexes.empty()) return indexes;
  indexes.reserve(table.indexes.size());
  for (const IndexEncoder& encoder : index_encoders(table))
    indexes.emplace_back(txn, table, encoder, context);
  return indexes;
}

void insert_index_entries(std::span<OpenIndex> indexes, std::span<const Value> row,
                          std::string_view row_key) {
  for (OpenIndex& index : indexes)
    if (index.covers(row)) index.insert_entries(row, row_key);
}

void remove_index_entries(std::span<OpenIndex> indexes, std::span<const Value> row,
                          std::string_view row_key) {
  for (OpenIndex& index : indexes)
    if (index.covers(row)) index.remove_entries(row, row_key);
}

SqlError unique_conflict(const TableSchema& table, const IndexDef& index) {
  if (index_backs_primary_key(table, index)) return SqlError(SqlError::DuplicateKey);
  return SqlError(SqlError::UniqueViolation, index.name);
}

}  // namespace vorlane
