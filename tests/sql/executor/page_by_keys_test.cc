#include <gtest/gtest.h>

#include "core/builder.h"
#include "core/work_scope.h"
#include "sql/connection/connection.h"
#include "sql/value/value_text.h"
#include "txn/read_budget.h"

namespace vorlane {
namespace {

// 600 letters, of which the last ten are short. Who reads one of the others fails.
TEST(PageByKeys, ReadsLongTextsOnlyOfRowsThatAreShown) {
  Connection connection(DatabaseBuilder{.passphrase = to_secret("pass"), .argon2_profile = Argon2Profile::Iot}
                            .create_in_memory());
  connection.execute("CREATE TABLE letter (year INTEGER, id INTEGER, body TEXT, PRIMARY KEY (year, id))");
  connection.execute(
      "INSERT INTO letter WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < 599) "
      "SELECT i / 100, i, CASE WHEN i < 590 THEN $1 ELSE 'b' || i END FROM n",
      std::vector{Value::text(std::string(5000, 'x'))});
  connection.execute("CREATE TABLE sent (id INTEGER PRIMARY KEY, name TEXT)");
  connection.execute(
      "INSERT INTO sent SELECT id, CASE WHEN id % 2 = 0 THEN 'Ada' ELSE 'Bob' END FROM letter");
  connection.execute(
      "CREATE VIEW post AS SELECT l.year AS year, l.id AS id, l.body AS body, s.name AS name "
      "FROM letter l JOIN sent s ON s.id = l.id");

  const WorkScope scope({.budget = std::make_shared<ReadBudget>(1000, 1000)});
  const std::pair<const char*, const char*> answers[] = {
      {"SELECT l.body, s.name FROM letter l JOIN sent s ON s.id = l.id ORDER BY year, l.id LIMIT 2 OFFSET "
       "595",
       "b595 Bob b596 Ada"},
      {"SELECT s.name, upper(l.body) FROM letter l JOIN sent s ON s.id = l.id "
       "ORDER BY s.name DESC, l.id DESC LIMIT 2",
       "Bob B599 Bob B597"},
      {"SELECT * FROM sent s JOIN letter l ON s.id = l.id ORDER BY s.name, l.id DESC LIMIT 1 OFFSET 1",
       "596 Ada 5 596 b596"},
      {"SELECT l.body AS text, s.name AS name FROM letter l JOIN sent s ON s.id = l.id "
       "ORDER BY name DESC, l.id DESC LIMIT 1",
       "b599 Bob"},
      // One letter for several rows, and none for others.
      {"SELECT s.id, l.body FROM sent s LEFT JOIN letter l ON l.id = 598 - s.id % 2 AND s.id > 596 "
       "ORDER BY s.name = 'Ada', s.id DESC LIMIT 3",
       "599 b597 597 b597 595 NULL"},
      {"SELECT l.body FROM letter l JOIN sent s ON s.id = l.id "
       "WHERE NOT EXISTS (SELECT 1 FROM sent WHERE id = l.id + 5) ORDER BY s.name, l.id LIMIT 1",
       "b596"},
      // The subquery calls its table as another one is called that has an alias.
      {"SELECT s.id FROM sent s JOIN sent t ON t.id = s.id WHERE NOT EXISTS "
       "(SELECT 1 FROM sent WHERE sent.id = s.id + 300 AND sent.name = 'Ada') ORDER BY s.id LIMIT 1 OFFSET "
       "260",
       "410"},
      {"SELECT body, name FROM post ORDER BY name, id DESC LIMIT 2", "b598 Ada b596 Ada"},
  };
  for (const auto& [sql, answer] : answers) {
    std::string text;
    for (const Row& row : connection.query_rows(sql))
      for (const Value& value : row) text += (text.empty() ? "" : " ") + value_to_display(value);
    EXPECT_EQ(text, answer) << sql;
  }
}

}  // namespace
}  // namespace vorlane
