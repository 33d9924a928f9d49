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
  PathRows(Txn& txn, const TableSchema& table, AccessPath path);

  // Moves to the next row, first of all to the first one.
  bool next();

  // Whether every row on the path satisfies the WHERE for which it was planned.
  bool answer_where() const noexcept { return answer_where_; }

  // The row's key in the tree of its table, and what stands there. Good until the next move.
  std::string_view key() const noexcept { return key_; }
  std::string_view row() const noexcept { return row_; }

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

  Txn& txn_;
  const TreeInfo table_;
  const IndexDef* const index_;
  bool answer_where_;
  Source source_ = Source::Keys;
  std::optional<RangeCursor> entries_;
  std::vector<std::string> keys_;
  size_t next_key_ = 0;

  std::string_view key_;
  std::string_view row_;
  std::string buffer_;  // holds a row that was found by its key
};

}  // namespace vorlane
