#include <gtest/gtest.h>
#include <pthread.h>

#include <functional>

#include "core/builder.h"
#include "sql/connection/connection.h"
#include "sql/value/value_text.h"
#include "support/failure.h"
#include "support/repeat.h"

namespace vorlane {
namespace {

class HostileStatements : public testing::Test {
 protected:
  Connection connection_{
      DatabaseBuilder{.passphrase = to_secret("pass"), .argon2_profile = Argon2Profile::Iot}
          .create_in_memory()};
};

void run_with_stack(size_t size, std::function<void()> work) {
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, size);
  const auto start = [](void* function) -> void* {
    (*static_cast<std::function<void()>*>(function))();
    return nullptr;
  };
  pthread_t thread;
  ASSERT_EQ(pthread_create(&thread, &attributes, start, &work), 0);
  pthread_join(thread, nullptr);
  pthread_attr_destroy(&attributes);
}

TEST_F(HostileStatements, NeverOverflowASmallStack) {
  connection_.execute("CREATE TABLE t (a INTEGER PRIMARY KEY)");
  connection_.execute("INSERT INTO t VALUES (1)");
  const std::string statements[] = {
      "SELECT a" + repeat("+1", 990) + " FROM t",
      "SELECT a FROM t WHERE a > 0" + repeat(" AND a > 0", 990),
      "SELECT (SELECT t.a" + repeat("::int", 990) + ") FROM t",
      "SELECT 1 FROM t, LATERAL (SELECT t.a" + repeat(" UNION SELECT 1", 980) + ") x",
      "SELECT 1 FROM t JOIN t u ON t.a = u.a" + repeat(" AND u.a > 0", 980),
      "SELECT " + repeat("NOT ", 990) + "TRUE",
      "SELECT 1" + repeat(" UNION SELECT 1", 990),
      "DELETE FROM t AS d WHERE d.a < 0" + repeat(" OR d.a < 0", 990),
      "SELECT JSONB_PATH_MATCH('1'::JSONB, '1 == 1" + repeat(" && 1 == 1", 990) + "')",
      "WITH RECURSIVE r (n, v) AS (SELECT 1, ARRAY[1] UNION ALL SELECT n + 1, ARRAY[v] FROM r WHERE n < 990) "
      "SELECT v || '' FROM r WHERE n = 990",
  };
  for (const std::string& sql : statements) {
    // The second time, the tree is the one that a large stack has parsed.
    for (int round = 0; round < 2; ++round) {
      std::string failure;
      run_with_stack(256 << 10, [&] { failure = failure_of([&] { connection_.execute(sql); }); });
      EXPECT_TRUE(failure.empty() || failure.ends_with("recursion limit exceeded")) << failure;
      run_with_stack(64 << 20, [&] { failure = failure_of([&] { connection_.execute(sql); }); });
      EXPECT_EQ(failure, "") << sql.substr(0, 60);
    }
  }
}

// In quadratic time each of these takes minutes.
TEST_F(HostileStatements, TakeLinearTime) {
  std::string members, keys;
  for (int i = 0; i < 200'000; ++i) {
    members += ",\"" + std::to_string(i) + "\":0";
    keys += ",\"" + std::to_string(i) + '"';
  }
  const std::string text = repeat("a", 4'000'000) + "b", wanted = repeat("a", 1'500'000) + "b";
  const struct {
    const char* sql;
    std::string first, second, expected;
  } cases[] = {
      {"SELECT INSTR($1, $2)", text, wanted, "2500001"},
      {"SELECT LENGTH(REPLACE($1, $2, ''))", text, wanted, "2500000"},
      {"SELECT LENGTH(TO_TSVECTOR($1 || $2))", "rat ", repeat("\u0301\u0316", 400'000), "1"},
      {"SELECT $1::JSONB ?& $2::JSON", "{\"\":0" + members + "}", "[\"\"" + keys + "]", "TRUE"},
  };
  for (const auto& [sql, first, second, expected] : cases) {
    const Row parameters = {Value::text(first), Value::text(second)};
    EXPECT_EQ(value_to_display(connection_.query_rows(sql, parameters)[0][0]), expected) << sql;
  }
}

}  // namespace
}  // namespace vorlane
