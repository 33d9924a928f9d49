#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/scratch.h"
#include "sql/encoding/index_entry.h"
#include "sql/encoding/postings.h"
#include "sql/value/sql_error.h"
#include "txn/write_txn.h"

namespace vorlane {

// Calls `visit(entry)` for each entry of a row in an index that has the row: one in a B-tree, one for every
// term in an index with postings. Whatever fails does so before the first. The entry is good during the call.
template <class Visit>
void for_each_index_entry(const IndexEncoder& encoder, std::span<const Value> row, std::string_view row_key,
                          const StatementContext& context, Visit&& visit) {
  const IndexDef& index = encoder.index();
  if (is_inverted(index.kind)) {
    const Value& value = row[std::get<KeyColumn>(index.keys.front()).position];
    for (const IndexTerm& term : index_terms(value, index.kind, context.cancel))
      visit(IndexEntry{make_posting_key(term.term, row_key), term.value});
    return;
  }
  Scratch<IndexEntry> entry;
  encoder.encode_entry(row, row_key, context, *entry);
  visit(std::as_const(*entry));
}

struct EntryChanges;

// One index of a table, open for a statement that writes rows. A row comes with its key in the table's tree.
class OpenIndex {
 public:
  OpenIndex(WriteTxn& txn, const TableSchema& table, const IndexEncoder& encoder,
            const StatementContext& context)
      : txn_(&txn),
        table_(&table),
        encoder_(&encoder),
        context_(&context),
        tree_(&txn.open_table(encoder.tree_name())) {}

  const IndexEncoder& encoder() const noexcept { return *encoder_; }

  // Whether the index has the row; only a partial one leaves rows out. What follows is for rows that it has.
  // Fails where the index is `Kept`: its entries must not change.
  bool covers(std::span<const Value> row) const;

  // Fails with `unique_conflict` and changes nothing when another row has the same unique key.
  void insert_entries(std::span<const Value> row, std::string_view row_key);
  void remove_entries(std::span<const Value> row, std::string_view row_key);
  void clear() { txn_->clear_table(*tree_); }

  // Lets entries that come and go wait there, but for those that keep other rows out; null ends it.
  void collect_in(EntryChanges* waiting) noexcept { waiting_ = waiting; }
  // Once the rows of the table are as these entries say.
  void write(EntryChanges changes);

  // The key of the row that has the same unique key. Only for a UNIQUE index.
  std::optional<std::string> find_conflict(std::span<const Value> row, std::string_view row_key);

 private:
  void remove_entry(std::string_view key, std::string_view row_key);
  std::optional<std::string> find_shared_posting(std::string_view posting, std::string_view row_key);

  WriteTxn* txn_;
  const TableSchema* table_;
  const IndexEncoder* encoder_;
  const StatementContext* context_;
  OpenTable* tree_;
  EntryChanges* waiting_ = nullptr;
};

// The indexes of a table that have entries, in their order. Everything that is passed outlives them.
std::vector<OpenIndex> open_indexes(WriteTxn& txn, const TableSchema& table, const StatementContext& context);

// The failure of a row that collides with another one in a UNIQUE index: `DuplicateKey` when the index stands
// in for the primary key, else `UniqueViolation`.
SqlError unique_conflict(const TableSchema& table, const IndexDef& index);

}  // namespace vorlane
