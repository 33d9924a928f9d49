#pragma once

#include <cstdint>
#include <list>
#include <optional>
#include <span>
#include <vector>

#include "sql/eval/row_evaluator.h"
#include "sql/executor/join/integer_index.h"
#include "sql/executor/join/join_index.h"

namespace vorlane {

// Finds the right rows that may be partners of a left row where the condition has no two columns that must be
// equal, but expressions, or an OR of such equalities. It never misses one; whoever asks tests the condition.
//
//   ON b.id = a.id + 1                  one lookup, by the sum
//   ON a.id = b.x OR a.id = b.y         the rows that either of two lookups finds
class ComputedKeys {
 public:
  ComputedKeys(ComputedKeys&&) = default;

  // The condition knows its columns by position. Nothing: it has no such keys, or one of them fails for a
  // row.
  static std::optional<ComputedKeys> make(const Expr& on, const PackedRows& left, const PackedRows& right,
                                          const RowEvaluator& evaluate);

  // The numbers ascend. They are good until the next call.
  std::span<const uint32_t> find(size_t left_row);

 private:
  struct Lookup {
    std::span<const uint32_t> find(size_t row) {
      return integers ? integers->find(left[row]) : any->find(left[row]);
    }

    PackedRows left, right;  // the keys of each row
    std::vector<JoinKey> keys;
    std::optional<IntegerIndex> integers = {};
    std::optional<JoinIndex> any = {};  // where they are no INTEGERs
  };

  ComputedKeys() = default;

  std::list<Lookup> lookups_;           // never moved: an index refers to its rows
  std::vector<uint32_t> found_, both_;  // the last answer, and scratch
};

}  // namespace vorlane
