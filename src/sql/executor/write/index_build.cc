#include "sql/executor/write/index_build.h"

#include "base/sort.h"
#include "base/text_rank.h"
#include "sql/encoding/row_reader.h"
#include "sql/executor/write/index_entries.h"
#include "sql/schema/index_check.h"
#include "sql/schema/tree_names.h"
#include "sql/value/sql_error.h"
#include "txn/tree/cursor.h"

namespace vorlane {
namespace {

// How much is collected at a time where the entries can go into the tree at once.
constexpr size_t kRunBytes = 16 << 20;

const IndexDef& checked(const TableSchema& table, const IndexDef& index) {
  if (auto problem = find_index_problem(table, index))
    throw SqlError(SqlError::Unsupported, *std::move(problem));
  return index;
}

// Reads a table for the entries of an index, in one go or in several: trees may change between them.
class EntryCollector {
 public:
  EntryCollector(const TableSchema& table, const IndexDef& index, const StatementContext& context)
      : table_(table),
        context_(context),
        encoder_(table, checked(table, index)),
        key_columns_(table, encoder_.key_columns()),
        reader_(index.predicate ? filtering_reader(index.predicate->expr) : RowReader(key_columns_)),
        is_done_(!has_entries(index.kind)) {}

  bool is_done() const noexcept { return is_done_; }

  // Those of the next rows, sorted.
  EntryRun collect(Txn& txn, size_t enough_bytes) {
    EntryRun run;
    if (is_done_) return run;
    const StatementContext reading = index_context(context_);
    Row row;
    Cursor cursor(txn, txn.open_tree(table_.name).root);
    bool more = cursor.seek(next_key_);
    for (; more && run.bytes() < enough_bytes; more = cursor.next())
      if (reader_.read(cursor.key(), cursor.value(), row, reading))
        for_each_index_entry(encoder_, row, cursor.key(), context_,
                             [&](const IndexEntry& entry) { run.append(entry); });
    is_done_ = !more;
    if (more) next_key_ = cursor.key();
    run.sort(txn.limits.cancel.get());
    return run;
  }

 private:
  RowReader filtering_reader(Expr predicate) {
    split_.emplace(table_, predicate, key_columns_);
    bind_names(predicate, table_scope(table_));
    return {*split_, std::move(predicate)};
  }

  const TableSchema& table_;
  const StatementContext& context_;
  const IndexEncoder encoder_;
  const DecodePlan key_columns_;
  std::optional<SplitDecodePlan> split_;  // of a partial index
  const RowReader reader_;
  std::string next_key_;
  bool is_done_;
};

}  // namespace

void EntryRun::append(const IndexEntry& entry) {
  entries_.push_back({text_rank(entry.key), buffer_.size(), static_cast<uint32_t>(entry.key.size()),
                      static_cast<uint32_t>(entry.value.size())});
  buffer_ += entry.key;
  buffer_ += entry.value;
}

void EntryRun::sort(const CancelFlag* cancel) {
  const auto is_before = [this](const Entry& a, const Entry& b) {
    return a.rank != b.rank ? a.rank < b.rank : key_of(a) < key_of(b);
  };
  stable_sort(entries_, is_before, cancel);
}

void EntryRun::insert_into(WriteTxn& txn, OpenTable& tree, const IndexDef& index) const {
  for (const Entry& entry : entries_)
    if (!txn.insert(tree, key_of(entry), value_of(entry)) && index.unique)
      throw SqlError(SqlError::UniqueViolation, index.name);
}

void build_index(WriteTxn& txn, const TableSchema& table, const IndexDef& index,
                 const StatementContext& context) {
  EntryCollector collector(table, index, context);
  OpenTable& tree = txn.create_table(index_tree_name(table.name, index.name));
  while (!collector.is_done()) collector.collect(txn, kRunBytes).insert_into(txn, tree, index);
}

EntryRun prepare_index(Txn& txn, const TableSchema& table, const IndexDef& index,
                       const StatementContext& context) {
  return EntryCollector(table, index, context).collect(txn, SIZE_MAX);
}

void finish_index(WriteTxn& txn, const TableSchema& table, const IndexDef& index, const EntryRun& entries) {
  entries.insert_into(txn, txn.create_table(index_tree_name(table.name, index.name)), index);
}

}  // namespace vorlane
