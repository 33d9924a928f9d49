#include "sql/connection/run.h"

#include <utility>

#include "sql/connection/concurrently.h"
#include "sql/connection/txn_control.h"
#include "sql/executor/kept_parts.h"
#include "sql/executor/query_context.h"
#include "sql/executor/repeatable.h"
#include "sql/executor/select/select_from_table.h"
#include "sql/executor/statement.h"
#include "sql/program/program.h"
#include "txn/visit_scope.h"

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

// Whoever bounds or counts what is read wants it to be read.
bool may_keep_result(Txn& txn, const StatementRequest& request) {
  return request.statement.as<SelectQuery>() && txn.writer() == nullptr && txn.limits.budget == nullptr &&
         txn.limits.visits.empty();
}

// Without parameters the whole result is kept. With TEMP tables a name may mean another thing in a view.
ExecutionResult run_with_parts(KeptResults& kept, Txn& txn, Catalog& catalog, const Statement& statement,
                               const StatementContext& context, Program& program) {
  const uint64_t generation = txn.generation();
  if (context.parameters.empty() || !program.plan.empty() || !catalog.temp_names().empty() ||
      !kept.takes(generation))
    return execute_statement(txn, catalog, statement, context, &program.plan);
  const auto known = program.parts.find<KeptParts>(generation);
  KeptParts parts = known != nullptr ? *known : KeptParts();
  const size_t known_count = parts.count();
  ExecutionResult result = execute_statement(txn, catalog, statement, context, &program.plan, &parts);
  if (parts.count() > known_count)
    kept.keep(program.parts, generation, std::make_shared<const KeptParts>(parts), parts.bytes());
  return result;
}

ExecutionResult recall_or_run(const Session& session, Txn& txn, Catalog& catalog, const Statement& statement,
                              const StatementContext& context, Program& program) {
  const ResultKey key{txn.generation(), context.parameters};
  if (std::optional<QueryResult> known = program.result.find(key)) {
    txn.check();
    return *std::move(known);
  }
  const VisitScope visits(txn);
  ExecutionResult result = run_with_parts(session.kept_results, txn, catalog, statement, context, program);
  if (visits.count() > kFewEntries && is_repeatable(*statement.as<SelectQuery>(), catalog))
    program.result.keep(session.kept_results, key, std::get<QueryResult>(result));
  return result;
}

ExecutionResult execute(const Session& session, Txn& txn, Catalog& catalog, const StatementRequest& request) {
  struct EndBudget {
    WorkLimits& limits;
    ~EndBudget() { limits.budget = nullptr; }
  };
  txn.limits.budget = request.budget;
  const EndBudget end{txn.limits};
  const StatementContext context = session.make_context(txn, request.parameters);
  session.kept_results.advance_to(txn.generation());
  const auto program = request.plan != nullptr ? request.plan->find(request.statement, catalog) : nullptr;
  if (program == nullptr) return execute_statement(txn, catalog, request.statement, context);
  if (const TableSelect* const select = program->plan.select(); select != nullptr && request.visit != nullptr)
    if (auto result = stream({txn, catalog, context}, *select, request)) return *std::move(result);
  if (may_keep_result(txn, request))
    return recall_or_run(session, txn, catalog, request.statement, context, *program);
  return execute_statement(txn, catalog, request.statement, context, &program->plan);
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
