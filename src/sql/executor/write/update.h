#pragma once

#include "sql/schema/catalog.h"
#include "sql/tree/query.h"
#include "sql/value/result.h"
#include "sql/value/statement_context.h"
#include "txn/write_txn.h"

namespace vorlane {

// Changes each row once for which WHERE is true before the first change.
ExecutionResult execute_update(WriteTxn& txn, const Catalog& catalog, const UpdateStmt& update,
                               const StatementContext& context);

}  // namespace vorlane
