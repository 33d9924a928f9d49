#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "sql/value/column_rows.h"

namespace vorlane {

// What some rows have in some columns. Two samples tell how many rows equal others: where a client has a
// third of all orders and of all payments, a ninth of all pairs is equal, however few the other clients have.
class RowSample {
 public:
  // Another seed chooses other rows, which the sample of the same rows needs.
  RowSample(const ColumnRows& rows, std::span<const uint32_t> columns, uint32_t seed);

  // About which part of all pairs of rows is equal. NULLs equal nothing; letter case and spaces at
  // the end of a text do not count.
  double share_of_equals(const RowSample& other) const;

 private:
  size_t size_;                   // of the sample
  bool has_all_;                  // of the rows
  std::vector<uint64_t> hashes_;  // ascending, without rows that have a NULL
};

}  // namespace vorlane
