#pragma once

#include "sql/planner/access_path.h"
#include "sql/tree/query.h"

namespace vorlane {

// Whether EXPLAIN calls a block over one table COVERING: it only filters and projects, in plain ways, and the
// entries of the index on its path have all the columns that it reads.
bool select_is_covering(const SelectStmt& select, const TableSchema& table, const AccessPath& path);

}  // namespace vorlane
