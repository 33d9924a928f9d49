#include "sql/executor/write/index_build.h"

#include "base/sort.h"
#include "base/text_rank.h"
#include "sql/encoding/row_reader.h"
#include "sql/executor/write/index_entries.h"
#include "sql/schema/index_check.h"
#include "sql/value/sql_error.h"
#include "txn/tree/cursor.h"

namespace vorlane {
namespace {

// Entries of an index in one buffer, to be inserted in the order of their keys: that fills the leaves of the
// tree and finds each place without a search.
class EntryRun {
 public:
  // How much of the buffer is used before the entries go into the tree.
  static constexpr size_t kFull = 16 << 20;

  void append(const IndexEntry& entry) {
    entries_.push_back({text_rank(entry.key), buffer_.size(), static_cast<uint32_t>(entry.key.size()),
                        static_cast<uint32_t>(entry.value.size())});
    buffer_ += entry.key;
    buffer_ += entry.value;
  }

  bool is_full() const noexcept { return buffer_.size() >= kFull; }

  void insert_into(WriteTxn& txn, OpenTable& tree, const IndexDef& index) {
    stable_sort(
        entries_, [this](const Entry& a, const Entry& b) { return is_before(a, b); },
        txn.limits.cancel.get());
    for (const Entry& entry : entries_)
      if (!txn.insert(tree, key_of(entry), value_of(entry)) && index.unique)
        throw SqlError(SqlError::UniqueViolation, index.name);
    entries_.clear();
    buffer_.clear();
  }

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
  bool is_before(const Entry& a, const Entry& b) const noexcept {
    return a.rank != b.rank ? a.rank < b.rank : key_of(a) < key_of(b);
  }

  std::string buffer_;
  std::vector<Entry> entries_;
};

}  // namespace

void build_index(WriteTxn& txn, const TableSchema& table, const IndexDef& index,
                 const StatementContext& context) {
  if (auto problem = find_index_problem(table, index))
    throw SqlError(SqlError::Unsupported, *std::move(problem));
  const IndexEncoder encoder(table, index);
  const auto predicate = index.predicate ? std::optional(index.predicate->expr) : std::nullopt;
  const DecodePlan key_columns(table, encoder.key_columns());
  const RowReader reader(table, {.expr = predicate}, key_columns);
  OpenTable& tree = txn.create_table(encoder.tree_name());
  if (!has_entries(index.kind)) return;

  const StatementContext reading = index_context(context);
  EntryRun run;
  Row row;
  Cursor cursor(txn, txn.open_table(table.name).tree.root);
  for (bool more = cursor.seek(""); more;) {
    if (reader.read(cursor.key(), cursor.value(), row, reading))
      for_each_index_entry(encoder, row, cursor.key(), context,
                           [&](const IndexEntry& entry) { run.append(entry); });
    if (!run.is_full()) {
      more = cursor.next();
      continue;
    }
    const std::string next = std::string(cursor.key()) + '\0';
    run.insert_into(txn, tree, index);
    more = cursor.seek(next);  // a cursor does not outlive a change
  }
  run.insert_into(txn, tree, index);
}

}  // namespace vorlane
