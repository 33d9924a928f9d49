#include <fmt/format.h>

#include <cmath>

#include <gtest/gtest.h>

#include "core/builder.h"
#include "sql/connection/connection.h"
#include "sql/eval/shortcuts.h"
#include "sql/value/sql_error.h"
#include "support/without.h"

namespace vorlane {
namespace {

// Each test writes a query twice: so that a shorter way serves it, and so that none can.
class ShorterWays : public testing::Test {
 protected:
  ShorterWays() {
    connection_.execute("BEGIN");
    connection_.execute(
        "CREATE TABLE t (id INTEGER PRIMARY KEY, a INTEGER, b INTEGER, u INTEGER UNIQUE, r REAL, "
        "n TEXT COLLATE NOCASE, d TEXT)");
    for (const char* columns : {"a", "b, a", "r", "n"})
      connection_.execute(fmt::format("CREATE INDEX by_{} ON t ({})", columns[0], columns));
    connection_.execute("CREATE INDEX by_lower ON t (LOWER(n))");
    const double reals[] = {0.0, -0.0, NAN, -2.5, 0.0, -1};
    for (int64_t i = 0; i < 1500; ++i)
      connection_.execute(
          "INSERT INTO t VALUES ($1, nullif($1 * 7 % 101, 0), nullif($1 % 7, 3), "
          "CASE WHEN $1 % 50 > 0 THEN $1 * 11 % 1500 END, $2, substr('aAbB', $1 % 4 + 1, 1) || $1 % 41, "
          "'2020-' || ($1 % 14 + 1) || '-01')",
          std::vector{Value::integer(i),
                      i % 20 == 0 ? Value::real(reals[i / 20 % 6]) : Value::real(-3 - i % 97)});
  }

  void expect_same(const std::string& fast, const std::string& slow) {
    EXPECT_EQ(rows_of(fast), rows_of(slow)) << fast;
  }

  // Or what it fails with.
  std::string rows_of(const std::string& sql) try {
    std::string text;
    for (const Row& row : connection_.query_rows(sql)) {
      for (const Value& value : row) text += value.debug_text();
      text += "\n";
    }
    return text;
  } catch (const SqlError& error) {
    return error.what();
  }

