#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "sql/executor/scan/range_cursor.h"
#include "sql/executor/scan/row_run.h"
#include "sql/planner/access_path.h"

namespace vorlane {

class PostedRows;
class PostedTerms;

// The stored rows to which an access path leads, one after the other. An index may name a row that is gone:
// it is passed over. Of a covering path the table is not read: the rows are made of the entries, with NULL
// for the other columns.
class PathRows {
 public:
  PathRows(Txn& txn, const TableSchema& table, AccessPath path, ScanDirection direction);
  ~PathRows();

  // Moves to the next row, first of all to the first one.
  bool next() {
    if (source_ != Source::Table) return look_up_next();
    if (!entries_->next()) return false;
    key_ = entries_->key();
    return true;
  }

  // What the path answers of the WHERE for which it was planned: nothing if it was given up for the whole
  // table.
  const Answered& answered() const noexcept { return answered_; }

  // The row's key in the tree of its table, and what stands there. Good until the next move. A long row is
  // fetched only here, as far as is enough.
  std::string_view key() const noexcept { return key_; }
  std::string_view row(const IsEnough& is_enough);

  // Appends the keys of all rows, also of those that are gone. Nothing else is asked of the path then.
  void take_keys(RowKeys& keys);

  // On a path through a B-tree index in its own order: the key of the entry that led to the row.
  std::string_view entry_key() const noexcept { return entries_->key(); }

  // The other way to move: many rows at a time, into an empty run. These are the `wanted` ones, or as many as
  // are left, and more when it has been asked for many before. If it fails, the run has the rows before that.
  void read_run(RowRun& run, size_t wanted);
  // Says that nobody is going to look at more than their keys.
  void leave_out_rows() noexcept { makes_rows_ = false; }
  // Entries that were read behind this row of the last run no longer count as visited.
  void forget_visits_behind(const RowRun& run, size_t row) noexcept;

  Txn& txn() const noexcept { return txn_; }
  // Whether it goes through the table itself.
  bool reads_table() const noexcept { return source_ == Source::Table; }

  // It seems to be at its end when it has stepped over so many more entries of an index.
  void pause_after(uint64_t entries) noexcept { entries_left_ = entries; }
  uint64_t entries_left() const noexcept { return entries_left_; }

  uint64_t rows_read() const noexcept { return rows_read_; }  // in runs; of an index, its entries
  uint64_t visited() noexcept { return entries_ ? entries_->cursor().visited() : 0; }

  // The keys that are left, where they are ranges of the table's tree, to be read forward. Else nothing. On a
  // path through an index that lies like the table, and leads to very many rows, it is all that follows.
  std::vector<KeyRange> rest_of_table();
  // Where there is such a rest.
  size_t rows_in_leaf() noexcept { return entries_->cursor().leaf()->num_cells(); }

 private:
  enum class Source : uint8_t {
    Table,     // entries_ are the rows
    Index,     // entries_ name them
    Postings,  // postings_ name them
    Keys,      // keys_ name them
  };

  void read_table(std::vector<KeyRange> ranges);
  void read_whole_table();
  void sort_by_key();
  uint64_t estimate_rest();
  size_t count_rows_ahead() const noexcept;
  void read_table_run(RowRun& run, size_t count);
  void look_up_run(RowRun& run, size_t count);
  bool next_key();
  bool next_entry();
  bool look_up_next();
  bool is_surely_row() const noexcept;
  std::string_view row_of_entry();
  void decode_entry();

  Txn& txn_;
  const TableSchema& schema_;
  const TreeInfo table_;
  const IndexDef* const index_;
  const ScanDirection direction_;
  const bool lies_like_table_;
  Answered answered_;
  bool is_covering_;  // what names the rows has all that is read of them
  Source source_ = Source::Keys;
  std::optional<RangeCursor> entries_;
  std::unique_ptr<PostedRows> postings_;
  std::unique_ptr<PostedTerms> searched_terms_;  // null: all entries count
  uint64_t entries_left_ = UINT64_MAX;
  RowKeys keys_;
  size_t next_key_ = 0;

  std::string_view key_;
  LeafCell cell_;       // of a row that was found by its key
  std::string buffer_;  // holds such a row once it was fetched from a chain, or made of an entry
  bool makes_rows_ = true;
  uint64_t rows_read_ = 0;
  Row values_;  // scratch: of an entry
};

// The value of a cell, if the read budget allows it. One that lies in a chain is put into the buffer, as
// `extend_overflow` does.
std::string_view read_stored_row(Txn& txn, const LeafCell& cell, const IsEnough& is_enough,
                                 std::string& buffer);

// The tree in which the ranges of a path lie.
TreeInfo open_path_tree(Txn& txn, const TableSchema& table, const AccessPath& path);

// About how many entries of a tree lie in the ranges. Of many ranges only a sample is looked at.
uint64_t estimate_entries(Txn& txn, const TreeInfo& tree, std::span<const KeyRange> ranges);

}  // namespace vorlane
