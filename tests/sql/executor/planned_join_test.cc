#include "sql/executor/select/planned_join.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "io/memory_io.h"
#include "sql/executor/select/block.h"
#include "sql/executor/select/execute_select.h"
#include "sql/executor/select/from.h"
#include "sql/executor/statement.h"
#include "sql/parser/parse.h"
#include "sql/value/sql_error.h"
#include "sql/value/value_text.h"
#include "txn/manager.h"
#include "txn/visit_scope.h"
#include "txn/write_txn.h"

namespace vorlane {
namespace {

// Three tables of different widths, with equal names, NULLs, repeated and missing keys.
class PlannedJoin : public testing::Test {
 protected:
  PlannedJoin() {
    run("CREATE TABLE a (id INTEGER PRIMARY KEY, x INTEGER, name TEXT COLLATE NOCASE)");
    run("CREATE TABLE b (id INTEGER PRIMARY KEY, a_id INTEGER, x INTEGER, y REAL, name TEXT)");
    run("CREATE TABLE c (k INTEGER, n INTEGER, b_id INTEGER, PRIMARY KEY (k, n))");
    run("CREATE VIEW some_b AS SELECT * FROM b big WHERE big.id / 2 > 1 AND x IS NOT NULL");
    run("CREATE INDEX b_x ON b (x)");
    run("CREATE INDEX b_a ON b (a_id)");
    for (int i = 1; i <= 6; ++i)
      run(fmt::format("INSERT INTO a VALUES ({0}, nullif({0} % 3, 0), upper('n' || {0} % 3))", i));
    for (int i = 1; i <= 24; ++i) {
      run(fmt::format(
          "INSERT INTO b VALUES ({0}, nullif({0} * 5 % 7, 0), {0} * 5 % 4, {0} / 4.0, 'n' || {0} % 3)", i));
      run(fmt::format("INSERT INTO c VALUES ({0} % 2, {0}, {0} * 5 % 24 + 1)", i));
    }
  }

  ExecutionResult run(const std::string& sql) {
    return execute_statement(*txn_, catalog_, parse_sql(sql, TextOrigin::User), context_);
  }

  // The block over all rows of its joins, which are made as they are written.
  std::string result_of_written_joins(const SelectStmt& select) {
    return shown([&] {
      Relation source = join_sources({*txn_, catalog_, context_}, select);
      return SelectBlock(select, source.columns, scope_of(source.columns), context_)
          .run(batches_of(source.rows));
    });
  }
  std::string result(const SelectStmt& select) {
    return shown([&] { return execute_select({*txn_, catalog_, context_}, select); });
  }

  template <class Run>
  static std::string shown(Run run) {
    std::string text;
    try {
      const Relation relation = run();
      for (const SourceColumn& column : relation.columns) text += column.name + " ";
      for (const Row& row : relation.rows.to_rows()) {
        text += "/ ";
        for (const Value& value : row) text += value.debug_text() + " ";
      }
    } catch (const SqlError& error) {
      text = error.what();
    }
    return text;
  }

