#include <gtest/gtest.h>

#include "base/storage_error.h"
#include "core/builder.h"
#include "sql/connection/connection.h"
#include "sql/value/value_text.h"
#include "support/failure.h"
#include "support/temporary_folder.h"

namespace vorlane {
namespace {

std::string text_of(const std::vector<Row>& rows) {
  std::string text;
  for (const Row& row : rows)
    for (const Value& value : row) text += (text.empty() ? "" : " ") + value_to_display(value);
  return text;
}

// The photo is nearly all of the file, and damaged in its middle: who reads it fails.
TEST(NullTests, LeaveALargeValueUnread) {
  const TemporaryFolder folder;
  const DatabaseBuilder builder{
      .path = folder / "photos.db", .passphrase = to_secret("pass"), .argon2_profile = Argon2Profile::Iot};
  {
    Connection connection(builder.create());
    connection.execute("CREATE TABLE person (id INTEGER PRIMARY KEY, name TEXT, photo BLOB)");
    connection.execute(
        "CREATE TABLE album (person INTEGER PRIMARY KEY REFERENCES person ON DELETE RESTRICT)");
    connection.execute("CREATE VIEW adult AS SELECT * FROM person WHERE id < 100");
    connection.execute("INSERT INTO person VALUES (1, 'Ada', $1), (2, 'Bob', NULL)",
                       std::vector{Value::blob(std::string(1'000'000, 'x'))});
  }
  std::string file = read_file(builder.path);
  ++file[file.size() / 2];
  write_file(builder.path, file);

  Connection connection(builder.open());
  const std::pair<const char*, const char*> answers[] = {
      {"SELECT id FROM person WHERE photo IS NULL", "2"},
      {"SELECT * FROM person WHERE photo IS NULL", "2 Bob NULL"},
      {"SELECT coalesce(photo, name) FROM person WHERE NOT photo IS NOT NULL", "Bob"},
      {"SELECT name FROM person WHERE (photo IS NOT NULL AND id > 0) OR name = 'Eve'", "Ada"},
      {"SELECT id, photo IS NULL, photo IS NOT NULL FROM person", "1 FALSE TRUE 2 TRUE FALSE"},
      {"SELECT photo IS NULL, id, name FROM person ORDER BY photo IS NULL DESC", "TRUE 2 Bob FALSE 1 Ada"},
      {"SELECT CASE WHEN photo IS NULL THEN 'none' ELSE name END FROM person", "Ada none"},
      {"SELECT count(photo), count(*), max(id) FILTER (WHERE photo IS NOT NULL) FROM person", "1 2 1"},
      {"SELECT photo IS NULL, count(photo) FROM person GROUP BY 1 HAVING count(photo) > 0", "FALSE 1"},
      {"SELECT count(photo) FROM adult WHERE photo IS NOT NULL OR id = 2", "1"},
      {"SELECT a.id FROM adult a JOIN person p ON p.id = a.id + 1 WHERE a.photo IS NOT NULL", "1"},
      {"SELECT id FROM person p WHERE photo IS NOT NULL AND EXISTS (SELECT 1 FROM adult WHERE id > p.id)",
       "1"},
      {"INSERT INTO album VALUES (1) RETURNING person", "1"},
      {"UPDATE person SET name = 'Eve' WHERE photo IS NULL RETURNING *", "2 Eve NULL"},
      {"CREATE INDEX pictured ON person (name) WHERE photo IS NOT NULL", ""},
      {"SELECT id FROM person WHERE name = 'Ada' AND photo IS NOT NULL", "1"},
      {"DELETE FROM person WHERE photo IS NULL RETURNING name", "Eve"},
  };
  for (const auto& [sql, answer] : answers) {
    try {
      EXPECT_EQ(text_of(connection.query_rows(sql)), answer) << sql;
    } catch (const std::exception& error) {
      ADD_FAILURE() << sql << "\n" << error.what();
    }
  }

  for (const char* sql : {
           "SELECT photo FROM person WHERE photo IS NOT NULL",
           "SELECT *, photo IS NULL FROM person",
           "SELECT photo IS NULL, length(photo) FROM person",
           "SELECT count(photo), count(DISTINCT photo) FROM person",
           "SELECT count(photo) FROM person WHERE coalesce(photo, name) IS NULL",
           "SELECT photo IS NULL FROM person ORDER BY photo",
           "SELECT photo IS NULL, (SELECT count(*) FROM adult WHERE photo < person.photo) FROM person",
       })
    EXPECT_THROW(connection.query_rows(sql), Error) << sql;

  // Rows that others may refer to are read one by one, as they go. Here the first one has to stay.
  connection.execute("INSERT INTO person VALUES (0, 'Max', NULL)");
  connection.execute("INSERT INTO album VALUES (0)");
  EXPECT_EQ(failure_of([&] { connection.execute("DELETE FROM person"); }),
            "FOREIGN KEY constraint violated: cannot change 'person': referenced by 'album'");
}

}  // namespace
}  // namespace vorlane
