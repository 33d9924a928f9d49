#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "base/eager.h"
#include "sql/schema/table_schema.h"
#include "txn/txn.h"

namespace vorlane {

struct OpenTable;
class RowNotes;

// Hears of each change that one statement has made to the tree of a table with an ANN index. The first one
// ends the table's stored segment. Whoever changes the tree without telling costs the next search a reading
// of the column, and never a wrong neighbour.
class VectorWatch {
 public:
  // Nothing when the table has no such index. The transaction and the table outlive it.
  static std::optional<VectorWatch> of(WriteTxn& txn, const TableSchema& table);

  void inserted(std::span<const Value> row);
  void updated(std::span<const Value> old_row, std::span<const Value> new_row);
  void removed(std::span<const Value> row);
  void cleared() { end_segment(); }

 private:
  VectorWatch(WriteTxn& txn, const TableSchema& table);

  int64_t id_of(std::span<const Value> row) const { return row[table_.primary_key.front()].as_integer(); }
  void end_segment();

  WriteTxn& txn_;
  const TableSchema& table_;
  std::vector<ColumnPosition> watched_;  // what its indexes read
  RowNotes& notes_;
  uint32_t source_;  // by which the notes know this table and these columns
  bool segment_is_gone_ = false;
};

// What one commit does to a table with vectors. Who has those of one state reads only these rows for another:
//
//   UPDATE t SET v = $1 WHERE id IN (7, 9)    from A to B: 7 and 9
//   UPDATE t SET title = 'x'                  from B to C: none, since no index reads the titles
//   INSERT INTO t VALUES (12, $1, 'y')        from C to D: 12, and nothing else has changed
//
// So A and D differ in 7, 9 and 12.
struct RowLink {
  TreeState from;
  TreeState to;
  std::vector<uint32_t> slots;           // ascending: in these columns,
  std::vector<int64_t> rows;             // only these rows may differ
  std::optional<int64_t> appended_from;  // the least id that it adds; nothing when it does more than add rows
};

// For a transaction that is about to commit. Nothing when it has left the table alone, or has made a change
// of which no VectorWatch has heard.
std::optional<RowLink> make_row_link(WriteTxn& txn, std::string_view table);

// The latest links of one table. That of a commit that failed leads to a state in which nobody ever is.
class RowLinks {
 public:
  static constexpr size_t kMostRows = unless_eager(20'000, 20);  // in all of them; the oldest go first

  void add(RowLink link);

  // Ascending, the rows in which two states may differ in these slots. Nothing when nobody knows.
  std::optional<std::vector<int64_t>> difference(TreeState a, TreeState b,
                                                 std::span<const uint32_t> slots) const;

 private:
  std::deque<RowLink> links_;  // the oldest first
  size_t rows_ = 0;            // a link counts for one at least
};

}  // namespace vorlane
