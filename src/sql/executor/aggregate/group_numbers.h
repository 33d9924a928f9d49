#pragma once

#include <tsl/robin_map.h>

#include <cstdint>
#include <span>
#include <vector>

#include "base/hash.h"
#include "sql/eval/row_evaluator.h"
#include "sql/executor/sort/row_set.h"

namespace vorlane {

// Deals out numbers to the groups of a query as their keys are met first.
class GroupNumbers {
 public:
  // The keys are bound.
  GroupNumbers(std::span<const Expr> keys, const RowEvaluator& evaluate);

  // The number of the row's group.
  uint32_t of(const Row& row);

  size_t size() const noexcept { return keys_.size(); }
  // The numbers in the order of the groups' keys, ascending.
  std::vector<uint32_t> in_order() const;

 private:
  // Equal keys by the order in which groups come out; there a NaN equals another one of its sign.
  struct SameKey {
    bool operator()(const Row& a, const Row& b) const noexcept;
  };

  uint32_t of_integer(int64_t key);
  uint32_t of_any(const Row& key);

  const std::span<const Expr> exprs_;
  const RowEvaluator& evaluate_;
  std::vector<Collation> collations_;
  tsl::robin_map<Row, uint32_t, RowHash, SameKey> by_key_;
  tsl::robin_map<int64_t, uint32_t, NumberHash> by_integer_;
  std::vector<Row> keys_;  // by number
  Row key_;                // scratch
};

}  // namespace vorlane
