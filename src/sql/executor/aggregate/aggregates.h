#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "sql/eval/row_evaluator.h"

namespace vorlane {

// The value of an aggregate call, such as SUM(x) or COUNT(*), over the rows with these numbers. The call is
// bound to the evaluator's scope.
Value compute_aggregate(const Expr& call, const std::vector<Row>& rows, std::span<const uint32_t> group,
                        const RowEvaluator& evaluate);

bool is_aggregate_call(const Expr& expr);

// Takes the aggregate calls out of an expression, appends them to `calls`, and leaves in the place of the
// call number k the position `first + k` of the row. Calls in subqueries stay where they are.
void hoist_aggregate_calls(Expr& expr, std::vector<Expr>& calls, uint32_t first, const ColumnScope& scope);

}  // namespace vorlane
