#pragma once

#include <optional>

#include "sql/executor/select/block.h"

namespace vorlane {

// The groups of a block that has both groups and window functions, which run over the groups: the first row
// of each, and the results of aggregate calls behind it. `rest` is what is left to do for them; its aggregate
// calls become positions of these rows. Nothing, and no row has been asked for, when the block has no groups.
std::optional<ColumnRows> group_first(const BatchProducer& produce, const SelectBlock& block,
                                      SelectStmt& rest);

}  // namespace vorlane
