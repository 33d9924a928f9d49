#pragma once

#include <functional>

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

// What is left of a statement with CONCURRENTLY when its long part is done on a snapshot. It runs in a write
// transaction that begins later, and sees for itself whether what it brings is still good. The statement
// outlives it; the snapshot need not.
using LastStep = std::function<void(const DdlContext&)>;

}  // namespace vorlane
