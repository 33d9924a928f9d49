#pragma once

#include "sql/planner/relation.h"
#include "sql/schema/table_schema.h"
#include "sql/tree/query.h"
#include "sql/value/statement_context.h"
#include "txn/txn.h"

namespace vorlane {

// A SELECT block over one table, without subqueries: reads what it needs of the rows that WHERE lets pass,
// and makes of them what the rest of the block says.
Relation select_from_table(Txn& txn, const TableSchema& table, const SelectStmt& select,
                           const StatementContext& context);

// Whether the rows of the table become rows of the result one by one.
bool keeps_rows_apart(const SelectStmt& select);

}  // namespace vorlane
