#pragma once

#include <vector>

#include "sql/planner/join_plan.h"
#include "sql/tree/expr.h"

namespace vorlane {

// What the steps of `plan_join` ask about `=`, which leads from one source to another.

// Null: the condition is something else.
const BinaryExpr* as_equality(const JoinCondition& condition);

// The equalities that are true wherever a condition is.
std::vector<const BinaryExpr*> find_equalities(const Expr& condition);

// Whether an operand is compared byte by byte with a column of that kind.
bool is_bytewise(const Expr& operand);

}  // namespace vorlane
