#pragma once

#include <optional>

#include "sql/eval/eval.h"
#include "sql/parser/query.h"
#include "sql/planner/relation.h"

namespace vorlane {

// Joins two relations whose columns have different full names. The rows come in the order of the left side,
// for each of its rows in the order of the right side; right rows without a partner, where the type keeps
// them, come last. `slots` answers for subqueries in the condition and may be null.
Relation join_relations(Relation left, Relation right, JoinType type, const std::optional<Expr>& on,
                        const StatementContext& statement, InputSlotSource* slots = nullptr);

}  // namespace vorlane
