#pragma once

#include "sql/executor/row_evaluator.h"
#include "sql/executor/select/rows.h"

namespace vorlane {

// The result of a SELECT block with GROUP BY, HAVING or aggregate calls, from the rows that passed WHERE.
Relation select_groups(std::vector<Row> rows, const SelectRowsContext& context, const RowEvaluator& evaluate);

}  // namespace vorlane
