#pragma once

#include <tsl/robin_set.h>

#include <span>
#include <vector>

#include "sql/value/collation.h"
#include "sql/value/compare.h"
#include "sql/value/value.h"

namespace vorlane {

struct RowHash {
  uint64_t operator()(const Row& row) const noexcept { return hash_row(row); }
};
struct RowEqual {
  bool operator()(const Row& a, const Row& b) const noexcept { return rows_equal(a, b); }
};

// The value that stands for all that are equal to it under a collation: texts are folded, and intervals of
// the same length become one, also inside arrays.
Value collation_key_value(Collation collation, const Value& value);

Row collation_key_row(std::span<const Collation> collations, const Row& row);

// Rows without repeats, as DISTINCT, UNION and the like understand them: NULL equals NULL, 1 equals 1.0, and
// a NaN nothing, not even itself.
class RowSet {
 public:
  // One collation for each column; a column beyond them compares bytewise.
  explicit RowSet(std::vector<Collation> collations);

  // Whether the row is new.
  bool insert(const Row& row);
  bool contains(const Row& row) const;
  size_t size() const noexcept { return keys_.size(); }

 private:
  bool needs_key(const Row& row) const noexcept;

  std::vector<Collation> collations_;
  bool folds_texts_;
  tsl::robin_set<Row, RowHash, RowEqual> keys_;
};

}  // namespace vorlane
