#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "sql/eval/row_evaluator.h"
#include "sql/tree/query.h"

namespace vorlane {

// The rows of a query in groups: their numbers, in input order within a group.
class Groups {
 public:
  // `group_of` has for each row the number of its group.
  Groups(std::span<const uint32_t> group_of, size_t count);

  size_t size() const noexcept { return begins_.size() - 1; }
  std::span<const uint32_t> operator[](size_t group) const noexcept {
    return {rows_.data() + begins_[group], begins_[group + 1] - begins_[group]};
  }

 private:
  std::vector<uint32_t> rows_;    // group after group
  std::vector<uint32_t> begins_;  // of each group, and the end of the last one
};

// What each item of GROUP BY stands for: itself, or an item of the select list that it names by alias or by
// position. Bound to the evaluator's scope.
std::vector<Expr> group_by_keys(std::span<const Expr> items, std::span<const SelectColumn> columns,
                                const RowEvaluator& evaluate);

// Groups the rows by the values of the keys, in ascending order of these. Without keys there is one group,
// even when there is no row.
Groups group_rows(const std::vector<Row>& rows, std::span<const Expr> keys, const RowEvaluator& evaluate);

}  // namespace vorlane
