#pragma once

#include "sql/schema/catalog.h"
#include "sql/tree/query.h"
#include "sql/value/result.h"
#include "sql/value/statement_context.h"
#include "txn/write_txn.h"

namespace vorlane {

ExecutionResult execute_delete(WriteTxn& txn, const Catalog& catalog, const DeleteStmt& deletion,
                               const StatementContext& context);

}  // namespace vorlane
