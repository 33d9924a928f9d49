#pragma once

#include <span>
#include <vector>

#include "sql/tree/expr.h"
#include "sql/value/collation.h"

namespace vorlane {

// How one key of ORDER BY sorts.
struct SortKey {
  bool descending = false;
  bool nulls_first = true;  // whatever the direction
  Collation collation = Collation::Binary;

  SortKey() = default;
  // NULL counts as the smallest value unless the item says where it goes.
  SortKey(const OrderByItem& item, Collation collation)
      : descending(item.descending),
        nulls_first(item.nulls_first.value_or(!item.descending)),
        collation(collation) {}

  bool operator==(const SortKey&) const = default;
};

// A key whose values are a column of the rows.
struct SortBy {
  uint32_t column;
  SortKey key;

  bool operator==(const SortBy&) const = default;
};

// Of an ORDER BY that names columns by position.
inline std::vector<SortBy> as_sort_by(std::span<const OrderByItem> order_by) {
  std::vector<SortBy> sort_by;
  for (const OrderByItem& item : order_by) {
    const auto& column = *item.expr.as<InputRefExpr>();
    sort_by.push_back({column.index, {item, column.collation.value_or(Collation::Binary)}});
  }
  return sort_by;
}

}  // namespace vorlane
