#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "sql/schema/table_schema.h"
#include "sql/value/statement_context.h"
#include "txn/write_txn.h"

namespace vorlane {

struct IndexEntry;

// Entries of an index in one buffer, to be inserted in the order of their keys: that fills the leaves of the
// tree and finds each place without a search.
class EntryRun {
 public:
  void append(const IndexEntry& entry);
  size_t bytes() const noexcept { return buffer_.size(); }

  void sort(const CancelFlag* cancel);
  // Fails with `UniqueViolation`.
  void insert_into(WriteTxn& txn, OpenTable& tree, const IndexDef& index) const;

 private:
  struct Entry {
    uint64_t rank;  // of the key
    size_t offset;
    uint32_t key_size;
    uint32_t value_size;
  };

  std::string_view key_of(const Entry& entry) const noexcept {
    return {buffer_.data() + entry.offset, entry.key_size};
  }
  std::string_view value_of(const Entry& entry) const noexcept {
    return {buffer_.data() + entry.offset + entry.key_size, entry.value_size};
  }

  std::string buffer_;
  std::vector<Entry> entries_;
};

// Makes the tree of an index that the table does not have yet, and fills it from the table's rows. Fails with
// `Unsupported` when the table cannot have such an index, with `UniqueViolation` when two rows collide in it,
// and with what computing its keys fails with.
void build_index(WriteTxn& txn, const TableSchema& table, const IndexDef& index,
                 const StatementContext& context);

// The same in two halves, of which only the second needs the writer; between them all entries are in memory.
// Both transactions must see the same rows in the table.
EntryRun prepare_index(Txn& txn, const TableSchema& table, const IndexDef& index,
                       const StatementContext& context);
void finish_index(WriteTxn& txn, const TableSchema& table, const IndexDef& index, const EntryRun& entries);

}  // namespace vorlane
