#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "sql/executor/scan/range_cursor.h"
#include "sql/planner/access_path.h"

namespace vorlane {

// To look a row up by its key takes as long as to read this many in order.
inline constexpr uint64_t kRowsPerLookup = 8;

// The stored rows to which an access path leads, one after the other. An index may name a row that is gone:
// it is passed over.
class PathRows {
 public:
  PathRows(Txn& txn, const TableSchema& table, AccessPath path, ScanDirection direction);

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
  std::string_view row() { return source_ == Source::Table ? entries_->value() : looked_up_row(); }

 private:
  enum class Source : uint8_t {
    Table,  // entries_ are the rows
    Index,  // entries_ name them
    Keys,   // keys_ name them
  };

  void read_table(std::vector<KeyRange> ranges);
  void read_whole_table();
  void sort_by_key();
  bool next_key();
  bool look_up_next();
  std::string_view looked_up_row();

  Txn& txn_;
  const TreeInfo table_;
  const IndexDef* const index_;
  const ScanDirection direction_;
  bool answer_where_;
  Source source_ = Source::Keys;
  std::optional<RangeCursor> entries_;
  std::vector<std::string> keys_;
  size_t next_key_ = 0;

  std::string_view key_;
  LeafCell cell_;       // of a row that was found by its key
  std::string buffer_;  // holds such a row once it was fetched from a chain
};

// How many entries lie in the ranges of a path, but no more than `most`. Not for an InvertedScan.
uint64_t count_path_entries(Txn& txn, const TableSchema& table, AccessPath path, uint64_t most);

}  // namespace vorlane
