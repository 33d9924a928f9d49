#pragma once

#include "sql/schema/catalog.h"
#include "sql/tree/statement.h"
#include "txn/write_txn.h"

namespace vorlane {

// A view is kept as the text of its query; nothing in it is looked up before it is used.
void execute_create_view(WriteTxn& txn, Catalog& catalog, const CreateViewStmt& create);
void execute_drop_view(WriteTxn& txn, Catalog& catalog, const DropViewStmt& drop);

}  // namespace vorlane
