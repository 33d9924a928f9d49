#pragma once

#include <cstdint>
#include <vector>

#include "sql/planner/key_range.h"
#include "sql/schema/table_schema.h"

namespace vorlane {

// An order of rows by some of their columns, as `TreeKeys` has them, all the same way round, with NULL as the
// smallest value.
struct ColumnOrder {
  enum Use : uint8_t {
    Whole,  // equal rows stay in the order in which they are read
    // The tree sorts by these columns only; ORDER BY goes on with others, so all rows equal to the last one
    // are needed.
    Beginning,
    Loose,    // any of the equal rows will do
    Extreme,  // the same of one column, but none with NULL
  };

  std::vector<ColumnPosition> columns;  // none: any order will do
  ScanDirection direction = ScanDirection::Forward;
  Use use = Whole;
  // Rows with NULL in the first column come last, though trees have them first. So a tree only tells where it
  // has enough others.
  bool nulls_last = false;
};

// Whether the keys of a column's values lie in the order in which ORDER BY puts the values, if they are made
// under its collation. The two zeros of a REAL are equal, but have two keys.
inline bool sorts_as_stored(const TableColumn& column) {
  const ValueTag type = column.data_type.tag;
  return type != ValueTag::Interval && type != ValueTag::Jsonb && type != ValueTag::Array &&
         type != ValueTag::Vector;
}

}  // namespace vorlane
