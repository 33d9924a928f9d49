#pragma once

#include <span>

#include "sql/eval/row_evaluator.h"
#include "sql/planner/block_plan.h"
#include "sql/value/column_rows.h"

namespace vorlane {

// The rows, which have `row_width` values, in the order in which they come, and behind each the results of
// the calls. Fails with what is wrong about a call before it asks for a row.
ColumnRows run_windows(std::span<const WindowItem> calls, const BatchProducer& produce, size_t row_width,
                       const RowEvaluator& evaluate);

}  // namespace vorlane
