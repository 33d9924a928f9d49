#pragma once

#include "sql/connection/session.h"
#include "sql/executor/ddl/ddl_context.h"
#include "sql/tree/statement.h"

namespace vorlane {

// Outside of an explicit transaction, CREATE INDEX and REFRESH with CONCURRENTLY run in two transactions, so
// that others can write while they read.

bool runs_concurrently(const Statement& statement);

// The long part, on a snapshot.
LastStep prepare_concurrently(Session& session, const Statement& statement);

// Takes the writer and commits. Nothing remains when it fails.
void finish_concurrently(Session& session, const LastStep& last_step);

}  // namespace vorlane
