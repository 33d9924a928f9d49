#pragma once

#include "sql/schema/catalog.h"
#include "sql/tree/statement.h"
#include "sql/value/result.h"
#include "sql/value/statement_context.h"
#include "txn/txn.h"

namespace vorlane {

// Whether the statement begins or ends transactions or savepoints, or sets the time zone. These are the
// connection's affair.
bool is_session_control(const Statement& statement);

// Whether the statement may change rows or the schema, so that it needs a write transaction.
bool is_mutating(const Statement& statement);

// Older versions let stored values depend on volatile functions. While the catalog has such a definition,
// only statements that can help to remove it are let through.
bool helps_recovery(const Statement& statement);
void check_recovery(const Catalog& catalog);  // fails with `Unsupported` when there is one

// Runs one statement in an open transaction. A write transaction that is left with a part of the statement's
// changes is poisoned; when nothing was changed yet, a failure leaves it as it was.
ExecutionResult execute_statement(Txn& txn, Catalog& catalog, const Statement& statement,
                                  const StatementContext& context);

}  // namespace vorlane
