#include "sql/connection/connection.h"

#include <functional>
#include <utility>

#include "core/work_scope.h"
#include "sql/connection/ann_indexes.h"
#include "sql/connection/literal_insert.h"
#include "sql/connection/run.h"
#include "sql/connection/show.h"
#include "sql/executor/statement.h"
#include "sql/parser/parse.h"

namespace vorlane {
namespace {

// Failures of the storage become SqlErrors here and nowhere below, so that nobody there swallows a
// cancellation with one.
template <class Work>
auto translate_errors(Work work) {
  try {
    return work();
  } catch (const StorageError& error) {
    throw SqlError(error);
  }
}

QueryResult to_query_result(ExecutionResult result) {
  if (auto* rows = std::get_if<QueryResult>(&result)) return std::move(*rows);
  const auto* changed = std::get_if<RowsAffected>(&result);
  if (changed == nullptr) return {};
  QueryResult count{.rows = ColumnRows(1)};
  count.columns.emplace_back("rows_affected");
  Value value = Value::integer(static_cast<int64_t>(changed->count));
  count.rows.append_row({&value, 1});
  return count;
}

}  // namespace

Connection::Connection(std::shared_ptr<DatabaseCore> database)
    : session_(translate_errors([&] { return std::make_unique<Session>(std::move(database)); })) {}

Connection::~Connection() = default;

// Runs the work of one call, unless the connection is in the middle of another one.
template <class Work>
auto Connection::enter(Work work) {
  struct Leave {
    bool& busy;
    ~Leave() { busy = false; }
  };
  VORLANE_CHECK(!busy_, "the connection is running a statement");
  busy_ = true;
  const Leave leave{busy_};
  return translate_errors(std::move(work));
}

ExecutionResult Connection::run(std::string_view sql, std::span<const Value> parameters,
                                std::shared_ptr<ReadBudget> budget, const std::function<void(Row&)>* visit) {
  if (const auto insert =
          parameters.empty() && budget == nullptr ? parameterise_insert_literals(sql) : std::nullopt)
    if (const auto parsed = session_->statements.parse(insert->text); insert->is_parsed_as(*parsed))
      return run_statement(*session_, {parsed->statement, insert->values, nullptr, nullptr, &parsed->plan});
  const std::optional<std::string> shown = find_show_query(sql);
  const auto parsed = session_->statements.parse(shown ? *shown : sql);
  if (parsed->parameter_count != parameters.size())
    throw SqlError(SqlError::ParameterCountMismatch, parsed->parameter_count, parameters.size());
  const Statement& statement = parsed->statement;
  if (budget != nullptr && (!statement.as<SelectQuery>() || is_mutating(statement)))
    throw SqlError(SqlError::Unsupported, "bounded queries accept read-only SELECT statements only");
  return run_statement(*session_, {statement, parameters, std::move(budget), visit, &parsed->plan});
}

ExecutionResult Connection::execute(std::string_view sql, std::span<const Value> parameters) {
  return enter([&] { return run(sql, parameters, nullptr); });
}

QueryResult Connection::query(std::string_view sql, std::span<const Value> parameters) {
  return enter(
      [&] { return to_query_result(run(sql, parameters, WorkScope::find(*session_->database).budget)); });
}

ExecutionResult Connection::for_each_row(std::string_view sql, std::span<const Value> parameters,
                                         const std::function<void(Row&)>& visit) {
  return enter([&] {
    ExecutionResult result = run(sql, parameters, nullptr, &visit);
    if (auto* const query = std::get_if<QueryResult>(&result)) {
      const ColumnRows held = std::exchange(query->rows, {});
      Row row;
      for (size_t i = 0; i < held.size(); ++i) {
        held.read_row(i, row);
        visit(row);
      }
    }
    return result;
  });
}

ScriptOutcome Connection::execute_script(std::string_view sql) {
  ScriptOutcome outcome;
  try {
    for (const Statement& statement : parse_sql_multi(sql, TextOrigin::User))
      outcome.results.push_back(enter([&] { return run_statement(*session_, {statement, {}, nullptr}); }));
  } catch (const SqlError& error) {
    outcome.error = error;
  }
  return outcome;
}

bool Connection::in_transaction() const noexcept { return session_->transaction != nullptr; }

TransactionState Connection::transaction_state() const noexcept {
  if (!in_transaction()) return {};
  const WriteTxn* const writer = session_->transaction->txn().writer();
  return {session_->transaction_number, writer != nullptr ? writer->mutation_count() : 0};
}

Txn& Connection::txn() {
  VORLANE_CHECK(in_transaction(), "the connection has no transaction");
  return translate_errors([&] { return std::ref(session_->resume()); });
}

void Connection::abandon_transaction() noexcept { session_->transaction.reset(); }

void Connection::refresh_catalog() {
  enter([&] {
    if (session_->transaction == nullptr) session_->begin_read();
  });
}

std::vector<std::string> Connection::tables() const {
  std::vector<std::string> names;
  for (const auto& [name, table] : session_->catalog.objects().tables) names.push_back(name);
  return names;
}

TablePtr Connection::table_schema(std::string_view name) const { return session_->catalog.find_table(name); }

const Catalog& Connection::catalog() const noexcept { return session_->catalog; }

std::optional<AnnCacheStatus> Connection::ann_cache_status(std::string_view table, std::string_view column) {
  refresh_catalog();
  return enter([&] { return vorlane::ann_cache_status(*session_, table, column); });
}

std::function<AnnManifest()> Connection::build_ann_index(std::string_view table, std::string_view column) {
  return [this, store = enter([&] { return vorlane::build_ann_index(*session_, table, column); })] {
    return enter(store);
  };
}

AnnManifest Connection::persist_ann_index(std::string_view table, std::string_view column) {
  return build_ann_index(table, column)();
}

}  // namespace vorlane
