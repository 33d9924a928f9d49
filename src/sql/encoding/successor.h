#pragma once

#include "sql/schema/table_schema.h"
#include "txn/txn.h"

namespace vorlane {

// Whether the rows of a table, which were stored under the definition `before`, keep their meaning when they
// are read under `now`. The two need not stem from each other: a peer may have sent one of them. Columns may
// have come or gone, but no value with them. Reads the rows only where the definitions leave that open. Fails
// with an `SqlError` where readers would.
bool can_read_rows_of(Txn& txn, const TableSchema& before, const TableSchema& now);

}  // namespace vorlane
