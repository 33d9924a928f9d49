#include "txn/table_names.h"

#include "base/byte_order.h"
#include "base/bytes.h"
#include "base/storage_error.h"
#include "base/utf8.h"
#include "txn/commit/commit_slot.h"

namespace vorlane {

TableRecord TableRecord::decode(std::string_view value) {
  if (value.size() != kSize) throw StorageError(StorageError::DatabaseCorrupted);
  ByteReader reader(value);
  TableRecord record;
  record.root = reader.take<PageId>();
  record.entries = reader.take<uint64_t>();
  record.depth = reader.take<uint16_t>();
  return record;
}

std::string TableRecord::encode() const {
  std::string value;
  append_le<PageId>(value, root);
  append_le<uint64_t>(value, entries);
  append_le<uint16_t>(value, depth);
  value.resize(kSize);
  return value;
}

std::optional<TableRecord> TableNameCache::find(std::string_view name) {
  const std::lock_guard lock(mutex_);
  const auto record = records_.find(name);
  if (record == records_.end()) return std::nullopt;
  return record->second;
}

void TableNameCache::add(std::string_view name, const TableRecord& record) {
  const std::lock_guard lock(mutex_);
  if (records_.size() < kCapacity) records_.emplace(name, record);
}

NameCollisions::NameCollisions(const std::vector<std::string>& names) {
  tsl::robin_map<uint32_t, std::string_view, NumberHash> first_names;
  for (const std::string& name : names) {
    const uint32_t hash = named_table_hash(name);
    const auto [first, is_new] = first_names.emplace(hash, name);
    if (!is_new) pairs_.emplace(hash, std::pair(std::string(first->second), name));
  }
}

void NameCollisions::check(std::string_view name) const {
  if (pairs_.empty()) return;
  const uint32_t hash = named_table_hash(name);
  const auto pair = pairs_.find(hash);
  if (pair == pairs_.end()) return;
  const auto& [first, second] = pair->second;
  throw StorageError(StorageError::NamedTableHashCollision, to_utf8_lossy(name),
                     to_utf8_lossy(name == first ? second : first), hash);
}

}  // namespace vorlane
