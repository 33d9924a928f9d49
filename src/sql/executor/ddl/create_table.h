#pragma once

#include "sql/executor/ddl/ddl_context.h"
#include "sql/tree/statement.h"

namespace vorlane {

// CREATE TABLE, with the indexes that its constraints need. A TEMP table is stored like any other, under a
// name that only its session knows.
void execute_create_table(const DdlContext& ddl, const CreateTableStmt& create);

// The empty trees of a new table and of its indexes.
void create_trees(WriteTxn& txn, const TableSchema& table);

}  // namespace vorlane
