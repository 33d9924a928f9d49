#pragma once

#include <string>

#include "sql/planner/access_path.h"
#include "sql/tree/query.h"
#include "txn/txn.h"

namespace vorlane {

// The line of EXPLAIN for a table, which `item` names:
// "SEARCH TABLE t AS x USING PRIMARY KEY (id = 5) of 3 rows". The path is one of plan_described_access.
std::string describe_access_path(const FromItem& item, const TableSchema& table, const AccessPath& path,
                                 Txn& txn);

}  // namespace vorlane
