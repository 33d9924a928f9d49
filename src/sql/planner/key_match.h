#pragma once

#include <span>
#include <vector>

#include "sql/planner/column_condition.h"
#include "sql/planner/key_bounds.h"

namespace vorlane {

// What conditions say about the keys of one tree.
struct KeyMatch {
  size_t columns = 0;            // the leading ones of which the values are known,
  std::vector<Value> equal;      // as many of them as have a single one,
  std::vector<KeyBound> bounds;  // and the bounds of the column behind them
  std::vector<KeyRange> ranges = {{}};
  size_t conditions = 0;  // so many are true for all keys in the ranges

  bool narrows() const noexcept { return columns > 0 || !bounds.empty(); }
};

// `key` are the columns of which the tree's keys consist, and the collations under which they lie there. Only
// as far as these are the collations of the columns themselves does the order of the keys mean anything.
KeyMatch match_key(const TableSchema& table, std::span<const KeyColumn> key,
                   std::span<const ColumnCondition> conditions);

}  // namespace vorlane
