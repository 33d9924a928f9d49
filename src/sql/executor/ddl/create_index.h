#pragma once

#include "sql/schema/catalog.h"
#include "sql/tree/statement.h"
#include "sql/value/statement_context.h"
#include "txn/write_txn.h"

namespace vorlane {

// CREATE INDEX on a table that may have rows.
void execute_create_index(WriteTxn& txn, Catalog& catalog, const CreateIndexStmt& create,
                          const StatementContext& context);

// The index that a statement describes; its name is in lower case.
IndexDef define_index(const TableSchema& table, const CreateIndexStmt& create);

}  // namespace vorlane
