#include "sync/table_source.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>
#include <utility>

#include "base/storage_error.h"
#include "base/utf8.h"
#include "page/branch_node.h"
#include "sync/limits.h"
#include "txn/read_txn.h"

namespace vorlane {
namespace {

MerkleHash hash_of(const ReadTxn& snapshot, const Page& page) {
  return snapshot.slot().merkle_scheme == MerkleScheme::Blake3 ? page.merkle_hash() : MerkleHash{};
}

// Before any long value is read.
void check_fits_message(const Page& leaf) {
  size_t size = sizeof(uint32_t);
  for (size_t slot = 0; slot < leaf.num_cells(); ++slot) {
    const LeafCell cell = leaf_node::cell_at(leaf, slot);
    const size_t value_size =
        cell.type == ValueType::Overflow ? OverflowRef::decode(cell.value).length : cell.value.size();
    if (value_size > SyncLimits::kValue)
      throw StorageError(StorageError::Sync,
                         fmt::format("value is {} bytes, sync limit is {}; streaming sync is required",
                                     value_size, SyncLimits::kValue));
    size += SyncLimits::kEntryHeader + cell.key.size() + value_size;
    if (size > SyncLimits::kPayload)
      throw StorageError(
          StorageError::Sync,
          fmt::format("leaf response is {} bytes, sync payload limit is {}", size, SyncLimits::kPayload));
  }
}

}  // namespace

std::vector<TableInfo> local_table_list(ReadTxn& snapshot) {
  std::vector<TableInfo> tables;
  for (std::string& name : snapshot.table_names()) {
    const std::unique_ptr<ReadTxn> reader = snapshot.reader();  // or the snapshot would keep every root
    const PageId root = reader->open_tree(name).root;
    tables.push_back({std::move(name), root, hash_of(snapshot, reader->page(root))});
  }
  return tables;
}

std::optional<std::string> validate_table_list(std::span<const TableInfo> tables) {
  std::set<std::string_view> names;
  PageIdSet roots;
  for (const auto& [name, root, hash] : tables) {
    if (name.empty() || name.size() > SyncLimits::kKey)
      return fmt::format("invalid advertised table name length {}", name.size());
    if (is_reserved_table(name))
      return fmt::format("all-table sync does not support reserved table '{}'", to_utf8_lossy(name));
    if (!names.insert(name).second)
      return fmt::format("table '{}' was advertised more than once", to_utf8_lossy(name));
    if (root == kNoPage)
      return fmt::format("table '{}' advertised an invalid root page", to_utf8_lossy(name));
    if (!roots.insert(root)) return fmt::format("root page {} was advertised for more than one table", root);
  }
  return std::nullopt;
}

const TableInfo* find_table_info(std::span<const TableInfo> tables, std::string_view name) {
  const auto found = std::ranges::lower_bound(tables, name, std::less<>(), &TableInfo::name);
  return found != tables.end() && found->name == name ? &*found : nullptr;
}

PageDigest digest_of(const ReadTxn& snapshot, const Page& page) {
  PageDigest digest{page.page_id(), page.page_type(), hash_of(snapshot, page)};
  if (page.page_type() == PageType::Leaf) return digest;
  if (page.page_type() != PageType::Branch) throw_invalid_page_type(page);
  for (size_t child = 0; child <= page.num_cells(); ++child)
    digest.children.push_back(branch_node::child_at(page, child));
  return digest;
}

LeafEntries::LeafEntries(ReadTxn& snapshot, PagePtr leaf) : leaf_(std::move(leaf)) {
  if (leaf_->page_type() != PageType::Leaf) throw_invalid_page_type(*leaf_);
  check_fits_message(*leaf_);
  entries_.reserve(leaf_->num_cells());
  for (size_t slot = 0; slot < leaf_->num_cells(); ++slot) {
    LeafCell cell = leaf_node::cell_at(*leaf_, slot);
    if (cell.type == ValueType::Overflow) {
      snapshot.read_overflow(OverflowRef::decode(cell.value), long_values_.emplace_back());
      cell.value = long_values_.back();
    }
    entries_.push_back({cell.key, cell.value, cell.type});
  }
}

TableSyncSource::TableSyncSource(ReadTxn& snapshot, PageId root) : snapshot_(snapshot) {
  announced_.insert(root);
  leaves_.insert(root);
}

PageDigest TableSyncSource::page_digest_for(PageId id) {
  if (!announced_.contains(id)) throw StorageError(StorageError::DatabaseCorrupted);
  PageDigest digest = digest_of(snapshot_, *snapshot_.load_checked_page(id));
  if (digest.page_type == PageType::Leaf) leaves_.insert(id);
  for (const PageId child : digest.children) announced_.insert(child);
  return digest;
}

LeafEntries TableSyncSource::leaf_diff_entries(PageId id) {
  if (!leaves_.contains(id)) throw StorageError(StorageError::DatabaseCorrupted);
  return LeafEntries(snapshot_, snapshot_.load_checked_page(id));
}

}  // namespace vorlane
