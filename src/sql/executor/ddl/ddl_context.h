#pragma once

#include "sql/schema/catalog.h"
#include "sql/value/statement_context.h"
#include "txn/write_txn.h"

namespace vorlane {

// Where a statement runs that changes definitions: unlike a QueryContext, it lets the catalog change.
struct DdlContext {
  WriteTxn& txn;
  Catalog& catalog;
  const StatementContext& context;
};

}  // namespace vorlane
