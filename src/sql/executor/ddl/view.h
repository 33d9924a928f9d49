#pragma once

#include "sql/parser/statement.h"
#include "sql/schema/catalog.h"
#include "txn/write_txn.h"

namespace vorlane {

// A view is kept as the text of its query; nothing in it is looked up before it is used.
void execute_create_view(WriteTxn& txn, Catalog& catalog, const CreateViewStmt& statement);
void execute_drop_view(WriteTxn& txn, Catalog& catalog, const DropViewStmt& statement);

}  // namespace vorlane
