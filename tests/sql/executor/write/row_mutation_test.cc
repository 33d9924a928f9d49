#include "sql/executor/write/row_mutation.h"

#include <gtest/gtest.h>

#include "core/builder.h"
#include "sql/connection/connection.h"

namespace vorlane {
namespace {

// Each row refers to the one before it. Were the cascade a recursion, the stack would not last.
TEST(RowMutation, FollowsAChainToItsEnd) {
  const auto database = DatabaseBuilder{.passphrase = to_secret("pass"), .argon2_profile = Argon2Profile::Iot}
                            .create_in_memory();
  Connection connection(database);
  connection.execute(
      "CREATE TABLE link (id INTEGER PRIMARY KEY, previous INTEGER REFERENCES link (id) ON DELETE CASCADE)");
  connection.execute("BEGIN");
  connection.execute("INSERT INTO link VALUES (0, NULL)");
  for (int64_t id = 1; id < 100'000; ++id)
    connection.execute("INSERT INTO link VALUES ($1, $1 - 1)", std::array{Value::integer(id)});
  connection.execute("COMMIT");
  connection.execute("DELETE FROM link WHERE id = 1");
  EXPECT_EQ(database->begin_read()->find_tree("link")->entries, 1);
}

}  // namespace
}  // namespace vorlane
