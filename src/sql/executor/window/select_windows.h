#pragma once

#include "sql/executor/select/block.h"

namespace vorlane {

// How many window functions the select list calls where it may. The result of each takes a place in the rows.
size_t count_window_calls(const SelectStmt& select);

// The result of such a SELECT block, from the rows that passed WHERE. Window functions run over these, or
// over their groups when there are any, and before DISTINCT, ORDER BY and LIMIT.
Relation select_windows(std::vector<Row> rows, const SelectBlock& block);

}  // namespace vorlane
