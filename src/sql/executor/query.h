#pragma once

#include "sql/parser/query.h"
#include "sql/schema/catalog.h"
#include "sql/value/result.h"
#include "sql/value/statement_context.h"
#include "txn/txn.h"

namespace vorlane {

// A whole query: what a SELECT statement is, and the source of INSERT ... SELECT.
QueryResult execute_query(Txn& txn, const Catalog& catalog, const SelectQuery& query,
                          const StatementContext& statement);

}  // namespace vorlane
