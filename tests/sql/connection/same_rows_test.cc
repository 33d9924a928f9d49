#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "core/builder.h"
#include "sql/connection/connection.h"
#include "sql/value/value_text.h"

namespace vorlane {
namespace {

// Each reads items from {0}; what stands there, and whether a transaction is open, must not be seen in the
// rows.
constexpr const char* queries[] = {
    "SELECT * FROM {0} i",
    "SELECT id, n * 2 AS twice FROM {0} i WHERE tag = 'B' AND n > 3",
    "SELECT id FROM {0} i WHERE id IN (3, 1, 99) OR n IS NULL",
    "SELECT tag, count(*) AS c, sum(n) AS s FROM {0} i GROUP BY tag HAVING count(n) > 1",
    "SELECT DISTINCT tag FROM {0} i",
    "SELECT id FROM {0} i ORDER BY tag DESC, n, id LIMIT 7 OFFSET 2",
    "SELECT max(n) AS m, min(tag) AS t, avg(real) AS a FROM {0} i",
    "SELECT i.id, o.name FROM {0} i JOIN owner o ON o.id = i.owner",
    "SELECT i.id, o.name FROM owner o LEFT JOIN {0} i ON o.name = i.tag AND i.n > 2",
    "SELECT i.id, j.id AS other FROM {0} i, {0} j WHERE i.n = j.id AND j.tag = 'a'",
    "SELECT id FROM {0} i WHERE EXISTS (SELECT 1 FROM owner o WHERE o.id = i.owner AND o.name < i.tag)",
    "SELECT o.name, (SELECT count(*) FROM {0} i WHERE i.owner = o.id) AS c FROM owner o",
    "SELECT o.name FROM owner o WHERE o.id IN (SELECT owner FROM {0} i WHERE n > 4)",
    "SELECT o.id, l.id AS last FROM owner o, LATERAL (SELECT id FROM {0} i WHERE i.owner = o.id ORDER BY n "
    "DESC, "
    "id LIMIT 1) l",
    "SELECT id, row_number() OVER (PARTITION BY tag ORDER BY n, id) AS r FROM {0} i",
    "SELECT tag FROM {0} i UNION SELECT name FROM owner",
    "SELECT d.t, d.c FROM (SELECT tag AS t, count(*) AS c FROM {0} i GROUP BY tag) d WHERE d.c > 3",
};

// The columns and the rows; these in an order of their own, as an index may have given them in another.
std::string outcome(Connection& connection, const std::string& sql) {
  try {
    const QueryResult result = connection.query(sql);
    std::vector<std::string> rows;
    for (const Row& row : result.rows.to_rows()) {
      std::string& text = rows.emplace_back("\n");
      for (const Value& value : row) text += value_to_display(value) + "|";
    }
    std::ranges::sort(rows);
    return fmt::format("{}{}", fmt::join(result.columns, "|"), fmt::join(rows, ""));
  } catch (const std::exception& error) {
    return error.what();
  }
}

TEST(SameRows, StandInTablesViewsAndQueriesInAndOutOfTransactions) {
  Connection connection(DatabaseBuilder{.passphrase = to_secret("pass"), .argon2_profile = Argon2Profile::Iot}
                            .create_in_memory());
  connection.execute("CREATE TABLE owner (id INTEGER PRIMARY KEY, name TEXT)");
  connection.execute("INSERT INTO owner VALUES (1, 'a'), (2, 'B'), (3, 'c'), (4, NULL)");
  connection.execute(
      "CREATE TABLE item (id INTEGER PRIMARY KEY, n INTEGER, real REAL, tag TEXT COLLATE NOCASE, owner "
      "INTEGER)");
  connection.execute("CREATE INDEX item_n ON item (n)");
  connection.execute("CREATE INDEX item_owner ON item (owner)");
  for (int i = 1; i <= 40; ++i)
    connection.execute(fmt::format(
        "INSERT INTO item VALUES ({0}, nullif({0} * 7 % 11, 0), {0} / 8.0, substr('aAbBc', {0} % 5 + 1, 1), "
        "nullif({0} % 5, 0))",
        i));
  connection.execute("CREATE VIEW item_view AS SELECT * FROM item");
  connection.execute("CREATE VIEW sorted_view AS SELECT * FROM item ORDER BY id LIMIT 1000");

  for (const char* query : queries) {
    const std::string expected = outcome(connection, fmt::format(fmt::runtime(query), "item"));
    EXPECT_GT(std::ranges::count(expected, '\n'), 0) << query << "\n" << expected;
    const std::string others[] = {
        fmt::format(fmt::runtime(query), "item"),
        fmt::format(fmt::runtime(query), "item_view"),
        fmt::format(fmt::runtime(query), "sorted_view"),
        "WITH item AS (SELECT * FROM item) " + fmt::format(fmt::runtime(query), "item"),
    };
    for (const char* begin : {"", "BEGIN"}) {
      if (*begin) connection.execute(begin);
      for (const std::string& sql : others)
        EXPECT_EQ(outcome(connection, sql), expected) << begin << " " << sql;
      if (*begin) connection.execute("COMMIT");
    }
  }
}

}  // namespace
}  // namespace vorlane
