#pragma once

#include <optional>
#include <vector>

#include "sql/planner/join_draft.h"

namespace vorlane {

// Splits ON and WHERE at their ANDs, and finds out of each part what it reads and whether it may fail. Those
// of an ON come to their join. Gives those of WHERE, or nothing where a name in an ON has no meaning.
std::optional<std::vector<JoinCondition>> read_conditions(JoinDraft& draft);

// Turns the names that mean columns into positions, outside of subqueries.
void find_columns(Expr& expr, const ColumnScope& scope, SuppliedRows supplied);

// Whether the select list may fail, if ORDER BY names what that makes: `JoinPlan::result_may_fail`.
bool result_may_fail(const JoinDraft& draft);

}  // namespace vorlane
