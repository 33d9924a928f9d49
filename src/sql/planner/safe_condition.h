#pragma once

#include <span>
#include <vector>

#include "sql/tree/expr.h"

namespace vorlane {

// AND evaluates both sides, so a condition may only move away from those beside it when that cannot change
// which rows fail.

// Whether a condition never fails, whatever the row: it compares columns and constants. Of columns
// that it knows by position, `types` tells what they hold beside NULL, or ValueTag::Null for anything; with
// that, LIKE over a TEXT and the like are safe too.
bool is_safe_condition(const Expr& expr, std::span<const ValueTag> types = {});

// Some of the conditions that an AND joined, as one; there is at least one.
Expr conjoin(std::vector<Expr> conjuncts);

}  // namespace vorlane
