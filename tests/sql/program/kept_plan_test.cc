#include <gtest/gtest.h>

#include "core/builder.h"
#include "sql/connection/connection.h"
#include "sql/value/value_text.h"

namespace vorlane {
namespace {

// The one statement that all sessions share.
std::string look_up(Connection& connection, Value key) {
  std::string text;
  for (const Row& row : connection.query("SELECT * FROM t WHERE id = $1", {&key, 1}).rows)
    for (const Value& value : row) text += value_to_display(value) + ";";
  return text;
}

TEST(KeptPlan, FollowsParametersSchemaAndSession) {
  const auto database = DatabaseBuilder{.passphrase = to_secret("pass"), .argon2_profile = Argon2Profile::Iot}
                            .create_in_memory();
  Connection first(database), second(database);
  const Value one = Value::integer(1);
  first.execute("CREATE TEMP TABLE t (id INTEGER PRIMARY KEY, own TEXT)");
  first.execute("INSERT INTO t VALUES (1, 'own')");
  second.execute("CREATE TABLE t (id INTEGER PRIMARY KEY, a INTEGER)");
  second.execute("INSERT INTO t VALUES (1, 10), (2, 20)");

  const std::pair<Value, const char*> cases[] = {
      {one, "1;10;"}, {Value::real(2), "2;20;"}, {Value::real(1.5), ""}, {Value(), ""}, {one, "1;10;"}};
  for (const auto& [key, expected] : cases) {
    EXPECT_EQ(look_up(second, key), expected) << key.debug_text();
    EXPECT_EQ(look_up(first, one), "1;own;");
  }

  second.execute("BEGIN");
  second.execute("DROP TABLE t");
  second.execute("CREATE TABLE t (a TEXT, id INTEGER PRIMARY KEY)");
  second.execute("INSERT INTO t VALUES ('new', 1)");
  EXPECT_EQ(look_up(second, one), "new;1;");
  second.execute("ROLLBACK");
  EXPECT_EQ(look_up(second, one), "1;10;");
  first.execute("DROP TABLE t");
  EXPECT_EQ(look_up(first, one), "1;10;");
}

}  // namespace
}  // namespace vorlane
