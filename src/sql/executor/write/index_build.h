#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "base/large_vector.h"
#include "sql/schema/table_schema.h"
#include "sql/value/column_buffer.h"
#include "sql/value/statement_context.h"
#include "txn/write_txn.h"

namespace vorlane {

// Entries of an index, to be inserted in the order of their keys: that fills the leaves of the tree and finds
// each place without a search.
class EntryRun {
 public:
  // Where each row has a greater key than the row before, `row_key` saves comparing them.
  void append(std::string_view key, std::string_view value, std::string_view row_key = "");
  void append(EntryRun run);
  size_t bytes() const noexcept { return bytes_; }

  void sort(const CancelFlag* cancel);
  // Once they are sorted. Fails with `UniqueViolation`.
  void insert_into(WriteTxn& txn, OpenTable& tree, const IndexDef& index) const;
  // Likewise: calls `visit(key, value)` for each, from one on until it returns false. Returns how far it
  // came.
  template <class Visit>
  size_t for_each(const Visit& visit, size_t first = 0) const {
    constexpr size_t kAhead = 16;
    for (size_t i = first; i < order_.size(); ++i) {
      // Neighbours in the tree lie far apart here, and each would be waited for twice.
      if (i + 2 * kAhead < order_.size()) __builtin_prefetch(&sorted_parts_[order_[i + 2 * kAhead]]);
      if (i + kAhead < order_.size()) __builtin_prefetch(sorted_parts_[order_[i + kAhead]].data());
      const char* const key = sorted_parts_[order_[i]].data();
      const auto [key_size, value_size] = sizes_[order_[i]];
      if (!visit(std::string_view(key, key_size), std::string_view(key + key_size, value_size))) return i;
    }
    return order_.size();
  }

 private:
  struct Sizes {
    uint32_t key;
    uint32_t value;
  };

  std::vector<TextBlocks> blocks_{1};  // of each entry the key, and behind it the value
  // What sorts each key. Most keys end with that of their row, which is left out: rows come in its order.
  // Where this cuts a key that only happens to end so, the tree still finds its place.
  LargeVector<std::string_view> sorted_parts_;
  LargeVector<Sizes> sizes_;
  LargeVector<uint32_t> order_;
  size_t bytes_ = 0;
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
