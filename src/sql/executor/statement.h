#pragma once

#include "sql/schema/catalog.h"
#include "sql/tree/statement_traits.h"
#include "sql/value/result.h"
#include "sql/value/statement_context.h"
#include "txn/txn.h"

namespace vorlane {

class KeptParts;
class StatementPlan;

// Older versions let stored values depend on volatile functions. While the catalog has such a definition,
// only statements that can help to remove it are let through.
void check_recovery(const Catalog& catalog);  // fails with `Unsupported` when there is one

// Runs one statement in an open transaction. A write transaction that is left with a part of the statement's
// changes is poisoned; when nothing was changed yet, a failure leaves it as it was. `plan` was kept for
// this statement and catalog; without one the statement is planned as it runs.
ExecutionResult execute_statement(Txn& txn, Catalog& catalog, const Statement& statement,
                                  const StatementContext& context, const StatementPlan* plan = nullptr,
                                  KeptParts* parts = nullptr);

}  // namespace vorlane
