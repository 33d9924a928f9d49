#pragma once

#include "sql/executor/ddl/ddl_context.h"
#include "sql/tree/statement.h"

namespace vorlane {

// CREATE INDEX on a table that may have rows.
void execute_create_index(const DdlContext& ddl, const CreateIndexStmt& create);

// The index that a statement describes; its name is in lower case.
IndexDef define_index(const TableSchema& table, const CreateIndexStmt& create);

}  // namespace vorlane
