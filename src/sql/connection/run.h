#pragma once

#include <functional>
#include <memory>
#include <span>

#include "sql/connection/session.h"
#include "sql/value/result.h"
#include "txn/read_budget.h"

namespace vorlane {

// One statement, and what it runs with.
struct StatementRequest {
  const Statement& statement;
  std::span<const Value> parameters;
  std::shared_ptr<ReadBudget> budget;  // for all that it reads; may be null
  // Takes the rows of a query that can give them as they are read; the result then has none. May be null.
  const std::function<void(Row&)>* visit = nullptr;
  KeptPlan* plan = nullptr;  // null: the statement comes only once
};

// Runs a statement in the session's transaction, or in one of its own that ends with it. Nothing remains of a
// statement that fails in one of its own.
ExecutionResult run_statement(Session& session, const StatementRequest& request);

}  // namespace vorlane
