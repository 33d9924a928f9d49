#pragma once

#include "sql/schema/catalog.h"
#include "sql/tree/statement.h"
#include "sql/value/result.h"
#include "txn/write_txn.h"

namespace vorlane {

// TRUNCATE: empties tables without a look at their rows. A table that others refer to is only emptied
// together with them.
RowsAffected execute_truncate(WriteTxn& txn, const Catalog& catalog, const TruncateStmt& truncate);

}  // namespace vorlane
