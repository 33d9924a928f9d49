#pragma once

#include "sql/schema/table_schema.h"
#include "txn/txn.h"

namespace vorlane {

// Whether the rows of a table, which were stored under the definition `before`, mean the same when they are
// read under `now`. The two need not stem from each other: a peer may have sent one of them. Columns may have
// come or gone. But each stored value must belong to a column of its name and type, or to one that `now`
// knows as dropped, and a row that is older than a column must read the same DEFAULT. Reads the rows only
// where the definitions leave that open.
bool can_read_rows_of(Txn& txn, const TableSchema& before, const TableSchema& now);

}  // namespace vorlane
