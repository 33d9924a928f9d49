#pragma once

#include "sql/executor/select/block.h"

namespace vorlane {

// Hands on the result of a SELECT block with window functions, from the rows that passed WHERE. The functions
// run over these, or over their groups when there are any, and before DISTINCT, ORDER BY and LIMIT.
void select_windows(const BatchProducer& produce, const SelectBlock& block, const BatchSink& sink);

}  // namespace vorlane
