#include "sql/tree/expr_traits.h"
#include "sql/planner/constant_values.h"

#include <gtest/gtest.h>

#include "sql/eval/stands_still.h"
#include "sql/parser/parse.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

const StatementContext kStatement;

TEST(ExprProps, Constants) {
  for (const char* text :
       {"1 + 2", "upper('x')", "$1 || 'a'", "CAST('2024-01-01' AS DATE)", "CASE WHEN $1 THEN 1 END",
        "1 IN (1, $2)", "DATE('2024-01-01')", "to_tsvector('a') @@ to_tsquery('a')", "1 = ANY (ARRAY[1])"})
    EXPECT_TRUE(expr_is_constant(parse_stored_expression(text))) << text;
  for (const char* text :
       {"a", "1 + t.a", "random()", "now()", "DATE($1)", "DATE('now')", "1 IN (SELECT 1)",
        "EXISTS (SELECT 1)", "'{}' @? $1", "'{}' @? '$.a.datetime() < \"12:00\".time_tz()'",
        "row_number() OVER ()", "1 = ANY (SELECT 1)"})
    EXPECT_FALSE(expr_is_constant(parse_stored_expression(text))) << text;
}

TEST(ExprProps, StandStillWithinAStatement) {
  const SuppliedRows of_trigger{.old_and_new = true};
  for (const char* text : {"1 + 2", "now() - $1", "DATE('now')", "DATE($1)", "new.a + OLD.b"})
    EXPECT_TRUE(stands_still(parse_stored_expression(text), of_trigger)) << text;
  for (const char* text : {"a", "1 + random()", "clock_timestamp()", "(SELECT 1)", "excluded.a"})
    EXPECT_FALSE(stands_still(parse_stored_expression(text), of_trigger)) << text;
}

TEST(ExprProps, WindowFunctions) {
  for (const char* text :
       {"row_number() OVER ()", "1 + row_number() OVER ()", "coalesce(a, row_number() OVER ())",
        "CASE WHEN a THEN row_number() OVER () END", "abs(row_number() OVER ())"})
    EXPECT_TRUE(expr_contains_window_function(parse_stored_expression(text))) << text;
  for (const char* text : {"a + 1", "a BETWEEN 1 AND row_number() OVER ()", "row_number() OVER () IN (1, 2)",
                           "(SELECT row_number() OVER ())"})
    EXPECT_FALSE(expr_contains_window_function(parse_stored_expression(text))) << text;
}

TEST(ExprProps, ValuesOfConstants) {
  EXPECT_EQ(eval_const_integer(parse_stored_expression("2 * 5"), kStatement), 10);
  for (const auto& [text, type] : {std::pair{"'10'", "TEXT"}, {"NULL", "NULL"}, {"1.5", "REAL"}}) {
    try {
      eval_const_integer(parse_stored_expression(text), kStatement);
      ADD_FAILURE() << text;
    } catch (const SqlError& error) {
      EXPECT_EQ(error.what(), std::string("type mismatch: expected INTEGER, got ") + type);
    }
  }
  EXPECT_EQ(try_constant(parse_stored_expression("'a' || 'b'"), kStatement)->as_text(), "ab");
  EXPECT_EQ(try_constant(parse_stored_expression("1 / 0"), kStatement), std::nullopt);
}

}  // namespace
}  // namespace vorlane
