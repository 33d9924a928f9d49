#pragma once

#include <span>

#include "base/cancel.h"
#include "sql/value/value.h"

namespace vorlane {

// The SQL functions over TSVECTOR and TSQUERY values. Each checks the number and the types of its arguments.

// The document without positions.
Value eval_strip(std::span<const Value> arguments, const CancelFlag* cancel);

// The document with another weight at every position, or at those of the listed lexemes.
Value eval_setweight(std::span<const Value> arguments, const CancelFlag* cancel);

// How many lexemes and operators a query has.
Value eval_numnode(std::span<const Value> arguments, const CancelFlag* cancel);

// What a configuration makes of one word.
Value eval_ts_lexize(std::span<const Value> arguments, const CancelFlag* cancel);

// A text with what a query looks for in <b> and </b>.
Value eval_ts_headline(std::span<const Value> arguments, const CancelFlag* cancel);

Value eval_ts_rank(std::span<const Value> arguments, const CancelFlag* cancel);
Value eval_ts_rank_cd(std::span<const Value> arguments, const CancelFlag* cancel);

}  // namespace vorlane
