#pragma once

#include <optional>
#include <vector>

#include "sql/executor/sort/sort_rows.h"

namespace vorlane {

// The rows of a result with the values that they are sorted by.
struct OrderedRows {
  std::vector<Row> rows;
  std::optional<SortValues> keys;  // nothing: the rows stay as they are

  // Keeps the first of equal rows, with its keys.
  void remove_repeats(std::vector<Collation> collations, const CancelFlag* cancel);

  // Puts the first `limit` rows in order and drops the others. Without keys it does nothing.
  void sort(uint64_t limit, const CancelFlag* cancel);
};

}  // namespace vorlane
