#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "sql/eval/row_evaluator.h"
#include "sql/value/column_rows.h"

namespace vorlane {

// What some rows have as their keys. Two samples tell how many rows equal others: where a client has a
// third of all orders and of all payments, a ninth of all pairs is equal, however few the other clients have.
class RowSample {
 public:
  // Another seed chooses other rows. The keys are bound; it fails when one of them does.
  RowSample(const ColumnRows& rows, std::span<const Expr> keys, const RowEvaluator& evaluate, uint32_t seed);

  // About which part of all pairs of rows is equal. NULLs equal nothing; letter case and spaces at
  // the end of a text do not count. The other one may be the sample itself.
  double share_of_equals(const RowSample& other) const;

 private:
  void add(const Batch& keys);

  size_t size_;                   // of the sample
  double part_;                   // of the rows that it has; 1 if these are few
  std::vector<uint64_t> hashes_;  // ascending, without rows that have a NULL
};

}  // namespace vorlane
