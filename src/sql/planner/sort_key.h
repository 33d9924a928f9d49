#pragma once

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

}  // namespace vorlane