  std::unique_ptr<TxnManager> manager_ = TxnManager::create(std::make_unique<MemoryIo>(), {}, {}, 1, {});
  std::unique_ptr<WriteTxn> txn_ = manager_->begin_write();
  Catalog catalog_;
  const StatementContext context_;
};

// Every FROM with every condition, so that each meets joins that let it pass and joins that do not.
TEST_F(PlannedJoin, GivesTheRowsOfTheWrittenJoinsInTheirOrder) {
  const char* const sources[] = {
      "a, b, c",
      "a JOIN b ON a.id = b.a_id JOIN c ON c.b_id = b.id",
      "a JOIN b ON a.id = b.a_id AND b.x > 2 AND a.x = 1, c",
      "a LEFT JOIN b ON a.id = b.a_id AND b.x = 2 AND a.x > 0 JOIN c ON c.n >= a.id",
      "a JOIN c ON a.id < c.n LEFT JOIN b ON b.id = c.b_id AND c.k = 1",
      "a RIGHT JOIN b ON a.id = b.a_id AND a.x = 2 AND b.y < 5 JOIN c ON c.b_id = b.id",
      "a JOIN c ON c.n > a.id FULL JOIN b ON b.a_id = a.id AND b.x = 2",
      "a, some_b b LEFT JOIN c ON b.id = c.b_id AND c.n > 3",
      "c, b, (SELECT id, x, name FROM a WHERE id > 2) a",
      "a JOIN b ON a.name = b.name AND 24 / b.id < 9 JOIN c ON c.n >= b.id",
  };
  const char* const conditions[] = {
      "a.id = b.a_id",
      "b.id = c.b_id AND c.n > 4",
      "b.id = c.b_id AND a.id = b.a_id AND b.x BETWEEN 1 AND 2",
      "a.id > 2 AND c.n < 20 AND b.name = a.name",
      "a.x IS NULL AND (b.x IN (1, 2) OR b.id IS NULL)",
      "b.x = 2 AND c.n / a.id < 4 AND c.n > a.id",
      "b.id IS NULL OR a.id IS NULL OR k = 1",
      "b.y + a.x > 3 AND (a.x = 1 OR b.x = 2) AND 1 + 1 = 2",
  };
  const char* const lists[] = {
      "a.id, b.id, c.n",
      "*",
      "count(*), sum(b.y), min(c.n)",
      "DISTINCT b.name, a.name",
  };
  int count = 0, with_rows = 0;
  for (const char* source : sources)
    for (const char* condition : conditions)
      for (const char* list : lists) {
        ++count;
        const std::string sql = std::string("SELECT ") + list + " FROM " + source + " WHERE " + condition;
        const Statement statement = parse_sql(sql, TextOrigin::User);
        const SelectStmt& select = *statement.as<SelectQuery>()->body.as<SelectStmt>();
        ASSERT_EQ(result(select), result_of_written_joins(select)) << sql;
        with_rows += result(select).find('/') != std::string::npos;
      }
  EXPECT_GT(with_rows, count * 3 / 4);
}

TEST_F(PlannedJoin, LooksUpTheRowsOfALargeTableByTheKeysOfASmallOne) {
  run("CREATE TABLE large (id INTEGER PRIMARY KEY, a_id INTEGER, name TEXT)");
  run("CREATE VIEW part AS SELECT * FROM large WHERE a_id <> 7");
  run("CREATE INDEX large_a ON large (a_id)");
  run("CREATE INDEX large_name ON large (name)");
  for (int i = 1; i <= 1000; ++i)
    run(fmt::format("INSERT INTO large VALUES ({0}, nullif({0} * 7 % 200, 0), 'N' || {0} % 300)", i));
  const struct {
    const char* from;
    bool looks_up;
  } cases[] = {
      {"a JOIN large l ON l.id = a.id * 1 AND l.id = a.id", true},
      {"large l JOIN a ON l.a_id = a.id AND a.id > 2", true},
      {"a LEFT JOIN large l ON a.id = l.a_id", true},
      {"large l RIGHT JOIN a ON a.id = l.a_id", true},
      {"a JOIN part l ON l.id = a.id", true},
      {"large l, b, a WHERE a.x = 2 AND b.a_id = a.id AND l.id = b.id", true},
      {"(SELECT id FROM a UNION ALL SELECT NULL) a JOIN large l ON l.id = a.id", true},
      {"(SELECT 2.0 AS id) a JOIN large l ON l.id = a.id", false},  // an INTEGER can equal it
      {"a JOIN large l ON a.name = l.name", false},                 // letter case does not count
      {"large l LEFT JOIN a ON a.id = l.a_id", false},
      {"a FULL JOIN large l ON a.id = l.a_id", false},
  };
  for (const auto& [from, looks_up] : cases) {
    const Statement statement = parse_sql(std::string("SELECT a.id, l.id FROM ") + from, TextOrigin::User);
    const SelectStmt& select = *statement.as<SelectQuery>()->body.as<SelectStmt>();
    const std::string expected = result_of_written_joins(select);
    const VisitScope scope(*txn_);
    EXPECT_EQ(result(select), expected) << from;
    EXPECT_EQ(scope.count() < 1000, looks_up) << from;
  }
}

}  // namespace
}  // namespace vorlane
