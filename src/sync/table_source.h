#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "sync/message.h"
#include "txn/page_id_set.h"

namespace vorlane {

class ReadTxn;

// The tables of a snapshot as a peer gets to see them: their list, the digests of pages, the entries of
// leaves.

// In the order of their names.
std::vector<TableInfo> local_table_list(ReadTxn& snapshot);

// Such trees belong to the engine, and never travel.
inline bool is_reserved_table(std::string_view name) { return name.starts_with("__"); }

// The first thing that is wrong with a list, if anything.
std::optional<std::string> validate_table_list(std::span<const TableInfo> tables);

// Null when there is none. The list is in the order of names.
const TableInfo* find_table_info(std::span<const TableInfo> tables, std::string_view name);

// Whether two hashes prove that their subtrees are equal. Zeros stand for a hash that is not known.
inline bool same_subtree(const MerkleHash& a, const MerkleHash& b) { return a == b && a != MerkleHash{}; }

// Throws `InvalidPageType` for what is neither a branch nor a leaf.
PageDigest digest_of(const ReadTxn& snapshot, const Page& page);

// The entries of one leaf, and what they point into. Throws when they would not fit into a message.
class LeafEntries {
 public:
  LeafEntries(ReadTxn& snapshot, PagePtr leaf);
  LeafEntries(const LeafEntries&) = delete;
  LeafEntries& operator=(const LeafEntries&) = delete;

  const std::vector<DiffEntry>& entries() const noexcept { return entries_; }

 private:
  const PagePtr leaf_;
  std::deque<std::string> long_values_;
  std::vector<DiffEntry> entries_;
};

// Answers a peer's questions about one table. The peer can only walk down from the root: a page that it was
// not told of is refused with `DatabaseCorrupted`.
class TableSyncSource {
 public:
  TableSyncSource(ReadTxn& snapshot, PageId root);

  PageDigest page_digest_for(PageId id);
  LeafEntries leaf_diff_entries(PageId id);

 private:
  ReadTxn& snapshot_;
  PageIdSet announced_;  // whose digest may be asked for
  PageIdSet leaves_;     // whose entries may: the root, and the leaves whose digest was given
};

}  // namespace vorlane
