#pragma once

#include "sql/executor/ddl/ddl_context.h"
#include "sql/executor/query_context.h"
#include "sql/tree/statement.h"

namespace vorlane {

// CREATE INDEX on a table that may have rows.
void execute_create_index(const DdlContext& ddl, const CreateIndexStmt& create);

// The same in two halves: the entries are collected and sorted on the snapshot. They are thrown away when the
// table has changed by the last step.
LastStep prepare_create_index(const QueryContext& snapshot, const CreateIndexStmt& create);

}  // namespace vorlane
