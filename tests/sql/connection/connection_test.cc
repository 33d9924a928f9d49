#include "sql/connection/connection.h"

#include <gtest/gtest.h>

#include <thread>

#include "core/builder.h"
#include "core/work_scope.h"
#include "sql/connection/transaction.h"
#include "sql/executor/ddl/create_table.h"
#include "sql/parser/parse.h"
#include "sql/value/value_text.h"
#include "support/failure.h"

namespace vorlane {
namespace {

class ConnectionTest : public testing::Test {
 protected:
  size_t count_trees() const { return database_->named_table_names().size(); }

  const std::shared_ptr<DatabaseCore> database_ =
      DatabaseBuilder{.passphrase = to_secret("pass"), .argon2_profile = Argon2Profile::Iot}
          .create_in_memory();
};

std::string show(const QueryResult& result) {
  std::string text;
  for (const std::string& column : result.columns) text += column + "|";
  for (const Row& row : result.rows.to_rows())
    for (const Value& value : row) text += " " + value_to_display(value);
  return text;
}

TEST_F(ConnectionTest, VisitsTheRowsOfAQueryWhileTheyAreRead) {
  Connection connection(database_);
  connection.execute("CREATE TABLE t (id INTEGER PRIMARY KEY, s TEXT)");
  for (int id = 1; id <= 600; ++id)
    connection.execute("INSERT INTO t VALUES ($1, 'x' || $1)", Row{Value::integer(id)});
  connection.execute("CREATE VIEW v AS SELECT s FROM t WHERE id < 9");
  std::vector<Row> visited;
  const auto visit = [&](const char* sql) {
    visited.clear();
    return connection.for_each_row(sql, {}, [&](Row& row) { visited.push_back(std::move(row)); });
  };
  for (const char* sql :
       {"SELECT * FROM t", "SELECT upper(a.s), id + 1 FROM t a WHERE id % 7 > 0",
        "SELECT id FROM t WHERE id < 0", "SELECT count(*) FROM t", "SELECT DISTINCT id % 2 FROM t",
        "SELECT row_number() OVER () FROM t", "SELECT id FROM t ORDER BY s",
        "SELECT id FROM t LIMIT 300 OFFSET 5", "SELECT id FROM t LIMIT 0", "SELECT s FROM t OFFSET 598",
        "SELECT * FROM v", "WITH t AS (SELECT 1) SELECT * FROM t", "SELECT id FROM t WHERE id IN (SELECT 5)",
        "SELECT 1"}) {
    const auto result = std::get<QueryResult>(visit(sql));
    EXPECT_EQ(show({result.columns, ColumnRows(result.columns.size(), visited)}), show(connection.query(sql)))
        << sql;
  }

  EXPECT_THROW(visit("SELECT 1 / (600 - id) FROM t"), SqlError);
  EXPECT_GT(visited.size(), 300);
  EXPECT_THROW(connection.for_each_row("SELECT 1", {}, [&](Row&) { connection.execute("SELECT 1"); }),
               InternalError);
}

TEST_F(ConnectionTest, KeepsNoPagesForReleasedSavepoints) {
  Connection connection(database_);
  connection.execute("CREATE TABLE t (id INTEGER PRIMARY KEY, s TEXT)");
  connection.execute("CREATE INDEX by_s ON t (s)");
  connection.execute("BEGIN");
  for (int id = 1; id <= 1000; ++id) {
    connection.execute("SAVEPOINT one");
    connection.execute("INSERT INTO t VALUES ($1, 'x' || $1)", Row{Value::integer(id)});
    if (id % 10 == 0) connection.execute("ROLLBACK TO one");
    connection.execute("RELEASE one");
    if (id % 10 == 0) connection.execute("REINDEX by_s");  // has one of its own
  }
  connection.execute("COMMIT");
  EXPECT_LT(database_->txn_manager().current_slot().high_water_mark, 50);
}

TEST_F(ConnectionTest, TakesAsManyParametersAsTheHighestNumber) {
  Connection connection(database_);
  const Row values = {Value::integer(1), Value::integer(2), Value::integer(3)};
  const struct {
    const char* sql;
    size_t parameters;
    const char* outcome;
  } cases[] = {
      {"SELECT $3 AS c", 3, "c| 3"},
      {"SELECT $2 + $2 AS c", 2, "c| 4"},
      {"SELECT $2", 1, "parameter count mismatch: expected 2, got 1"},
      {"SELECT 1", 1, "parameter count mismatch: expected 0, got 1"},
      {"CREATE TABLE t (a INTEGER PRIMARY KEY)", 1, "parameter count mismatch: expected 0, got 1"},
      {"SET TIME ZONE 1", 0, ""},
      {"CREATE TABLE t (a INTEGER PRIMARY KEY)", 0, ""},
      {"CREATE TRIGGER sees_none BEFORE INSERT ON t FOR EACH ROW BEGIN SELECT $1; END", 0, ""},
      {"INSERT INTO t VALUES ($1)", 1, "parameter count mismatch: expected 1, got 0"},
  };
  for (const auto& [sql, count, outcome] : cases) {
    std::string found;
    const std::string failure =
        failure_of([&] { found = show(connection.query(sql, std::span(values).first(count))); });
    EXPECT_EQ(failure + found, outcome) << sql;
  }
}

TEST_F(ConnectionTest, RunsAScriptUpToTheFirstFailure) {
  Connection connection(database_);
  const ScriptOutcome outcome = connection.execute_script(
      "CREATE TABLE a (id INTEGER PRIMARY KEY); SELECT 1; DROP TABLE nobody; CREATE TABLE b (id INTEGER "
      "PRIMARY KEY)");
  EXPECT_EQ(outcome.results.size(), 2);
  EXPECT_STREQ(outcome.error->what(), "table 'nobody' not found");
  EXPECT_EQ(connection.tables(), std::vector<std::string>{"a"});

  const ScriptOutcome wrong = connection.execute_script("DROP TABLE a; SELEC 1");
  EXPECT_EQ(wrong.results.size(), 0);
  EXPECT_EQ(wrong.error->kind(), SqlError::Parse);
  EXPECT_NE(connection.table_schema("A"), nullptr);
}

TEST_F(ConnectionTest, DropsTempTablesWhenItsSessionIsOver) {
  Connection other(database_);
  other.execute("CREATE TEMP TABLE t (id INTEGER PRIMARY KEY)");
  const size_t trees = count_trees();
  {
    Connection session(database_);
    session.execute("CREATE TEMP TABLE t (id INTEGER PRIMARY KEY)");
    session.execute("CREATE TEMP TABLE u (id INTEGER PRIMARY KEY, a INTEGER UNIQUE REFERENCES t (id))");
    // Dropped, but not for good.
    session.execute("BEGIN");
    session.execute("DROP TABLE u");
    EXPECT_EQ(count_trees(), trees + 3);
  }
  EXPECT_EQ(count_trees(), trees);

  // Somebody writes when the session ends.
  auto session = std::make_unique<Connection>(database_);
  session->execute("CREATE TEMP TABLE u (id INTEGER PRIMARY KEY)");
  other.execute("BEGIN");
  session.reset();
  EXPECT_EQ(count_trees(), trees + 1);
  other.execute("COMMIT");
  other.execute("SELECT 1");
  EXPECT_EQ(count_trees(), trees);
  EXPECT_NE(other.table_schema("t"), nullptr);
}

TEST_F(ConnectionTest, DropsTempTablesThatACrashHasLeft) {
  auto txn = database_->begin_write();
  Catalog session(5);
  const Statement statement = parse_sql("CREATE TEMP TABLE t (id INTEGER PRIMARY KEY)", TextOrigin::User);
  execute_create_table({*txn, session, StatementContext()}, *statement.as<CreateTableStmt>());
  commit(std::move(txn));
  EXPECT_EQ(Connection(database_).tables().size(), 1);
  EXPECT_EQ(database_->named_table_names(), std::vector<std::string>{"_schema"});
}

TEST_F(ConnectionTest, StopsWhenItIsCancelled) {
  Connection connection(database_);
  const auto flag = std::make_shared<CancelFlag>();
  const WorkScope scope(*database_, {.cancel = flag});
  connection.execute("BEGIN");
  flag->trip();
  for (const char* sql : {"SELECT 1", "SET TIME ZONE 3", "CREATE TABLE t (id INTEGER PRIMARY KEY)"})
    EXPECT_EQ(failure_of([&] { connection.execute(sql); }), "storage error: the operation was cancelled");
  connection.execute("ROLLBACK");
  EXPECT_EQ(failure_of([&] { connection.execute("BEGIN"); }), "storage error: the operation was cancelled");
  EXPECT_FALSE(connection.in_transaction());
}

TEST_F(ConnectionTest, BoundsWhatQueriesRead) {
  Connection connection(database_);
  connection.execute("CREATE TABLE t (id INTEGER PRIMARY KEY, a TEXT)");
  connection.execute("INSERT INTO t VALUES (1, 'short'), (2, 'longer than allowed')");
  const auto failure = [&](const char* sql) { return failure_of([&] { connection.query(sql); }); };
  for (const char* around : {"SET TIME ZONE 0", "BEGIN"}) {
    connection.execute(around);
    const WorkScope scope({.budget = std::make_shared<ReadBudget>(100, 20)});
    EXPECT_EQ(failure("SELECT a FROM t WHERE id = 1"), "");
    EXPECT_NE(failure("SELECT a FROM t"), "");
    EXPECT_EQ(failure_of([&] { connection.execute("SELECT a FROM t"); }), "");
    for (const char* sql : {"EXPLAIN SELECT 1", "ROLLBACK", "DELETE FROM t"})
      EXPECT_EQ(failure(sql), "unsupported: bounded queries accept read-only SELECT statements only");
  }
  EXPECT_EQ(failure("SELECT a FROM t"), "");
}

TEST_F(ConnectionTest, KeepsTreesAndRowsOfOneTransactionTogether) {
  Connection connection(database_);
  connection.execute("CREATE TABLE t (id INTEGER PRIMARY KEY)");
  for (const bool commits : {false, true}) {
    {
      Transaction transaction = Transaction::write(connection);
      connection.execute("INSERT INTO t VALUES (1)");
      connection.txn().writer()->create_table("beside");
      if (commits) transaction.commit();
    }
    const Transaction transaction = Transaction::read(connection);
    EXPECT_EQ(connection.query_rows("SELECT id FROM t").size(), commits);
    EXPECT_EQ(connection.txn().find_tree("beside").has_value(), commits);
    EXPECT_EQ(connection.txn().writer(), nullptr);
  }
  EXPECT_THROW(connection.txn(), InternalError);
}

// Nobody waits for the writer, so each thread tries until it is free.
TEST_F(ConnectionTest, ServesManySessionsAtOnce) {
  constexpr int kThreads = 4, kSessions = 25;
  Connection(database_).execute("CREATE TABLE t (id INTEGER PRIMARY KEY)");
  std::vector<std::thread> threads;
  for (int thread = 0; thread < kThreads; ++thread)
    threads.emplace_back([&, thread] {
      for (int i = 0; i < kSessions; ++i) {
        Connection session(database_);
        const auto insist = [&](const char* sql, std::span<const Value> parameters) {
          while (failure_of([&] { session.execute(sql, parameters); }) ==
                 "storage error: a write transaction is already active")
            std::this_thread::yield();
        };
        const Value id = Value::integer(thread * kSessions + i);
        insist("CREATE TEMP TABLE mine (id INTEGER PRIMARY KEY)", {});
        insist("INSERT INTO mine VALUES ($1)", {&id, 1});
        insist("INSERT INTO t SELECT id FROM mine", {});
      }
    });
  for (std::thread& thread : threads) thread.join();
  Connection last(database_);
  EXPECT_EQ(show(last.query("SELECT count(*) AS n, sum(id) AS s FROM t")), "n|s| 100 4950");
  EXPECT_EQ(last.tables(), std::vector<std::string>{"t"});
}

}  // namespace
}  // namespace vorlane
