#include <fmt/format.h>
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "io/memory_io.h"
#include "sql/executor/run_block.h"
#include "sql/executor/select/execute_select.h"
#include "sql/executor/select/from.h"
#include "sql/executor/select/planned_join.h"
#include "sql/executor/statement.h"
#include "sql/parser/parse.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/safe_condition.h"
#include "sql/value/compare.h"
#include "sql/value/sql_error.h"
#include "sql/value/value_text.h"
#include "txn/manager.h"
#include "txn/visit_scope.h"
#include "txn/write_txn.h"

namespace vorlane {
namespace {

// The rows that a nested loop over the evaluator gives, in the order that a join promises.
Relation nested_loop(const Relation& left, const Relation& right, const JoinClause& join) {
  std::vector<SourceColumn> columns = left.columns;
  columns.insert(columns.end(), right.columns.begin(), right.columns.end());
  const ColumnScope scope = scope_of(columns);
  const StatementContext context;
  const auto pair = [](Row row, const Row& behind) {
    row.insert(row.end(), behind.begin(), behind.end());
    return row;
  };
  std::vector<Expr> conditions;
  if (join.on_clause)
    for (const Expr* part : split_conjuncts(*join.on_clause)) conditions.push_back(*part);
  const Expr on = conditions.empty() ? LiteralExpr{Value::boolean(true)} : all_of(std::move(conditions));
  const std::vector<Row> right_rows = right.rows.to_rows();
  std::vector<Row> rows;
  std::vector<bool> matched(right_rows.size());
  for (const Row& a : left.rows.to_rows()) {
    const size_t before = rows.size();
    for (size_t i = 0; i < right_rows.size(); ++i) {
      Row row = pair(a, right_rows[i]);
      if (!is_true(RowEvaluator{context, scope}(on, row))) continue;
      matched[i] = true;
      rows.push_back(std::move(row));
    }
    if (rows.size() == before && keeps_unmatched_left_rows(join.join_type))
      rows.push_back(pair(a, Row(right.columns.size())));
  }
  for (size_t i = 0; i < right_rows.size() && keeps_unmatched_right_rows(join.join_type); ++i)
    if (!matched[i]) rows.push_back(pair(Row(left.columns.size()), right_rows[i]));
  return {std::move(columns), std::move(rows)};
}

// Three tables of different widths, with equal names, NULLs, repeated and missing keys.
class Join : public testing::Test {
 protected:
  Join() {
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

  static SelectStmt parse(const std::string& sql) {
    return *parse_sql(sql, TextOrigin::User).as<SelectQuery>()->body.as<SelectStmt>();
  }

  Relation load(const FromItem& item) const {
    Relation relation = read_all(open_source(queries_, {.columns = {SelectColumn()}, .from = item}));
    const std::string& qualifier = item.qualifier();
    for (SourceColumn& column : relation.columns) column.name = qualifier + "." + column.name;
    return relation;
  }

  // The block over all rows of its joins, which are made as they are written.
  std::string result_of_written_joins(const SelectStmt& select) {
    return shown([&] {
      Relation source = load(select.from);
      for (const JoinClause& join : select.joins) source = nested_loop(source, load(join.source), join);
      return run_block(select, source.columns, batches_of(source.rows), context_);
    });
  }
  std::string result(const SelectStmt& select) {
    return shown([&] { return execute_select(queries_, select); });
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
  StatementContext context_;
  QueryContext queries_{*txn_, catalog_, context_};
};

// Every FROM with every condition, so that each meets joins that let it pass and joins that do not.
TEST_F(Join, GivesTheRowsOfTheWrittenJoinsInTheirOrder) {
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
      "b.name = a.name AND c.b_id = b.id OR a.name = b.name AND b.id = c.b_id AND c.n > 4",  // letter case
  };
  const char* const lists[] = {
      "a.id, b.id, c.n",         "*", "count(*), sum(b.y), min(c.n)", "count(b.x), sum(c.n), max(b.name)",
      "DISTINCT b.name, a.name",
  };
  int count = 0, with_rows = 0;
  for (const char* source : sources)
    for (const char* condition : conditions)
      for (const char* list : lists) {
        ++count;
        const std::string sql = std::string("SELECT ") + list + " FROM " + source + " WHERE " + condition;
        const SelectStmt select = parse(sql);
        ASSERT_EQ(result(select), result_of_written_joins(select)) << sql;
        with_rows += result(select).find('/') != std::string::npos;
      }
  EXPECT_GT(with_rows, count * 3 / 4);
}

TEST_F(Join, LooksUpTheRowsOfALargeTableByTheKeysOfASmallOne) {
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
      {"a LEFT JOIN b ON b.id = a.id + 20 JOIN large l ON l.id = coalesce(b.id, 7)", false},  // no row has 7
      {"large l JOIN b ON 1 / (l.id - 3) < b.id JOIN a ON a.id = l.id", true},                // it fails
      {"large l JOIN large a ON a.a_id = l.id AND a.id > l.a_id LIMIT 4", true},
      {"large l LEFT JOIN large a ON a.id = l.a_id AND a.id > 9 ORDER BY l.id DESC LIMIT 3 OFFSET 2", true},
      {"large l JOIN large a ON a.a_id = l.id LIMIT 900", false},  // the table is read after all
      {"large l LEFT JOIN a ON a.id = l.a_id", false},
      {"a FULL JOIN large l ON a.id = l.a_id", false},
  };
  for (const auto& [from, looks_up] : cases) {
    const SelectStmt select = parse(std::string("SELECT a.id, l.id FROM ") + from);
    const std::string expected = result_of_written_joins(select);
    const VisitScope scope(*txn_);
    EXPECT_EQ(result(select), expected) << from;
    EXPECT_EQ(scope.count() < 900, looks_up) << from;
  }
}

// 300 rows with three words make 30,000 pairs, though a run steps over few entries once the rows are kept.
TEST_F(Join, IsMadeOnceForManyRunsThatFindNothing) {
  run("CREATE TABLE label (id INTEGER PRIMARY KEY, word INTEGER)");
  run("CREATE VIEW related AS SELECT a.id AS a, b.id AS b FROM label a JOIN label b ON b.word = a.word");
  for (int i = 1; i <= 300; ++i) run(fmt::format("INSERT INTO label VALUES ({0}, {0} % 3)", i));
  const VisitScope scope(*txn_);
  const char* const sql = "SELECT id FROM label WHERE EXISTS (SELECT 1 FROM related WHERE a + b = -id)";
  EXPECT_EQ(result(parse(sql)), "id ");
  EXPECT_LT(scope.count_pairs(), 20 * 30'000);
}

// 300 entries of three accounts are 30,000 pairs, of which six have what WHERE asks of each side.
TEST_F(Join, TestsEachSideBeforeItMakesPairs) {
  run("CREATE TABLE entry (id INTEGER PRIMARY KEY, account INTEGER)");
  run("CREATE TABLE cleared (id INTEGER PRIMARY KEY)");
  for (int i = 1; i <= 300; ++i) run(fmt::format("INSERT INTO entry VALUES ({0}, {0} % 3)", i));
  for (int i = 5; i <= 300; ++i) run(fmt::format("INSERT INTO cleared VALUES ({})", i));
  const VisitScope scope(*txn_);
  EXPECT_EQ(result(parse("SELECT COUNT(*) AS n FROM entry a JOIN entry b ON b.account = a.account "
                         "WHERE NOT EXISTS (SELECT 1 FROM cleared WHERE id = a.id) "
                         "AND NOT EXISTS (SELECT 1 FROM cleared WHERE id = b.id)")),
            "n / Integer(6) ");
  EXPECT_LT(scope.count_pairs(), 1000);
}

// All 1,050 entries are of one of 200 accounts, so each has as many partners. No average tells that.
TEST_F(Join, TestsRowsThatHaveMorePartnersThanExpected) {
  run("CREATE TABLE account (id INTEGER PRIMARY KEY, owner INTEGER)");
  run("CREATE TABLE entry (id INTEGER PRIMARY KEY, account INTEGER, owner INTEGER)");
  for (int i = 1; i <= 200; ++i) run(fmt::format("INSERT INTO account VALUES ({}, {})", i, i <= 4 ? 7 : i));
  for (int i = 1; i <= 1050; ++i) run(fmt::format("INSERT INTO entry VALUES ({}, 7, 7)", i));
  const VisitScope scope(*txn_);
  EXPECT_EQ(result(parse("SELECT COUNT(*) AS n FROM entry a JOIN (SELECT * FROM account LIMIT 1000) c "
                         "ON c.id = a.account JOIN entry b ON b.owner = c.owner "
                         "WHERE EXISTS (SELECT 1 FROM account x WHERE x.id = a.owner AND x.owner < 0)")),
            "n / Integer(0) ");
  EXPECT_LT(scope.count_pairs(), 100'000);
}

// The subquery reads two tables, but their columns are the same in each joined row.
TEST_F(Join, TestsARowForThoseThatNameIt) {
  run("CREATE TABLE account (id INTEGER PRIMARY KEY, kind INTEGER)");
  run("CREATE TABLE entry (id INTEGER PRIMARY KEY, account INTEGER)");
  for (int i = 0; i < 3; ++i) run(fmt::format("INSERT INTO account VALUES ({0}, {0})", i));
  for (int i = 1; i <= 300; ++i) run(fmt::format("INSERT INTO entry VALUES ({0}, {0} % 3)", i));
  for (const char* const column : {"id", "kind"})
    for (const char* const condition :
         {"EXISTS (SELECT 1 FROM account x WHERE x.id = b.account AND x.kind > c.kind + 5)",
          "(a.account = 7 OR EXISTS (SELECT 1 FROM account x WHERE x.id = b.account AND x.kind < 0))"}) {
      const std::string sql = fmt::format(
          "SELECT COUNT(*) AS n FROM entry a JOIN account c ON c.{0} = a.account "
          "JOIN entry b ON b.account = c.{0} WHERE {1}",
          column, condition);
      const VisitScope scope(*txn_);
      EXPECT_EQ(result(parse(sql)), "n / Integer(0) ") << sql;
      EXPECT_LT(scope.count_pairs(), 1000) << sql;
    }
}

// All have worked on one task, and meet there. But 3 of 300 people are in a team that is there, and none of
// these has done any work.
TEST_F(Join, MakesNoPairsOfRowsWithoutPartners) {
  run("CREATE TABLE team (id INTEGER PRIMARY KEY)");
  run("CREATE TABLE person (id INTEGER PRIMARY KEY, team INTEGER)");
  run("CREATE TABLE work (id INTEGER PRIMARY KEY, task INTEGER, person INTEGER)");
  for (int i = 1; i <= 300; ++i) {
    run(fmt::format("INSERT INTO team VALUES ({})", i));
    run(fmt::format("INSERT INTO person VALUES ({0}, {0} + 297)", i));
    run(fmt::format("INSERT INTO work VALUES ({0}, 7, 4 + {0} % 297)", i));
  }
  const VisitScope scope(*txn_);
  EXPECT_EQ(result(parse("SELECT COUNT(*) AS n FROM work a JOIN work b ON b.task = a.task JOIN person p "
                         "ON p.id = b.person JOIN team t ON t.id = p.team")),
            "n / Integer(0) ");
  EXPECT_LT(scope.count_pairs(), 1000);
}

// 6,000 bills of 300 clients are 120,000 pairs. Of a few bills it can be seen that few are the newest ones.
TEST_F(Join, TestsRowsThatStreamWhereFewPass) {
  run("CREATE TABLE bill (id INTEGER PRIMARY KEY, client INTEGER)");
  run("INSERT INTO bill WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 6000) "
      "SELECT i, i % 300 FROM n");
  const VisitScope scope(*txn_);
  EXPECT_EQ(
      result(parse("SELECT COUNT(*) AS n FROM bill a JOIN bill b ON b.client = a.client "
                   "WHERE NOT EXISTS (SELECT 1 FROM bill x WHERE x.client = a.client AND x.id > a.id)")),
      "n / Integer(6000) ");
  EXPECT_LT(scope.count_pairs(), 20'000);
}

// All 3,000 entries are of one account, so 80 first ones would make 240,000 pairs. The partners of the first
// two fill the page, and the second column decides only among these.
TEST_F(Join, EndsWithThePageThatTheFirstColumnOfAnOrderFills) {
  run("CREATE TABLE entry (id INTEGER PRIMARY KEY, account INTEGER, day INTEGER)");
  run("INSERT INTO entry WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 3000) "
      "SELECT i, 7, (i - 1) / 2 FROM n");
  run("CREATE INDEX by_day ON entry (day)");
  for (const auto& [order, expected] :
       {std::pair("a.id, b.id DESC", "a b / Integer(1) Integer(2982) / Integer(1) Integer(2981) "),
        std::pair("a.account, a.id DESC, b.id",
                  "a b / Integer(3000) Integer(19) / Integer(3000) Integer(20) "),
        std::pair("a.day DESC, b.id, a.id DESC",
                  "a b / Integer(3000) Integer(10) / Integer(2999) Integer(10) "),
        std::pair("a.day, b.id DESC", "a b / Integer(1) Integer(2991) / Integer(2) Integer(2991) ")})
    for (const char* const join : {"JOIN", "LEFT JOIN"}) {
      const VisitScope scope(*txn_);
      EXPECT_EQ(result(parse(
                    fmt::format("SELECT a.id AS a, b.id AS b FROM entry a {} entry b "
                                "ON b.account = a.account WHERE a.account = 7 ORDER BY {} LIMIT 2 OFFSET 18",
                                join, order))),
                expected)
          << order;
      EXPECT_LT(scope.count_pairs(), 20'000) << order;
    }
}

// Who took which photo on which trip: trips and people have nothing to do with each other before the photos
// come, and nobody knows how few photos a trip has.
TEST_F(Join, LetsNoTablesMeetThatNothingTies) {
  run("CREATE TABLE trip (id INTEGER PRIMARY KEY, starts INTEGER, ends INTEGER)");
  run("CREATE TABLE person (id INTEGER PRIMARY KEY)");
  run("CREATE TABLE photo (id INTEGER PRIMARY KEY, taken INTEGER, person INTEGER)");
  const std::string numbers = "WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < {}) ";
  run("INSERT INTO trip " + fmt::format(fmt::runtime(numbers), 999) + "SELECT i, i * 10, i * 10 + 5 FROM n");
  run("INSERT INTO person " + fmt::format(fmt::runtime(numbers), 199) + "SELECT i FROM n");
  run("INSERT INTO photo " + fmt::format(fmt::runtime(numbers), 9999) +
      "SELECT i, i * 7 % 10000, i % 3000 FROM n");
  const VisitScope scope(*txn_);
  result(
      parse("SELECT t.id, p.id, f.id FROM trip t, person p, photo f "
            "WHERE f.taken BETWEEN t.starts AND t.ends AND f.person = p.id"));
  EXPECT_LT(scope.count_pairs(), 50'000);
}

// No town has the number of a person, so nobody asks what would be refused.
TEST_F(Join, OfAPageEndsWithoutPairs) {
  run("CREATE TABLE person (id INTEGER PRIMARY KEY, n INTEGER)");
  run("CREATE TABLE town (id INTEGER PRIMARY KEY, n INTEGER)");
  run("INSERT INTO person VALUES (1, 0), (2, 5)");
  run("INSERT INTO town VALUES (1, 1), (2, 2)");
  run("CREATE VIEW v AS SELECT id, n, n AS town FROM person");
  const std::string page =
      "SELECT t.id FROM v JOIN town t ON t.id = v.town AND EXISTS (SELECT 1 FROM person p WHERE p.id = v.id) "
      "ORDER BY v.n LIMIT 10";
  EXPECT_EQ(result(parse(page)), "t.id ");
}

TEST_F(Join, TriesFewPairsOutsideOfARangeOrKey) {
  run("CREATE TABLE trip (id INTEGER PRIMARY KEY, starts INTEGER, ends INTEGER, n INTEGER, kind INTEGER)");
  for (int i = 1; i <= 300; ++i)
    run(fmt::format("INSERT INTO trip VALUES ({0}, {0} * 7 % 300, {0} * 7 % 300 + {1}, {0} % 2, {0} % 9)", i,
                    i % 100 == 0 ? 200 : 2));
  for (const char* joined :
       {"JOIN trip b ON a.starts BETWEEN b.starts AND b.ends",
        "JOIN trip b ON a.starts BETWEEN b.starts AND b.ends JOIN trip c ON c.id = a.id "
        "JOIN trip d ON d.id = b.id AND d.kind = c.kind",
        "JOIN trip b ON b.starts >= a.starts AND b.starts <= a.ends",
        "JOIN trip b ON a.starts < b.ends AND b.starts < a.ends",
        "JOIN trip b ON b.id BETWEEN a.starts AND a.starts "
        "JOIN trip c ON c.id = a.id AND c.kind / 9 = b.kind / 9",
        "JOIN trip b ON a.n = b.n AND a.id BETWEEN b.id AND b.id + 5", ", trip b WHERE b.id = a.id + 1",
        "LEFT JOIN trip b ON b.n = a.n AND b.starts > a.starts WHERE b.id IS NULL",
        "LEFT JOIN trip b ON b.n = a.n AND b.starts > a.starts WHERE b.id IS NULL AND a.id > 50",
        "LEFT JOIN trip b ON b.n = a.n AND b.starts > a.starts WHERE b.starts IS NULL",
        "LEFT JOIN trip b ON b.n = a.n AND b.starts > a.starts WHERE b.n IS NULL"}) {
    for (const char* const list : {"a.id", "count(*)"}) {
      const VisitScope scope(*txn_);
      const SelectStmt select = parse(fmt::format("SELECT {} FROM trip a {}", list, joined));
      EXPECT_EQ(result(select), result_of_written_joins(select)) << list << " of " << joined;
      EXPECT_LT(scope.count_pairs(), 20 * 300) << list << " of " << joined;
    }
  }
}

// Each of the 600 entries of an account but the last one finds a later one among the first that are tried.
// The others have no account, and no partner.
TEST_F(Join, TriesFewPartnersOfRowsThatMustHaveNone) {
  run("CREATE TABLE entry (id INTEGER PRIMARY KEY, account INTEGER, day INTEGER)");
  run("INSERT INTO entry WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 1200) "
      "SELECT i, NULLIF(i % 2, 1), i / 5 FROM n");
  const VisitScope scope(*txn_);
  EXPECT_EQ(
      result(parse("SELECT COUNT(*) AS n, MAX(a.id) AS last FROM entry a LEFT JOIN entry b ON b.account = "
                   "a.account AND (b.day > a.day OR b.day = a.day AND b.id > a.id) WHERE b.id IS NULL")),
      "n last / Integer(601) Integer(1200) ");
  EXPECT_LT(scope.count_pairs(), 50 * 1200);
}

// By its team alone, each member would meet a fifth of all tasks.
TEST_F(Join, LetsNoColumnOfFewValuesMultiplyRows) {
  run("CREATE TABLE team (id INTEGER PRIMARY KEY)");
  run("INSERT INTO team VALUES (0), (1), (2), (3), (4)");
  run("CREATE TABLE member (id INTEGER PRIMARY KEY, team INTEGER)");
  run("CREATE TABLE task (team INTEGER, no INTEGER, PRIMARY KEY (team, no))");
  run("CREATE TABLE vote (id INTEGER PRIMARY KEY, team INTEGER, member INTEGER, task INTEGER)");
  for (int i = 0; i < 60; ++i) run(fmt::format("INSERT INTO member VALUES ({0}, {0} % 5)", i));
  for (int i = 0; i < 80; ++i) run(fmt::format("INSERT INTO task VALUES ({0} % 5, {0} / 5)", i));
  for (int i = 0; i < 40; ++i)
    run(fmt::format("INSERT INTO vote VALUES ({0}, {0} % 5, {0}, {0} * {0} % 16)", i));
  for (const char* query :
       {"count(*) FROM member m JOIN vote v ON v.member = m.id JOIN task t ON t.no = v.task "
        "WHERE t.team = m.team AND t.no < 6",
        "count(*) FROM member m JOIN task t ON t.team = m.team "
        "JOIN vote v ON v.member = m.id AND v.task = t.no AND v.team = m.team",
        "m.id, t.no FROM member m JOIN task t ON t.team = m.team "
        "JOIN vote v ON v.member = m.id AND v.task = t.no",
        "m.id, t.no FROM team JOIN member m ON m.team = team.id JOIN task t ON t.team = team.id "
        "JOIN vote v ON v.member = m.id AND v.task = t.no",
        "m.id FROM member m, task t, vote v WHERE v.member = m.id AND t.no = v.task AND t.team = m.team "
        "AND m.id < 30 OR v.member = m.id AND t.no = v.task AND t.team = m.team AND t.no = 3",
        "m.id, n.id FROM member m, member n, vote v WHERE m.id IN (v.member, v.task) "
        "AND n.id IN (v.task, v.member) AND (n.team = 3 OR m.id = n.id) AND v.id < 20",
        "count(*) FROM member m, vote v, task t "
        "WHERE CAST(v.member AS TEXT) = CAST(m.id AS TEXT) AND m.id < 10 AND v.member > 8"}) {
    const SelectStmt select = parse(std::string("SELECT ") + query);
    const std::string expected = result_of_written_joins(select);
    const VisitScope scope(*txn_);
    EXPECT_EQ(result(select), expected) << query;
    EXPECT_LT(scope.count_pairs(), 3 * 60) << query;
  }
}

// By its team alone, each vote would meet a fifth of all members.
TEST_F(Join, FindsTheFewestPartnersInWhateverWordsTheTextNamesThem) {
  run("CREATE TABLE team (id INTEGER PRIMARY KEY, no INTEGER, name TEXT)");
  run("CREATE TABLE vote (id INTEGER PRIMARY KEY, team INTEGER, member INTEGER)");
  run("CREATE TABLE member (id INTEGER PRIMARY KEY, team INTEGER, name TEXT)");
  for (int i = 0; i < 300; ++i) {
    run(fmt::format("INSERT INTO team VALUES ({0}, {0} % 5, 'Team {0}')", i));
    run(fmt::format("INSERT INTO vote VALUES ({0}, {0} % 5, {0} * 7 % 300)", i));
    run(fmt::format("INSERT INTO member VALUES ({0}, {0} * 3 % 5, 'team {0}'), (-1 - {0}, 1, '')", i));
  }
  for (const char* by_member :
       {"lower(m.name) = lower('Team ' || v.id)", "CAST(m.id AS TEXT) = CAST(v.id AS TEXT)",
        "coalesce(m.id, 0) = coalesce(v.id, 0)", "m.id IS NOT DISTINCT FROM v.id",
        "m.id IN (v.id, v.member)"}) {
    const SelectStmt select =
        parse(fmt::format("SELECT count(*) FROM team t JOIN vote v ON v.member = t.id "
                          "JOIN member m ON {} AND m.team = t.no",
                          by_member));
    const VisitScope scope(*txn_);
    result(select);
    EXPECT_LT(scope.count_pairs(), 4 * 300) << by_member;
  }
}

// One school has a third of all pupils and of all courses. The ids ascend in each table, so the rows of the
// written joins do.
TEST_F(Join, MakesFewPairsInTheWrittenOrderWhateverThatIs) {
  run("CREATE TABLE school (id INTEGER PRIMARY KEY)");
  run("CREATE TABLE pupil (id INTEGER PRIMARY KEY, school INTEGER)");
  run("CREATE TABLE course (id INTEGER PRIMARY KEY, school INTEGER)");
  run("CREATE TABLE enrolment (id INTEGER PRIMARY KEY, pupil INTEGER, course INTEGER)");
  for (int i = 0; i < 300; ++i) {
    run(fmt::format("INSERT INTO school VALUES ({})", i));
    run(fmt::format("INSERT INTO pupil VALUES ({}, {})", i, i % 3 == 0 ? 7 : i));
    run(fmt::format("INSERT INTO course VALUES ({}, {})", i, i % 3 == 0 ? 7 : i));
    run(fmt::format("INSERT INTO enrolment VALUES ({0}, {0}, {1})", i, i % 3 == 0 ? i * 7 % 300 : i));
  }
  std::vector<std::string> tables = {"course", "enrolment", "pupil", "school"};
  do {
    const std::string sql = fmt::format(
        "SELECT {0}.id, {1}.id, {2}.id, {3}.id FROM {0}, {1}, {2}, {3} WHERE pupil.school = "
        "school.id AND course.school = school.id AND pupil.id = pupil AND course.id = course",
        tables[0], tables[1], tables[2], tables[3]);
    const VisitScope scope(*txn_);
    const std::vector<Row> rows = execute_select(queries_, parse(sql)).rows.to_rows();
    EXPECT_EQ(rows.size(), 300) << sql;
    EXPECT_TRUE(std::ranges::is_sorted(rows, [](const Row& a, const Row& b) {
      return std::ranges::lexicographical_compare(a, b, {}, &Value::as_integer, &Value::as_integer);
    })) << sql;
    EXPECT_LT(scope.count_pairs(), 4 * 300) << sql;
  } while (std::ranges::next_permutation(tables).found);

  // Each row of the largest school meets 100 pupils, but the page ends before.
  for (const std::string joined :
       {"pupil p, course c, enrolment e, pupil q WHERE p.school = c.school AND p.id = e.pupil "
        "AND c.id = e.course AND q.school = c.school",
        "pupil p, enrolment e, course c WHERE p.school = c.school AND c.id = e.course"}) {
    const std::string sql = "SELECT p.id, e.id, c.id FROM " + joined, all = result(parse(sql));
    const VisitScope scope(*txn_);
    EXPECT_TRUE(all.starts_with(result(parse(sql + " LIMIT 400")))) << sql;
    EXPECT_LT(scope.count_pairs(), 8 * 300) << sql;
  }
}

// Each visit meets 150 others in its town. How many these are, only the first table tells, and then that the
// few calls come first.
TEST_F(Join, ReadsTheFirstTableToKnowHowManyPairsItMakes) {
  run("CREATE TABLE visit (id INTEGER PRIMARY KEY, town INTEGER)");
  run("CREATE TABLE call (id INTEGER PRIMARY KEY, visit INTEGER)");
  for (int i = 0; i < 300; ++i) run(fmt::format("INSERT INTO visit VALUES ({0}, {0} % 2)", i));
  for (int i = 0; i < 60; ++i) run(fmt::format("INSERT INTO call VALUES ({0}, {0} * 10)", i));
  const SelectStmt select = parse(
      "SELECT a.id, c.id FROM visit a JOIN visit b ON b.town = a.town JOIN call c ON c.visit = b.id + 0");
  const std::string expected = result_of_written_joins(select);
  const VisitScope scope(*txn_);
  EXPECT_EQ(result(select), expected);
  EXPECT_LT(scope.count_pairs(), 10'000);
}

// As they are written, each of them makes 900 pairs and more.
TEST_F(Join, MakesFewPairsWhereverALeftJoinStands) {
  run("CREATE TABLE client (id INTEGER PRIMARY KEY, city INTEGER, land INTEGER)");
  run("CREATE TABLE bill (id INTEGER PRIMARY KEY, client INTEGER, price REAL)");
  run("CREATE TABLE reminder (id INTEGER PRIMARY KEY, bill INTEGER, day INTEGER)");
  run("CREATE TABLE nothing (id INTEGER PRIMARY KEY)");
  for (int i = 0; i < 30; ++i) {
    run(fmt::format("INSERT INTO client VALUES ({0}, {0} * 7 % 45, 1)", i));
    run(fmt::format("INSERT INTO bill VALUES ({0}, {0} * 11 % 9, 1e9 / ({0} * 37 % 61 + 1))", i));
    run(fmt::format("INSERT INTO reminder VALUES ({0}, {0} * 13 % 25, {0} * 17 % 40)", i));
  }
  const std::string by_keys = "b.client = c.id AND b.id = r.bill";
  const struct {
    std::string from, where;
    uint64_t most_pairs;
  } cases[] = {
      {"reminder r, client c, bill b LEFT JOIN client p ON p.id = r.day", by_keys, 90},
      {"reminder r LEFT JOIN client p ON p.id = r.day, client c, bill b", by_keys, 90},
      {"client c LEFT JOIN client p ON p.id = c.city, reminder r, bill b", by_keys, 90},
      {"reminder r, client c LEFT JOIN client p ON p.id = r.day AND p.city > c.city, bill b", by_keys, 90},
      // One reads the columns of another one, and so may what drops rows without a partner.
      {"reminder r LEFT JOIN bill x ON x.id = r.day LEFT JOIN client p ON p.id = x.client, client c, bill b",
       by_keys, 120},
      {"reminder r LEFT JOIN reminder p ON p.bill = r.day, client c JOIN bill b ON coalesce(p.day, 7) < b.id",
       by_keys, 120},
      {"reminder r, client c LEFT JOIN client p ON p.id = r.day, bill b", by_keys + " AND p.id IS NULL", 90},
      {"client c LEFT JOIN client p ON p.id = c.city, reminder r, bill b",
       by_keys + " AND (p.id IS NULL OR b.id > p.city)", 90},
      {"reminder r, client c LEFT JOIN reminder n ON n.bill = r.bill AND n.day > r.day, bill b",
       by_keys + " AND n.id IS NULL", 110},
      // No row has a partner, each has the same one, or one has all.
      {"reminder r LEFT JOIN nothing p ON TRUE, client c, bill b", by_keys, 90},
      {"client a LEFT JOIN nothing p ON TRUE, client c, bill b",
       "b.id = 7 AND c.land = a.land AND coalesce(c.id, 0) = coalesce(b.id, 0)", 90},
      {"reminder r, client c LEFT JOIN nothing p ON c.id = r.day, bill b", by_keys, 90},
      {"client c LEFT JOIN client p ON p.id = 7, reminder r, bill b", by_keys, 90},
      {"reminder r, client c LEFT JOIN client p ON c.id = 7, bill b", by_keys, 1000},
      // A reminder without a client before it gets the first one behind it.
      {"client p RIGHT JOIN reminder r ON p.city > r.day AND p.id < 3, bill b, client c",
       "b.client = c.id AND c.id = coalesce(p.id, 1)", 2500},
  };
  for (const auto& [from, where, most_pairs] : cases)
    for (const char* list : {"*", "count(*), sum(b.id)", "sum(b.price)"}) {
      const std::string sql = fmt::format("SELECT {} FROM {} WHERE {}", list, from, where);
      const SelectStmt select = parse(sql);
      const std::string expected = result_of_written_joins(select);
      const VisitScope scope(*txn_);
      EXPECT_EQ(result(select), expected) << sql;
      EXPECT_LE(scope.count_pairs(), most_pairs) << sql;
    }
}

// All rows of a shop would make nine million pairs with its items.
TEST_F(Join, MakesFewPairsForAPage) {
  run("CREATE TABLE bill (id INTEGER PRIMARY KEY, shop INTEGER)");
  run("CREATE TABLE item (id INTEGER PRIMARY KEY, shop INTEGER, price INTEGER)");
  run("CREATE VIEW prices AS SELECT shop, price, max(id) AS id FROM item GROUP BY shop, price");
  const std::string numbers =
      "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 3000) ";
  run("INSERT INTO bill " + numbers + "SELECT i, 7 FROM n");
  run("INSERT INTO item " + numbers + "SELECT i, 7, i * 37 % 3000 FROM n");
  const struct {
    std::string sql, first;
    uint64_t most_pairs;
  } cases[] = {
      // Neither a tree nor the view has the order.
      {"SELECT b.id, i.id FROM bill b JOIN item i ON i.shop = b.shop ORDER BY i.price LIMIT 5", "1 3000",
       5'000'000},
      {"SELECT b.id, p.id FROM bill b JOIN prices p ON p.shop = b.shop ORDER BY p.price LIMIT 5", "1 3000",
       5'000'000},
      {"SELECT b.id, i.id FROM bill b JOIN item i ON i.shop = b.shop WHERE b.shop = 7 ORDER BY i.shop LIMIT "
       "5",
       "1 1", 5'000},
      {"SELECT b.id, i.id FROM bill b JOIN item i ON i.shop = b.shop ORDER BY b.shop LIMIT 5", "1 1",
       5'000'000},
      // The pairs of the first bill fill the page, and so do those with the items of any one price.
      {"SELECT b.id, i.id FROM bill b JOIN item i ON i.shop = b.shop ORDER BY b.id DESC LIMIT 5", "3000 1",
       5'000},
      {"SELECT b.id, i.id FROM bill b JOIN item i ON i.shop = b.shop ORDER BY i.shop DESC LIMIT 5", "1 1",
       5'000},
      // One partner is as good as all.
      {"SELECT DISTINCT b.id, b.shop FROM bill b LEFT JOIN item i ON i.shop = b.shop", "1 7", 0},
  };
  for (const auto& [sql, first, most_pairs] : cases) {
    const VisitScope scope(*txn_);
    const std::vector<Row> rows = execute_select(queries_, parse(sql)).rows.to_rows();
    ASSERT_FALSE(rows.empty()) << sql;
    EXPECT_EQ(value_to_display(rows[0][0]) + " " + value_to_display(rows[0][1]), first) << sql;
    EXPECT_LE(scope.count_pairs(), most_pairs) << sql;
  }
}

// A third of all rows have -1 for "no project". Those of two tables would make 20,000 pairs.
TEST_F(Join, LetsNoRowsMeetThatLackTheirParent) {
  run("CREATE TABLE project (id INTEGER PRIMARY KEY)");
  for (int i = 0; i < 600; ++i) run(fmt::format("INSERT INTO project VALUES ({})", i));
  for (const char* child : {"member", "remark", "task"}) {
    run(fmt::format("CREATE TABLE {} (id INTEGER PRIMARY KEY, tenant INTEGER, project INTEGER)", child));
    for (int i = 0; i < 600; ++i)
      run(fmt::format("INSERT INTO {} VALUES ({}, {}, {})", child, i, i % 2, i % 3 == 0 ? -1 : i));
  }
  const std::string condition =
      "member.project = task.project AND member.tenant = task.tenant AND project.id = task.project";
  const std::pair<std::vector<std::string>, std::string> joins[] = {
      {{"member", "project", "task"}, condition},
      {{"member", "project", "remark", "task"}, condition + " AND remark.project = task.project"},
      {{"member", "project", "remark", "task"}, condition + " AND remark.project = member.project"},
  };
  for (auto [tables, where] : joins) do {
      const std::string sql = fmt::format("SELECT {}.id FROM {} WHERE {}", fmt::join(tables, ".id, "),
                                          fmt::join(tables, ", "), where);
      const VisitScope scope(*txn_);
      const std::vector<Row> rows = execute_select(queries_, parse(sql)).rows.to_rows();
      EXPECT_EQ(rows.size(), 400) << sql;
      EXPECT_TRUE(std::ranges::is_sorted(rows, {}, [](const Row& row) { return row[0].as_integer(); }))
          << sql;
      EXPECT_LT(scope.count_pairs(), 4 * 600) << sql;
    } while (std::ranges::next_permutation(tables).found);
}

// A number that two ids equal has two partners, so these must not come before those of the second table.
TEST_F(Join, KeepsTheWrittenOrderWhereAKeyLeadsToSeveralRows) {
  run("CREATE TABLE big (id INTEGER PRIMARY KEY)");
  run("CREATE TABLE number (id INTEGER PRIMARY KEY, x REAL, n INTEGER)");
  run("INSERT INTO big VALUES (9007199254740992), (9007199254740993)");
  run("INSERT INTO number VALUES (1, 9007199254740992.0, 7), (2, 9007199254740992.0, 7)");
  const SelectStmt select =
      parse("SELECT a.id, b.id, big.id FROM number a JOIN number b ON b.n = a.n JOIN big ON big.id = a.x");
  EXPECT_EQ(result(select), result_of_written_joins(select));
}

// A subquery in WHERE runs for each row that it reads, and not for each pair with those that it finds; nor
// for rows that other conditions leave out.
TEST_F(Join, AsksASubqueryOnceForARow) {
  run("CREATE TABLE client (id INTEGER PRIMARY KEY, city INTEGER)");
  run("CREATE TABLE bill (id INTEGER PRIMARY KEY, client INTEGER)");
  run("CREATE TABLE city (id INTEGER PRIMARY KEY, zone INTEGER)");
  for (int i = 0; i < 300; ++i) {
    run(fmt::format("INSERT INTO client VALUES ({0}, {0} / 2)", i));
    run(fmt::format("INSERT INTO bill VALUES ({0}, {0} * 7 % 300)", i));
    if (i < 150) run(fmt::format("INSERT INTO city VALUES ({0}, {0})", i));
  }
  const std::string newest = "(SELECT max(x.id) FROM bill x WHERE x.client = c.id)";
  const std::string later = "(SELECT min(x.id) FROM bill x WHERE x.client > c.id)";
  const struct {
    std::string from_where;
    size_t rows;
  } cases[] = {
      {"client c, bill b WHERE b.id = " + newest, 300},
      {"bill b, client c WHERE " + newest + " IS NOT DISTINCT FROM b.id", 300},
      {"client c, city t, bill b WHERE t.id = c.city AND b.id = " + newest, 300},
      {"client c, city t, bill b WHERE t.id = c.city AND t.zone = 7 AND b.id = " + later, 2},
      {"client c JOIN city t ON t.zone = c.id, bill b WHERE b.id = " + newest, 150},
      {"client c, bill b WHERE c.id = (SELECT max(x.id) FROM client x WHERE x.id = c.id) "
       "AND EXISTS (SELECT 1 FROM city t WHERE t.id = b.id) AND b.id = " +
           newest,
       150},
      {"bill b, client c LEFT JOIN city t ON t.id = b.id AND t.zone = c.id WHERE b.id = " + newest, 300},
  };
  for (const auto& [from_where, count] : cases) {
    const VisitScope scope(*txn_);
    EXPECT_EQ(execute_select(queries_, parse("SELECT c.id, b.id FROM " + from_where)).rows.size(), count);
    EXPECT_LT(scope.count_pairs() + scope.count(), 40 * 300) << from_where;
  }
}

// Without the values of a run, nothing ties these tables together, so no query for all runs makes its pairs.
TEST_F(Join, OfASubqueryMakesNoMorePairsThanItsRunsAreWorth) {
  const std::string numbers =
      "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 400) ";
  for (const char* table : {"bill", "product"}) {
    run(fmt::format("CREATE TABLE {} (id INTEGER PRIMARY KEY, n INTEGER)", table));
    run(fmt::format("INSERT INTO {} {} SELECT i, i % 9 FROM n", table, numbers));
  }
  for (const char* from_where :
       {"bill b, product p WHERE b.id = l.id AND p.id = l.n + 1",
        "bill b JOIN product p ON p.n >= b.n - 9 WHERE b.id = l.id AND p.id = l.n + 1"}) {
    const VisitScope scope(*txn_);
    const char* const sums = "SELECT sum((SELECT b.n + p.n FROM {})) FROM bill l WHERE id <= 198";
    EXPECT_EQ(result(parse(fmt::format(fmt::runtime(sums), from_where))), "SUM(?) / Integer(1584) ");
    EXPECT_LT(scope.count_pairs(), 400 * 400 / 2) << from_where;
  }
}

TEST_F(Join, FindsTheKeysThatAllSidesOfAnOrName) {
  run("CREATE TABLE step (id INTEGER PRIMARY KEY, next INTEGER, n INTEGER)");
  for (int i = 1; i <= 300; ++i) run(fmt::format("INSERT INTO step VALUES ({0}, {0} * 7 % 300, {0} % 9)", i));
  const auto count = [&](const char* where) {
    return result(parse(std::string("SELECT count(*) FROM step a, step b, step c WHERE ") + where));
  };
  const std::string expected = count("a.next = b.id AND b.next = c.id AND (a.n = 1 OR c.n = 2)");
  for (const char* where :
       {"a.next = b.id AND b.next = c.id AND a.n = 1 OR c.id = b.next AND c.n = 2 AND b.id = a.next",
        "a.next = b.id AND b.next = c.id AND a.n * 2 = 2 OR a.next = b.id AND b.next = c.id AND c.n = 2",
        "a.next = b.id AND (c.id = b.next AND a.n = 1 OR b.next = c.id AND c.n = 2) OR a.next = b.id AND "
        "b.next = c.id AND a.n = 1"}) {
    const VisitScope scope(*txn_);
    EXPECT_EQ(count(where), expected) << where;
    EXPECT_LT(scope.count_pairs(), 20 * 300) << where;
  }
  // What each side names beside them is a key, too.
  const std::string sides = "a.n = b.n AND a.next = b.id OR a.n = b.n AND a.id = b.next";
  const VisitScope scope(*txn_);
  result(parse("SELECT count(*) FROM step a JOIN step b ON " + sides));
  EXPECT_LT(scope.count_pairs(), 3 * 300);

  // The last row has 0 as its `next`. No row leads to it, though some have the same `n`.
  EXPECT_EQ(
      result(parse("SELECT count(*) FROM step a JOIN step b ON a.n = b.n AND b.id = coalesce(a.next, 0) AND "
                   "1 / b.next > 1 OR a.n = b.n AND b.id = coalesce(a.next, 0) AND b.id < 0")),
      "COUNT(*) / Integer(0) ");
}

TEST_F(Join, FindsKeysOfAnyTypes) {
  const auto integer = Value::integer;
  const auto date = [](const char* text) { return Value::text(text); };
  const Value noon = Value::timestamp(kMicrosPerDay / 2), midnight = Value::timestamp(kMicrosPerDay);
  const std::vector<std::vector<Value>> sides = {
      {},
      {integer(1), Value(), integer(2), integer(2), integer(3)},
      {integer(2), integer(2), Value(), integer(5), integer(1)},
      {Value::real(2), Value::real(1.5), integer(1), Value(), Value::real(1)},
      {Value::text("a"), Value::text("B"), Value::text("A"), Value(), Value::text("b ")},
      {Value::date(0), Value::date(1), Value(), Value::date(1)},
      {date("1970-01-02"), date("1970-01-01"), date("no date"), date("1970-01-02 00:00")},
      {noon, midnight, integer(1), Value::date(1)},
      {Value::interval({1, 0, 0}), Value::interval({0, 30, 0}), integer(30)},
      {integer(int64_t{1} << 53), integer((int64_t{1} << 53) + 1)},
      {Value::real(0x1p53), Value::real(NAN), Value::real(NAN)},
      {Value::boolean(true), Value::boolean(false), Value(), Value::boolean(true)},
      {Value::boolean(true), integer(1), Value::real(1), Value::date(1)},
  };
  const auto add = [&](const char* name, Collation collation, const std::vector<Value>& keys) {
    std::vector<Row> rows;
    for (const Value& key : keys) rows.push_back({key, integer(std::ssize(rows) % 3)});
    const std::vector<SourceColumn> columns = {{"k", ValueTag::Null, collation}, {"n", ValueTag::Integer}};
    queries_.ctes.add(name, std::make_shared<const Relation>(columns, std::move(rows)));
  };
  for (const char* on : {"l.k = r.k", "r.k = l.k", "l.k = r.k AND l.n = r.n", "l.k = r.k AND l.n < r.n",
                         "l.k = r.k OR l.n = r.n + 1", "l.k = r.k AND l.n + 1 = r.n", "2 / (l.n - 2) = -r.n",
                         "l.n = 2 / r.n", "l.n = 1", "l.k < r.k", "l.n", "TRUE"})
    for (const char* type : {"INNER", "LEFT", "RIGHT", "FULL"}) {
      const SelectStmt select = parse(fmt::format("SELECT * FROM l {} JOIN r ON {}", type, on));
      for (const Collation collation : {Collation::Binary, Collation::NoCase})
        for (const auto& left : sides)
          for (const auto& right : sides) {
            queries_.ctes = {};
            add("l", collation, left);
            add("r", Collation::Binary, right);
            ASSERT_EQ(result(select), result_of_written_joins(select)) << type << " " << on;
          }
    }
}

// Enough rows on both sides for them to be sorted, most of them ordered as numbers are.
TEST_F(Join, FindsRangesOfAnyTypes) {
  const auto integer = Value::integer;
  constexpr int64_t kHuge = int64_t{1} << 53;
  const std::vector<std::vector<Value>> kinds = {
      {integer(3), integer(-2), Value::real(2.5), integer(kHuge), integer(kHuge + 1), Value::real(kHuge),
       Value::real(-INFINITY), Value::real(NAN), Value::text("2"), Value::boolean(true), Value::date(1)},
      {Value::date(1), Value::date(2), Value::timestamp(kMicrosPerDay),
       Value::timestamp(kMicrosPerDay * 3 / 2), Value::date(kDateInfinity),
       Value::timestamp(kTimestampInfinity), Value::date(kDateInfinity - 1), Value::date(kDateMinusInfinity),
       Value::text("1970-01-02 09:00"), integer(kMicrosPerDay), Value::time(5)},
      {Value::time(0), Value::time(5), Value::time(7), Value::timestamp(6), Value::text("00:00"), integer(6)},
      {Value::text("a"), Value::text("B"), Value::text("c"), Value::interval({0, 1, 0}), Value::real(1)},
  };
  std::mt19937 random(7);
  const auto add = [&](const char* name, size_t count, const std::vector<Value>& kind) {
    const auto choose = [&] {
      const size_t nth = random() % 8 == 0 ? random() % (kind.size() + 1) : random() % 3;
      return nth < kind.size() ? kind[nth] : Value();
    };
    std::vector<Row> rows;
    for (size_t i = 0; i < count; ++i) rows.push_back({choose(), choose(), integer(random() % 2)});
    const std::vector<SourceColumn> columns = {{"x", {}}, {"y", {}}, {"n", ValueTag::Integer}};
    queries_.ctes.add(name, std::make_shared<const Relation>(columns, std::move(rows)));
  };
  for (const auto& kind : kinds) {
    queries_.ctes = {};
    add("l", 50, kind);
    add("r", 200, kind);
    for (const char* on :
         {"r.x BETWEEN l.x AND l.y", "l.x BETWEEN r.x AND r.y", "l.x < r.y AND l.y > r.x",
          "r.x > l.x AND l.y >= r.x", "r.n = l.n AND r.x BETWEEN l.x AND l.y",
          "r.x = l.x AND r.x BETWEEN l.x AND l.y", "r.n BETWEEN l.n - 1 AND 4 / (l.n + 1) AND r.x <= l.x",
          "r.x BETWEEN l.x AND l.y AND 1 / (r.n + l.n) < 9", "r.n + l.n = 5 AND r.n BETWEEN l.n AND 1 / l.n"})
      for (const char* type : {"INNER", "LEFT", "FULL"}) {
        const SelectStmt select = parse(fmt::format("SELECT * FROM l {} JOIN r ON {}", type, on));
        ASSERT_EQ(result(select), result_of_written_joins(select)) << type << " " << on;
      }
  }
}

// The pairs of one row fill several batches.
TEST_F(Join, HandsOnWhatComesBeforeAFailure) {
  const std::string from = " FROM a LEFT JOIN generate ON a.id > 2 AND 1 / (a.id * 10000 + n - 42500) = 7";
  std::vector<Row> numbers;
  for (int64_t n = 0; n < 3000; ++n) numbers.push_back({Value::integer(n)});
  queries_.ctes.add("generate",
                    std::make_shared<const Relation>(std::vector<SourceColumn>{{"n", {}}}, numbers));
  EXPECT_EQ(result(parse("SELECT a.id, n" + from + " LIMIT 3")),
            result(parse("SELECT a.id, NULL AS n FROM a LIMIT 3")));
  EXPECT_EQ(result(parse("SELECT a.id, n" + from + " LIMIT 4")), "division by zero");
}

TEST_F(Join, APlanServesOtherParametersUnlessItHoldsThem) {
  for (const auto& [condition, serves] : {std::pair("a.id = $1", true), std::pair("a.id = $1 + 0", false)}) {
    const SelectStmt select =
        parse(std::string("SELECT b.id FROM a JOIN b ON b.a_id = a.id WHERE ") + condition);
    std::shared_ptr<const JoinPlan> plan;
    for (const auto& [id, first_partner] : {std::pair(5, 1), std::pair(3, 2)}) {
      const Row parameters = {Value::integer(id)};
      context_.parameters = parameters;
      PlannedJoin join(queries_, select, plan);
      EXPECT_TRUE(plan == nullptr || join.plan() == plan);
      EXPECT_EQ(join.plan()->lasts == Lasts::Always, serves);
      plan = serves ? join.plan() : nullptr;
      ColumnRows rows(1);
      join.run(append_to(rows));
      EXPECT_EQ(rows.at(0, 0).as_integer(), first_partner);
    }
  }
}

}  // namespace
}  // namespace vorlane