 private:
  Connection connection_{
      DatabaseBuilder{.passphrase = to_secret("pass"), .argon2_profile = Argon2Profile::Iot}
          .create_in_memory()};
};

TEST_F(ShorterWays, ThroughTreesGiveTheSameRowsInTheSameOrder) {
  for (const char* where :
       {"TRUE", "a = 7 AND id < 1400", "a = 7 AND id > 1490", "a > 20", "a > 90", "a BETWEEN 3 AND 5",
        "b >= 0", "b = 2 AND id > 3", "b = 2 AND n = 'B5'", "b IN (1, 2) AND a < 9",
        "id = 5 OR id > 1495 OR a = 5 OR u = 55", "id > 9 AND (n = 'a1' OR r >= 0)", "d LIKE '%-3-%'",
        "id % 500 = 0", "id = ANY (ARRAY[9, NULL, 3])"}) {
    for (const char* query :
         {"SELECT id, a FROM {}", "SELECT count(*) FROM {}", "SELECT max(id) FROM {}",
          "SELECT min(a), max(id) + 1, max(r), max(n), min(u) FROM {}",
          "SELECT b, sum(id), max(d) FROM {} GROUP BY b", "SELECT n, sum(r), id FROM {} GROUP BY n",
          "SELECT * FROM {} ORDER BY id DESC LIMIT 3", "SELECT id FROM {} ORDER BY a, b LIMIT 3 OFFSET 14",
          "SELECT id FROM {} ORDER BY a DESC, u LIMIT 4",
          "SELECT id, b FROM {} ORDER BY b DESC, a DESC LIMIT 2",
          "SELECT id FROM {} ORDER BY r DESC, id DESC LIMIT 15", "SELECT n, id FROM {} ORDER BY 1, 2 LIMIT 9",
          "SELECT id FROM {} ORDER BY u DESC, id DESC LIMIT 2",
          "SELECT id FROM {} ORDER BY a NULLS LAST, id LIMIT 2",
          "SELECT DISTINCT n FROM {} ORDER BY b LIMIT 5", "SELECT DISTINCT d FROM {}",
          "SELECT d, id FROM {} ORDER BY d", "SELECT id, row_number() OVER (ORDER BY d) FROM {}"}) {
      const auto from = [&](std::string_view source) {
        return fmt::format(fmt::runtime(query), fmt::format(fmt::runtime(source), where));
      };
      expect_same(from("t WHERE {}"), from("(SELECT * FROM t WHERE {} LIMIT 9999) q"));
      expect_same(from("(SELECT * FROM t) q WHERE {}"), from("(SELECT * FROM t LIMIT 9999) q WHERE {}"));
    }
  }
}

// A source with a LIMIT makes all its rows, whatever its reader wants.
TEST_F(ShorterWays, ThroughWhatAReaderWantsGiveTheSameRowsInTheSameOrder) {
  for (const char* source :
       {"SELECT x.id, y.a, y.n FROM t x JOIN t y ON y.id = x.a",
        "SELECT x.id, y.a, y.n FROM t x LEFT JOIN t y ON y.id = x.u ORDER BY y.n DESC",
        "SELECT id, a, n FROM t WHERE b UNION ALL SELECT u, b, n FROM t",
        "SELECT id, a, n FROM t WHERE id < 900 UNION SELECT id, a, n FROM t WHERE a < 50",
        "SELECT id, a, n FROM t EXCEPT SELECT id, b, d FROM t",
        "SELECT a AS id, b AS a, n FROM t WHERE a > 5",
        "SELECT max(id) AS id, a, min(n) AS n FROM t GROUP BY 2",
        "SELECT max(id) AS id, max(a) AS a, n FROM t GROUP BY n", "SELECT DISTINCT b AS id, a, n FROM t",
        "SELECT x.a AS id, sum(y.a) AS a, x.n FROM t x JOIN t y ON y.id = x.b GROUP BY 1 HAVING count(*) > 9",
        "SELECT id, a, rank() OVER (PARTITION BY a ORDER BY b) AS n FROM t",
        "SELECT id, a, n, (SELECT max(u) FROM t y WHERE y.a = t.b) AS m FROM t"})
    for (const char* wanted :
         {"WHERE a = 7", "WHERE id > 1400 AND a > 3", "WHERE n = 'b5' OR id = 5",
          "WHERE 7 / a >= 1 AND a > 0", "WHERE 9 / (id % 41) >= 0 AND LOWER(n) = 'a1'",
          "WHERE 9 / (id % 41) >= 0 AND LOWER(n) = 'a1' AND EXISTS (SELECT 1 FROM t z WHERE z.id = q.id)",
          "WHERE a IN (SELECT b FROM t WHERE id < 3) AND n > 'a3'",
          "WHERE id > 9 ORDER BY a DESC LIMIT 4 OFFSET 2", "ORDER BY n, id LIMIT 9", "LIMIT 5",
          "JOIN t z ON z.id = q.a AND z.id < 4", "LEFT JOIN t z ON z.id = q.a ORDER BY q.id DESC LIMIT 3",
          "WHERE EXISTS (SELECT 1 FROM t z WHERE z.id = q.a AND z.b = 2) ORDER BY q.id LIMIT 7",
          "WHERE id * 2 > 1000 AND n <> 'b5' LIMIT 3"}) {
      constexpr auto query = "SELECT * FROM ({}) q {}";
      expect_same(fmt::format(query, source, wanted),
                  fmt::format(query, fmt::format("SELECT * FROM ({}) s LIMIT 99999", source), wanted));
    }
}

// A source with a LIMIT is made whole, and has no tree that tells its first rows.
TEST_F(ShorterWays, ThroughTheFirstRowsOfATableMakeTheFirstRowsOfAJoin) {
  for (const char* joined : {"JOIN t y ON y.id = x.a", "LEFT JOIN t y ON y.id = x.u AND y.b = 2",
                             "JOIN t y ON y.a = x.b", "JOIN t y ON y.id = x.u + 1450",
                             "LEFT JOIN (SELECT a AS id, count(*) AS b FROM t GROUP BY a) y ON y.id = x.b",
                             "JOIN (SELECT v.id, w.b FROM t v JOIN t w ON w.a = v.b) y ON y.id = x.u"})
    for (const char* where :
         {"TRUE", "x.b = 2", "x.a > 50 AND y.b > 1", "x.n = 'b5'",
          "NOT EXISTS (SELECT 1 FROM t z WHERE z.id = x.u AND z.b > x.b)",
          "EXISTS (SELECT 1 FROM t z WHERE z.id = y.id AND z.b = 2)",
          "NOT EXISTS (SELECT 1 FROM t z WHERE z.id = y.id AND z.b = 2)",
          "(SELECT max(z.b) + 0 * length(CAST(random() AS TEXT)) FROM t z WHERE z.id = x.id) = 2"})
      for (const char* first : {"ORDER BY x.a LIMIT 3", "ORDER BY x.a DESC, y.b LIMIT 4 OFFSET 2",
                                "ORDER BY x.b DESC, x.a LIMIT 3", "ORDER BY x.a NULLS LAST LIMIT 1",
                                "ORDER BY 3 DESC NULLS FIRST, x.id DESC LIMIT 2",
                                "ORDER BY LOWER(x.n) DESC, x.a LIMIT 3", "ORDER BY LOWER(y.n) LIMIT 3",
                                "ORDER BY x.id DESC LIMIT 5", "ORDER BY y.b DESC, x.b LIMIT 3", "LIMIT 2"}) {
        constexpr auto query = "SELECT x.id, y.id, x.b FROM {} x {} WHERE {} {}";
        expect_same(fmt::format(query, "t", joined, where, first),
                    fmt::format(query, "(SELECT * FROM t LIMIT 9999)", joined, where, first));
      }
}

// Below CASE a set is made at once.
TEST_F(ShorterWays, ThroughSearchesForMembersGiveWhatASetGives) {
  for (const char* from : {"t x", "t x JOIN t y ON y.id = x.b", "(SELECT * FROM t WHERE b <> 2) x"})
    for (const char* where :
         {"x.id IN (SELECT u FROM t)", "x.id NOT IN (SELECT u FROM t)", "x.u NOT IN (SELECT id FROM t)",
          "x.id + 0 > 3 AND x.id IN (SELECT a FROM t)",
          "x.u IN (SELECT b FROM t) AND x.a IN (SELECT id FROM t)",
          "(x.id IN (SELECT b FROM t) OR x.id NOT IN (SELECT id FROM t WHERE d <> 'x'))",
          "x.n IN (SELECT n FROM t WHERE d <> '2020-3-01') AND x.id IN (SELECT a FROM t)"})
      for (const char* query :
           {"SELECT x.id FROM {} WHERE {} ORDER BY x.id DESC LIMIT 3",
            "SELECT x.id, x.n FROM {} WHERE {} ORDER BY x.a, x.id LIMIT 2 OFFSET 4",
            "SELECT o.id, (SELECT x.id FROM {} WHERE x.id > o.id AND {} ORDER BY x.id DESC LIMIT 1) FROM t o "
            "WHERE o.id % 90 = 0",
            "SELECT id FROM (SELECT x.id, x.a FROM {} WHERE {} ORDER BY x.id LIMIT 9) q WHERE a > 5"})
        expect_same(fmt::format(fmt::runtime(query), from, where),
                    fmt::format(fmt::runtime(query), from, fmt::format("CASE WHEN {} THEN TRUE END", where)));
}

TEST_F(ShorterWays, ThroughTheFirstRowsMakeTheFirstGroups) {
  for (const char* from : {"{} x WHERE", "{} x JOIN t y ON y.id = x.a WHERE",
                           "{} x JOIN t y ON y.id = x.b WHERE 9 / (x.id - 1399) < 9 AND",
                           "t y LEFT JOIN t z ON z.id = y.u JOIN {} x ON y.id = x.b WHERE",
                           "{} x LEFT JOIN t y ON y.a = x.b AND y.b > 3 WHERE",
                           "(SELECT v.* FROM {} v JOIN t w ON w.id = v.a) x WHERE",
                           "(SELECT * FROM {} s UNION ALL SELECT * FROM t) x WHERE"})
    for (const char* where : {"TRUE", "x.b <> 2", "x.a > 40 AND x.id < 1400", "x.id < 0",
                              "EXISTS (SELECT 1 FROM t e WHERE e.id = x.u AND e.b > x.b)"})
      for (const char* groups :
           {"SELECT x.a, count(*), sum(x.b), x.id FROM {} GROUP BY x.a LIMIT 3",
            "SELECT x.a, sum(x.r), max(x.n) FROM {} GROUP BY x.a ORDER BY x.a DESC LIMIT 3 OFFSET 1",
            "SELECT count(*) AS e, x.a AS c FROM {} GROUP BY 2, x.b HAVING e > 1 ORDER BY c, e LIMIT 4",
            "SELECT x.r, count(*) FROM {} GROUP BY x.r ORDER BY x.r DESC LIMIT 3",
            "SELECT x.n, count(*), min(x.id) FROM {} GROUP BY x.n ORDER BY x.n LIMIT 2",
            "SELECT x.id, x.a, count(*) FROM {} GROUP BY x.id ORDER BY x.a DESC, count(*) LIMIT 5",
            "SELECT x.a, sum(9 / (x.id - 1498)) FROM {} GROUP BY x.a ORDER BY x.a LIMIT 2",
            "SELECT DISTINCT x.r, x.b FROM {} ORDER BY x.r DESC LIMIT 4",
            "SELECT DISTINCT x.b, x.a FROM {} ORDER BY 2 NULLS LAST LIMIT 4",
            "SELECT DISTINCT x.a FROM {} LIMIT 4", "SELECT max(x.a) FROM {}",
            "SELECT coalesce(min(x.u), 0) + 1 FROM {}", "SELECT max(x.r) FROM {}", "SELECT min(x.r) FROM {}",
            "SELECT min(x.n) FROM {}", "SELECT min(x.a), max(x.a) FROM {}"}) {
        const auto over = [&](const char* table) {
          return fmt::format(fmt::runtime(groups),
                             fmt::format(fmt::runtime(from), table) + " (" + where + ")");
        };
        const std::string slow = rows_of(over("(SELECT * FROM t LIMIT 9999)"));
        // A row behind the page may fail unheard.
        if (slow != "division by zero" || over("t").find("LIMIT") == std::string::npos)
          EXPECT_EQ(rows_of(over("t")), slow) << over("t");
      }
}

// Neither is kept, so one is made anew for some rows of the other at a time.
TEST_F(ShorterWays, AreLeftWhereSourcesAreTooLargeToKeep) {
  constexpr const char* kPairs =
      "(SELECT v.id, w.id AS a, w.b FROM t v JOIN t w ON w.a = v.a WHERE v.id < 200)";
  for (const char* join : {"JOIN", "LEFT JOIN", "RIGHT JOIN", "FULL JOIN"})
    for (const char* on :
         {"y.a = x.id", "y.id = x.a AND y.a = x.id", "y.a = x.id AND y.id < x.b", "y.a + 1 = x.id"})
      for (const char* query :
           {"SELECT * FROM {0} x {1} {0} y ON {2}",
            "SELECT count(*), sum(x.b), max(y.b) FROM {0} x {1} {0} y ON {2} WHERE y.b > 1",
            "SELECT x.id, y.a FROM t x JOIN t v ON v.id = x.b "
            "{1} (SELECT * FROM {0} z LIMIT 9999) y ON y.b = x.b AND {2}",
            "SELECT count(*) FROM t x LEFT JOIN t y ON y.b = x.b AND y.u > x.u "
            "WHERE y.id IS NULL AND x.id < 900",
            "SELECT x.id, (SELECT count(*) FROM {0} z WHERE z.a + z.id > x.a + 1500) FROM {0} x "
            "{1} t y ON {2} LIMIT 12",
            "SELECT count(*) FROM (SELECT id FROM t WHERE id < 5) x {1} {0} y ON y.a - x.id > 1490"}) {
        const std::string sql = fmt::format(fmt::runtime(query), kPairs, join, on);
        const std::string kept = rows_of(sql);
        const Without room(Shortcuts::kept_sources);
        EXPECT_TRUE(rows_of(sql + " -- anew") == kept) << sql;
      }
}

// Where no rows may be kept, each run finds its own.
TEST_F(ShorterWays, ThroughOneQueryForAllRunsOfASubquery) {
  for (const char* source :
       {"t y WHERE {}", "t y JOIN t z ON z.id = y.a WHERE z.b <> 1 AND {}",
        "t y LEFT JOIN t z ON z.id = y.u AND z.b = 2 JOIN t v ON v.id = y.b AND {}",
        "(SELECT a, a AS id, max(n) AS n, sum(r) AS r, min(d) AS d, b FROM t GROUP BY a, b) y WHERE {}"})
    for (const char* key :
         {"y.a = x.id", "y.a = x.b AND x.a = y.b", "x.n = y.n", "y.n = x.d", "x.d = y.n || ''", "y.r = x.r",
          "y.a = x.r * -1", "y.id - 1 = x.a", "CAST(y.d AS DATE) = x.d", "y.a = 5 / x.a", "y.a = x.b + 200"})
      for (const char* asked :
           {"(SELECT count(*) {})", "(SELECT sum(y.r) {})",
            "(SELECT coalesce(max(y.n), 'none') || min(y.d) {})", "(SELECT json_agg(y.id) {})",
            "(SELECT sum(9 / (y.id - 1498)) {})", "(SELECT y.id {})", "(SELECT DISTINCT y.b > 9 {})",
            "EXISTS (SELECT * {})", "NOT EXISTS (SELECT 9 / (y.id - 1498) {})", "x.b IN (SELECT y.b {})",
            "x.a <> ALL (SELECT y.b {})", "x.a < ANY (SELECT y.a {})", "SELECT y.id, y.n {}",
            "SELECT count(y.r) AS n, max(y.id) {}"}) {
        const std::string from = "FROM " + fmt::format(fmt::runtime(source), key);
        const bool is_lateral = std::string_view(asked).starts_with("SELECT");
        const char* const query =
            is_lateral ? "SELECT x.id, l.* FROM t x LEFT JOIN LATERAL ({}) l ON l.n <> 3 WHERE x.id % 7 < 2"
                       : "SELECT x.id, {} FROM t x WHERE x.id % 7 < 2";
        const std::string sql = fmt::format(fmt::runtime(query), fmt::format(fmt::runtime(asked), from));
        const std::string together = rows_of(sql);
        const Without room(Shortcuts::kept_sources);
        EXPECT_EQ(together, rows_of(sql + " -- anew")) << sql;
      }
}

// The table within has each column that the row around it has.
TEST_F(ShorterWays, TakeNoNameOfTheRowAroundForOneOfTheTableWithin) {
  for (const char* condition :
       {"id = x.b", "t.id > x.id", "id > x.id AND b = x.b", "x.b = 2 AND a > 3", "x.u > 700", "u > x.a"})
    for (const char* asked :
         {"x.a IN (SELECT a FROM {} WHERE {})", "x.a = ANY (SELECT t.a FROM {} WHERE {})",
          "x.a NOT IN (SELECT a FROM {} WHERE {})", "x.u <> ALL (SELECT u FROM {} WHERE {})",
          "x.a IN (SELECT x.b + 0 * t.a FROM {} WHERE {})", "x.a IN (SELECT x.a FROM {} WHERE {})",
          "EXISTS (SELECT a FROM {} WHERE a = x.a + 1 AND {})"})
      for (const char* query :
           {"SELECT x.id FROM t x WHERE {} ORDER BY x.id DESC LIMIT 9",
            "SELECT x.id FROM t x JOIN t y ON y.id = x.b WHERE {} ORDER BY x.id DESC LIMIT 9",
            "SELECT x.id FROM t x JOIN t y ON y.id = x.b WHERE x.id IN (4, 7, 75) AND {}"}) {
        const auto over = [&](const char* table) {
          return fmt::format(fmt::runtime(query), fmt::format(fmt::runtime(asked), table, condition));
        };
        expect_same(over("t"), over("(SELECT * FROM t LIMIT 9999) t"));
      }
}

TEST_F(ShorterWays, ThroughListsKeepTheOrderOfTheIndexThatExplainNames) {
  for (const char* named : {"a > 20", "b = 2", "r <= 0", "n > 'a3'", "a > 98", "a > 20 AND 1 / (id + 1) = 0"})
    for (const char* other :
         {"id IN (900, 5, 1400, 44, 2, 9, 317)", "id = ANY (SELECT id * 31 FROM t LIMIT 40)", "id > 1440 + 1",
          "u IN (11, 55, 99, 484)", "b IN (1, 2) AND a BETWEEN 25 AND 27"})
      for (const char* query : {"SELECT id FROM t WHERE {} AND {}", "SELECT * FROM t WHERE {} AND {} LIMIT 3",
                                "SELECT id FROM t WHERE {} AND {} ORDER BY b, d LIMIT 4",
                                "SELECT id FROM t WHERE {} AND {} ORDER BY id DESC LIMIT 2"})
        expect_same(fmt::format(fmt::runtime(query), named, other),
                    fmt::format(fmt::runtime(query), named, fmt::format("NOT NOT ({})", other)));
}

// With the first bound an index is less work, with the second the table. The row that would fail is on the
// table's path.
TEST_F(ShorterWays, MeetTheSameFailingRowsWhateverIsCounted) {
  const std::tuple<const char*, int, int> cases[] = {{"a = 7 AND id > {}", 0, 1490},
                                                     {"(id = 5 OR u BETWEEN 1 AND {})", 3, 1400},
                                                     {"u BETWEEN 1 AND {}", 3, 1400}};
  for (const auto& [form, first, second] : cases)
    for (const int bound : {first, second}) {
      const std::string query = "SELECT id FROM t WHERE " + fmt::format(fmt::runtime(form), bound);
      expect_same(query + " AND 9 / (id - 1499) < 9", query);
    }
  for (const int bound : {3, 1400}) {  // few entries of the index are read, and most
    const std::string query = fmt::format("SELECT id FROM t WHERE u + 0 > {}", bound);
    expect_same(query + " AND 9 / (u - 1489) IS DISTINCT FROM 99 ORDER BY u, id LIMIT 2",
                query + " ORDER BY u, id LIMIT 2");
  }
}

TEST_F(ShorterWays, ThroughComputedKeysFindTheSamePairs) {
  for (const char* on : {"y.id = x.id + 1", "lower(x.n) = y.n", "x.a * -1 = y.r AND x.b < y.b",
                         "x.id = y.a OR (x.u = y.id AND y.b > 1)"})
    for (const char* join : {"JOIN", "FULL JOIN"}) {
      constexpr auto query = "SELECT x.id, y.id FROM (SELECT * FROM t LIMIT 40) x {} t y ON {}";
      expect_same(fmt::format(query, join, on), fmt::format(query, join, fmt::format("NOT NOT ({})", on)));
    }
}

// Few rows on one side bound what is read of the other. The last three fail.
TEST_F(ShorterWays, ThroughRangesFindTheSamePairs) {
  for (const char* on :
       {"y.id BETWEEN x.id AND x.id + 9", "y.a > x.id AND y.a <= x.b", "x.id < y.u AND x.a >= y.u",
        "y.r BETWEEN x.r - 1 AND x.r", "y.n >= x.n AND y.n < x.n || 'b'", "y.id < x.id",
        "CASE WHEN y.id > 1400 THEN 'infinity'::DATE END BETWEEN '2020-01-01'::DATE + x.id AND "
        "CASE WHEN x.id > 9 THEN 'infinity'::TIMESTAMP END",
        "y.id BETWEEN x.id AND 200 / (x.id - 9)", "y.id < x.id AND 9 / (y.id - 14) < 9",
        "y.id BETWEEN x.id AND 40 + 9 / (y.id - 1400)"})
    for (const char* from : {"(SELECT * FROM t LIMIT 40) x {} t y", "t y {} (SELECT * FROM t LIMIT 40) x"})
      for (const char* join : {"JOIN", "LEFT JOIN", "FULL JOIN"}) {
        const std::string query = "SELECT x.id, y.id FROM " + fmt::format(fmt::runtime(from), join) + " ON ";
        expect_same(query + on, query + fmt::format("NOT NOT ({})", on));
      }
}

TEST_F(ShorterWays, LeaveOutWhatAnOuterJoinKeepsInVain) {
  for (const char* where :
       {"y.a > 90", "y.n LIKE 'a1%'", "y.a BETWEEN 3 AND 5", "y.id NOT BETWEEN 9 AND x.b", "y.b IN (1, 2)",
        "y.b NOT IN ()", "y.a NOT IN (SELECT id FROM t WHERE id > 2000)", "y.id IS NOT NULL", "y.u IS NULL",
        "NOT (y.a < 95 AND z.b = 1)", "y.a = 5 OR x.id < 9", "y.a = 5 OR y.b = z.b", "z.a = 5", "x.u = 55",
        "y.a IS DISTINCT FROM 5"})
    for (const char* from : {"t x LEFT JOIN t y ON y.id = x.u LEFT JOIN t z ON z.id = y.a",
                             "t x LEFT JOIN t y ON y.id = x.u JOIN t z ON z.id = y.a",
                             "t x FULL JOIN t y ON y.id = x.u + 1300 LEFT JOIN t z ON z.id = x.a",
                             "t x LEFT JOIN t y ON y.id = x.u + 1300 RIGHT JOIN t z ON z.id = x.a",
                             "t x RIGHT JOIN t y ON y.id = x.u + 1300 FULL JOIN t z ON z.u = y.id"}) {
      constexpr auto query = "SELECT x.id, y.id, z.id FROM {} WHERE {}";
      expect_same(fmt::format(query, from, where),
                  fmt::format(query, from, fmt::format("CASE WHEN {} THEN TRUE END", where)));
    }
}

// In `r` there are NaNs, and `n` compares without letter case.
TEST_F(ShorterWays, ThroughTheEndsOfAGroupFindTheRowsWithoutAPartner) {
  for (const char* from :
       {"t x LEFT JOIN t y ON {}", "t x LEFT JOIN t y ON y.b > 0 AND {} LEFT JOIN t z ON z.id = y.a",
        "t x LEFT JOIN t y ON x.b > 0 AND {} FULL JOIN t z ON z.id = y.u",
        "t z JOIN t x ON x.id = z.u LEFT JOIN t y ON y.a = z.a AND {}"})
    for (const char* on :
         {"y.a = x.a AND y.id > x.id", "x.a >= y.a AND y.n = x.n", "y.b = x.b AND y.u < x.u",
          "y.r <> 0 AND y.r >= x.r", "y.a = x.a AND y.n > x.n", "y.a = x.a AND y.d > x.d",
          "y.a = x.a AND y.id <> x.id", "y.d < x.d", "y.a = x.a AND y.d < x.u", "y.id = x.u AND y.a < x.a",
          "y.a = x.a AND y.u > x.u AND y.id < x.id", "(y.a = x.a OR y.id = x.u) AND y.u > x.u",
          "y.b = x.b AND y.u - 1400 > x.u", "y.a IS NOT DISTINCT FROM x.a AND y.id > x.id"})
      for (const char* where : {"y.id IS NULL", "y.u IS NULL", "y.a IS NULL", "y.id IS NULL AND x.b > 1"}) {
        constexpr auto query = "SELECT x.id, y.u, y.r FROM {} WHERE {}";
        const std::string joined = fmt::format(fmt::runtime(from), on);
        expect_same(fmt::format(query, joined, where),
                    fmt::format(query, joined, fmt::format("CASE WHEN {} THEN TRUE END", where)));
      }
}

TEST_F(ShorterWays, ThroughFewValuesAnswerAnyAndAll) {
  const std::pair<const char*, const char*> operands[] = {
      {"a", "a"}, {"r", "a * -1"}, {"n", "n || ''"}, {"n || ''", "n"}, {"CAST('2020-09-15' AS DATE)", "d"}};
  for (const auto& [left, right] : operands)
    for (const char* op : {"=", "<>", "<", ">="})
      for (const char* quantifier : {"ANY", "ALL"})
        for (const int first : {40, 90}) {  // the second twenty have a NULL
          // Twice ten values are too few to be worth shortening.
          const auto compare = [&](int from, int count) {
            return fmt::format("({} {} {} (SELECT {} FROM t WHERE id >= {} LIMIT {}))", left, op, quantifier,
                               right, from, count);
          };
          expect_same(fmt::format("SELECT {} FROM t", compare(first, 20)),
                      fmt::format("SELECT {} {} {} FROM t", compare(first, 10),
                                  quantifier[1] == 'N' ? "OR" : "AND", compare(first + 10, 10)));
        }
}

}  // namespace
}  // namespace vorlane
