#include "sql/executor/statement.h"

#include <fmt/format.h>

#include <algorithm>
#include <exception>

#include "sql/executor/ddl/create_index.h"
#include "sql/executor/ddl/create_table.h"
#include "sql/executor/ddl/drop.h"
#include "sql/executor/ddl/repair.h"
#include "sql/executor/ddl/truncate.h"
#include "sql/executor/ddl/view.h"
#include "sql/executor/query.h"
#include "sql/executor/write/delete.h"
#include "sql/executor/write/insert.h"
#include "sql/executor/write/update.h"
#include "sql/schema/catalog_load.h"
#include "sql/value/sql_error.h"
#include "txn/write_txn.h"

namespace vorlane {
namespace {

[[noreturn]] void refuse(const char* what) { throw SqlError(SqlError::Unsupported, what); }

// Hands a statement to its executor. Those that change something are only asked with a write transaction.
class Dispatcher {
 public:
  Dispatcher(Txn& txn, Catalog& catalog, const StatementContext& context)
      : txn_(txn), catalog_(catalog), context_(context) {}

  ExecutionResult operator()(const SelectQuery& query) const {
    return execute_query({txn_, catalog_, context_}, query);
  }

  ExecutionResult operator()(const CreateTableStmt& create) const {
    execute_create_table(*txn_.writer(), catalog_, create);
    return {};
  }
  ExecutionResult operator()(const DropTableStmt& drop) const {
    execute_drop_table(*txn_.writer(), catalog_, drop);
    return {};
  }
  ExecutionResult operator()(const CreateIndexStmt& create) const {
    execute_create_index(*txn_.writer(), catalog_, create, context_);
    return {};
  }
  ExecutionResult operator()(const DropIndexStmt& drop) const {
    execute_drop_index(*txn_.writer(), catalog_, drop);
    return {};
  }
  ExecutionResult operator()(const TruncateStmt& truncate) const {
    return execute_truncate(*txn_.writer(), catalog_, truncate);
  }

  ExecutionResult operator()(const InsertStmt& insert) const {
    return execute_insert(*txn_.writer(), catalog_, insert, context_);
  }
  ExecutionResult operator()(const UpdateStmt& update) const {
    return execute_update(*txn_.writer(), catalog_, update, context_);
  }
  ExecutionResult operator()(const DeleteStmt& deletion) const {
    return execute_delete(*txn_.writer(), catalog_, deletion, context_);
  }
  ExecutionResult operator()(const CreateViewStmt& create) const {
    execute_create_view(*txn_.writer(), catalog_, create);
    return {};
  }
  ExecutionResult operator()(const DropViewStmt& drop) const {
    execute_drop_view(*txn_.writer(), catalog_, drop);
    return {};
  }
  ExecutionResult operator()(const CreateMatviewStmt&) const { refuse("CREATE MATERIALIZED VIEW"); }
  ExecutionResult operator()(const RefreshMatviewStmt&) const { refuse("REFRESH MATERIALIZED VIEW"); }
  ExecutionResult operator()(const DropMatviewStmt&) const { refuse("DROP MATERIALIZED VIEW"); }
  ExecutionResult operator()(const ReindexStmt&) const { refuse("REINDEX"); }
  ExecutionResult operator()(const CreateTriggerStmt&) const { refuse("CREATE TRIGGER"); }
  ExecutionResult operator()(const DropTriggerStmt&) const { refuse("DROP TRIGGER"); }
  ExecutionResult operator()(const AlterTableStmt&) const { refuse("ALTER TABLE"); }
  ExecutionResult operator()(const ExplainStmt&) const { refuse("EXPLAIN"); }

  template <class SessionControl>
  ExecutionResult operator()(const SessionControl&) const {
    refuse("nested transaction control");
  }

 private:
  Txn& txn_;
  Catalog& catalog_;
  const StatementContext& context_;
};

}  // namespace

bool is_session_control(const Statement& statement) {
  return statement.as<BeginStmt>() || statement.as<CommitStmt>() || statement.as<RollbackStmt>() ||
         statement.as<SavepointStmt>() || statement.as<ReleaseSavepointStmt>() ||
         statement.as<RollbackToStmt>() || statement.as<SetTimezoneStmt>();
}

bool is_mutating(const Statement& statement) {
  if (const auto* query = statement.as<SelectQuery>())
    return std::ranges::any_of(query->ctes, &SelectBody::is_dml, &CteDefinition::body);
  if (const auto* explain = statement.as<ExplainStmt>())
    return explain->analyze && is_mutating(*explain->inner);
  return !is_session_control(statement);
}

bool helps_recovery(const Statement& statement) {
  if (const auto* alter = statement.as<AlterTableStmt>())
    return std::holds_alternative<DropColumn>(alter->op);
  return statement.as<DropTableStmt>() || statement.as<DropIndexStmt>() || statement.as<CommitStmt>() ||
         statement.as<RollbackStmt>() || statement.as<SetTimezoneStmt>();
}

void check_recovery(const Catalog& catalog) {
  const std::optional<std::string>& reason = catalog.objects().recovery_reason;
  if (!reason) return;
  throw SqlError(SqlError::Unsupported,
                 fmt::format("legacy catalog recovery required: {}; only DROP INDEX, DROP TABLE, or ALTER "
                             "TABLE DROP COLUMN is allowed until every volatile persisted expression is "
                             "removed",
                             *reason));
}

ExecutionResult execute_statement(Txn& txn, Catalog& catalog, const Statement& statement,
                                  const StatementContext& context) {
  if (!helps_recovery(statement)) check_recovery(catalog);
  txn.check();
  WriteTxn* const writer = txn.writer();
  if (writer == nullptr && is_mutating(statement))
    refuse("cannot execute mutating statement inside a read-only transaction");
  if (writer != nullptr && !helps_recovery(statement)) ensure_constraint_indexes(*writer, catalog, context);

  const uint64_t changes = writer != nullptr ? writer->mutation_count() : 0;
  try {
    ExecutionResult result = std::visit(Dispatcher(txn, catalog, context), statement.node);
    if (!catalog.stamp().trees) confirm_catalog(catalog, txn);
    txn.check();
    return result;
  } catch (...) {
    if (writer != nullptr && writer->mutation_count() != changes) writer->poison(std::current_exception());
    throw;
  }
}

}  // namespace vorlane
