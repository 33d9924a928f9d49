#include "sql/parser/parse.h"

#include <gtest/gtest.h>

#include <fstream>
#include <thread>

#include "sql/parser/rename_column.h"
#include "sql/tree/debug_text.h"
#include "sql/value/sql_error.h"
#include "support/repeat.h"

namespace vorlane {
namespace {

std::string outcome(std::string_view sql) {
  try {
    return debug_text(parse_sql(sql, TextOrigin::User));
  } catch (const SqlError& error) {
    return std::string("error: ") + error.what();
  }
}

// The statement as the catalog would keep it in the body of a trigger.
std::string rendering(const std::string& sql) {
  const std::string script = "CREATE TRIGGER g AFTER INSERT ON t BEGIN " + sql + "\n; END";
  const auto statements = parse_sql_multi(script, TextOrigin::Engine);
  return statements.front().as<CreateTriggerStmt>()->body_sql;
}

// statements.txt has a statement on each line, and below it the tree or the error that it gives.
TEST(Parse, GivesTheTreeOrTheError) {
  std::ifstream file("tests/sql/parser/statements.txt");
  std::string sql, expected;
  size_t count = 0;
  while (std::getline(file, sql)) {
    if (sql.empty() || sql.front() == '#') continue;
    ASSERT_TRUE(std::getline(file, expected)) << sql;
    const std::string found = outcome(sql);
    EXPECT_EQ("  " + found, expected) << sql;
    if (!found.starts_with("error: ")) {
      EXPECT_EQ(parse_sql(rendering(sql), TextOrigin::User), parse_sql(sql, TextOrigin::User)) << sql;
    }
    ++count;
  }
  EXPECT_GT(count, 300);
}

TEST(Parse, CutsScriptsAtTheirSemicolons) {
  const struct {
    const char* script;
    std::vector<std::string> statements;
  } cases[] = {
      {";SELECT 'a;b'; SELECT \";\" -- c;d\n; /* ; */ ROLLBACK;",
       {"Select { columns: [Text(\"a;b\")] }", "Select { columns: [;] }", "Rollback"}},
      {"CREATE TRIGGER g AFTER INSERT ON t BEGIN SELECT 1; SELECT 2; END; COMMIT",
       {"CreateTrigger { name: \"g\", timing: After, events: [Insert], target: \"t\", body: \"SELECT "
        "1;SELECT 2\" }",
        "Commit"}},
      {"CREATE TRIGGER g AFTER INSERT ON t SELECT 1; SELECT 2",
       {"CreateTrigger { name: \"g\", timing: After, events: [Insert], target: \"t\", body: \"SELECT 1\" }",
        "Select { columns: [Integer(2)] }"}},
  };
  for (const auto& [script, expected] : cases) {
    std::vector<std::string> found;
    for (const Statement& statement : parse_sql_multi(script, TextOrigin::User))
      found.push_back(debug_text(statement));
    EXPECT_EQ(found, expected);
  }
}

TEST(Parse, TrustsTheTextsOfTheEngine) {
  const Statement view = parse_sql("SELECT new.a, T.b FROM s.t", TextOrigin::Engine);
  EXPECT_EQ(debug_text(view), "Select { columns: [new.a, s.t.b AS t.b], from: \"s.t\" }");
  EXPECT_EQ(debug_text(parse_stored_expression("a > $1")), "Gt(a, $1)");
  EXPECT_NO_THROW(parse_sql("DELETE FROM t WHERE a -> 'b'", TextOrigin::Engine));
  EXPECT_NO_THROW(
      parse_sql("WITH RECURSIVE n AS (SELECT 1 UNION SELECT 2 FROM n OUTER JOIN m LIMIT 3) SELECT 4",
                TextOrigin::Engine));
  EXPECT_NO_THROW(parse_stored_expression("IIF(a -> 'b', 1, 0)"));
  EXPECT_THROW(parse_stored_expression("a > 1, 2"), SqlError);
}

TEST(RenameColumn, LeavesOtherNamesAlone) {
  const struct {
    const char *expression, *old_name, *new_name, *expected;
  } cases[] = {
      {"Date > date '2024-01-01' AND date(t.\"DATE\") <> 'date'", "date", "born",
       "born > date '2024-01-01' AND date(t.born) <> 'date'"},
      {"a + b::a", "a", "the \"a\"", "\"the \"\"a\"\"\" + b::a"},
      {"a > 0", "a", "order", "\"order\" > 0"},
      {"ab + a_b", "a", "c", "ab + a_b"},
  };
  for (const auto& [expression, old_name, new_name, expected] : cases)
    EXPECT_EQ(rename_column(expression, old_name, new_name), expected);
}

// Each of these would end the process if its depth were not bounded.
TEST(Parse, EndsHostileTextsWithAnError) {
  constexpr size_t kMany = 100'000;
  const std::string texts[] = {
      "SELECT 1" + repeat("+1", kMany),
      "SELECT " + repeat("(", kMany),
      "SELECT " + repeat("NOT ", kMany) + "1",
      "SELECT " + repeat("- ", kMany) + "1",
      "SELECT " + repeat("+", 10 * kMany) + "1",
      "SELECT " + repeat("$$", 10 * kMany),
      "SELECT 1" + repeat("::int", kMany),
      "SELECT a" + repeat(" IS NULL", kMany),
      "SELECT 1" + repeat(" UNION SELECT 1", kMany),
      "SELECT " + repeat("f(", kMany),
      "SELECT " + repeat("CASE WHEN ", kMany),
      "SELECT * FROM " + repeat("(SELECT * FROM ", kMany),
      "SELECT * FROM " + repeat("(", kMany),
      repeat("EXPLAIN ", kMany) + "SELECT 1",
      repeat("CREATE TRIGGER g AFTER INSERT ON t BEGIN ", kMany),
      "SELECT " + repeat("NULLIF(", 40) + "1" + repeat(",1)", 40),
  };
  for (const std::string& text : texts)
    EXPECT_THROW(parse_sql(text, TextOrigin::User), SqlError) << text.substr(0, 60);
}

TEST(Parse, CountsNoOperatorAsNesting) {
  EXPECT_NO_THROW(parse_stored_expression(repeat("(a OR b AND NOT c = -", 49) + "1" + repeat(")", 49)));
  EXPECT_THROW(parse_stored_expression(repeat("(", 50) + "1" + repeat(")", 50)), SqlError);
  EXPECT_THROW(parse_stored_expression(repeat("NOT ", 600) + "1" + repeat("+1", 600)), SqlError);
}

// A tree of the greatest height is copied, compared and released on the stack of an ordinary thread.
TEST(Parse, BoundsTheHeightOfTrees) {
  std::thread([] {
    const Expr tall = parse_stored_expression("a" + repeat("+1", 999));
    const Expr copy = tall;
    EXPECT_EQ(copy, tall);
    EXPECT_GT(debug_text(copy).size(), 10'000);
  }).join();
}

}  // namespace
}  // namespace vorlane
