#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "sql/tree/expr.h"

namespace vorlane {

// A column of the left side and one of the right side that must be equal.
struct JoinKey {
  uint32_t left;
  uint32_t right;
  bool left_first;  // it was written left = right; the first one's collation counts
  Collation collation;
};

// The condition of a join: the equalities that can be looked up, and what else it asks for.
struct JoinCondition {
  std::vector<JoinKey> keys;
  std::optional<Expr> rest;  // over the columns of both sides

  // The condition knows its columns by position.
  JoinCondition(std::optional<Expr> on, size_t left_width, size_t right_width);
};

}  // namespace vorlane
