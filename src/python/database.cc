#include "python/database.h"

#include "base/bytes.h"
#include "base/utf8.h"
#include "core/audit/format.h"
#include "mem/open.h"
#include "mem/read/list_regions.h"
#include "python/errors.h"
#include "python/memory/maintenance.h"
#include "python/memory/memory.h"
#include "python/params.h"
#include "python/result.h"

namespace vorlane {
namespace {

void check_thread(const DatabaseHandle& handle) {
  if (handle.thread != current_thread_number())
    throw WrongThread(
        "Database operations must run on the thread that opened the handle; pass its Memory or "
        "MemoryMaintenance capability across threads instead");
}

// Python shows a text only once for each line of a program. With its number, each transaction is told.
void warn_of_foreign_transaction(uint64_t number) {
  check_status(PyErr_WarnFormat(PyExc_RuntimeWarning, 1,
                                "the change was made, but within a transaction (number %llu) that another "
                                "handle of this thread has begun: it is lost unless that is committed",
                                static_cast<unsigned long long>(number)));
}

// Runs SQL. A transaction that it begins belongs to the handle. What it changes in that of another one may be
// lost, though it succeeds: only a warning can tell.
template <class Work>
auto run_sql(const DatabaseHandle& handle, Work work) {
  SqlSession& session = check_owner_thread(handle);
  const std::shared_ptr<SessionShare>& share = handle.session.shared();
  const TransactionState before = session.connection.transaction_state();
  if (before.number == 0) session.owner = share;  // now, since what throws may have begun one

  TransactionState after;  // the lock may bring the end of another handle, and of its transaction
  auto result = without_lock([&] {
    auto outcome = work(session.connection);
    after = session.connection.transaction_state();
    return outcome;
  });
  if (after.number != before.number) session.owner = share;  // a script may end one and begin the next
  if (after.changes > before.changes && !session.is_owned_by(share))
    warn_of_foreign_transaction(after.number);
  return result;
}

PyRef execute(const DatabaseHandle& handle, std::string_view sql, std::optional<SqlParams> params) {
  const std::vector<Value> values = sql_params_from_py(params);
  return execution_result_to_py(
      run_sql(handle, [&](Connection& connection) { return connection.execute(sql, values); }));
}

QueryResult query(const DatabaseHandle& handle, std::string_view sql, std::optional<SqlParams> params) {
  const std::vector<Value> values = sql_params_from_py(params);
  return run_sql(handle, [&](Connection& connection) { return connection.query(sql, values); });
}

PyRef execute_script(const DatabaseHandle& handle, std::string_view sql) {
  ScriptOutcome outcome =
      run_sql(handle, [&](Connection& connection) { return connection.execute_script(sql); });
  if (outcome.error) throw *outcome.error;
  return make_list(outcome.results,
                   [](ExecutionResult& result) { return execution_result_to_py(std::move(result)); });
}

void set_cancel(const DatabaseHandle& handle, std::optional<CancelToken> token) {
  check_owner_thread(handle).database->set_default_cancel(token ? token->flag : nullptr);
}

std::vector<std::string> tables(const DatabaseHandle& handle) {
  Connection& connection = check_owner_thread(handle).connection;
  without_lock([&] { connection.refresh_catalog(); });  // memories and peers define tables too
  return connection.tables();
}

bool in_transaction(const DatabaseHandle& handle) {
  return check_owner_thread(handle).connection.in_transaction();
}

Memory open_memory(const DatabaseHandle& handle) {
  const std::shared_ptr<DatabaseCore>& database = check_owner_thread(handle).database;
  if (!handle.memory) handle.memory = EngineRef(without_lock([&] { return open_memory_engine(database); }));
  return {handle.memory};
}

MemoryMaintenance open_maintenance(const DatabaseHandle& handle) {
  MemoryMaintenance maintenance{EngineRef(check_owner_thread(handle).database)};
  maintenance.run(check_region_table);
  return maintenance;
}

PyRef stats(const DatabaseHandle& handle) {
  const CommitSlot slot = check_owner_thread(handle).database->txn_manager().current_slot();
  return make_dict({{"tree_depth", to_python(slot.depth)},
                    {"entry_count", to_python(slot.entry_count)},
                    {"total_pages", to_python(slot.total_pages)},
                    {"high_water_mark", to_python(slot.high_water_mark)},
                    {"merkle_root", bytes_to_python(view(slot.merkle_root))}});
}

std::optional<std::string> find_audit_log(const DatabaseHandle& handle) {
  const DatabaseCore& database = *check_owner_thread(handle).database;
  if (database.path().empty()) return std::nullopt;  // only a database in memory keeps none
  return to_utf8_lossy(audit_log_path(database.path()));
}

ResultThenEnd<DatabaseHandle> close(DatabaseHandle& handle) { return {none(), std::move(handle)}; }

Itself enter(const DatabaseHandle& handle) {
  check_thread(handle);
  return {};
}

// Returns false, so that the exception that ended the block goes on.
ResultThenEnd<DatabaseHandle> exit(DatabaseHandle& handle, PyObject*, PyObject*, PyObject*) {
  return {to_python(false), std::move(handle)};
}

bool is_closed(const DatabaseHandle& handle) { return !handle.session; }

std::string_view show(const DatabaseHandle& handle) {
  return is_closed(handle) ? "Database(closed)" : "Database(open)";
}

std::vector<FunctionDefinition> describe_sql_methods() {
  return {
      define_method<execute>("execute($self, sql, params=None)",
                             "Execute one statement (optionally with positional `$1..$N` params).\n"
                             "Returns rows-affected (int), a `QueryResult`, or `None`."),
      define_method<query>("query($self, sql, params=None)",
                           "Run a query (optionally with positional params) and return all rows."),
      define_method<execute_script>("execute_script($self, sql)",
                                    "Execute `;`-separated statements; returns one result per completed\n"
                                    "statement. Stops and raises at the first error (completed statements\n"
                                    "persist, and a transaction that they began stays open)."),
      define_method<set_cancel>("set_cancel($self, token=None)",
                                "Install a token for subsequent SQL, memory, and integrity work on every\n"
                                "handle sharing this database, or clear it. A tripped token stays tripped."),
      define_method<tables>("tables($self)",
                            "Names of the user tables. Those of memories, `memory_...`, are among them."),
      define_method<in_transaction>("in_transaction($self)", "Whether an explicit transaction is open."),
      define_method<open_memory>(
          "memory($self)", "Open the memory engine over this database (shares the underlying storage)."),
      define_method<open_maintenance>(
          "memory_maintenance($self)",
          "Open model-free inventory, verification, and erasure for existing memory data."),
      define_method<stats>("stats($self)",
                           "Storage statistics: `{tree_depth, entry_count, total_pages,\n"
                           "high_water_mark, merkle_root}`."),
  };
}

std::vector<FunctionDefinition> describe_handle_methods() {
  return {
      define_method<find_audit_log>("audit_log_path($self)",
                                    "Path of the live HMAC-chained audit segment, or `None` if disabled\n"
                                    "(in-memory DBs)."),
      define_method<close>("close($self)",
                           "Release this handle's connection and database reference, and roll back\n"
                           "the transaction that it began, if that is open. Later calls raise. Other\n"
                           "handles over the same file go on; the file is released once the last of\n"
                           "them, and any memory or maintenance capability they built, has dropped."),
      define_method<enter>("__enter__($self)", ""),
      define_method<exit>("__exit__($self, _exc_type=None, _exc_value=None, _traceback=None)", ""),
  };
}

}  // namespace

SqlSession& check_owner_thread(const DatabaseHandle& handle) {
  check_thread(handle);
  if (is_closed(handle)) throw ModuleError(ErrorKind::Programming, "operation on a closed Database");
  SqlSession& session = *handle.session->session;
  if (session.has_orphan()) without_lock([&] { session.connection.abandon_transaction(); });
  return session;
}

ClassDefinition describe_database() {
  return {
      .name = "Database",
      .doc =
          "An open encrypted database with one long-lived connection, so transaction\n"
          "state persists across calls. A transaction ends with the handle that began it.\n"
          "Operations are pinned to the creating thread (like sqlite3's default), while\n"
          "final destruction is safe on any thread.",
      .methods = join_methods({describe_sql_methods(), describe_database_admin(), describe_handle_methods()}),
      .properties = {define_property<is_closed>(
          "is_closed", "True once `close` has run on this handle; other handles are unaffected.")},
      .repr = BoundMethod<show>::repr};
}

}  // namespace vorlane
