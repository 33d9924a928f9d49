#include "sql/connection/concurrently.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "core/builder.h"
#include "core/work_scope.h"
#include "sql/connection/connection.h"
#include "sql/parser/parse.h"
#include "sql/value/value_text.h"
#include "support/failure.h"
#include "txn/tree/cursor.h"

namespace vorlane {
namespace {

// Statements that work on whole tables, and what happens to them meanwhile.
class LongStatement : public testing::Test {
 protected:
  LongStatement() {
    run("CREATE TABLE t (id INTEGER PRIMARY KEY, spare INTEGER, a INTEGER);"
        "CREATE TABLE elsewhere (id INTEGER PRIMARY KEY);"
        "INSERT INTO t WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 2000) "
        "SELECT i, 0, i FROM n;"
        "CREATE MATERIALIZED VIEW v AS SELECT id, a FROM t;"
        "CREATE UNIQUE INDEX by_a ON v (a);"
        "UPDATE t SET a = -a WHERE id > 1000");
  }

  void run(std::string_view script) {
    const ScriptOutcome outcome = connection_.execute_script(script);
    ASSERT_FALSE(outcome.error) << outcome.error->what();
  }

  // What the statement fails with when `script` runs between its two halves.
  std::string run_around(const char* sql, const char* script) {
    const Statement statement = parse_sql(sql, TextOrigin::User);
    Session session(database_);
    const LastStep last_step = prepare_concurrently(session, statement);
    run(script);
    return failure_of([&] { finish_concurrently(session, last_step); });
  }

  std::string value_of(const char* sql) { return value_to_display(connection_.query_rows(sql).at(0).at(0)); }

  // All that is committed.
  std::string dump() {
    std::string entries;
    const auto txn = database_->begin_read();
    for (const std::string& name : database_->named_table_names()) {
      entries += name;
      Cursor cursor(*txn, txn->open_tree(name).root);
      for (bool more = cursor.seek(""); more; more = cursor.next())
        entries.append(cursor.key()).append(cursor.value());
    }
    return entries;
  }

  std::string run_cancelled_after(std::chrono::microseconds delay, const char* sql) {
    const auto flag = std::make_shared<CancelFlag>();
    const WorkScope scope(*database_, {.cancel = flag});
    const std::jthread canceller([&] {
      std::this_thread::sleep_for(delay);
      flag->trip();
    });
    return failure_of([&] { connection_.execute(sql); });
  }

  const std::shared_ptr<DatabaseCore> database_ =
      DatabaseBuilder{.passphrase = to_secret("pass"), .argon2_profile = Argon2Profile::Iot}
          .create_in_memory();
  Connection connection_{database_};
};

TEST_F(LongStatement, IndexesWhatOthersCommitMeanwhile) {
  const struct {
    const char* meanwhile;
    const char* ids;  // their sum, of the rows in which `a` is 7
  } cases[] = {
      {"INSERT INTO elsewhere VALUES (1)", "7"},
      {"INSERT INTO t VALUES (3000, 0, 7)", "3007"},
      {"ALTER TABLE t RENAME a TO b; ALTER TABLE t RENAME spare TO a", "NULL"},
      {"ALTER TABLE t DROP COLUMN a; ALTER TABLE t RENAME b TO a", "3007"},
  };
  for (const auto& [meanwhile, ids] : cases) {
    EXPECT_EQ(run_around("CREATE INDEX CONCURRENTLY i ON t (a)", meanwhile), "");
    EXPECT_EQ(value_of("SELECT SUM(id) FROM t WHERE a = 7"), ids) << meanwhile;
    run("DROP INDEX i");
  }
  EXPECT_EQ(run_around("CREATE INDEX CONCURRENTLY i ON t (a)", "CREATE INDEX i ON t (id)"),
            "index 'i' already exists");
  EXPECT_EQ(run_around("CREATE UNIQUE INDEX CONCURRENTLY u ON t (a)", "SELECT 1"),
            "unique constraint violated on index 'u'");
  EXPECT_EQ(run_around("CREATE INDEX CONCURRENTLY j ON t (a)", "DROP TABLE t"), "table 't' not found");
}

TEST_F(LongStatement, NeverPutsOlderRowsOverNewerOnes) {
  const char* const refresh = "REFRESH MATERIALIZED VIEW CONCURRENTLY v";
  EXPECT_EQ(run_around(refresh, "UPDATE t SET a = 5000 WHERE id = 1"), "");
  EXPECT_EQ(value_of("SELECT MAX(a) FROM v"), "1000");
  EXPECT_EQ(run_around(refresh, "UPDATE t SET a = 6000 WHERE id = 1; REFRESH MATERIALIZED VIEW v"), "");
  EXPECT_EQ(value_of("SELECT a FROM v WHERE id = 1"), "6000");
  EXPECT_EQ(run_around(refresh, "CREATE INDEX other ON v (a, id)"),
            "invalid value: materialized view definition changed during concurrent refresh");
}

TEST_F(LongStatement, LeavesNothingBehindWheneverItIsCancelled) {
  const struct {
    const char* sql;
    const char* undo;
  } cases[] = {
      {"ALTER TABLE t ADD COLUMN r INTEGER DEFAULT ABS(RANDOM() % 9) + 1 REFERENCES t",
       "DROP TABLE t; CREATE TABLE t (id INTEGER PRIMARY KEY, a INTEGER); INSERT INTO t SELECT * FROM v"},
      {"ALTER TABLE t RENAME TO u", "ALTER TABLE u RENAME TO t"},
      {"CREATE INDEX CONCURRENTLY i ON t (a)", "DROP INDEX i"},
      {"CREATE MATERIALIZED VIEW w AS SELECT * FROM t", "DROP MATERIALIZED VIEW w"},
      {"REFRESH MATERIALIZED VIEW v", "UPDATE t SET a = -a"},
      {"REFRESH MATERIALIZED VIEW CONCURRENTLY v", "UPDATE t SET a = -a"},
      {"REINDEX", "SELECT 1"},
      {"INSERT INTO logged SELECT id FROM t", "TRUNCATE logged, elsewhere"},
  };
  run("CREATE TABLE logged (id INTEGER PRIMARY KEY);"
      "CREATE TRIGGER for_each BEFORE INSERT ON logged BEGIN INSERT INTO elsewhere VALUES (NEW.id); END;"
      "CREATE TRIGGER for_all AFTER INSERT ON logged REFERENCING NEW TABLE AS come FOR EACH STATEMENT "
      "BEGIN INSERT INTO elsewhere SELECT -id FROM come; END");
  for (const bool behind_savepoint : {false, true}) {
    for (const auto& [sql, undo] : cases) {
      const std::string before = dump();
      for (std::chrono::microseconds delay{10};; delay += delay / 4) {
        if (behind_savepoint) run("BEGIN; SAVEPOINT s");
        const std::string failure = run_cancelled_after(delay, sql);
        if (behind_savepoint) run(failure.empty() ? "COMMIT" : "ROLLBACK TO s; COMMIT");
        if (failure.empty()) break;
        ASSERT_EQ(failure, "storage error: the operation was cancelled") << sql;
        ASSERT_TRUE(dump() == before) << sql;
      }
      run(undo);
    }
  }
}

}  // namespace
}  // namespace vorlane
