#include "sql/executor/write/index_build.h"

#include <algorithm>
#include <iterator>

#include "base/eager.h"
#include "base/scratch.h"
#include "sql/encoding/row_reader.h"
#include "sql/executor/sort/sort_columns.h"
#include "sql/executor/write/index_entries.h"
#include "sql/schema/index_check.h"
#include "sql/schema/tree_names.h"
#include "sql/value/sql_error.h"
#include "txn/tree/leaf_borders.h"
#include "vector/tree_pieces.h"

namespace vorlane {
namespace {

// How much is collected at a time where the entries can go into the tree at once.
constexpr size_t kRunBytes = unless_eager(16 << 20, 512);

const IndexDef& checked(const TableSchema& table, const IndexDef& index) {
  if (auto problem = find_index_problem(table, index))
    throw SqlError(SqlError::Unsupported, *std::move(problem));
  return index;
}

// Reads a table for the entries of an index, in one go or in several: other trees may change between them.
// All cores read at once, but what is collected at a time does not depend on their number: else the first
// failure would.
class EntryCollector {
 public:
  EntryCollector(Txn& txn, const TableSchema& table, const IndexDef& index, const StatementContext& context)
      : txn_(txn),
        table_(table),
        context_(context),
        encoder_(table, checked(table, index)),
        key_columns_(table, encoder_.key_columns()),
        reader_(index.predicate ? filtering_reader(index.predicate->expr) : RowReader(key_columns_)),
        root_(txn.open_tree(table.name).root) {
    if (!has_entries(index.kind)) return;
    const LeafBorders leaves(txn, root_, "", "");
    const std::vector<std::string> borders = leaves.cut(leaves.count() / kLeavesInPiece + 1);
    for (size_t i = 1; i < borders.size(); ++i) pieces_.push_back({borders[i - 1], borders[i]});
    unread_ = pieces_;
  }

  bool is_done() const noexcept { return unread_.empty(); }

  // Those of the next rows, sorted.
  EntryRun collect(size_t enough_bytes) {
    EntryRun run;
    while (!is_done() && run.bytes() < enough_bytes) {
      std::vector<EntryRun> of_pieces(std::min(kPiecesAtOnce, unread_.size()));
      read_pieces(txn_, of_pieces.size(),
                  [&](size_t i, Txn& txn) { read(txn, unread_[i], enough_bytes, of_pieces[i]); });
      for (EntryRun& of_piece : of_pieces) run.append(std::move(of_piece));
      while (!is_done() && unread_.front().is_read) unread_ = unread_.subspan(1);
    }
    run.sort(txn_.limits.cancel.get());
    return run;
  }

 private:
  // In smaller pieces the entries would lie scattered over memory.
  static constexpr size_t kLeavesInPiece = unless_eager(128, 1), kPiecesAtOnce = 8;

  struct Piece {
    std::string next_key, end;
    bool is_read = false;
  };

  // On any thread. Of long rows, a piece has far more entries than are wanted at a time.
  void read(Txn& txn, Piece& piece, size_t enough_bytes, EntryRun& run) const {
    if (piece.is_read) return;
    const StatementContext reading = index_context(context_);
    const IsEnough is_enough = reader_.is_enough();
    Row row;
    TreePieces::Entries rows(txn, root_, piece.next_key, piece.end);
    bool more = rows.next();
    for (; more && run.bytes() < enough_bytes; more = rows.next())
      if (reader_.read(rows.key(), rows.row(is_enough), row, reading))
        for_each_index_entry(encoder_, row, rows.key(), context_, [&](const IndexEntry& entry) {
          run.append(entry.key, entry.value, rows.key());
        });
    piece.is_read = !more;
    if (more) piece.next_key = rows.key();
  }

  RowReader filtering_reader(Expr predicate) {
    split_.emplace(table_, predicate, key_columns_);
    bind_names(predicate, table_scope(table_));
    return {*split_, std::move(predicate)};
  }

  Txn& txn_;
  const TableSchema& table_;
  const StatementContext& context_;
  const IndexEncoder encoder_;
  const DecodePlan key_columns_;
  std::optional<SplitDecodePlan> split_;  // of a partial index
  const RowReader reader_;
  const PageId root_;
  std::vector<Piece> pieces_;
  std::span<Piece> unread_;  // the last ones of them
};

}  // namespace

void EntryRun::append(std::string_view key, std::string_view value, std::string_view row_key) {
  Scratch<std::string> bytes;
  bytes->assign(key).append(value);
  key = blocks_.front().keep(*bytes).substr(0, key.size());
  sorted_parts_.push_back(key.ends_with(row_key) ? key.substr(0, key.size() - row_key.size()) : key);
  sizes_.push_back({static_cast<uint32_t>(key.size()), static_cast<uint32_t>(value.size())});
  bytes_ += bytes->size() + sizeof(std::string_view) + sizeof(Sizes);
}

void EntryRun::append(EntryRun run) {
  std::ranges::move(run.blocks_, std::back_inserter(blocks_));
  sorted_parts_.insert(sorted_parts_.end(), run.sorted_parts_.begin(), run.sorted_parts_.end());
  sizes_.insert(sizes_.end(), run.sizes_.begin(), run.sizes_.end());
  bytes_ += run.bytes_;
}

void EntryRun::sort(const CancelFlag* cancel) {
  const SortColumn keys = {.values = {Column::Texts, ValueTag::Text, sorted_parts_.data()}};
  order_ = sorted_rows({&keys, 1}, sorted_parts_.size(), UINT64_MAX, cancel);
}

void EntryRun::insert_into(WriteTxn& txn, OpenTable& tree, const IndexDef& index) const {
  for_each([&](std::string_view key, std::string_view value) {
    if (!txn.insert(tree, key, value) && index.unique) throw SqlError(SqlError::UniqueViolation, index.name);
    return true;
  });
}

void build_index(WriteTxn& txn, const TableSchema& table, const IndexDef& index,
                 const StatementContext& context) {
  EntryCollector collector(txn, table, index, context);
  OpenTable& tree = txn.create_table(index_tree_name(table.name, index.name));
  while (!collector.is_done()) collector.collect(kRunBytes).insert_into(txn, tree, index);
}

EntryRun prepare_index(Txn& txn, const TableSchema& table, const IndexDef& index,
                       const StatementContext& context) {
  return EntryCollector(txn, table, index, context).collect(SIZE_MAX);
}

void finish_index(WriteTxn& txn, const TableSchema& table, const IndexDef& index, const EntryRun& entries) {
  entries.insert_into(txn, txn.create_table(index_tree_name(table.name, index.name)), index);
}

}  // namespace vorlane
