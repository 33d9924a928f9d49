#include <gtest/gtest.h>

#include "core/builder.h"
#include "sql/connection/connection.h"
#include "sql/value/value_text.h"
#include "txn/visit_scope.h"

namespace vorlane {
namespace {

TEST(Queries, ReadNoMoreThanTheyNeed) {
  Connection connection(DatabaseBuilder{.passphrase = to_secret("pass"), .argon2_profile = Argon2Profile::Iot}
                            .create_in_memory());
  const std::string numbers =
      "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 2000) ";
  connection.execute("BEGIN");
  connection.execute("CREATE TABLE nodes (id INTEGER PRIMARY KEY, region INTEGER, body TEXT)");
  connection.execute("CREATE INDEX by_region ON nodes (region)");
  connection.execute("CREATE INDEX by_word ON nodes USING fts (body) WITH (config = 'simple')");
  connection.execute("INSERT INTO nodes " + numbers + "SELECT i, i % 2, 'the w' || i FROM n");
  connection.execute("CREATE TABLE edges (src INTEGER, dst INTEGER, PRIMARY KEY (src, dst))");
  connection.execute("CREATE INDEX by_dst ON edges (dst)");
  connection.execute("INSERT INTO edges " + numbers + "SELECT i / 4, i FROM n");
  std::string long_text;
  for (int word = 0; word < 17'000; ++word) long_text += "x ";
  connection.execute("INSERT INTO nodes VALUES (0, 5, $1)", std::vector{Value::text(long_text + "w7")});

  connection.execute("CREATE TABLE tags (id INTEGER PRIMARY KEY, tag TEXT UNIQUE)");
  connection.execute("INSERT INTO tags VALUES (1, 'a'), (2, $1)",
                     std::vector{Value::text(std::string("a\0b", 3))});

  connection.execute(
      "CREATE VIEW pairs AS SELECT e.src, e.dst, n.region FROM edges e JOIN nodes n ON n.id = e.dst");

  connection.execute("ALTER TABLE nodes ADD COLUMN gone BOOLEAN DEFAULT FALSE");
  connection.execute("CREATE VIEW present AS SELECT id, body FROM nodes WHERE NOT gone");
  connection.execute("CREATE VIEW words (number, word) AS SELECT id, body FROM nodes WHERE NOT gone");
  connection.execute(
      "CREATE VIEW linked AS SELECT id, region FROM nodes n WHERE EXISTS (SELECT 1 FROM edges WHERE dst = "
      "n.id)");
  connection.execute(
      "CREATE VIEW sums AS SELECT e.src AS src, e.dst + n.region AS sum, n.region AS region, n.gone AS gone "
      "FROM edges e JOIN nodes n ON n.id = e.dst");

  connection.execute("ALTER TABLE nodes ADD COLUMN done BOOLEAN DEFAULT TRUE");
  connection.execute("CREATE VIEW ready AS SELECT id, body FROM nodes WHERE done");
  connection.execute(
      "CREATE VIEW ready_sums AS SELECT e.src AS src, e.dst + n.id AS sum, n.region AS region "
      "FROM edges e JOIN nodes n ON n.id = e.dst WHERE n.done");

  connection.execute("CREATE TABLE changes (id INTEGER PRIMARY KEY)");
  connection.execute("CREATE TABLE found (dst INTEGER PRIMARY KEY)");
  connection.execute(
      "CREATE TRIGGER find AFTER INSERT ON changes BEGIN "
      "INSERT INTO found SELECT dst FROM edges WHERE src = NEW.id + 1; "
      "INSERT INTO found SELECT e.dst FROM edges e JOIN nodes n ON n.id = e.dst WHERE e.src = NEW.id; END");

  connection.execute("CREATE TABLE notes (id INTEGER PRIMARY KEY, author INTEGER, kind INTEGER)");
  connection.execute("CREATE INDEX by_author ON notes (author, kind)");
  connection.execute("CREATE INDEX by_kind ON notes (kind)");
  connection.execute("CREATE INDEX by_kind_and_author ON notes (kind, author)");
  connection.execute("INSERT INTO notes " + numbers +
                     "SELECT i, CASE WHEN i <= 100 THEN 7 ELSE i % 2 END, i % 7 FROM n");
  connection.execute(
      "CREATE VIEW unwritten AS SELECT id FROM nodes WHERE id NOT IN (SELECT author FROM notes)");

  connection.execute("CREATE TABLE days (day DATE PRIMARY KEY)");
  connection.execute("INSERT INTO days " + numbers + "SELECT DATE '1969-12-30' + i FROM n");

  connection.execute("CREATE TABLE letters (id INTEGER PRIMARY KEY, node INTEGER, kind INTEGER, body TEXT)");
  connection.execute("CREATE INDEX by_node ON letters (node)");
  connection.execute("INSERT INTO letters " + numbers + "SELECT i, 2000 - i / 2, i % 3, $1 || i % 100 FROM n",
                     std::vector{Value::text(std::string(3000, 'x'))});
  connection.execute("CREATE INDEX of_kind_1 ON letters (node) WHERE kind = 1");

  connection.execute("CREATE TABLE marks (id INTEGER PRIMARY KEY, node INTEGER, day INTEGER)");
  connection.execute("CREATE INDEX by_marked ON marks (node)");
  connection.execute("CREATE INDEX early ON marks (node) WHERE day < 300");
  connection.execute(
      "INSERT INTO marks SELECT a.id * 20 + b.id, (a.id * 7 + b.id * 131) % 2000, a.id % 1000 FROM notes a, "
      "notes b "
      "WHERE b.id <= 20");
  connection.execute(
      "CREATE VIEW marked AS SELECT id, region, (SELECT COUNT(*) FROM marks m WHERE m.node = nodes.id) AS "
      "marks "
      "FROM nodes WHERE body <> ''");

  connection.execute(
      "CREATE TABLE orders (id INTEGER PRIMARY KEY, kind INTEGER, title TEXT, due DATE, data JSONB)");
  connection.execute("INSERT INTO orders " + numbers +
                     "SELECT i, i % 10, 'T' || i, CASE WHEN i % 50 = 0 THEN DATE '2024-01-01' - i END, "
                     "JSONB_BUILD_OBJECT('id', 'p' || i, 'n', i % 9) FROM n");
  connection.execute("CREATE INDEX by_data ON orders (data ->> 'id')");
  connection.execute("CREATE INDEX by_lower ON orders (kind, LOWER(title))");
  connection.execute("CREATE INDEX by_title ON orders (title COLLATE NOCASE)");
  connection.execute("CREATE INDEX by_due ON orders (due)");
  connection.execute("CREATE INDEX sevens ON orders (title) WHERE kind = 7 AND due IS NOT NULL");
  connection.execute("CREATE INDEX threes ON orders (data ->> 'n') WHERE kind = 3");
  connection.execute("CREATE VIEW papers AS SELECT id, kind, title, due, data FROM orders");

  connection.execute(
      "CREATE TABLE mails (id INTEGER PRIMARY KEY, folder INTEGER, sent INTEGER, seen BOOLEAN, body TEXT)");
  connection.execute("CREATE INDEX by_folder ON mails (folder, sent)");
  connection.execute("CREATE INDEX unseen ON mails (folder, sent) WHERE NOT seen");
  connection.execute("INSERT INTO mails " + numbers + "SELECT i, i % 3, i * 7 % 2000, i % 500 > 2, $1 FROM n",
                     std::vector{Value::text(std::string(1000, 'x'))});

  connection.execute(
      "CREATE TABLE items (client INTEGER, id INTEGER, kind INTEGER, day INTEGER, PRIMARY KEY (client, id))");
  connection.execute("CREATE INDEX by_client ON items (client, day)");
  connection.execute("CREATE INDEX of_kind ON items (kind)");
  connection.execute("CREATE INDEX by_day ON items (day)");
  connection.execute("INSERT INTO items " + numbers + "SELECT i / 1001, i, i % 3, i * 7 % 2000 FROM n");

  connection.execute(
      "CREATE TABLE prices (node INTEGER, since INTEGER, cents INTEGER, PRIMARY KEY (node, since))");
  connection.execute("CREATE INDEX of_node ON prices (node)");
  connection.execute("INSERT INTO prices " + numbers + "SELECT i / 10, i, i % 90 FROM n");

  const struct {
    const char *sql, *result;
    uint64_t most_entries;
  } cases[] = {
      {"SELECT dst FROM edges WHERE src >= 100 ORDER BY src, dst LIMIT 2 OFFSET 3", "403 404", 5},
      {"SELECT dst FROM edges WHERE src = 100 ORDER BY dst DESC LIMIT 2", "403 402", 2},
      {"SELECT dst FROM edges WHERE src < 100 ORDER BY src DESC LIMIT 2", "396 397", 5},
      {"SELECT e.src FROM nodes n JOIN edges e ON e.dst = n.id WHERE n.region = 0 AND e.dst = 8", "2", 110},
      {"SELECT count(*) FROM edges", "2000", 0},
      {"SELECT max(id) - min(id) + max(region) FROM nodes", "2005", 3},
      {"SELECT id FROM nodes WHERE id = 5 OR id = 1500", "5 1500", 4},
      {"SELECT id FROM nodes WHERE region = 5 AND id < 1900 ORDER BY id DESC LIMIT 2", "0", 2},
      {"SELECT id FROM nodes WHERE region = 1 AND id > 1996 AND body <> ''", "1997 1999", 4},
      {"SELECT src FROM edges ORDER BY dst DESC LIMIT 2", "500 499", 6},
      {"SELECT id FROM notes WHERE author = 1 ORDER BY id DESC LIMIT 2", "1999 1997", 300},
      // The last ones of that author are far from the end.
      {"SELECT id FROM notes WHERE author = 7 AND id > 0 ORDER BY id DESC LIMIT 2", "100 99", 250},
      {"SELECT id FROM notes WHERE kind < 3 OR (kind = 3 AND id < 500) ORDER BY kind DESC, id DESC LIMIT 2",
       "493 486", 3},
      {"SELECT n.id FROM nodes n JOIN edges e ON e.dst = n.id WHERE n.region = 1 ORDER BY n.id DESC LIMIT 2",
       "1999 1997", 40},
      {"SELECT body FROM (SELECT * FROM nodes) n WHERE id = 5", "the w5", 1},
      {"WITH next AS (SELECT dst + 1 AS d FROM edges) SELECT d FROM next LIMIT 1", "2", 300},
      {"SELECT dst FROM pairs WHERE src = 100", "400 401 402 403", 9},
      {"SELECT dst FROM pairs ORDER BY src, dst LIMIT 2", "1 2", 300},
      {"SELECT p.dst FROM tags t JOIN pairs p ON p.src = t.id WHERE t.id = 2", "8 9 10 11", 10},
      {"SELECT id FROM (SELECT id FROM nodes UNION ALL SELECT dst FROM edges) q WHERE id = 5", "5 5", 3},
      // What a side writes for all of its rows tells whether any is wanted, and sorts none of them.
      {"SELECT id FROM (SELECT 'node' AS kind, id FROM nodes UNION ALL SELECT 'tag', id FROM tags) q "
       "WHERE kind = 'tag'",
       "1 2", 2},
      {"SELECT id FROM (SELECT 'node' AS kind, id FROM nodes UNION ALL SELECT 'edge', src FROM edges) q "
       "ORDER BY id DESC, kind LIMIT 2",
       "2000 1999", 10},
      {"SELECT n FROM (SELECT src, count(*) AS n FROM edges GROUP BY src) q WHERE src = 7", "4", 5},
      // What follows from the key of a group is good for finding it.
      {"SELECT n FROM (SELECT n.region AS region, count(e.dst) AS n FROM nodes n LEFT JOIN edges e "
       "ON e.src = n.id GROUP BY n.id) q WHERE region = 5",
       "3", 10},
      {"SELECT n FROM (SELECT t.tag AS tag, count(*) AS n FROM edges e LEFT JOIN tags t ON t.id = e.src "
       "GROUP BY e.src) q WHERE tag = 'a'",
       "4", 10},
      {"SELECT e.dst FROM (SELECT id, body, count(*) FROM nodes GROUP BY id) q JOIN edges e ON e.src = q.id "
       "WHERE q.body LIKE '%w50'",
       "200 201 202 203", 2100},
      {"SELECT n FROM pairs p JOIN (SELECT src, count(*) AS n FROM edges GROUP BY src) c ON c.src = p.src "
       "WHERE p.dst = 100",
       "4", 8},
      {"SELECT id, (SELECT src FROM edges WHERE dst = n.id) FROM nodes n ORDER BY id DESC LIMIT 2",
       "2000 1999", 6},
      {"SELECT id FROM nodes n WHERE EXISTS (SELECT 1 FROM edges WHERE dst = n.id) ORDER BY id LIMIT 2",
       "1 2", 2300},
      {"SELECT b.id FROM nodes a JOIN nodes b ON b.id = a.id + 1 WHERE a.id = 5", "6", 2},
      {"SELECT n.id FROM marks m JOIN nodes n ON n.id IS NOT DISTINCT FROM m.node WHERE m.id = 30", "1317",
       2},
      {"SELECT e.src FROM edges e LEFT JOIN nodes n ON n.id = e.dst WHERE n.id IN (7, 8)", "1 2", 8},
      // All are joined with the same row, whatever that has there.
      {"SELECT o.id FROM notes o JOIN nodes n ON n.id = o.author WHERE o.author = 1 ORDER BY n.body, o.id "
       "DESC "
       "LIMIT 2",
       "1999 1997", 300},
      {"SELECT l.dst FROM nodes n, LATERAL (SELECT dst FROM edges WHERE src = n.id LIMIT 1) l WHERE n.id = 5",
       "20", 2},
      // For the rows of the page, not for all.
      {"SELECT l.n FROM nodes n, LATERAL (SELECT count(*) AS n FROM edges WHERE src = n.id) l "
       "ORDER BY n.id LIMIT 2",
       "3 4", 60},
      {"SELECT l.dst FROM nodes n LEFT JOIN LATERAL (SELECT dst FROM edges WHERE src = n.id) l ON l.dst > 9 "
       "ORDER BY n.id, l.dst DESC LIMIT 3",
       "NULL NULL 11", 80},
      {"SELECT id FROM nodes ORDER BY region DESC LIMIT 3", "0 1 3", 9},
      {"SELECT n.id FROM nodes n JOIN edges e ON e.dst = n.id ORDER BY n.region DESC LIMIT 3", "1 3 5", 60},
      {"SELECT n.id FROM nodes n JOIN pairs p ON p.src = n.id LIMIT 3", "0 0 0", 120},
      {"SELECT count(*) FROM nodes n JOIN pairs p ON p.src = n.id WHERE n.id < 150", "599", 3000},
      {"SELECT p.dst FROM nodes n JOIN tags t ON t.id = n.id JOIN pairs p ON p.src = n.id WHERE t.tag = 'a'",
       "4 5 6 7", 15},
      {"SELECT dst FROM pairs p WHERE region < 2 AND NOT EXISTS (SELECT 1 FROM tags WHERE id = p.dst) "
       "ORDER BY src, dst LIMIT 2",
       "3 4", 40},
      {"SELECT p.dst FROM pairs p JOIN nodes n ON n.id = p.dst WHERE n.region = 0 ORDER BY p.src DESC LIMIT "
       "2",
       "2000 1996", 50},
      {"SELECT n.id AS id, length(n.body) AS size FROM nodes n JOIN edges e ON e.dst = n.id "
       "ORDER BY id DESC LIMIT 2",
       "2000 1999", 60},
      {"SELECT n.id FROM nodes n JOIN edges e ON e.dst = n.id WHERE NOT n.gone ORDER BY n.id DESC LIMIT 2",
       "2000 1999", 60},
      // One of these three authors has written half of all notes.
      {"SELECT n.id FROM edges e JOIN notes n ON n.author = e.dst WHERE e.src = 0 ORDER BY n.id DESC LIMIT 2",
       "1999 1997", 30},
      // Somebody has less than a page, and only the second table from there says who: keys lead to his rows,
      // whatever else is said of those between.
      {"SELECT m.id FROM marks m JOIN edges e ON e.dst = m.node JOIN tags t ON t.id = e.src "
       "WHERE t.tag = 'a' AND e.dst > 6 ORDER BY m.id LIMIT 30",
       "135 2748 5361 5476 8089 10702 10817 13430 16043 16158 18771 21384 21499 24112 26725 26840 29453 "
       "32066 "
       "34794 37407",
       30},
      // The keys are too many to look for them alone, but one row in twenty has one.
      {"SELECT m.id FROM marks m JOIN notes n ON n.id = m.node WHERE n.author < 7 AND n.id % 20 = 7 "
       "ORDER BY m.id LIMIT 10",
       "40 43 66 89 112 158 161 184 207 230", 300},
      // An index on one column leads there, but the other one says more.
      {"SELECT a.id FROM nodes a JOIN nodes b ON b.region = a.region AND b.body = a.body WHERE b.id = 1008 "
       "ORDER BY a.id LIMIT 1",
       "1008", 1100},
      // Each part of the OR has an index.
      {"SELECT n.id FROM edges e JOIN nodes n ON n.id = e.dst WHERE e.src = 77 OR e.dst = 77",
       "77 308 309 310 311", 10},
      // One of two tables has all that the OR asks, since the rest is equal or a constant.
      {"SELECT n.id FROM edges e JOIN nodes n ON n.id = e.dst WHERE e.dst < 3 OR n.id = 5", "1 2 5", 10},
      {"SELECT count(*) FROM notes o JOIN edges e ON e.src = o.kind JOIN marks m ON m.node BETWEEN e.src AND "
       "o.kind WHERE o.kind = 5",
       "22880", 2'400},
      // COALESCE never fails, and is true for rows without a partner.
      {"SELECT n.id FROM nodes n LEFT JOIN tags t ON t.id = n.id WHERE coalesce(t.tag, '') = '' "
       "ORDER BY n.id DESC LIMIT 2",
       "2000 1999", 60},
      {"SELECT dst FROM pairs WHERE coalesce(region, 0) ORDER BY src DESC, dst DESC LIMIT 2", "1999 1997",
       60},
      {"SELECT n.id FROM nodes n LEFT JOIN tags t ON t.id = n.id WHERE coalesce(t.tag = 'a', FALSE)", "1", 5},
      {"SELECT p.id FROM present p JOIN edges e ON e.dst = p.id ORDER BY p.id DESC LIMIT 2", "2000 1999", 60},
      {"SELECT id FROM present p WHERE EXISTS (SELECT 1 FROM edges WHERE dst = p.id) ORDER BY id DESC LIMIT "
       "2",
       "2000 1999", 60},
      {"SELECT count(upper(n.body)) FROM nodes n JOIN edges e ON e.src = n.id GROUP BY n.id ORDER BY n.id "
       "LIMIT 2",
       "3 4", 60},
      {"SELECT sum(src) FROM edges GROUP BY dst ORDER BY dst DESC LIMIT 2", "500 499", 40},
      {"SELECT src FROM edges GROUP BY src HAVING count(*) > 3 LIMIT 2", "1 2", 100},
      {"SELECT DISTINCT src, 1 FROM edges e WHERE EXISTS (SELECT 1 FROM nodes WHERE id = e.dst) "
       "ORDER BY src DESC LIMIT 2",
       "500 499", 100},
      {"SELECT count(*) FROM pairs GROUP BY src ORDER BY src DESC LIMIT 2", "1 4", 100},
      {"SELECT * FROM (SELECT dst, count(*) FROM edges GROUP BY dst) q ORDER BY dst DESC LIMIT 2",
       "2000 1999", 100},
      {"SELECT max(e.dst) FROM nodes n JOIN edges e ON e.dst = n.id", "2000", 20},
      {"SELECT coalesce(min(dst), 0) + 1 FROM pairs WHERE dst > 77", "79", 20},
      {"SELECT max(id) FROM nodes n WHERE EXISTS (SELECT 1 FROM edges WHERE dst = n.id + 2)", "1998", 20},
      {"SELECT max(src) FROM (SELECT src, count(*) AS n FROM edges e JOIN nodes x ON x.id = e.dst GROUP BY "
       "src) q "
       "WHERE n > 1",
       "499", 100},
      {"SELECT (SELECT min(dst) FROM pairs) - (SELECT max(dst) FROM pairs)", "-1999", 40},
      {"SELECT count(*) FROM nodes n JOIN pairs p ON p.src = n.id WHERE n.body = 'the w77'", "4", 2100},
      // A view that computes what the block reads is no join of tables for it, but hears what it wants.
      {"SELECT s.sum FROM nodes n JOIN sums s ON s.src = n.id WHERE n.body = 'the w77'", "308 310 310 312",
       2100},
      {"SELECT sum FROM sums WHERE region % 2 = 0 AND NOT gone ORDER BY src DESC LIMIT 2", "2000 1996", 60},
      // What nobody reads of a derived table is not computed, and hides no key or count of its table.
      {"SELECT count(*) FROM (SELECT id, upper(body) AS name, (SELECT max(dst) FROM edges) FROM nodes) q",
       "2001", 1},
      {"SELECT q.id FROM tags t JOIN (SELECT id, upper(body) AS name FROM nodes) q ON q.id = t.id", "1 2",
       10},
      {"SELECT count(*) FROM nodes n WHERE (SELECT count(*) FROM nodes x, (SELECT id, upper(body) AS name "
       "FROM nodes) q WHERE x.id = n.id AND q.id = n.region) > 0",
       "2001", 7000},
      // The tables of a view are joined with those of the block: keys lead from any of them to the others.
      {"SELECT p.dst FROM tags t JOIN edges e ON e.src = t.id JOIN pairs p ON p.src = e.dst WHERE t.tag = "
       "'a'",
       "16 17 18 19 20 21 22 23 24 25 26 27 28 29 30 31", 50},
      // One of two tags has no half of the edges.
      {"SELECT n.id FROM edges e JOIN tags t ON t.id = e.src JOIN nodes n ON n.id = e.dst WHERE t.tag = 'a'",
       "4 5 6 7", 15},
      {"SELECT * FROM pairs p JOIN pairs q ON q.src = p.dst JOIN nodes n ON n.id = q.dst ORDER BY p.src "
       "LIMIT 2",
       "0 0", 60},
      {"SELECT number FROM words w WHERE EXISTS (SELECT 1 FROM edges WHERE dst = w.number) AND word <> '' "
       "ORDER BY number DESC LIMIT 2",
       "2000 1999", 60},
      {"SELECT id FROM ready r WHERE EXISTS (SELECT 1 FROM edges WHERE dst = r.id) ORDER BY id DESC LIMIT 2",
       "2000 1999", 60},
      {"SELECT sum FROM ready_sums WHERE region >= 0 ORDER BY region LIMIT 2", "4 8", 5300},
      {"SELECT id FROM notes WHERE author >= 0 ORDER BY kind DESC, id DESC LIMIT 2", "1994 1987", 5},
      // The index goes on with another column, but the first rows of a folder lie at the beginning of the
      // table.
      {"SELECT id FROM mails WHERE id % 2 = 0 ORDER BY folder DESC LIMIT 3", "2 8 14", 40},
      {"SELECT id FROM notes ORDER BY author DESC LIMIT 4 OFFSET 98", "99 100 101 103", 300},
      {"SELECT dst FROM pairs WHERE region % 2 = 0 ORDER BY src DESC, dst DESC LIMIT 2", "2000 1998", 60},
      {"SELECT dst FROM edges WHERE src < 100 OR (src = 100 AND dst < 402) ORDER BY src DESC, dst DESC LIMIT "
       "3",
       "401 400 399", 8},
      {"SELECT dst FROM pairs WHERE 1 = 0 UNION ALL SELECT n.id FROM nodes n JOIN edges e ON 1 = 0", "", 0},
      {"SELECT dst FROM (SELECT src, dst, row_number() OVER (PARTITION BY src ORDER BY dst DESC) AS place "
       "FROM edges) q WHERE src = 7 AND place = 1",
       "31", 5},
      {"SELECT 7 IN (SELECT id FROM nodes)", "TRUE", 2},
      {"SELECT 9 NOT IN (SELECT region FROM nodes)", "TRUE", 2},
      {"SELECT id FROM nodes WHERE id < 3 AND id NOT IN (SELECT dst FROM edges)", "0", 8},
      {"SELECT id FROM nodes WHERE id IN (5, 77) AND id IN (SELECT kind FROM notes)", "5", 8},
      {"SELECT id FROM nodes WHERE id < 3 AND id IN (SELECT number FROM words WHERE number > 1)", "2", 8},
      // The shorter list leads to the rows, wherever it stands.
      {"SELECT sum((SELECT count(*) FROM notes WHERE id IN (SELECT dst FROM edges) AND id IN (n.id, "
       "n.region))) FROM nodes n",
       "3000", 4010},
      {"SELECT id FROM nodes WHERE id < 3 AND id IN (SELECT id FROM linked WHERE id > 1)", "2", 12},
      // No key leads from a text to numbers, so they are read once for all rows.
      {"SELECT id FROM nodes WHERE id IN (3, 4, 5) AND body NOT IN (SELECT dst FROM edges)", "3 4 5", 2010},
      {"SELECT n.id FROM nodes n JOIN tags t ON t.id = n.region WHERE EXISTS (SELECT 1 FROM edges e "
       "WHERE e.dst = t.id + 5000)",
       "", 4},
      {"SELECT day FROM days WHERE day = '1969-12-31'", "1969-12-31", 1},
      {"SELECT day FROM days WHERE day < TIMESTAMP '1970-01-01 12:00'", "1969-12-31 1970-01-01", 3},
      {"SELECT n.id FROM (SELECT * FROM nodes) n JOIN tags ON n.id = tags.id", "1 2", 4},
      {"SELECT id FROM nodes WHERE body = NULL OR region = 5", "0", 3},
      {"INSERT INTO changes VALUES (100), (200) RETURNING id", "100 200", 60},
      // Once for each value. NULL is no 0.
      {"SELECT (SELECT count(*) FROM nodes WHERE coalesce(v, 3) >= id) "
       "FROM (SELECT 0 AS v UNION ALL SELECT NULL UNION ALL SELECT NULL UNION ALL SELECT NULL) q",
       "1 4 4 4", 4010},
      // Nor is 0.0 the same as -0.0, though they are equal.
      {"SELECT (SELECT count(*) FROM nodes WHERE v * 1 >= id) "
       "FROM (SELECT 0.0 AS v UNION ALL SELECT -0.0 UNION ALL SELECT -0.0 UNION ALL SELECT -0.0) q",
       "1 1 1 1", 4010},
      // Keys lead each run to its row, and there are few runs.
      {"SELECT sum((SELECT region FROM pairs p WHERE p.dst = n.id)) FROM nodes n WHERE id <= 20", "10", 100},
      // After a few runs the table is hashed: by what one side makes of its columns, and because of what the
      // runs cost where a key leads each to half of the table.
      {"SELECT count(*) FROM edges a WHERE NOT EXISTS (SELECT 1 FROM edges b WHERE b.dst = a.dst + 3)", "3",
       25'000},
      {"SELECT sum((SELECT count(*) FROM nodes b WHERE b.body = a.body AND b.id <= a.id)) FROM nodes a "
       "WHERE id > 1900",
       "100", 25'000},
      // Where the runs differ only in what must be equal, all are made as one: over joins, and over groups.
      {"SELECT count(*) FROM nodes a WHERE EXISTS (SELECT 1 FROM edges e JOIN notes n ON n.id = e.dst "
       "WHERE e.src = a.id AND n.author = 7)",
       "26", 3500},
      {"SELECT count(*) FROM nodes a WHERE (SELECT count(*) FROM edges e JOIN notes n ON n.id = e.dst "
       "WHERE e.src = a.id AND n.author = 7) > 3",
       "24", 3500},
      {"SELECT sum((SELECT n.id % 1000 AS c1 FROM notes n JOIN edges e ON e.dst = n.id "
       "WHERE n.kind = a.id % 9 ORDER BY c1 DESC, e.src LIMIT 1 OFFSET 1)) FROM nodes a",
       "1549437", 15'000},
      {"SELECT count(*) FROM nodes a WHERE id < 400 AND EXISTS (SELECT 1 FROM (SELECT region AS r, count(*) "
       "FROM nodes GROUP BY region) g WHERE g.r + 0 = a.id)",
       "3", 9000},
      // Groups are made once, whatever else a run asks for.
      {"SELECT count(*) FROM nodes a WHERE EXISTS (SELECT 1 FROM (SELECT region FROM nodes GROUP BY "
       "region) g WHERE EXISTS (SELECT 1 FROM edges WHERE src = a.id AND dst % 5 = g.region))",
       "501", 15'000},
      {"SELECT sum((SELECT count(*) FROM (SELECT region FROM nodes GROUP BY region) g JOIN edges e "
       "ON e.dst % 5 = g.region WHERE e.src = a.id AND e.dst > a.id + g.region)) FROM nodes a",
       "799", 13'000},
      // Where they ask another subquery about their rows, these are joined first.
      {"SELECT count(*) FROM nodes a WHERE EXISTS (SELECT 1 FROM notes n WHERE n.id < 20 AND EXISTS "
       "(SELECT 1 FROM edges e WHERE e.src = a.id AND e.dst BETWEEN n.id * 100 AND n.id * 100 + 9))",
       "57", 8000},
      // Who asks for one row has no others sorted.
      {"SELECT count(*) FROM notes a WHERE NOT EXISTS (SELECT 1 FROM notes b WHERE b.kind = a.kind "
       "AND (b.author > a.author OR b.author = a.author AND b.id > a.id))",
       "7", 8500},
      // Each side of an OR has answers for all runs.
      {"SELECT count(*) FROM notes a WHERE NOT EXISTS (SELECT 1 FROM notes b WHERE b.author = a.author "
       "AND (b.id > a.id OR b.id = a.id AND b.kind > a.kind))",
       "3", 8500},
      {"SELECT count(*) FROM edges e WHERE EXISTS (SELECT 1 FROM marks m JOIN notes n ON n.id = m.id "
       "WHERE m.node IN (e.src, e.dst) AND n.author = 7)",
       "172", 3'500},
      // To count rows, their order in an index does not matter.
      {"SELECT sum((SELECT count(*) FROM notes b WHERE b.kind = a.kind AND b.author <= a.author "
       "AND b.id <> a.id)) FROM notes a",
       "413360", 9000},
      // With what a view compares its rows is read once, and not by each run.
      {"SELECT count(*) FROM mails a WHERE EXISTS (SELECT 1 FROM present b JOIN unwritten c ON c.id = a.sent "
       "WHERE b.id = a.id)",
       "1997", 20'000},
      // Most runs find nothing by the row around them alone, which tells nothing of the others.
      {"SELECT count(*) FROM notes a WHERE (SELECT count(*) FROM mails m WHERE m.sent = a.id AND a.kind = 3) "
       "> 0",
       "286", 70'000},
      // The answers by case do not serve a run that ignores it, and none reads the table for itself.
      {"SELECT sum((SELECT count(*) FROM nodes b WHERE a.word = b.body)) FROM (SELECT body COLLATE NOCASE AS "
       "word FROM nodes WHERE id BETWEEN 1 AND 900) a",
       "900", 30'000},
      // Though few rows pass, the first ones are soon found.
      {"SELECT id FROM nodes n WHERE EXISTS (SELECT 1 FROM notes WHERE id = n.id AND kind = 3) AND id > 0 "
       "ORDER BY region DESC, id LIMIT 2",
       "3 17", 1500},
      // To read a letter takes so long that it is no matter whether it must be looked up.
      {"SELECT node FROM letters WHERE body LIKE '%7' ORDER BY node DESC LIMIT 2 OFFSET 40", "1797 1792",
       600},
      {"SELECT node FROM letters WHERE body LIKE '%7' GROUP BY node ORDER BY node DESC LIMIT 2", "1997 1992",
       150},
      {"SELECT l.id FROM letters l JOIN nodes n ON n.id = l.node WHERE l.body > 'x' ORDER BY l.id LIMIT 2 "
       "OFFSET 60",
       "61 62", 800},
      // A subquery runs for few more rows than the page shows.
      {"SELECT id FROM nodes n WHERE EXISTS (SELECT 1 FROM edges e JOIN notes o ON o.id = e.dst "
       "WHERE e.src = n.id) ORDER BY id LIMIT 5",
       "0 1 2 3 4", 60},
      {"SELECT id FROM nodes WHERE id < 1900 AND id IN (SELECT dst FROM edges) ORDER BY id DESC LIMIT 2",
       "1899 1898", 20},
      // A later page counts the rows that OFFSET leaves out, and takes some to be there where it left none.
      {"SELECT id FROM nodes n WHERE (SELECT kind FROM notes WHERE id = n.id) < 5 ORDER BY id LIMIT 5 OFFSET "
       "20",
       "29 30 31 32 35", 100},
      {"SELECT id FROM nodes n WHERE (SELECT kind FROM notes WHERE id = n.id) < 3 ORDER BY id LIMIT 2 OFFSET "
       "40",
       "93 98", 2600},
      // When the first rows are not enough, one set serves all.
      {"SELECT id FROM nodes WHERE id BETWEEN 1 AND 1900 AND id NOT IN (SELECT dst FROM edges) ORDER BY id "
       "DESC "
       "LIMIT 2",
       "", 4000},
      {"SELECT n.id FROM nodes n JOIN tags t ON t.id = n.region WHERE n.id BETWEEN 8 AND 1900 AND n.id IN "
       "(SELECT author FROM notes) ORDER BY n.id DESC LIMIT 2",
       "", 2100},
      // A short index knows the members, but all rows would be read for a set of them, or of the answers.
      {"SELECT id FROM nodes WHERE id > 1980 AND id IN (SELECT node FROM letters WHERE kind = 1)",
       "1982 1983 1985 1986 1988 1989 1991 1992 1994 1995 1997 1998 2000", 65},
      {"SELECT count(*) FROM nodes n WHERE id > 1700 AND EXISTS (SELECT 1 FROM marks WHERE node = n.id AND "
       "day < "
       "300)",
       "299", 650},
      // What may fail before any row is read tells no rows apart, so the first one ends the run.
      {"SELECT count(*) FROM nodes n WHERE id > 1900 AND EXISTS (SELECT 1 FROM marks WHERE node BETWEEN n.id "
       "- 100 AND n.id + 100 AND day <> n.id)",
       "100", 350},
      // Few rows of a join look into a table that has many.
      {"SELECT e.dst FROM edges e JOIN nodes n ON n.id = e.dst WHERE e.src = 100 AND n.id IN (SELECT id FROM "
       "notes)",
       "400 401 402 403", 20},
      {"SELECT dst FROM pairs p WHERE src = 100 AND p.dst IN (SELECT id FROM notes)", "400 401 402 403", 20},
      {"SELECT dst FROM pairs p WHERE dst = 400 AND p.dst IN (SELECT id FROM linked)", "400", 20},
      // Whether any are counted is told by the first one.
      {"SELECT count(*) FROM nodes n WHERE (SELECT COUNT(*) FROM notes o JOIN nodes k ON k.id = o.kind "
       "WHERE o.id > n.id) > 0",
       "2000", 13000},
      // Only the rows that pass look for partners.
      {"SELECT COUNT(m.id) FROM notes o LEFT JOIN marks m ON m.node = o.id WHERE o.author = 7 "
       "AND (SELECT count(*) FROM tags WHERE id = o.id) > 0",
       "40", 200},
      // The key of the other text begins with that of this one.
      {"SELECT tag FROM tags WHERE tag = 'a'", "a", 2},
      // The long text has the word too, behind the last position of a document.
      {"SELECT id FROM nodes WHERE to_tsvector('simple', body) @@ to_tsquery('simple', 'w7')", "0 7", 3},
      // Wherever a comparison would lead to few rows, an indexed search does.
      {"SELECT e.src FROM edges e JOIN nodes n ON n.id = e.dst "
       "WHERE to_tsvector('simple', n.body) @@ to_tsquery('simple', 'w8')",
       "2", 10},
      {"SELECT e.src FROM nodes n LEFT JOIN edges e ON e.dst = n.id "
       "WHERE to_tsvector('simple', n.body) @@ to_tsquery('simple', '(w8 | w9) & !w77:*')",
       "2 2", 25},
      {"SELECT src FROM (SELECT e.src, n.body FROM nodes n JOIN edges e ON e.dst = n.id UNION ALL "
       "SELECT id, body FROM nodes) q WHERE to_tsvector('simple', body) @@ to_tsquery('simple', 'w8')",
       "2 8", 12},
      {"SELECT id FROM nodes WHERE id > 5 AND region < 1 AND 1 / (id - 7) >= 0 "
       "AND to_tsvector('simple', body) @@ to_tsquery('simple', 'w8 | w7')",
       "8", 10},
      {"SELECT id FROM nodes WHERE id = 5 "
       "OR to_tsvector('simple', body) @@ to_tsquery('simple', 'the <-> w199:*')",
       "5 199 1990 1991 1992 1993 1994 1995 1996 1997 1998 1999", 100},
      {"SELECT id FROM nodes WHERE to_tsvector('simple', body) @@ to_tsquery('simple', 'w:*') LIMIT 2", "0 1",
       10},
      // Most rows are in one of many regions.
      {"SELECT id FROM nodes WHERE region IN (-4, -3, -2, -1, 0, 2, 3, 4, 6, 7) "
       "AND to_tsvector('simple', body) @@ to_tsquery('simple', 'w8')",
       "8", 10},
      // The next page of a search begins where the last one ended, and a search goes on in the order of an
      // index, or of the rows of a region.
      {"SELECT id FROM nodes WHERE id < 1000 AND to_tsvector('simple', body) @@ to_tsquery('simple', 'the') "
       "ORDER BY id DESC LIMIT 2",
       "999 998", 5},
      {"SELECT count(*) FROM nodes WHERE (id BETWEEN 500 AND 509 OR id > 1995) "
       "AND to_tsvector('simple', body) @@ to_tsquery('simple', 'the & !w505')",
       "14", 30},
      {"SELECT id FROM nodes WHERE to_tsvector('simple', body) @@ to_tsquery('simple', 'the') "
       "ORDER BY region DESC, id DESC LIMIT 2",
       "1999 1997", 10},
      {"SELECT id FROM nodes WHERE region = 0 AND to_tsvector('simple', body) @@ to_tsquery('simple', 'the') "
       "ORDER BY id DESC LIMIT 2",
       "2000 1998", 10},
      // In the order of the key lies many a text that must be searched.
      {"SELECT id FROM nodes WHERE id > 0 AND to_tsvector('simple', body) @@ to_tsquery('simple', 'w19:*') "
       "ORDER BY id LIMIT 12",
       "19 190 191 192 193 194 195 196 197 198 199 1900", 150},
      // The words may come from a row around the search.
      {"SELECT (SELECT count(*) FROM nodes WHERE region = 1 "
       "AND to_tsvector('simple', body) @@ to_tsquery('simple', 'w' || t.id)) FROM tags t",
       "1 0", 10},
      // Though nearly all rows are in the range.
      {"SELECT e.src FROM nodes n JOIN edges e ON e.dst = n.id "
       "WHERE n.region >= 0 AND to_tsvector('simple', n.body) @@ to_tsquery('simple', 'w8')",
       "2", 10},
      {"SELECT count(*) FROM nodes n JOIN edges e ON e.dst BETWEEN n.id AND n.id + 3 WHERE n.id = 100", "4",
       10},
      // Only the long text has the phrase, and no edge.
      {"SELECT e.src FROM nodes n JOIN edges e ON e.dst = n.id "
       "WHERE to_tsvector('simple', n.body) @@ to_tsquery('simple', 'x <-> x')",
       "", 10},
      // What an index computes is found like a column.
      {"SELECT id FROM papers WHERE 'p77' = data ->> 'id' AND kind = 7", "77", 4},
      {"SELECT id FROM papers WHERE data ->> 'id' = 'p77' AND data ->> 'n' = '5' AND LOWER(data ->> 'k') IS "
       "NULL",
       "77", 4},
      {"UPDATE orders SET kind = 7 WHERE data ->> 'id' IN ('p77', 'p') RETURNING id", "77", 10},
      {"SELECT p.id FROM tags t JOIN papers p ON p.kind = t.id WHERE LOWER(p.title) = 't12' AND p.kind = 2",
       "12", 10},
      {"SELECT id FROM papers WHERE title LIKE 't199%' ORDER BY title COLLATE NOCASE DESC LIMIT 2",
       "1999 1998", 6},
      {"SELECT p.id FROM tags t JOIN papers p ON p.kind = t.id WHERE p.data ->> 'id' = 'p12'", "12", 10},
      {"SELECT p.id FROM tags t, papers p WHERE p.data ->> 'id' = 'p' || t.id", "1 2", 10},
      {"SELECT p.id FROM papers p JOIN tags t ON t.tag || '1' COLLATE NOCASE = p.title", "", 10},
      {"SELECT p.id FROM tags t LEFT JOIN papers p ON p.kind = t.id AND LOWER(p.title) = 't' || t.id", "1 2",
       10},
      // The same where a view computes it.
      {"SELECT word FROM (SELECT LOWER(title) AS word, kind FROM orders) p WHERE word = 't12' AND kind = 2",
       "t12", 4},
      {"SELECT name FROM (SELECT data ->> 'id' AS name, title || kind AS x FROM orders) p ORDER BY name "
       "LIMIT 2",
       "p1 p10", 6},
      {"SELECT p.n FROM tags t JOIN (SELECT o.data ->> 'id' AS name, o.id + n.region AS n "
       "FROM orders o LEFT JOIN nodes n ON n.id = o.id) p ON p.name = 'p' || t.id",
       "2 2", 20},
      {"SELECT count(*) FROM papers WHERE data ->> 'n' = '5' AND kind = 3", "22", 25},
      {"SELECT id FROM papers WHERE due IS NOT DISTINCT FROM DATE '2024-01-01' - 50", "50", 3},
      {"SELECT max(data ->> 'id') FROM papers", "p999", 4},
      {"SELECT id FROM papers WHERE due IS NULL ORDER BY title COLLATE NOCASE DESC, id LIMIT 2", "999 998",
       6},
      {"SELECT id FROM papers WHERE due IS NOT NULL ORDER BY due LIMIT 2", "2000 1950", 6},
      {"SELECT id FROM papers ORDER BY due NULLS LAST LIMIT 2", "2000 1950", 6},
      {"SELECT count(*) FROM papers WHERE kind = 7 AND due BETWEEN '2019-01-01' AND '2024-01-01'", "0", 2},
      // An index that has few rows, also in its order.
      {"SELECT count(*) FROM mails WHERE folder = 1 AND NOT seen", "4", 5},
      {"SELECT id FROM mails WHERE folder = 1 AND NOT seen AND 10 / id >= 0 ORDER BY sent DESC LIMIT 2",
       "502 1000", 5},
      {"SELECT id FROM mails WHERE folder = 1 AND NOT seen", "1 1501 1000 502", 9},
      // Two indexes lead to the same notes, so one of them may give the order, whichever notes fail.
      {"SELECT id FROM notes WHERE kind = 3 AND 10 / id >= 0 ORDER BY author DESC, id DESC LIMIT 2", "94 87",
       5},
      {"SELECT id FROM items WHERE client = 1 ORDER BY day DESC, 10 / id LIMIT 2", "1714 1428", 5},
      // All items of a client are equal in this order, and the first of them lie far from the end.
      {"SELECT id FROM items WHERE kind = 1 AND day > 0 ORDER BY client DESC LIMIT 2", "1003 1006", 2000},
      // Of 2,000 nodes, one has 100 notes, and a few have nearly all. So others are asked first.
      {"SELECT n.id FROM notes n JOIN nodes s ON s.id = n.author JOIN tags t ON t.id = n.id WHERE s.id = 7",
       "1 2", 8},
      {"SELECT n.id FROM nodes s JOIN notes n ON n.author = s.id "
       "JOIN (SELECT src, COUNT(*) AS c FROM edges WHERE src < 3 GROUP BY src) q ON q.src = n.id "
       "WHERE s.id < 200",
       "1 2", 250},
      // Tags lead to groups of edges, and only these to groups of nodes.
      {"SELECT b.id FROM (SELECT src, count(*) AS c FROM edges GROUP BY src) a "
       "JOIN (SELECT id, count(*) FROM nodes GROUP BY id) b ON b.id = a.c JOIN tags t ON t.id = a.src",
       "4 4", 30},
      // The first of these groups are not those of the tag.
      {"SELECT q.c FROM (SELECT n.id, n.kind, count(*) AS c FROM notes n JOIN edges e ON e.src = n.id "
       "GROUP BY n.id) q JOIN tags t ON t.id = q.id WHERE t.tag = 'a' ORDER BY q.kind DESC LIMIT 2",
       "4", 20},
      // Nobody asks how many edges there are.
      {"SELECT sum(region) FROM (SELECT n.id, n.region, count(e.dst) AS n FROM nodes n LEFT JOIN edges e "
       "ON e.src = n.id GROUP BY n.id) q",
       "1005", 2010},
      {"SELECT max(n.region + 1) FROM nodes n LEFT JOIN edges e ON e.src = n.id", "6", 2010},
      // What cannot fail may stand beside a search for members.
      {"SELECT n.id FROM notes n JOIN nodes s ON s.id = n.id WHERE n.id IN (1, 2) "
       "AND s.id IN (SELECT node FROM marks) AND EXISTS (SELECT 1 FROM edges WHERE dst = n.id)",
       "1 2", 15},
      // The last row of the page is nowhere.
      {"SELECT count(*) FROM (SELECT id FROM nodes n WHERE EXISTS (SELECT 1 FROM edges WHERE dst = n.id "
       "AND src > 495) ORDER BY id DESC LIMIT 18) q",
       "17", 3000},
      // One of the first eight groups is wanted, but all the others are.
      {"SELECT SUM(day) FROM marks GROUP BY node HAVING MAX(node) < 1993 ORDER BY node DESC LIMIT 10",
       "10190 10330 10470 10610 9750 9890 9030 10170 10310 10450", 1500},
      // The first rows do not pass, though they have most partners.
      {"SELECT n.id FROM nodes n JOIN notes x ON x.author = n.id WHERE (SELECT count(*) FROM marks m "
       "WHERE m.node = n.id AND n.region = 7) > 0 ORDER BY n.id LIMIT 2",
       "", 4100},
      {"SELECT n.id FROM nodes n JOIN notes x ON x.author = n.id WHERE (SELECT count(*) FROM marks m "
       "WHERE m.node = n.id AND n.region = 7) > 0 LIMIT 2",
       "", 4100},
      // The first rows find no partner.
      {"SELECT m.id FROM marks m JOIN notes n ON n.id = m.node WHERE n.id IN (SELECT id FROM notes) "
       "ORDER BY m.node LIMIT 10",
       "1611 4224 4339 6952 9565 9680 12293 14906 17634 20247", 50},
      // The subquery runs for the notes of the first marks, and not for all that may have some.
      {"SELECT m.id FROM notes n, marks m WHERE m.node = n.id AND n.kind = 0 AND NOT EXISTS "
       "(SELECT 1 FROM marks WHERE node = n.id AND day = 3) ORDER BY m.node DESC LIMIT 3",
       "474 3087 5815", 600},
      // The day stands still while a statement runs, and what is worked out of it does, too.
      {"SELECT count(*) FROM nodes a WHERE EXISTS (SELECT 1 FROM edges e JOIN orders o ON o.id = e.dst "
       "WHERE e.src = a.id AND o.due < CURRENT_DATE)",
       "40", 3500},
      {"SELECT count(*) FROM nodes a WHERE (SELECT count(*) FROM edges e JOIN orders o ON o.id = e.dst "
       "WHERE e.src = a.id AND o.due < CURRENT_DATE - 30) > 0",
       "40", 3500},
      {"SELECT s.id FROM (SELECT e.src AS src, o.id AS id FROM edges e JOIN orders o ON o.id = e.dst "
       "WHERE o.due < CURRENT_DATE - 30) s JOIN nodes n ON n.id = s.src AND n.id < CURRENT_DATE - DATE "
       "'2000-01-01' WHERE s.id = 100",
       "100", 10},
      // Only the row around ties these tables together, so each is asked by itself.
      {"SELECT count(*) FROM nodes a WHERE EXISTS (SELECT 1 FROM letters l, nodes n WHERE l.body = '' "
       "AND l.kind + l.node = a.id AND n.id = a.region)",
       "0", 41'000},
      // One that decides alone is asked first: no other node is looked for where there is no tag.
      {"SELECT count(*) FROM nodes a WHERE EXISTS (SELECT 1 FROM tags t, nodes n WHERE t.id = a.id "
       "AND n.id > a.id AND n.region > a.region + 9)",
       "0", 2'100},
      {"SELECT count(*) FROM notes a WHERE NOT EXISTS (SELECT 1 FROM notes k, nodes n "
       "WHERE k.kind * 300 = a.id AND n.id = a.author)",
       "1994", 13'000},
      {"SELECT count(*) FROM notes a WHERE id NOT IN (SELECT n.kind FROM notes n JOIN nodes o ON o.id = "
       "a.id)",
       "1994", 6'100},
      {"SELECT SUM((SELECT MAX(m.id) FROM notes n, marks m WHERE n.kind = a.kind AND m.node = a.id)) FROM "
       "notes a",
       "77406198", 43'000},
      // The notes are hashed once runs read them, though none of the first thousand does.
      {"SELECT count(*) FROM nodes a WHERE (SELECT count(*) FROM notes b WHERE b.id + 0 = a.id AND a.id > "
       "1100) > 0",
       "900", 100'000},
      // What asks about each note is asked once for all runs.
      {"SELECT count(*) FROM nodes a WHERE id < 300 AND region NOT IN (SELECT n.kind FROM (SELECT kind FROM "
       "notes n WHERE (SELECT count(*) FROM marks WHERE node = n.id) > 20) n, marks m WHERE m.id = a.id)",
       "300", 250'000},
      // No subquery runs for rows behind the first one that passes.
      {"WITH RECURSIVE r(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM r WHERE i < 500) SELECT i FROM r "
       "WHERE EXISTS (SELECT 1 FROM marks WHERE node = r.i AND day < 900) LIMIT 1",
       "1", 10},
      {"SELECT count(*) FROM nodes a WHERE id < 100 AND EXISTS (SELECT 1 FROM (SELECT src FROM edges "
       "GROUP BY src) g WHERE NOT EXISTS (SELECT 1 FROM marks WHERE node = g.src AND day > a.id + 1000))",
       "100", 11'000},
      // Of the first source, no row is left, so the subquery is asked about none of the other.
      {"SELECT b.id FROM marks a JOIN marks b ON b.node = a.node WHERE a.day + 0 = 5000 "
       "AND (SELECT count(*) FROM edges WHERE src = b.id) > 2",
       "", 41'000},
      {"SELECT id FROM (SELECT id FROM notes n WHERE EXISTS (SELECT 1 FROM edges WHERE dst = n.id)) n "
       "WHERE (SELECT count(*) FROM marks WHERE node = n.id) > 5 ORDER BY id DESC LIMIT 3",
       "1999 1998 1997", 200},
      // Few rows ask for the set of each kind.
      {"SELECT count(*) FROM notes n WHERE id < 30 AND id IN (SELECT k.id FROM notes k WHERE k.kind = "
       "n.kind)",
       "29", 610},
      // The subquery gives each of these rows a set of its own, in which only one value is wanted.
      {"SELECT count(*) FROM nodes n WHERE region IN (SELECT author FROM notes WHERE id > n.id - 1000)",
       "2000", 6'000},
      {"SELECT count(*) FROM notes a JOIN nodes n ON n.id = a.id WHERE a.id IN (SELECT m.node FROM marks m "
       "JOIN notes b ON b.id = m.node WHERE b.kind < a.id)",
       "1993", 50'000},
      // The sets of two days would have most of their rows in common.
      {"SELECT count(*) FROM marks m WHERE id % 40 = 1 AND node IN (SELECT id FROM notes WHERE id * 2 > "
       "m.day)",
       "881", 45'000},
      {"SELECT count(*) FROM marks m WHERE id % 40 = 1 "
       "AND node NOT IN (SELECT id FROM notes WHERE id * 2 > m.day)",
       "119", 45'000},
      // Forty marks ask about each day, so its set soon takes less time than to look for each of them.
      {"SELECT count(*) FROM marks m WHERE node NOT IN (SELECT id FROM notes WHERE id * 2 > m.day)", "5036",
       850'000},
      // To look for so many values costs each of these runs more than its rows do, so all are made as one.
      {"SELECT count(*) FROM nodes n WHERE EXISTS (SELECT 1 FROM marks WHERE node = n.id "
       "AND id IN (SELECT id * 20 FROM notes))",
       "1999", 13'000},
      // Only some rows ask for a mark.
      {"SELECT count(*) FROM notes n WHERE EXISTS (SELECT 1 FROM marks WHERE node = n.id AND n.author = 7)",
       "100", 2200},
      {"SELECT sum((SELECT count(*) FROM marks WHERE node = n.id AND n.author = 7)) FROM notes n", "2000",
       5000},
      // What a view counts for each of its rows is counted for the first ones.
      {"SELECT id FROM (SELECT id, (SELECT COUNT(*) FROM marks WHERE node = n.id) AS c FROM notes n) q "
       "WHERE c > 5 ORDER BY id DESC LIMIT 3",
       "1999 1998 1997", 500},
      // One row has any order, though an index leads to all that its view has.
      {"SELECT marks FROM (SELECT id, (SELECT COUNT(*) FROM marks WHERE node = n.id) AS marks FROM nodes n "
       "WHERE region >= 0) q WHERE id = 77",
       "20", 30},
      // A page needs the sums of its own rows only, also where the view has a WHERE and joins others.
      {"SELECT l.id FROM linked l JOIN notes n ON n.id = l.id ORDER BY n.id DESC LIMIT 2", "2000 1999", 200},
      {"SELECT m.marks FROM marked m JOIN notes n ON n.id = m.id ORDER BY m.id DESC LIMIT 2", "0 20", 200},
      {"SELECT m.marks FROM marked m JOIN notes n ON n.id = m.id ORDER BY m.id DESC, n.kind LIMIT 2", "0 20",
       200},
      {"SELECT marks FROM marked WHERE marks > region ORDER BY id DESC LIMIT 2", "20 20", 200},
      {"SELECT marks FROM marked WHERE marks > region AND id < 1000 ORDER BY id DESC LIMIT 2", "20 20", 400},
      // The first eighty have too many. To count those of all takes longer.
      {"SELECT id FROM (SELECT id, (SELECT COUNT(*) FROM marks WHERE node = n.id) * 4 AS c FROM notes n) q "
       "WHERE c < id ORDER BY id LIMIT 6",
       "81 82 83 84 85 86", 3000},
      // The view is made when all is there that leads to it, if only by way of the edges.
      {"SELECT m.marks FROM edges e JOIN marked m ON m.id = e.dst JOIN nodes n ON n.id = e.src "
       "WHERE n.body = 'the w77'",
       "20 20 20 20", 2'300},
      // An entry of WITH is there when the view is made, and tells it its keys.
      {"WITH few AS (SELECT id + 3 AS id FROM tags ORDER BY id LIMIT 5) "
       "SELECT m.marks FROM few f JOIN marked m ON m.id = f.id WHERE m.region < 5",
       "20 20", 50},
      // One tag is left, and it leads to its marks.
      {"SELECT m.id FROM marks m JOIN (SELECT id FROM tags t WHERE EXISTS "
       "(SELECT 1 FROM edges WHERE dst = t.id + 1998)) t ON t.id = m.node ORDER BY m.id DESC LIMIT 2",
       "38998 38883", 150},
      // No tree tells that this leaves one mark only. The first rows without a partner do, and it is looked
      // for.
      {"SELECT a.id FROM marks a JOIN marks b ON b.id = a.node JOIN notes n ON n.id = b.node "
       "WHERE b.id + b.day = 1618 ORDER BY a.id DESC LIMIT 2",
       "38057 37942", 43'000},
      // No tree has this order. One note is left, so nothing is gained by sorting out the first nodes.
      {"SELECT m.id FROM nodes n JOIN marks m ON m.node = n.id JOIN notes o ON o.id = m.node "
       "WHERE o.id * 2 = 14 ORDER BY n.body, m.id LIMIT 2",
       "135 2748", 2'500},
      // Nobody knows how many notes are of a kind that a few have. Before all are joined, these few tell.
      {"SELECT b.id FROM notes a JOIN notes b ON b.kind = a.kind WHERE a.id < 60 ORDER BY b.id DESC LIMIT 2",
       "2000 2000", 80},
      // Two notes have 40 marks, and two ask whether they are in the set.
      {"SELECT count(*) FROM notes n JOIN marks m ON m.node = n.id "
       "WHERE n.id < 3 AND n.id IN (SELECT dst FROM edges)",
       "40", 50},
      {"SELECT max(region) FROM linked WHERE FALSE", "NULL", 0},
      // Nobody knows how many rows of a view have that value, but they lead to those of the other one.
      {"SELECT w.word FROM (SELECT node, id + 0 AS sum FROM marks) m "
       "JOIN (SELECT id, 'oh, ' || body AS word FROM nodes) w ON w.id = m.sum WHERE m.node = 7",
       "oh, the w135", 60},
      // No row is in two regions, or has two of these days.
      {"SELECT count(*) FROM (SELECT * FROM nodes WHERE region = 0) n JOIN notes o ON o.id = n.id "
       "WHERE n.region = 1",
       "0", 0},
      {"SELECT count(*) FROM orders WHERE due = '2024-01-01' AND due = DATE '2024-01-02'", "0", 0},
      // The newest letter of each of a few: no key ties the two tables but what the subquery gives.
      {"SELECT sum(l.id) FROM nodes n, letters l WHERE n.id > 1995 "
       "AND l.id = (SELECT MAX(x.id) FROM letters x WHERE x.node = n.id)",
       "25", 60},
      {"SELECT sum(l.id) FROM nodes n, letters l WHERE l.node = 1998 "
       "AND l.id = (SELECT MAX(x.id) FROM letters x WHERE x.node = n.id)",
       "5", 20},
      // Each tag wants one node that has a partner, and not four.
      {"SELECT (SELECT e.src FROM nodes n JOIN edges e ON e.dst = n.id WHERE n.body LIKE '%77' "
       "AND n.region <= t.id ORDER BY n.id DESC LIMIT 1) FROM tags t",
       "494 494", 300},
      // The next page of a list by its note: both sides say something of that alone.
      {"SELECT count(*) FROM marks m JOIN notes n ON n.id = m.node WHERE n.id < 2 OR n.id = 2 AND m.id < "
       "20000",
       "30", 100},
      // An index on its first column says less than the key.
      {"SELECT cents FROM prices WHERE node = 100 AND since <= 1003 ORDER BY since DESC LIMIT 1", "13", 1},
      {"SELECT day FROM items WHERE client = 1 ORDER BY day DESC LIMIT 1", "1998", 1},
      // No value comes before a NULL.
      {"SELECT id FROM marks ORDER BY NULLIF(day % 2, 0) LIMIT 2", "41 42", 1'100},
      // The first marks fill the page with the greatest kind that a note has.
      {"SELECT m.id FROM marks m JOIN notes n ON n.author + 0 = m.day % 2 ORDER BY n.kind * 2 DESC LIMIT 2",
       "21 21", 4'100},
      // Beside a LEFT JOIN, too, the tags lead to both marks.
      {"SELECT a.id FROM tags t JOIN marks a ON a.node = t.id LEFT JOIN notes o ON o.id = a.day "
       "JOIN marks b ON b.node = a.node ORDER BY a.id LIMIT 2",
       "494 494", 600},
      // Also where its ON may fail, the first rows are enough,
      {"SELECT a.id FROM marks a LEFT JOIN marks b ON b.id = a.id + 1 ORDER BY a.id DESC LIMIT 2",
       "40020 40019", 100},
      // and a subquery leaves out rows before they are joined.
      {"SELECT count(*) FROM notes a JOIN notes b ON b.kind = a.kind LEFT JOIN marks m ON m.id = a.id + b.id "
       "WHERE (SELECT count(*) FROM tags t WHERE t.id = a.id) > 1",
       "0", 4'100},
      // It may fail for a row behind the page.
      {"SELECT DISTINCT e.src FROM edges e JOIN nodes n ON n.id = e.dst WHERE 9 / n.id < 3 ORDER BY e.src "
       "LIMIT 2",
       "1 2", 40},
      // An index has the order of what is computed.
      {"SELECT o.title FROM marks m JOIN orders o ON o.id = m.node WHERE o.kind = 5 "
       "ORDER BY LOWER(o.title) LIMIT 2",
       "T1005 T1005", 30},
      // No key ties the nodes to anything, so all runs share what one has read.
      {"SELECT sum((SELECT count(*) FROM nodes n JOIN notes o ON o.id = a.id WHERE o.author + n.id > 1998)) "
       "FROM notes a WHERE id <= 50",
       "450", 12'000},
      // Each of a few marks looks for a later one, and no index leads there.
      {"SELECT count(*) FROM marks a WHERE a.day = 7 AND EXISTS (SELECT 1 FROM marks b WHERE b.day = a.day "
       "AND (b.node > a.node OR b.node = a.node AND b.id > a.id) AND b.id % 20 = 0)",
       "34", 125'000},
      // The view asks about each of its rows. That two tags are there does not mean that it need not wait.
      {"SELECT count(*) FROM linked l JOIN tags t ON t.id = l.region JOIN notes n ON n.id = l.id "
       "WHERE n.kind + n.author = 99",
       "0", 2'100},
      {"SELECT count(*) FROM linked l JOIN (SELECT node, id + 0 AS sum FROM marks) m ON m.sum = l.id "
       "WHERE m.node = 7 AND l.region + 0 = 1",
       "1", 50},
      // It has taken far longer than 100 notes do, so it waits for their keys.
      {"SELECT sum(m.marks) FROM notes n JOIN marked m ON m.id = n.id "
       "WHERE n.author = 7 AND m.region + 0 = 1",
       "1000", 9'000},
      // The few nodes are kept, but each run still plans the view of prices. So one query answers them all.
      {"SELECT count(*) FROM marks a WHERE id < 10000 AND EXISTS ("
       "SELECT 1 FROM (SELECT id, region + 0 AS half FROM nodes WHERE id <= 50) n, "
       "(SELECT node, since + 0 AS sum FROM prices) p "
       "WHERE n.id = a.node % 50 AND p.node = a.day % 200 AND p.sum % 7 > n.half + 4)",
       "9779", 20'000},
      // Before the notes ask, it turns out that none has a partner.
      {"SELECT count(*) FROM notes a JOIN (SELECT id + 0 AS sum FROM nodes WHERE id > 1900) w "
       "ON w.sum = a.kind WHERE a.author = 7 AND (SELECT count(*) FROM edges e JOIN nodes n ON n.id = e.src "
       "WHERE e.dst > a.id AND n.region > a.kind) > 7",
       "0", 4'500},
      // None of three authors is left, so neither nodes nor marks are read.
      {"SELECT count(*) FROM (SELECT author FROM notes GROUP BY author) a JOIN nodes n "
       "ON n.region = a.author JOIN marks m ON m.node = n.id "
       "WHERE (SELECT count(*) FROM edges e WHERE e.src = a.author) > 7",
       "0", 2'100},
      // The node leads to notes only by an OR, and is none.
      {"SELECT m.id FROM marks m JOIN notes n ON n.id = m.node JOIN nodes x ON x.id IN (n.author, n.kind) "
       "WHERE x.id = 3 AND x.region + 0 = 5 AND n.kind < 5 ORDER BY m.node LIMIT 20",
       "", 0},
      // No note is left, so nobody wants a mark.
      {"SELECT m.day FROM notes n CROSS JOIN marks m WHERE n.id < n.kind", "", 2'000},
      // More than half of the mails, but these are long.
      {"SELECT count(*) FROM mails WHERE id < 1900 AND folder > 0", "1266", 1400},
      // To look up the marks of 160 notes takes as long as to read all marks.
      {"SELECT sum((SELECT count(*) FROM marks WHERE node = n.id AND day % 2 = 1)) FROM notes n", "19990",
       47'000},
  };
  for (const auto& [sql, result, most_entries] : cases) {
    const VisitScope scope(connection.txn());
    std::string text;
    for (const Row& row : connection.query_rows(sql))
      text += (text.empty() ? "" : " ") + value_to_display(row[0]);
    EXPECT_EQ(text, result) << sql;
    EXPECT_LE(scope.count(), most_entries) << sql;
  }
}

}  // namespace
}  // namespace vorlane
