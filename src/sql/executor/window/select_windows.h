#pragma once

#include "sql/executor/row_evaluator.h"
#include "sql/executor/select/rows.h"

namespace vorlane {

// Whether the select list calls a window function where it may.
bool has_window_call(const SelectStmt& select);

// The result of such a SELECT block, from the rows that passed WHERE. Window functions run over these, or
// over their groups when there are any, and before DISTINCT, ORDER BY and LIMIT.
Relation select_windows(std::vector<Row> rows, const SelectRowsContext& context,
                        const RowEvaluator& evaluate);

}  // namespace vorlane
