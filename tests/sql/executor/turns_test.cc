#include <fmt/format.h>
#include <gtest/gtest.h>

#include "core/builder.h"
#include "sql/connection/connection.h"
#include "sql/value/value_text.h"
#include "txn/visit_scope.h"

namespace vorlane {
namespace {

// In these tables means say nothing. One project has a tenth of all tasks, and the newest ones have none. Of
// a family of five, four have written nearly all messages, and all long ago.
TEST(Turns, EndWhatTakesFarTooMuchWork) {
  Connection connection(DatabaseBuilder{.passphrase = to_secret("pass"), .argon2_profile = Argon2Profile::Iot}
                            .create_in_memory());
  connection.execute("BEGIN");
  const auto make = [&](const std::string& table, int count, const char* values) {
    connection.execute("CREATE TABLE " + table);
    connection.execute(
        fmt::format("INSERT INTO {} WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < "
                    "{}) SELECT i, {} FROM n",
                    table.substr(0, table.find(' ')), count - 1, values));
  };
  make("project (id INTEGER PRIMARY KEY, name TEXT)", 800, "'p'");
  make("task (id INTEGER PRIMARY KEY, project INTEGER, day INTEGER)", 6400,
       "CASE WHEN i % 2 = 0 THEN 1 ELSE i * 7919 % 640 END, i");
  make("person (id INTEGER PRIMARY KEY, circle TEXT)", 400, "CASE WHEN i < 5 THEN 'family' ELSE 'other' END");
  make("message (id INTEGER PRIMARY KEY, sender INTEGER, sent INTEGER, text TEXT)", 10'000,
       "CASE WHEN i < 8500 THEN i % 4 ELSE 4 + i % 396 END, i, 'Dear ' || i");
  make("vote (id INTEGER PRIMARY KEY, kind INTEGER, points INTEGER)", 100, "i % 5, i % 9");
  connection.execute("CREATE INDEX by_project ON task (project)");
  connection.execute("CREATE INDEX by_sender ON message (sender)");
  connection.execute("CREATE INDEX by_sent ON message (sent)");

  const struct {
    const char *sql, *result;
    uint64_t most_work;
  } cases[] = {
      // With two comparisons, the ends of a group do not tell whether a task has a later one.
      {"SELECT p.id FROM project p JOIN task t ON t.project = p.id "
       "LEFT JOIN task n ON n.project = t.project AND n.day > t.day AND n.id > t.id "
       "WHERE n.project IS NULL ORDER BY p.id DESC LIMIT 3",
       "639 637 635", 800'000},
      // First rows that find nearly all go on at once.
      {"SELECT COUNT(*) FROM (SELECT m.id FROM message m "
       "LEFT JOIN message n ON n.sender = m.sender AND n.sent > m.sent AND n.id > m.id "
       "WHERE n.sender IS NULL ORDER BY m.sent DESC LIMIT 397) last",
       "397", 3'000'000},
      {"SELECT COUNT(*) FROM project p, LATERAL (SELECT b.id FROM task a "
       "JOIN task b ON b.project = a.project AND b.id < a.id WHERE a.id = p.id LIMIT 5000) q",
       "80280", 400'000},
      {"SELECT m.id FROM person p JOIN message m ON m.sender = p.id WHERE p.circle = 'family' "
       "AND m.id = (SELECT MAX(id) FROM message WHERE sender = p.id) ORDER BY m.sent DESC LIMIT 20",
       "9900 8499 8498 8497 8496", 25'000},
      // Who finds a message by what the subquery says of its sender knows the sender, also in a view.
      {"SELECT m.id FROM person p, message m WHERE m.id = (SELECT MAX(id) FROM message WHERE sender = p.id) "
       "ORDER BY m.sent DESC LIMIT 3",
       "9999 9998 9997", 50},
      {"SELECT COUNT(*) FROM (SELECT id, COUNT(*) FROM person GROUP BY id) p, "
       "(SELECT id AS n FROM message) m WHERE m.n = (SELECT MAX(id) FROM message WHERE sender = p.id)",
       "400", 50'000},
      // No index has the messages of a sender in this order, so they are kept for all that ask.
      {"SELECT SUM((SELECT m.id FROM message m WHERE m.sender = a.sender AND m.sent <= a.sent "
       "ORDER BY m.text DESC LIMIT 1)) FROM message a WHERE a.sent < 2000",
       "1110088", 4'000'000},
      // Each message finds itself among thousands of its sender: the subquery joins them.
      {"SELECT COUNT(*) FROM message a JOIN message m ON m.sender = a.sender AND m.text > 'D' WHERE m.sent = "
       "(SELECT MAX(x.sent) FROM message x WHERE x.sender = a.sender AND x.sent <= a.sent)",
       "10000", 400'000},
      // A few votes find few tasks, and only these ask.
      {"SELECT COUNT(*) FROM task t JOIN vote v ON v.id = t.day WHERE v.id = "
       "(SELECT MAX(x.id) FROM vote x WHERE x.id <= t.day AND x.kind = t.day % 5)",
       "100", 20'000},
      {"SELECT m.id FROM person p JOIN message m ON m.sender = p.id WHERE p.circle = 'family' "
       "AND m.text LIKE '%4711%' ORDER BY m.sent DESC LIMIT 20",
       "4711", 15'000},
      // Each project has so many tasks that the first few fill the page.
      {"SELECT t.id FROM project p JOIN task t ON t.project = p.id WHERE p.id > 1 ORDER BY p.id LIMIT 20",
       "557 1197 1837 2477 3117 3757 4397 5037 5677 6317 75 715 1355 1995 2635 3275 3915 4555 5195 5835",
       200},
      // What this asks of a message without a sender takes long, and there is none.
      {"SELECT COUNT(*) FROM message m LEFT JOIN person p ON p.id = m.sender WHERE m.sender < 5 AND "
       "(SELECT MAX(x.id * y.id) FROM person x, message y WHERE x.id BETWEEN COALESCE(p.id, 0) AND "
       "COALESCE(p.id, 999)) >= 0",
       "8504", 400'000},
      // The subquery fails in its first runs only, since the later ones find their rows in another way.
      {"SELECT a.id FROM vote a LEFT JOIN vote b ON b.kind = a.kind AND b.points = a.id WHERE b.id IS NULL "
       "AND EXISTS (SELECT 1 FROM vote c LEFT JOIN vote d ON d.kind = 10 / c.points "
       "WHERE b.kind % 2 = c.kind % 2) LIMIT 3",
       "", 100'000},
  };
  for (const auto& [sql, result, most_work] : cases) {
    const VisitScope scope(connection.txn());
    std::string text;
    for (const Row& row : connection.query_rows(sql))
      text += (text.empty() ? "" : " ") + value_to_display(row[0]);
    EXPECT_EQ(text, result) << sql;
    EXPECT_LE(scope.count() + scope.count_pairs(), most_work) << sql;
  }
}

}  // namespace
}  // namespace vorlane
