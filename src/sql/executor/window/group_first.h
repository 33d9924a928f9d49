#pragma once

#include <optional>
#include <vector>

#include "sql/executor/select/block.h"

namespace vorlane {

// Groups as rows: the first row of each, and the results of aggregate calls behind it.
struct GroupRows {
  std::vector<Row> rows;
  size_t row_width;
};

// The groups of a block that has both groups and window functions, which run over the groups. `rest` is what
// is left to do for them; its aggregate calls become positions of the rows returned. Nothing when the block
// has no groups.
std::optional<GroupRows> group_first(const std::vector<Row>& rows, const SelectBlock& block,
                                     SelectStmt& rest);

}  // namespace vorlane
