#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "sql/executor/scan/range_cursor.h"
#include "sql/planner/access_path.h"

namespace vorlane {

class CommonPostings;

// To look a row up by its key takes as long as to read this many in order.
inline constexpr uint64_t kRowsPerLookup = 8;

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

  // Whether every row on the path satisfies the WHERE for which it was planned.
  bool answer_where() const noexcept { return answer_where_; }

  // The row's key in the tree of its table, and what stands there. Good until the next move. A long row is
  // fetched only here.
  std::string_view key() const noexcept { return key_; }
  std::string_view row() { return source_ == Source::Table ? entries_->value() : found_row(); }

  // On a path through a B-tree index in its own order: the key of the entry that led to the row.
  std::string_view entry_key() const noexcept { return entries_->key(); }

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
  bool next_key();
  bool look_up_next();
  bool is_surely_row() const noexcept;
  std::string_view found_row();
  std::string_view row_of_entry();
  void decode_entry();

  Txn& txn_;
  const TableSchema& schema_;
  const TreeInfo table_;
  const IndexDef* const index_;
  const ScanDirection direction_;
  bool answer_where_;
  bool is_covering_;  // what names the rows has all that is read of them
  Source source_ = Source::Keys;
  std::optional<RangeCursor> entries_;
  std::unique_ptr<CommonPostings> postings_;
  std::vector<std::string> keys_;
  size_t next_key_ = 0;

  std::string_view key_;
  LeafCell cell_;       // of a row that was found by its key
  std::string buffer_;  // holds such a row once it was fetched from a chain, or made of an entry
  Row values_;          // scratch: of an entry
};

// The tree in which the ranges of a path lie.
TreeInfo open_path_tree(Txn& txn, const TableSchema& table, const AccessPath& path);

}  // namespace vorlane
