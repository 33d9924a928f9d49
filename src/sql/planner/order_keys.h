#pragma once

#include <optional>
#include <span>
#include <vector>

#include "sql/planner/sort_key.h"
#include "sql/planner/source_column.h"

namespace vorlane {

// The items of an ORDER BY as keys. Both lists have one entry for each.
struct OrderKeys {
  // An item names a column of `output`, or is an expression over rows of `source`. Fails when the column is
  // not there, even where there will be no row.
  OrderKeys(std::span<const OrderByItem> items, const std::vector<SourceColumn>& output,
            const ColumnScope& source);

  std::vector<SortKey> keys;
  std::vector<std::optional<uint32_t>> outputs;  // the column that the item names
};

}  // namespace vorlane
