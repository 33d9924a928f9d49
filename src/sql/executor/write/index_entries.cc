#include "sql/executor/write/index_entries.h"

#include <fmt/format.h>

#include "sql/encoding/decode_plan.h"
#include "sql/executor/write/waiting_entries.h"
#include "sql/schema/foreign_key.h"
#include "sql/value/refuse.h"

namespace vorlane {

bool OpenIndex::covers(std::span<const Value> row) const {
  const IndexDef& index = encoder_->index();
  if (index.state == IndexState::Kept)
    refuse(fmt::format("index '{}' needs a time zone that this system lacks", index.name));
  return encoder_->predicate_matches(row, *context_);
}

void OpenIndex::insert_entries(std::span<const Value> row, std::string_view row_key) {
  for_each_index_entry(*encoder_, row, row_key, *context_, [this](const IndexEntry& entry) {
    if (entry.exclusive) {
      if (!txn_->insert_if_absent(*tree_, entry.key, entry.value))
        throw unique_conflict(*table_, encoder_->index());
    } else if (waiting_ != nullptr) {
      WriteTxn::check_key_size(entry.key);
      waiting_->inserted.append(entry.key, entry.value);
    } else {
      txn_->insert(*tree_, entry.key, entry.value);
    }
  });
}

void OpenIndex::remove_entries(std::span<const Value> row, std::string_view row_key) {
  for_each_index_entry(*encoder_, row, row_key, *context_, [&](const IndexEntry& entry) {
    if (waiting_ != nullptr)
      waiting_->removed.append(entry.key, row_key);
    else
      remove_entry(entry.key, row_key);
  });
}

// The row is one that does not count any more, though the table may still have it.
void OpenIndex::remove_entry(std::string_view key, std::string_view row_key) {
  const bool has_postings = is_inverted(encoder_->index().kind);
  if (const auto others = has_postings ? find_shared_posting(key, row_key) : std::nullopt)
    txn_->insert(*tree_, key, *others);
  else
    txn_->remove(*tree_, key);
}

void OpenIndex::write(EntryChanges changes) {
  auto& [removed, inserted] = changes;
  removed.sort(context_->cancel);
  inserted.sort(context_->cancel);
  size_t next = 0;
  const auto insert_before = [&](std::optional<std::string_view> end) {
    next = inserted.for_each(
        [&](std::string_view key, std::string_view value) {
          if (end && key >= *end) return false;
          txn_->insert(*tree_, key, value);
          return true;
        },
        next);
  };
  removed.for_each([&](std::string_view key, std::string_view row_key) {
    insert_before(key);
    remove_entry(key, row_key);
    return true;
  });
  insert_before(std::nullopt);
}

// Terms and keys may hold the byte that separates them, so that the posting of one row is also that of
// another row for another term. The result is what it holds for that one.
std::optional<std::string> OpenIndex::find_shared_posting(std::string_view posting,
                                                          std::string_view row_key) {
  std::optional<std::string> value;
  std::string stored;
  for (size_t at = 0; !value && (at = posting.find(kPostingSeparator, at)) != std::string_view::npos;) {
    const std::string_view key = posting.substr(++at);
    if (key == row_key || !txn_->get(txn_->open_table(table_->name), key, stored)) continue;
    const Row other = DecodePlan::of_whole_row(*table_).decode_row(key, stored, *context_);
    if (!covers(other)) continue;
    for_each_index_entry(*encoder_, other, key, *context_, [&](const IndexEntry& entry) {
      if (entry.key == posting) value = entry.value;
    });
  }
  return value;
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

SqlError unique_conflict(const TableSchema& table, const IndexDef& index) {
  if (index_backs_primary_key(table, index)) return SqlError(SqlError::DuplicateKey);
  return SqlError(SqlError::UniqueViolation, index.name);
}

}  // namespace vorlane
