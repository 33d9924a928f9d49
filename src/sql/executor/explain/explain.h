#pragma once

#include <functional>

#include "sql/executor/query_context.h"
#include "sql/tree/statement.h"
#include "sql/value/result.h"

namespace vorlane {

// EXPLAIN: one column "plan" with a row for each line. The vocabulary is fixed, and tells less than the
// planner knows. With ANALYZE, `run_inner` then runs the statement, and the first line gets what was
// measured.
QueryResult execute_explain(const QueryContext& queries, const ExplainStmt& explain,
                            const std::function<ExecutionResult()>& run_inner);

}  // namespace vorlane
