#include "sql/connection/concurrently.h"

#include "sql/executor/ddl/create_index.h"
#include "sql/executor/ddl/refresh.h"
#include "sql/executor/ddl/repair.h"
#include "sql/executor/statement.h"
#include "sql/schema/catalog_load.h"

namespace vorlane {
namespace {

// A repair changes definitions. Were it left to the last step, that would not find those that were read.
void repair_first(Session& session) {
  session.begin_read();
  if (needs_repair(session.catalog.objects())) finish_concurrently(session, [](const DdlContext&) {});
}

}  // namespace

bool runs_concurrently(const Statement& statement) {
  if (const auto* create = statement.as<CreateIndexStmt>()) return create->concurrently;
  const auto* refresh = statement.as<RefreshMatviewStmt>();
  return refresh != nullptr && refresh->concurrently;
}

LastStep prepare_concurrently(Session& session, const Statement& statement) {
  repair_first(session);
  const std::unique_ptr<ReadTxn> txn = session.begin_read();
  check_recovery(session.catalog);
  txn->check();
  const StatementContext context = session.make_context(*txn);
  const QueryContext snapshot{*txn, session.catalog, context};
  if (const auto* create = statement.as<CreateIndexStmt>()) return prepare_create_index(snapshot, *create);
  return prepare_refresh(snapshot, *statement.as<RefreshMatviewStmt>());
}

void finish_concurrently(Session& session, const LastStep& last_step) {
  std::unique_ptr<WriteTxn> txn = session.begin_write();
  Catalog changed = session.catalog;
  check_recovery(changed);
  const StatementContext context = session.make_context(*txn);
  const DdlContext ddl{*txn, changed, context};
  repair_indexes(ddl);
  last_step(ddl);
  confirm_catalog(changed, *txn);
  txn->check();
  commit_statements(std::move(txn), changed, context, *session.database);
  session.catalog = std::move(changed);
}

}  // namespace vorlane
