#pragma once

#include "sql/eval/row_evaluator.h"
#include "sql/planner/join_order.h"
#include "sql/value/column_rows.h"

namespace vorlane {

// Runs one step of a join: the left rows stream through it, and those of its source are kept. The joined rows
// come in the order of the left side, for each of its rows in the order of the right side; right rows without
// a partner, where the type keeps them, come last. It fails as a BatchProducer does.
void join_rows(const BatchProducer& left, const ColumnRows& right, const JoinStep& step,
               const RowEvaluator& evaluate, const BatchSink& sink);

}  // namespace vorlane
