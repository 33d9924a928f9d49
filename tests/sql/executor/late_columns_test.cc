#include <gtest/gtest.h>

#include "core/builder.h"
#include "sql/connection/connection.h"
#include "sql/value/value_text.h"
#include "support/faults.h"
#include "support/temporary_folder.h"

namespace vorlane {
namespace {

// 300 photos of ten pages each. Who reads all of them reads the file at least 300 times.
TEST(LateColumns, AreReadOnlyOfRowsThatAreWanted) {
  const TemporaryFolder folder;
  const std::string path = folder / "photos.db";
  Connection connection(
      DatabaseBuilder{.path = path, .passphrase = to_secret("pass"), .argon2_profile = Argon2Profile::Iot}
          .create());
  connection.execute(
      "CREATE TABLE photo (album INTEGER, id INTEGER, name TEXT, data TEXT, PRIMARY KEY (album, id))");
  connection.execute(
      "INSERT INTO photo WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < 299) "
      "SELECT i / 100, i, CASE WHEN i % 2 = 0 THEN 'Sea' ELSE 'sky' END, 'd' || i || $1 FROM n",
      std::vector{Value::text(std::string(40'000, ' '))});
  connection.execute("CREATE TABLE tag (photo INTEGER PRIMARY KEY, name TEXT)");
  connection.execute("INSERT INTO tag VALUES (7, 'red'), (8, 'red'), (105, 'red'), (290, 'blue')");
  connection.query_rows("SELECT name FROM photo WHERE name = ''");  // leaves their excerpts

  const std::pair<const char*, const char*> answers[] = {
      {"SELECT id, trim(data) FROM photo p WHERE EXISTS (SELECT 1 FROM tag WHERE photo = p.id)",
       "7 d7 8 d8 105 d105 290 d290"},
      {"SELECT trim(data) FROM photo p WHERE EXISTS (SELECT 1 FROM tag WHERE photo = p.id AND name = 'red') "
       "ORDER BY id DESC LIMIT 2",
       "d105 d8"},
      {"SELECT trim(data), (SELECT name FROM tag WHERE photo = p.id) FROM photo p "
       "WHERE id IN (SELECT photo + 1 FROM tag WHERE photo <> p.album) ORDER BY name, id LIMIT 3",
       "d8 red d106 NULL d9 NULL"},
      {"SELECT trim(data) FROM photo ORDER BY name DESC, id LIMIT 2 OFFSET 1", "d3 d5"},
      {"SELECT id, trim(data) FROM photo ORDER BY lower(name) = 'sea', id % 10, album DESC LIMIT 2",
       "201 d201 211 d211"},
      {"UPDATE photo SET name = 'x' WHERE EXISTS (SELECT 1 FROM tag WHERE photo = photo.id + 1) "
       "RETURNING trim(data)",
       "d6 d7 d104 d289"},
      {"DELETE FROM photo WHERE id = (SELECT photo FROM tag t WHERE t.photo = photo.id AND t.name = 'blue') "
       "RETURNING trim(data)",
       "d290"},
  };
  for (const auto& [sql, answer] : answers) {
    std::string text;
    const FailingReads reads({.path = path, .after = 150});
    for (const Row& row : connection.query_rows(sql))
      for (const Value& value : row) text += (text.empty() ? "" : " ") + value_to_display(value);
    EXPECT_EQ(text, answer) << sql;
  }
}

}  // namespace
}  // namespace vorlane
