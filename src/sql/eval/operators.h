#pragma once

#include <compare>

#include "ann/metric.h"
#include "sql/value/operators.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// Applies an operator to two values. No collation takes part; `eval_binary_collated` knows them.
Value eval_binary_op(const Value& left, BinOp op, const Value& right, const StatementContext& context);

// Whether a comparison operator holds for an order of its operands.
constexpr bool ordering_satisfies(BinOp op, std::weak_ordering order) noexcept {
  switch (op) {
    case BinOp::Eq:
      return order == 0;
    case BinOp::NotEq:
      return order != 0;
    case BinOp::Lt:
      return order < 0;
    case BinOp::Gt:
      return order > 0;
    case BinOp::LtEq:
      return order <= 0;
    default:
      return order >= 0;
  }
}

// What a comparison says about two values that are not NULL and need no conversion: numbers, or two of one
// kind but INTERVAL.
bool comparison_holds(const Value& left, BinOp op, const Value& right) noexcept;

// NULL for the cosine distance of a vector of length 0.
Value eval_vector_distance(const Value& left, const Value& right, Metric metric);

}  // namespace vorlane
