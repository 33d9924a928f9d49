#pragma once

#include <vector>

#include "sql/eval/row_evaluator.h"
#include "sql/planner/join_order.h"
#include "sql/value/column_rows.h"

namespace vorlane {

enum class Side : uint8_t { Neither, Left, Right };

// The side of which the value depends on a row, and on nothing else.
Side side_of(const Expr& expr, const JoinStep& step);

// A column of the left side and one of the right side that must be equal.
struct JoinKey {
  uint32_t left;
  uint32_t right;
  Collation collation;
};

// The conditions of a step, as what can be looked up and what is tested on the pairs that this finds.
//
//   ON b.id = a.id + 1 AND b.n > a.n     one look-up, by the sum; the second part is tested
//   ON a.id = b.x OR a.id = b.y          what either of two look-ups finds; the whole is tested
//
// The second serves an OR also beside equalities that stand in each of its sides.
struct JoinKeys {
  // By any expressions over one side.
  static JoinKeys find(const JoinStep& step);
  // By columns alone, which never fail.
  static JoinKeys find_columns(const JoinStep& step);

  // The values of the keys: over a left row, and over a row of the source alone. A JoinKey has their numbers.
  std::vector<Expr> left = {}, right = {};
  std::vector<std::vector<JoinKey>> look_ups = {};  // none: every right row may be a partner
  std::vector<const JoinCondition*> rest = {};

  // The values of the right keys, row for row. It refers to all three, and fails when a key does.
  BatchProducer values_of(const ColumnRows& right_rows, const RowEvaluator& evaluate) const;
};

}  // namespace vorlane
