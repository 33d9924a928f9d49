#include "sql/connection/session.h"

#include <atomic>
#include <utility>

#include "base/clock.h"
#include "sql/datetime/local_time.h"
#include "sql/executor/write/foreign_key_check.h"
#include "sql/program/kept_result.h"
#include "sql/schema/catalog_load.h"
#include "vector/column_vectors.h"

namespace vorlane {
namespace {

// Names of TEMP tables outlive a crash, so the number must differ from those of earlier processes as well.
uint64_t make_session_number() {
  static std::atomic<uint32_t> serial{0};
  return static_cast<uint64_t>(wall_clock_micros()) << 32 | serial.fetch_add(1, std::memory_order_relaxed);
}

// The first session of a database looks in its catalog for what a crash has left.
DeferredTempDrops& load_catalog(Session& session) {
  session.read_memory = session.begin_read()->take_memory();
  return session.database->attachments().get<DeferredTempDrops>(session.catalog.objects());
}

}  // namespace

Session::Session(std::shared_ptr<DatabaseCore> open_database)
    : database(std::move(open_database)),
      catalog(make_session_number()),
      temp_drops(load_catalog(*this)),
      kept_results(KeptResults::of(*database)),
      statements(database->attachments()) {
  temp_drops.drain(*database);
}

Session::~Session() {
  transaction.reset();
  temp_drops.add(catalog.temp_names());
  temp_drops.drain(*database);
}

std::unique_ptr<ReadTxn> Session::begin_read() {
  std::unique_ptr<ReadTxn> txn = database->begin_read(std::exchange(read_memory, {}));
  txn->limits.budget = nullptr;
  refresh_catalog(catalog, *txn, database->attachments());
  return txn;
}

std::unique_ptr<WriteTxn> Session::begin_write() {
  std::unique_ptr<WriteTxn> txn = database->begin_write();
  txn->limits.budget = nullptr;
  refresh_catalog(catalog, *txn, database->attachments());
  return txn;
}

Txn& Session::resume() {
  Txn& txn = transaction->txn();
  txn.limits.cancel = database->effective_cancel_token();
  return txn;
}

StatementContext Session::make_context(const Txn& txn, std::span<const Value> parameters) const {
  const int64_t start = wall_clock_micros();
  const int64_t clock = transaction != nullptr ? transaction->start() : start;
  return {.clock = clock,
          .start = start,
          .zone = time_zone,
          .date = static_cast<int32_t>(timestamp_to_local_parts(clock, time_zone).day),
          .parameters = parameters,
          .cancel = txn.limits.cancel.get(),
          .database = database.get()};
}

void commit_statements(std::unique_ptr<WriteTxn> txn, Catalog& catalog, const StatementContext& context,
                       DatabaseCore& database) {
  drain_deferred_fk_checks(*txn, catalog, context);
  ColumnVectors::of(database).prepare_commit(*txn, catalog.objects());
  publish_catalog(catalog, commit(std::move(txn)), database.attachments());
}

}  // namespace vorlane
