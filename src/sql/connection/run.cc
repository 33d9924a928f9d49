#include "sql/connection/run.h"

#include <utility>

#include "base/clock.h"
#include "sql/connection/commit.h"
#include "sql/connection/txn_control.h"
#include "sql/datetime/local_time.h"
#include "sql/executor/statement.h"

namespace vorlane {
namespace {

ExecutionResult execute(const Session& session, Txn& txn, Catalog& catalog, const StatementRequest& request) {
  const int64_t start = wall_clock_micros();
  const int64_t clock = session.transaction != nullptr ? session.transaction->start() : start;
  const auto date = static_cast<int32_t>(timestamp_to_local_parts(clock, session.time_zone).day);
  txn.budget = request.budget;
  return execute_statement(txn, catalog, request.statement,
                           {.clock = clock,
                            .start = start,
                            .zone = session.time_zone,
                            .date = date,
                            .parameters = request.parameters,
                            .cancel = txn.cancel.get()});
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
  commit_statements(std::move(txn), changed, *session.database);
  session.catalog = std::move(changed);
  return result;
}

}  // namespace

ExecutionResult run_statement(Session& session, const StatementRequest& request) {
  session.temp_drops.drain(*session.database);
  const bool is_control = is_session_control(request.statement);
  if (session.transaction != nullptr) {
    Txn& txn = session.transaction->txn();
    txn.cancel = session.database->effective_cancel_token();
    if (!is_control) return execute(session, txn, session.catalog, request);
  }
  if (is_control) {
    control_session(session, request.statement);
    return {};
  }
  return is_mutating(request.statement) ? write_once(session, request) : read_once(session, request);
}

}  // namespace vorlane
