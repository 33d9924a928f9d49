#pragma once

#include <functional>

#include "sql/executor/select/block.h"

namespace vorlane {

// The result of a SELECT block with GROUP BY, HAVING or aggregate calls, from the rows that passed WHERE.
Relation select_groups(const std::vector<Row>& rows, const SelectBlock& block);

// The same for rows that need not be kept: they come some at a time. It can be called again and again, and
// refers to the block. Null when the block needs its rows all at once.
using GroupAdder = std::function<Relation(const BatchProducer&)>;
GroupAdder prepare_group_adder(const SelectBlock& block);

}  // namespace vorlane
