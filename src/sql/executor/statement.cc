#include "sql/executor/statement.h"

#include <fmt/format.h>

#include <exception>

#include "sql/executor/ddl/alter_table.h"
#include "sql/executor/ddl/create_index.h"
#include "sql/executor/ddl/create_table.h"
#include "sql/executor/ddl/drop.h"
#include "sql/executor/ddl/matview.h"
#include "sql/executor/ddl/refresh.h"
#include "sql/executor/ddl/reindex.h"
#include "sql/executor/ddl/repair.h"
#include "sql/executor/ddl/trigger.h"
#include "sql/executor/ddl/truncate.h"
#include "sql/executor/ddl/view.h"
#include "sql/executor/explain/explain.h"
#include "sql/executor/query.h"
#include "sql/executor/statement_plan.h"
#include "sql/executor/write/delete.h"
#include "sql/executor/write/insert.h"
#include "sql/executor/write/update.h"
#include "sql/schema/catalog_load.h"
#include "sql/value/refuse.h"
#include "txn/write_txn.h"

namespace vorlane {
namespace {

// Here rows leave the engine: of their columns only the names are left.
ExecutionResult to_result(Outcome outcome) {
  if (!outcome.relation) return RowsAffected{outcome.count};
  QueryResult result{.rows = std::move(outcome.relation->rows)};
  result.columns.reserve(outcome.relation->columns.size());
  for (SourceColumn& column : outcome.relation->columns) result.columns.push_back(std::move(column.name));
  return result;
}

// Hands a statement to its executor. Those that change something are only asked with a write transaction.
class Dispatcher {
 public:
  Dispatcher(const QueryContext& queries, Catalog& catalog) : queries_(queries), catalog_(catalog) {}

  ExecutionResult operator()(const SelectQuery& query) const { return run(execute_query, query); }
  ExecutionResult operator()(const InsertStmt& insert) const { return run(execute_insert, insert); }
  ExecutionResult operator()(const UpdateStmt& update) const { return run(execute_update, update); }
  ExecutionResult operator()(const DeleteStmt& deletion) const { return run(execute_delete, deletion); }
  ExecutionResult operator()(const TruncateStmt& truncate) const { return run(execute_truncate, truncate); }
  ExecutionResult operator()(const CreateTableStmt& create) const {
    return run(execute_create_table, create);
  }
  ExecutionResult operator()(const DropTableStmt& drop) const { return run(execute_drop_table, drop); }
  ExecutionResult operator()(const CreateIndexStmt& create) const {
    return run(execute_create_index, create);
  }
  ExecutionResult operator()(const DropIndexStmt& drop) const { return run(execute_drop_index, drop); }
  ExecutionResult operator()(const CreateViewStmt& create) const { return run(execute_create_view, create); }
  ExecutionResult operator()(const DropViewStmt& drop) const { return run(execute_drop_view, drop); }

  ExecutionResult operator()(const CreateMatviewStmt& create) const {
    return run(execute_create_matview, create);
  }
  ExecutionResult operator()(const RefreshMatviewStmt& refresh) const {
    return run(execute_refresh_matview, refresh);
  }
  ExecutionResult operator()(const DropMatviewStmt& drop) const { return run(execute_drop_matview, drop); }
  ExecutionResult operator()(const ReindexStmt& reindex) const { return run(execute_reindex, reindex); }
  ExecutionResult operator()(const CreateTriggerStmt& create) const {
    return run(execute_create_trigger, create);
  }
  ExecutionResult operator()(const DropTriggerStmt& drop) const { return run(execute_drop_trigger, drop); }
  ExecutionResult operator()(const AlterTableStmt& alter) const { return run(execute_alter_table, alter); }
  ExecutionResult operator()(const ExplainStmt& explain) const {
    return execute_explain(queries_, explain, [&] { return std::visit(*this, explain.inner->node); });
  }
  ExecutionResult operator()(const SessionStatement auto&) const { refuse("nested transaction control"); }

 private:
  // The two forms of an executor: for rows and for definitions.
  template <class Kind>
  ExecutionResult run(Outcome (*execute)(const QueryContext&, const Kind&), const Kind& statement) const {
    return to_result(execute(queries_, statement));
  }
  template <class Kind>
  ExecutionResult run(void (*execute)(const DdlContext&, const Kind&), const Kind& statement) const {
    execute({*queries_.txn.writer(), catalog_, queries_.context}, statement);
    return {};
  }

  const QueryContext& queries_;
  Catalog& catalog_;  // theirs, to be changed
};

}  // namespace

void check_recovery(const Catalog& catalog) {
  const std::optional<std::string>& reason = catalog.objects().recovery_reason;
  if (!reason) return;
  refuse(
      fmt::format("legacy catalog recovery required: {}; only DROP INDEX, DROP TABLE, or ALTER TABLE DROP "
                  "COLUMN is allowed until every volatile persisted expression is removed",
                  *reason));
}

ExecutionResult execute_statement(Txn& txn, Catalog& catalog, const Statement& statement,
                                  const StatementContext& context, const StatementPlan* plan,
                                  KeptParts* parts) {
  const StatementTraits traits = traits_of(statement);
  if (!traits.helps_recovery) check_recovery(catalog);
  txn.check();
  WriteTxn* const writer = txn.writer();
  if (writer == nullptr && traits.mutates)
    refuse(statement.as<ExplainStmt>()
               ? "EXPLAIN ANALYZE of a mutating statement inside a read-only transaction"
               : "cannot execute mutating statement inside a read-only transaction");
  const SchemaObjects* const planned_for = &catalog.objects();
  if (traits.mutates && !traits.helps_recovery) repair_indexes({*writer, catalog, context});
  if (&catalog.objects() != planned_for) plan = nullptr;
  const QueryContext queries(txn, catalog, context,
                             {.plans = plan != nullptr ? &plan->blocks() : nullptr, .parts = parts});

  const uint64_t changes = writer != nullptr ? writer->mutation_count() : 0;
  try {
    ExecutionResult result = plan != nullptr && !plan->empty()
                                 ? to_result(plan->run(queries))
                                 : std::visit(Dispatcher(queries, catalog), statement.node);
    if (!catalog.stamp().trees) confirm_catalog(catalog, txn);
    txn.check();
    return result;
  } catch (...) {
    if (writer != nullptr && writer->mutation_count() != changes) writer->poison(std::current_exception());
    throw;
  }
}

}  // namespace vorlane
