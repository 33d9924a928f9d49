#pragma once

#include <span>
#include <vector>

#include "base/cancel.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/key_bounds.h"

namespace vorlane {

// What conditions say about the keys of one tree.
struct KeyMatch {
  std::vector<Value> equal;               // the leading columns have these values,
  std::vector<std::vector<Value>> lists;  // those behind them one of these each,
  std::vector<KeyBound> bounds;           // and the next one lies within bounds
  ValueTag bounded_type = ValueTag::Null;
  size_t conditions = 0;  // so many are true for all such keys

  size_t columns() const noexcept { return equal.size() + lists.size(); }
  bool narrows() const noexcept { return columns() > 0 || !bounds.empty(); }

  // Where such keys lie, ascending.
  std::vector<KeyRange> ranges(const CancelFlag* cancel) const;
};

// `key` are the columns of which the tree's keys consist.
KeyMatch match_key(const TreeKeys& keys, std::span<const ColumnPosition> key,
                   std::span<const ColumnCondition> conditions, const CancelFlag* cancel);

}  // namespace vorlane
