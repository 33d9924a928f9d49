#pragma once

#include <cstdint>
#include <vector>

#include "sql/planner/table_select.h"
#include "txn/txn.h"

namespace vorlane {

// For a plan with a NearestOrder: the first `count` rows in it, at least 1, that satisfy the WHERE. They are
// as wide as the table. An ANN index finds them where the plan allows that and the transaction sees a
// committed state; else every row is measured, and only the keys of the best are kept meanwhile.
std::vector<Row> find_nearest_rows(Txn& txn, const TableSelect& plan, uint64_t count,
                                   const StatementContext& context);

}  // namespace vorlane
