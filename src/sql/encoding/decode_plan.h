#pragma once

#include <algorithm>
#include <span>
#include <string_view>
#include <vector>

#include "sql/encoding/column_decoder.h"
#include "sql/encoding/generated_column.h"
#include "txn/txn.h"

namespace vorlane {

// Decodes some columns of a table, each to its own position in a row as wide as the table. A VIRTUAL column
// is computed and brings along the columns that it reads. Made once, before a loop over rows; any number of
// threads may read it. The table outlives it.
class DecodePlan {
 public:
  // The columns may come in any order and more than once. Of those that are also among `null_tests`, which
  // ascend, the reader only asks whether they are NULL: his rows have TRUE for any value there, and a large
  // one stays unread.
  DecodePlan(const TableSchema& table, std::vector<ColumnPosition> columns,
             std::vector<ColumnPosition> null_tests = {});

  // All columns. Here a VIRTUAL one may be NULL against its declaration, so that its row can still be changed
  // and deleted.
  static const DecodePlan& of_whole_row(const TableSchema& table);

  // Leaves out what an earlier plan has decoded into the same row.
  void leave_out(const DecodePlan& earlier);

  const TableSchema& table() const noexcept { return *table_; }

  // What it decodes, ascending.
  const std::vector<ColumnPosition>& columns() const noexcept { return columns_; }
  // Whether it decodes no more of this one than whether it is NULL.
  bool only_tests(ColumnPosition column) const { return std::ranges::binary_search(null_tests_, column); }

  // False: the key has all that it takes.
  bool reads_row() const noexcept { return stored_.reads_row(); }
  // Tells how much of a long row it takes.
  IsEnough is_enough() const {
    return [this](std::string_view beginning) { return stored_.is_enough(beginning); };
  }

  // What decodes the columns that are stored, and whether there are others.
  const ColumnDecoder& stored() const noexcept { return stored_; }
  bool computes_columns() const noexcept { return !virtual_.empty(); }

  // Writes these columns and no other position.
  void decode_row(std::string_view key, std::string_view row, std::span<Value> values,
                  const StatementContext& context) const;
  // Into a new row, NULL elsewhere.
  Row decode_row(std::string_view key, std::string_view row, const StatementContext& context) const;

 private:
  ColumnDecoder make_decoder() const;

  const TableSchema* table_;
  std::vector<ColumnPosition> columns_;
  std::vector<const GeneratedColumn*> virtual_;
  std::vector<ColumnPosition> null_tests_;  // ascending; not all of them need be among the columns
  ColumnDecoder stored_;
  bool refuses_null_ = true;  // in a VIRTUAL column that is NOT NULL
};

}  // namespace vorlane
