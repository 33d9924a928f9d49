#include "sql/connection/run.h"

#include <utility>

#include "sql/connection/concurrently.h"
#include "sql/connection/txn_control.h"
#include "sql/executor/query_context.h"
#include "sql/executor/select/select_from_table.h"
#include "sql/executor/statement.h"
#include "sql/program/program.h"

namespace vorlane {
namespace {

// Nothing, and nothing has happened, unless the block makes its rows while it reads.
std::optional<QueryResult> stream(const QueryContext& queries, const TableSelect& plan,
                                  const StatementRequest& request) {
  if (!plan.block.keeps_no_rows()) return std::nullopt;
  check_recovery(queries.catalog);
  queries.txn.check();
  Row row;
  select_from_table(queries.txn, plan, queries.context, [&](Batch& batch) {
    for (const uint16_t place : batch.rows) {
      batch.read_row(place, row);
      (*request.visit)(row);
    }
    return true;
  });
  QueryResult result;
  for (const SourceColumn& column : plan.block.output) result.columns.push_back(column.name);
  return result;
}

ExecutionResult execute(const Session& session, Txn& txn, Catalog& catalog, const StatementRequest& request) {
  struct EndBudget {
    WorkLimits& limits;
    ~EndBudget() { limits.budget = nullptr; }
  };
  txn.limits.budget = request.budget;
  const EndBudget end{txn.limits};
  std::atomic<bool> has_passed_failure = false;
  StatementContext context = session.make_context(txn, request.parameters);
  context.has_passed_failure = &has_passed_failure;
  session.kept_results.advance_to(txn.generation());
  const auto program = request.plan != nullptr ? request.plan->find(request.statement, catalog) : nullptr;
  if (program == nullptr) return execute_statement(txn, catalog, request.statement, context);
  if (const TableSelect* const select = program->plan().select();
      select != nullptr && request.visit != nullptr)
    if (auto result = stream({txn, catalog, context}, *select, request)) return *std::move(result);
  return program->run(txn, catalog, context, session.kept_results);
}

// Transactions of one statement.

ExecutionResult read_once(Session& session, const StatementRequest& request) {
  const std::unique_ptr<ReadTxn> txn = session.begin_read();
  ExecutionResult result = execute(session, *txn, session.catalog, request);
  session.read_memory = txn->take_memory();
  return result;
}

ExecutionResult write_once(Session& session, const StatementRequest& request) {
  std::unique_ptr<WriteTxn> txn = session.begin_write();
  Catalog changed = session.catalog;
  ExecutionResult result = execute(session, *txn, changed, request);
  const StatementContext context = session.make_context(*txn);
  commit_statements(std::move(txn), changed, context, *session.database);
  session.catalog = std::move(changed);
  return result;
}

}  // namespace

ExecutionResult run_statement(Session& session, const StatementRequest& request) {
  session.temp_drops.drain(*session.database);
  const bool is_control = is_session_control(request.statement);
  if (session.transaction != nullptr) {
    Txn& txn = session.resume();
    if (!is_control) return execute(session, txn, session.catalog, request);
  }
  if (is_control) {
    control_session(session, request.statement);
    return {};
  }
  if (runs_concurrently(request.statement)) {
    finish_concurrently(session, prepare_concurrently(session, request.statement));
    return {};
  }
  return is_mutating(request.statement) ? write_once(session, request) : read_once(session, request);
}

}  // namespace vorlane
