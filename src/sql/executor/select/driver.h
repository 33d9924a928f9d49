#pragma once

#include "sql/parser/query.h"
#include "sql/schema/catalog.h"
#include "sql/value/result.h"
#include "sql/value/statement_context.h"
#include "txn/txn.h"

namespace vorlane {

// Runs one SELECT block: finds out what FROM names and chooses how the rows are made.
QueryResult execute_select(Txn& txn, const Catalog& catalog, const SelectStmt& select,
                           const StatementContext& statement);

}  // namespace vorlane
