#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "sql/eval/column_scope.h"
#include "sql/parser/expr.h"

namespace vorlane {

// A column of the left side and one of the right side that must be equal.
struct JoinKey {
  uint32_t left;
  uint32_t right;
  bool left_first;  // it was written left = right; the first one's collation counts
  Collation collation;
};

// The condition of a join, with the equalities that can be looked up.
struct JoinCondition {
  std::optional<Expr> expr;  // bound to the columns of both sides; nothing: every pair of rows
  std::vector<JoinKey> keys;
  bool only_keys = true;  // the keys are all that it asks for

  JoinCondition(const std::optional<Expr>& on, const ColumnScope& joined, uint32_t left_width);
};

}  // namespace vorlane
