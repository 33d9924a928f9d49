#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "core/builder.h"
#include "core/database.h"
#include "core/kept_memory.h"
#include "sql/connection/connection.h"
#include "sql/connection/literal_insert.h"
#include "sql/datetime/calendar.h"
#include "sql/executor/kept_parts.h"
#include "sql/executor/statement.h"
#include "sql/executor/statement_plan.h"
#include "sql/parser/parse.h"
#include "sql/program/program.h"
#include "sql/schema/catalog_load.h"
#include "sql/value/compare.h"
#include "sql/value/value_text.h"
#include "txn/visit_scope.h"

namespace vorlane {
namespace {

std::shared_ptr<DatabaseCore> make_database() {
  return DatabaseBuilder{.passphrase = to_secret("pass"), .argon2_profile = Argon2Profile::Iot}
      .create_in_memory();
}

bool are_identical(const Row& a, const Row& b) { return std::ranges::equal(a, b, values_identical); }

// The values of all rows, or the failure.
std::string ask(Connection& connection, std::string_view sql, std::vector<Value> parameters = {}) {
  std::string text;
  try {
    for (const Row& row : connection.query_rows(sql, parameters))
      for (const Value& value : row) text += value_to_display(value) + ";";
  } catch (const SqlError& error) {
    return error.what();
  }
  return text;
}

std::string failure_of(Connection& connection, std::string_view sql) {
  try {
    connection.execute(sql);
  } catch (const SqlError& error) {
    return error.what();
  }
  return "";
}

// The one statement that all sessions share.
std::string look_up(Connection& connection, Value key) {
  return ask(connection, "SELECT * FROM t WHERE id = $1", {std::move(key)});
}

TEST(KeptPlan, FollowsParametersSchemaAndSession) {
  const auto database = make_database();
  Connection first(database), second(database);
  const Value one = Value::integer(1);
  first.execute("CREATE TEMP TABLE t (id INTEGER PRIMARY KEY, own TEXT)");
  first.execute("INSERT INTO t VALUES (1, 'own')");
  second.execute("CREATE TABLE t (id INTEGER PRIMARY KEY, a INTEGER)");
  second.execute("INSERT INTO t VALUES (1, 10), (2, 20)");

  const std::pair<Value, const char*> cases[] = {
      {one, "1;10;"}, {Value::real(2), "2;20;"}, {Value::real(1.5), ""}, {Value(), ""}, {one, "1;10;"}};
  for (const auto& [key, expected] : cases) {
    EXPECT_EQ(look_up(second, key), expected) << key.debug_text();
    EXPECT_EQ(look_up(first, one), "1;own;");
  }
  // A view means the same for the session that hides its table.
  second.execute("CREATE VIEW v AS SELECT x.id AS id, y.a AS a FROM t x JOIN t y ON y.id = x.id");
  EXPECT_EQ(ask(first, "SELECT v.a, t.own FROM v JOIN t ON t.id = v.id"), "10;own;");

  second.execute("BEGIN");
  second.execute("DROP TABLE t");
  second.execute("CREATE TABLE t (a TEXT, id INTEGER PRIMARY KEY)");
  second.execute("INSERT INTO t VALUES ('new', 1)");
  EXPECT_EQ(look_up(second, one), "new;1;");
  second.execute("ROLLBACK");
  EXPECT_EQ(look_up(second, one), "1;10;");
  first.execute("DROP TABLE t");
  EXPECT_EQ(look_up(first, one), "1;10;");
}

// What equals one text may be sorted by anything else. But a DATE equals several texts, which have an order.
TEST(KeptPlan, SortsTextsThatEqualTheSameDate) {
  Connection connection(make_database());
  connection.execute("CREATE TABLE t (id INTEGER PRIMARY KEY, day TEXT)");
  connection.execute(
      "INSERT INTO t WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 500) "
      "SELECT i, CASE WHEN i < 490 THEN '2024-1-1' ELSE '2024-01-01' END FROM n");
  const std::pair<Value, const char*> cases[] = {{Value::text("2024-1-1"), "1;2024-1-1;"},
                                                 {Value::date(19'723), "490;2024-01-01;"},
                                                 {Value::text("2024-1-1"), "1;2024-1-1;"}};
  for (const auto& [day, expected] : cases)
    EXPECT_EQ(ask(connection,
                  "SELECT t.id, t.day FROM t o JOIN t ON t.id = o.id WHERE t.day = $1 "
                  "ORDER BY t.day, o.id LIMIT 1",
                  {day}),
              expected);
}

// A script parses and plans each statement anew, and keeps nothing.
TEST(KeptPlan, ChangesRowsAsANewOneDoes) {
  const char* const changes[] = {
      "INSERT INTO t (id, a) VALUES (1, -2.)",
      "insert into t (a, id)values( '7' ,2 ) ;",
      "INSERT INTO t (id, a) VALUES (3, NULL) -- VALUES (4)",
      "INSERT INTO t (id) SELECT 5 -- VALUES (6)",
      "INSERT INTO t (id, a) VALUES (1, 1) ON CONFLICT (id) DO UPDATE SET a = a + 9",
      "UPDATE t SET a = a + (SELECT count(*) FROM t) WHERE id < 3",
      "DELETE FROM t WHERE a > 8",
  };
  const char* const definitions[] = {
      "SELECT 'no table yet'",
      "CREATE TABLE t (id INTEGER PRIMARY KEY, gone TEXT, a INTEGER)",
      "CREATE UNIQUE INDEX i ON t (a)",
      "ALTER TABLE t DROP COLUMN gone",
      "BEGIN; ALTER TABLE t RENAME COLUMN a TO b",
      "ROLLBACK; ALTER TABLE t ADD COLUMN c TEXT DEFAULT 'c'",
      "CREATE TRIGGER g AFTER DELETE ON t FOR EACH ROW BEGIN UPDATE t SET c = OLD.a; END",
      "CREATE TEMP TABLE own (id INTEGER PRIMARY KEY); DROP TABLE t; CREATE VIEW t AS SELECT 1 AS id, 2 AS a",
  };
  Connection kept(make_database()), fresh(make_database());
  for (const char* definition : definitions) {
    for (Connection* connection : {&kept, &fresh})
      ASSERT_FALSE(connection->execute_script(definition).error) << definition;
    for (int round = 0; round < 2; ++round)
      for (const char* change : changes) {
        SCOPED_TRACE(std::string(definition) + "; " + change);
        const auto error = fresh.execute_script(change).error;
        EXPECT_EQ(failure_of(kept, change), error ? error->what() : "");
        for (const char* query : {"SELECT * FROM t", "SELECT id FROM t WHERE a > 0"})
          EXPECT_EQ(ask(kept, query), ask(fresh, query));
      }
  }
}

TEST(LiteralInsert, TakesOnlyOneRowOfPlainValues) {
  const auto insert =
      parameterise_insert_literals("Insert\tinto my_values values(-5, -.5,'a''b' , NULL, True);");
  ASSERT_TRUE(insert);
  EXPECT_EQ(insert->text, "Insert\tinto my_values values ($1, $2, $3, $4, $5)");
  const Row values = {Value::integer(-5), Value::real(-.5), Value::text("a'b"), Value(),
                      Value::boolean(true)};
  EXPECT_TRUE(are_identical(insert->values, values));

  for (const std::string rest : {"(1), (2)", "(1) RETURNING a", "(1e3)", "(99999999999999999999)", "(-.)",
                                 "(--1)", "(nullif)", "('a' 'b')", "('a)", "('\xff')", "($1)", "()", "(1"})
    EXPECT_FALSE(parameterise_insert_literals("INSERT INTO t VALUES " + rest)) << rest;
}

class KeptResultTest : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_FALSE(connection_
                     .execute_script(R"(
      CREATE TABLE t (id INTEGER PRIMARY KEY, day TEXT);
      INSERT INTO t WITH RECURSIVE r(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM r WHERE i < 2000)
        SELECT i, 'now' FROM r;
      CREATE VIEW plain AS SELECT id FROM t;
      CREATE VIEW chance AS SELECT random() AS r;
      CREATE VIEW above_chance AS SELECT * FROM chance;
      CREATE TABLE older (id INTEGER PRIMARY KEY, at TIMESTAMP DEFAULT now()))")
                     .error);
  }

  bool keeps_anything() const { return kept_memory(*database_)->bytes() > 0; }

  // A session keeps nothing for whoever counts, so this runs the statement itself.
  uint64_t visits_of_later_run(const std::string& sql) {
    connection_.execute("BEGIN READ ONLY");
    Txn& txn = connection_.txn();
    Catalog catalog;
    refresh_catalog(catalog, txn, database_->attachments());
    const Statement statement = parse_sql(sql, TextOrigin::User);
    const StatementPlan plan(statement, catalog);
    KeptParts parts;
    uint64_t count = 0;
    for (const Value& number : {Value::integer(1), Value::integer(2), Value::integer(3), Value::integer(4)}) {
      const VisitScope visits(txn);
      execute_statement(txn, catalog, statement, {.parameters = {&number, 1}}, &plan, &parts);
      count = visits.count();
    }
    connection_.execute("COMMIT");
    return count;
  }

  const std::shared_ptr<DatabaseCore> database_ = make_database();
  Connection connection_{database_};
};

TEST_F(KeptResultTest, IsOnlyWhatTookLongAndCannotDiffer) {
  const std::pair<const char*, bool> cases[] = {
      {"SELECT sum(id) FROM t", true},
      {"WITH w AS (SELECT * FROM plain) SELECT id FROM w UNION SELECT 1", true},
      {"SELECT sum(id) FROM t WHERE id < 100", false},
      {"SELECT a.id FROM t a JOIN t b ON b.id <= 200", false},
      {"SELECT sum(id), now() FROM t", false},
      {"SELECT max(datetime(day)) FROM t", false},
      {"SELECT sum(id), 1 + (SELECT r FROM above_chance) FROM t", false},
      {"SELECT sum(t.id) FROM t LEFT JOIN (SELECT * FROM older) o ON TRUE", false},
      {"SELECT sum(id), (SELECT count(*) FROM information_schema.tables) FROM t", false},
  };
  for (const auto& [sql, is_kept] : cases) {
    Connection other(database_);
    const QueryResult first = other.query(sql);
    EXPECT_EQ(keeps_anything(), is_kept) << sql;
    if (!is_kept) continue;
    const QueryResult again = other.query(sql);
    EXPECT_EQ(again.columns, first.columns);
    EXPECT_TRUE(std::ranges::equal(again.rows.to_rows(), first.rows.to_rows(), are_identical)) << sql;
  }
}

std::string written_out(std::string sql, int number) {
  for (size_t at; (at = sql.find("$1")) != std::string::npos;) sql.replace(at, 2, std::to_string(number));
  return sql;
}

// The text with the value written out is planned anew, and in a writer's transaction nothing is kept.
TEST_F(KeptResultTest, PlansAndPartsServeOtherParametersUntilTheNextCommit) {
  const std::pair<std::string, bool> cases[] = {
      {"SELECT id FROM t WHERE id = $1 AND id IN (SELECT 2001 - id FROM t)", true},
      {"SELECT id FROM t WHERE id = $1 AND id < ALL (SELECT 2004 - id FROM t)", true},
      {"SELECT $1 + (SELECT sum(id) FROM plain)", true},
      {"SELECT n FROM (SELECT id % 7 AS k, sum(id) AS n FROM t GROUP BY k) g WHERE k = $1", true},
      {"WITH w AS (SELECT sum(id) AS s FROM t) SELECT s / $1 FROM w", true},
      {"SELECT id FROM t WHERE id = $1 INTERSECT SELECT id % 3 FROM t", true},
      {"SELECT u.id FROM u JOIN t ON u.name = 'N' || t.id WHERE t.id = $1", false},
      {"SELECT u.id FROM u JOIN t ON u.ref = t.id WHERE t.id <= $1", true},
      {"SELECT u.id FROM t JOIN u ON u.ref = t.id AND u.id > $1 * 300 WHERE t.id = 2", false},
      {"SELECT u.id FROM t JOIN u ON u.ref = t.id AND u.id % 4 = $1 WHERE t.id <= 9", false},
      {"SELECT id FROM t WHERE id = $1 AND id IN (SELECT id + $1 - 2 FROM t)", false},
      {"SELECT id, (SELECT sum(ref) + $1 FROM u WHERE u.id < t.id) FROM t WHERE id > 1800 + $1", false},
      {"SELECT id FROM t WHERE id > 1800 AND EXISTS (SELECT 1 FROM u WHERE u.id = t.id - $1 AND u.id > "
       "(SELECT max(id) - 5 FROM t))",
       false},
      {"SELECT $1 + (SELECT count(r) FROM t, above_chance)", false},
      {"SELECT * FROM (SELECT id + 1 AS n FROM t) q WHERE n > 1500 + $1 LIMIT 1", false},
      // One side has a key, and the other one reads all.
      {"SELECT n FROM (SELECT * FROM (SELECT id AS n FROM t UNION ALL SELECT sum(id) FROM t) s) q WHERE n = "
       "$1 "
       "LIMIT 3",
       true},
      // What drops the rows that would fail does so in later runs as well.
      {"SELECT count(*) FROM (SELECT id, name, id % 10 AS k FROM u) v JOIN u ON u.id = v.id "
       "WHERE v.name LIKE 'n' || $1 AND 10 / v.k > 0",
       true},
      // As a whole it fails, so each run makes only what it wants.
      {"SELECT sum(r) FROM (SELECT id, 10 / (id - 1) AS r FROM t) q WHERE id > $1", false},
  };
  connection_.execute("CREATE TABLE u (id INTEGER PRIMARY KEY, ref INTEGER, name TEXT COLLATE NOCASE)");
  connection_.execute("INSERT INTO u SELECT id, id % 500, 'n' || id % 500 FROM t");
  for (const auto& [sql, has_part] : cases) {
    for (const char* change :
         {"DELETE FROM t WHERE id = (SELECT max(id) FROM t)", "UPDATE u SET ref = (ref + 1) % 500"}) {
      connection_.execute(change);
      for (const int number : {1, 2, 5, 3, 2}) {
        connection_.execute("BEGIN");
        const std::string expected = ask(connection_, written_out(sql, number));
        connection_.execute("ROLLBACK");
        EXPECT_EQ(ask(connection_, sql, {Value::integer(number)}), expected) << sql << " with " << number;
      }
    }
    EXPECT_EQ(visits_of_later_run(sql) < 100, has_part) << sql;
  }
  // So does each where there are too many rows to be kept, and ends early.
  EXPECT_LT(
      visits_of_later_run("SELECT id FROM (SELECT u.id, u.ref, t.id AS other FROM u JOIN t ON t.id <= 66) q "
                          "WHERE ref > $1 ORDER BY id DESC LIMIT 2"),
      500);
  // A run that may end early does not make a side of the join for all.
  EXPECT_LT(visits_of_later_run(
                "SELECT id FROM t WHERE id <= $1 AND EXISTS (SELECT 1 FROM (SELECT t.id + u.id AS n "
                "FROM u JOIN t ON t.id = u.ref) q WHERE n > t.id)"),
            1500);
}

// A part knows its columns by the table whose names a view gives. Of such tables only the last ones stay.
TEST_F(KeptResultTest, PartsOutliveTheTableUnderOtherNames) {
  connection_.execute("CREATE VIEW renamed AS SELECT id AS no, day AS title FROM t");
  const char* sql =
      "SELECT count(*) FROM (SELECT no, title, no % 9 + 1 AS k FROM renamed) v JOIN t ON t.id = v.no "
      "WHERE v.title LIKE 'n%' AND v.no > $1 AND 9 / v.k > 0";
  EXPECT_EQ(ask(connection_, sql, {Value::integer(0)}), "2000;");
  for (int i = 0; i < 20; ++i)
    ask(connection_, fmt::format("SELECT n{0} FROM (SELECT id AS n{0} FROM t) q WHERE n{0} = 5", i));
  EXPECT_EQ(ask(connection_, sql, {Value::integer(1)}), "1999;");
}

// What a statement works out of its clock is good for that one alone. Whatever it leaves to the next ones,
// these have the rows that a new one has.
TEST_F(KeptResultTest, TomorrowIsAnotherDay) {
  connection_.execute("CREATE TABLE e (id INTEGER PRIMARY KEY, k INTEGER, name TEXT, day DATE)");
  connection_.execute("INSERT INTO e SELECT id, id % 50, 'n' || id % 9, DATE '2024-01-01' + id FROM t");
  connection_.execute(
      "CREATE VIEW recent AS SELECT a.id AS id, b.day AS day FROM e a JOIN e b ON b.id = a.k "
      "WHERE a.day > CURRENT_DATE - 30");
  const Value one = Value::integer(1), name = Value::text("n1");
  const struct {
    const char* sql;
    Value parameter;
    bool keeps_plan;
  } cases[] = {
      {"SELECT count(*) FROM e WHERE day < CURRENT_DATE AND EXISTS (SELECT 1 FROM t WHERE id = e.k)", one,
       true},
      {"SELECT count(*) FROM e a JOIN e b ON b.id = a.k WHERE a.day < CURRENT_DATE", one, true},
      {"SELECT count(*) FROM e a JOIN e b ON b.id = a.k WHERE a.day - b.day < 3 * 4", one, true},
      {"SELECT a.id FROM e a JOIN t ON t.id = a.k WHERE a.name = $1 ORDER BY a.name, a.id LIMIT 2", name,
       true},
      {"SELECT count(*) FROM e a JOIN e b ON b.id = a.k WHERE a.day < CURRENT_DATE - $1", one, false},
      {"SELECT count(*) FROM e a LEFT JOIN e b ON b.id = a.k - 40 "
       "WHERE DATE(COALESCE(b.day, 'now')) < DATE '2025-01-01'",
       one, true},
      {"SELECT count(*) FROM recent WHERE id > $1", one, false},
      {"SELECT id FROM e WHERE id = $1 AND id IN (SELECT id - 364 FROM e WHERE day = CURRENT_DATE)", one,
       false},
      {"SELECT n FROM (SELECT k, count(*) AS n FROM e WHERE day < CURRENT_DATE GROUP BY k) q WHERE k = $1",
       one, false},
  };
  connection_.execute("BEGIN READ ONLY");
  Txn& txn = connection_.txn();
  Catalog catalog;
  refresh_catalog(catalog, txn, database_->attachments());
  for (const auto& [sql, parameter, keeps_plan] : cases) {
    const Statement statement = parse_sql(sql, TextOrigin::User);
    const auto run_on = [&](int32_t day, Program& program) {
      const StatementContext context{
          .clock = day * kMicrosPerDay, .date = day, .parameters = {&parameter, 1}};
      const ExecutionResult result = program.run(txn, catalog, context, KeptResults::of(*database_));
      return std::get<QueryResult>(result).rows.to_rows();
    };
    Program program(statement, catalog);
    std::vector<std::shared_ptr<const void>> plans;
    for (const int32_t day : {20'089, 20'088, 20'088, 20'089}) {  // from 2025-01-01
      Program fresh(statement, catalog);
      EXPECT_TRUE(std::ranges::equal(run_on(day, program), run_on(day, fresh), are_identical)) << sql << day;
      const auto& block = *statement.as<SelectQuery>()->body.as<SelectStmt>();
      const SelectPlan plan = program.plan().blocks().find(block);
      plans.push_back(plan.join != nullptr ? std::shared_ptr<const void>(plan.join) : plan.table);
    }
    EXPECT_EQ(plans.front() != nullptr && plans.front() == plans.back(), keeps_plan) << sql;
  }
}

TEST_F(KeptResultTest, BelongsToOneStateAndItsParameters) {
  const auto half = [](Connection& connection, Value by) {
    return ask(connection, "SELECT (sum(id) + 1) / $1 FROM t", {std::move(by)});
  };
  const Value two = Value::integer(2);
  Connection early(database_);
  early.execute("BEGIN READ ONLY");
  EXPECT_EQ(half(connection_, Value::real(2)), "1000500.5;");
  EXPECT_EQ(half(early, two), "1000500;");

  connection_.execute("BEGIN");
  connection_.execute("DELETE FROM t WHERE id = 2000");
  EXPECT_EQ(half(connection_, two), "999500;");
  connection_.execute("COMMIT");
  connection_.execute("SELECT 1");
  EXPECT_EQ(half(early, two), "1000500;");
  EXPECT_FALSE(keeps_anything());
  EXPECT_EQ(half(connection_, two), "999500;");
  EXPECT_TRUE(keeps_anything());
  EXPECT_EQ(half(early, two), "1000500;");
}

}  // namespace
}  // namespace vorlane
