#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "sql/value/result.h"
#include "sql/value/sql_error.h"

namespace vorlane {

class Catalog;
class DatabaseCore;
class ReadBudget;
class Txn;
struct AnnCacheStatus;
struct AnnManifest;
struct Session;
struct TableSchema;

// How far a script came: what its statements gave back, and what the first one that failed, if any, failed
// with.
struct ScriptOutcome {
  std::vector<ExecutionResult> results;
  std::optional<SqlError> error;
};

// Tells the transactions of the process apart, and whether one has changed anything since.
struct TransactionState {
  uint64_t number = 0;   // 0: none is open
  uint64_t changes = 0;  // grows with them, and shrinks with ROLLBACK TO
};

// One session of SQL over an open database. Its end rolls back the open transaction and drops the session's
// TEMP tables.
//
// It serves one thread at a time, and one call at a time: a callback that comes back to it is refused with
// `InternalError`. Every other failure is an SqlError.
class Connection {
 public:
  explicit Connection(std::shared_ptr<DatabaseCore> database);
  ~Connection();
  Connection(const Connection&) = delete;
  Connection& operator=(const Connection&) = delete;

  // Run one statement. There must be as many parameters as the highest `$n` in it says.

  ExecutionResult execute(std::string_view sql, std::span<const Value> parameters = {});

  // The result as rows: a count becomes the only value of a column `rows_affected`. The read budget of a
  // WorkScope bounds it, unlike execute(); with one, only SELECTs are accepted that change nothing.
  QueryResult query(std::string_view sql, std::span<const Value> parameters = {});
  // The same, for whoever wants each as a Row.
  std::vector<Row> query_rows(std::string_view sql, std::span<const Value> parameters = {}) {
    return query(sql, parameters).rows.to_rows();
  }

  // As execute(), but the result of a query has only its columns: `visit` gets the rows one at a time, and
  // may move each away. Those of a SELECT from one table that neither sorts, groups nor cuts them come while
  // they are read, so a failure may follow some of them. `visit` must leave the connection and its
  // transaction alone.
  ExecutionResult for_each_row(std::string_view sql, std::span<const Value> parameters,
                               const std::function<void(Row&)>& visit);

  // Runs statements up to the first that fails; each is a transaction of its own unless the script says
  // otherwise. A text that is wrong anywhere runs nothing.
  ScriptOutcome execute_script(std::string_view sql);

  bool in_transaction() const noexcept;
  TransactionState transaction_state() const noexcept;
  // Rolls back the open transaction, also behind a tripped cancellation flag.
  void abandon_transaction() noexcept;

  // The transaction from BEGIN to COMMIT or ROLLBACK, for trees that are no tables. It polls the cancellation
  // flag that is in force now, has no read budget, and fails with StorageErrors.
  Txn& txn();

  // The schema as the session saw it last. A statement brings it up to date, and so does refresh_catalog(),
  // but not within a transaction.
  void refresh_catalog();
  std::vector<std::string> tables() const;
  std::shared_ptr<const TableSchema> table_schema(std::string_view name) const;  // null when there is none
  const Catalog& catalog() const noexcept;

  // Nothing until a query has used an ANN index of the column, and again from each commit that does more to
  // the table than append rows to the next such query.
  std::optional<AnnCacheStatus> ann_cache_status(std::string_view table, std::string_view column);
  // Stores the ANN index of the column with its graph, so that it can be loaded until the table changes. Not
  // within a transaction.
  AnnManifest persist_ann_index(std::string_view table, std::string_view column);
  // The long part of it. The result stores the index; the connection must be there and do nothing in between.
  std::function<AnnManifest()> build_ann_index(std::string_view table, std::string_view column);

 private:
  template <class Work>
  auto enter(Work work);
  ExecutionResult run(std::string_view sql, std::span<const Value> parameters,
                      std::shared_ptr<ReadBudget> budget, const std::function<void(Row&)>* visit = nullptr);

  std::unique_ptr<Session> session_;
  bool busy_ = false;  // a call is running
};

}  // namespace vorlane
