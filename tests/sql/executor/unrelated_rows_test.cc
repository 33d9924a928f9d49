#include <fmt/format.h>

#include <utility>

#include <gtest/gtest.h>

#include "core/builder.h"
#include "sql/connection/connection.h"
#include "support/failure.h"

namespace vorlane {
namespace {

// Of ten bills the last has neither album nor pieces, and the one before it no shares. Behind them lie rows
// for which nothing fails, and which no query finds.
void make_tables(Connection& connection, int unrelated) {
  const auto numbers = [](int count) {
    return fmt::format("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < {}) ",
                       count);
  };
  connection.execute("CREATE TABLE album (id INTEGER PRIMARY KEY)");
  connection.execute(
      "CREATE TABLE bill (id INTEGER PRIMARY KEY, album INTEGER, pieces INTEGER, shares INTEGER, shelf "
      "INTEGER)");
  connection.execute("CREATE INDEX by_album ON bill (album)");
  connection.execute("INSERT INTO album " + numbers(9) + "SELECT i FROM n");
  connection.execute("INSERT INTO bill " + numbers(40) +
                     "SELECT i, nullif(i % 10, 0), i % 10, (i + 1) % 10, i % 20 FROM n");
  if (unrelated == 0) return;
  connection.execute("INSERT INTO album " + numbers(unrelated) + "SELECT 1000 + i FROM n");
  connection.execute("INSERT INTO bill " + numbers(unrelated) +
                     "SELECT 1000 + i, 1000 + i, 4, 4, 1000 + i FROM n");
}

TEST(UnrelatedRows, DecideForNoQueryWhetherItFails) {
  constexpr std::pair<const char*, size_t> kQueries[] = {
      // An IN over few or many members.
      {"SELECT id FROM bill WHERE album IN (SELECT id FROM album) AND 100 / pieces > 1 AND id < 30", 27},
      {"SELECT id FROM bill WHERE (album IN (SELECT id FROM album) AND 100 / pieces > 1 OR id = 10) "
       "AND id < 30",
       28},
      {"SELECT id FROM bill WHERE album IN (SELECT id FROM album) AND (id > 3 AND 100 / pieces > 1 "
       "OR id = 2) AND id < 30",
       25},
      {"SELECT id FROM bill WHERE album IN (SELECT id FROM album) AND 100 / pieces > 1 AND id < 30 "
       "ORDER BY album LIMIT 20",
       20},
      {"SELECT id FROM bill b WHERE album IN (SELECT id FROM album) AND id < 30 "
       "AND 100 / pieces > 20 AND (SELECT 1 / (c.pieces - 9) FROM bill c WHERE c.id = b.id) <= 0",
       12},
      {"DELETE FROM bill WHERE album IN (SELECT id FROM album) AND 100 / pieces > 1 AND id = 30 "
       "RETURNING id",
       0},
      {"SELECT id FROM bill WHERE album IN (SELECT id FROM album) AND 100 / shares > 1 AND id < 30 "
       "AND EXISTS (SELECT 1 FROM album WHERE id < 0)",
       0},
      // The same in joins.
      {"SELECT b.id FROM bill b JOIN bill c ON c.id = b.id WHERE b.album IN (SELECT id FROM album) "
       "AND 100 / c.pieces > 1 AND b.id < 30",
       27},
      {"SELECT b.id FROM bill b JOIN bill c ON c.id = b.id AND 100 / c.pieces > 1 "
       "WHERE b.album IN (SELECT id FROM album) AND b.id < 30",
       27},
      {"SELECT b.id FROM bill b JOIN bill c ON c.id = b.id WHERE b.album IN (SELECT id FROM album) "
       "AND b.id < 30 AND EXISTS (SELECT 1 FROM bill d WHERE d.id = b.id AND 100 / d.pieces > 1)",
       27},
      // What is said of one side leaves out the rows for which something fails on the other one.
      {"SELECT b.id FROM bill b JOIN bill c ON c.shelf = b.shelf WHERE b.id < 30 "
       "AND (SELECT 100 / d.pieces FROM bill d WHERE d.id = b.id) > 1 "
       "AND (SELECT d.pieces FROM bill d WHERE d.id = c.id) > 0",
       54},
      {"SELECT b.id FROM bill b LEFT JOIN bill c ON c.shelf = b.shelf WHERE b.id < 30 "
       "AND 100 / COALESCE(c.pieces, 1) > 1 AND (SELECT d.pieces FROM bill d WHERE d.id = b.id) > 0",
       54},
      // Few values are an array, and more are a set.
      {"SELECT id FROM bill WHERE album = ANY (SELECT id FROM album) AND 100 / pieces > 1 "
       "AND id < 30",
       27},
      {"SELECT b.id FROM bill b LEFT JOIN bill c ON c.id = b.id AND 100 / c.pieces > 1 "
       "WHERE c.album = ANY (SELECT id FROM album) AND b.id < 30",
       27},
      // A subquery runs by itself, or over rows that are kept.
      {"SELECT (SELECT MAX(id) FROM bill b WHERE b.shelf = a.shelf AND 100 / (b.id - 7) <> 1) "
       "FROM bill a WHERE id < 1000",
       40},
      // An index finds what equals a value, or is NULL as that is.
      {"SELECT (SELECT COUNT(*) FROM bill b WHERE 100 / b.pieces > 1 "
       "AND (b.album = a.id * 1 OR b.album IS NULL AND a.id * 1 IS NULL)) FROM bill a WHERE id < 1000",
       40},
      // The first rows in the order of an index.
      {"SELECT id FROM bill WHERE 100 / shares > 1 ORDER BY album, id LIMIT 20", 20},
      // All rows are tried, or some more than LIMIT wants.
      {"SELECT id FROM (SELECT * FROM bill WHERE 100 / shares > 1) b WHERE pieces > 0 LIMIT 7", 7},
      {"SELECT id FROM bill b WHERE id < 30 "
       "AND EXISTS (SELECT 1 FROM bill c WHERE c.id = b.id AND 100 / c.shares > 1) ORDER BY album LIMIT 2",
       2},
      {"SELECT MIN(id) FROM bill b WHERE shares < 5 "
       "AND EXISTS (SELECT 1 FROM bill c WHERE c.id = b.id AND 100 / c.pieces > 1)",
       1},
      {"SELECT id, COUNT(*) FROM bill WHERE 100 / pieces > 1 GROUP BY id ORDER BY id LIMIT 2", 2},
      {"SELECT b.id FROM bill b JOIN bill c ON c.id = b.id "
       "WHERE (SELECT 100 / d.pieces FROM bill d WHERE d.id = b.id) > 1 ORDER BY b.id LIMIT 9",
       9},
      {"SELECT p.id FROM (SELECT id, shelf, COUNT(*) AS n FROM bill GROUP BY id, shelf) p "
       "JOIN bill b ON b.id = p.id WHERE (SELECT 100 / d.pieces FROM bill d WHERE d.id = p.id) > 1 "
       "ORDER BY p.id LIMIT 4",
       4},
      // What a join makes hears few keys, or none.
      {"SELECT b.id, d.r FROM bill b JOIN (SELECT id, 100 / pieces AS r FROM bill) d ON d.id = b.album "
       "WHERE b.shelf < 30",
       36},
  };
  for (const int unrelated : {0, 500, 5000}) {
    Connection connection(
        DatabaseBuilder{.passphrase = to_secret("pass"), .argon2_profile = Argon2Profile::Iot}
            .create_in_memory());
    make_tables(connection, unrelated);
    for (const auto& [query, rows] : kQueries) {
      size_t found = 0;
      EXPECT_EQ(failure_of([&] { found = connection.query_rows(query).size(); }), "") << query;
      EXPECT_EQ(found, rows) << query << " beside " << unrelated;
    }
  }
}

}  // namespace
}  // namespace vorlane
