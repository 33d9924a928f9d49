#pragma once

#include "sql/schema/catalog.h"
#include "sql/tree/statement.h"
#include "txn/write_txn.h"

namespace vorlane {

// CREATE TABLE, with the indexes that its constraints need. A TEMP table is stored like any other, under a
// name that only its session knows.
void execute_create_table(WriteTxn& txn, Catalog& catalog, const CreateTableStmt& create);

}  // namespace vorlane
