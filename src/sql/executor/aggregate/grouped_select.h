#pragma once

#include "sql/executor/select/block.h"

namespace vorlane {

// The result of a SELECT block with GROUP BY, HAVING or aggregate calls, from the rows that passed WHERE.
Relation select_groups(const std::vector<Row>& rows, const SelectBlock& block);

// The same for rows that need not be kept: they come some at a time. Nothing, and no row has been asked for,
// when the block needs them all at once.
std::optional<Relation> select_groups(const RowProducer& produce, const SelectBlock& block);

}  // namespace vorlane
