#pragma once

#include <memory>
#include <span>

#include "core/database.h"
#include "sql/connection/explicit_txn.h"
#include "sql/connection/statement_cache.h"
#include "sql/connection/temp_tables.h"
#include "sql/datetime/zone.h"
#include "sql/schema/catalog.h"
#include "sql/value/statement_context.h"

namespace vorlane {

class KeptResults;

// What a connection remembers from one statement to the next.
struct Session {
  explicit Session(std::shared_ptr<DatabaseCore> open_database);
  // Rolls back the open transaction. The TEMP tables are dropped as soon as nobody writes.
  ~Session();
  Session(const Session&) = delete;
  Session& operator=(const Session&) = delete;

  // Begin a transaction and bring the catalog up to date with it. It has no read budget: that is for single
  // queries.
  std::unique_ptr<ReadTxn> begin_read();
  std::unique_ptr<WriteTxn> begin_write();

  // The open transaction, with the cancellation flag that is in force now.
  Txn& resume();

  // For a statement that begins now.
  StatementContext make_context(const Txn& txn, std::span<const Value> parameters = {}) const;

  const std::shared_ptr<DatabaseCore> database;
  ReadMemory read_memory;  // of the last read transaction, for the next one
  Catalog catalog;
  DeferredTempDrops& temp_drops;  // of the database
  KeptResults& kept_results;      // likewise
  StatementCache statements;
  TimeZone time_zone;
  std::unique_ptr<ExplicitTxn> transaction;  // from BEGIN to COMMIT or ROLLBACK, else null
  uint64_t transaction_number = 0;           // of the latest one; no other of the process has the same
};

// Commits what statements have changed, unless a check that they left for the end fails, and makes the
// catalog known to the other sessions. It must say what the transaction's trees say.
void commit_statements(std::unique_ptr<WriteTxn> txn, Catalog& catalog, const StatementContext& context,
                       DatabaseCore& database);

}  // namespace vorlane
