#pragma once

#include "sql/planner/relation.h"
#include "sql/schema/catalog.h"
#include "sql/tree/query.h"
#include "sql/value/result.h"
#include "sql/value/statement_context.h"
#include "txn/write_txn.h"

namespace vorlane {

// INSERT. A failure may leave rows of the statement in the transaction.
ExecutionResult execute_insert(WriteTxn& txn, const Catalog& catalog, const InsertStmt& insert,
                               const StatementContext& context, const CteMap& ctes = {});

}  // namespace vorlane
