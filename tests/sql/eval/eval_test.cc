#include "sql/eval/eval.h"

#include <gtest/gtest.h>

#include <bit>

#include "sql/eval/bind_names.h"
#include "sql/eval/kernels.h"
#include "sql/parser/parse.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// The row of all cases: two columns of source t, and one of u.
const ScopeColumn kColumns[] = {{"t.a"}, {"t.name", Collation::NoCase}, {"u.b"}};
const Row kRow = {Value::integer(5), Value::text("Abc"), Value()};

std::string evaluate(const Expr& expr, const ColumnScope& scope) {
  const Value parameters[] = {Value::integer(7)};
  const StatementContext context{.parameters = parameters};
  try {
    return eval_expr(expr, {.statement = context, .scope = scope, .row = kRow}).debug_text();
  } catch (const SqlError& error) {
    return error.what();
  }
}

// Each expression gives the same with its names as names and as positions.
void check(const std::vector<std::pair<const char*, const char*>>& cases) {
  const ColumnScope scope(kColumns);
  for (const auto& [sql, expected] : cases) {
    Expr expr = parse_stored_expression(sql);
    EXPECT_EQ(evaluate(expr, scope), expected) << sql;
    bind_names(expr, scope);
    EXPECT_EQ(evaluate(expr, scope), expected) << sql << ", bound";
  }
}

TEST(Eval, ReadsColumnsAndParameters) {
  check({
      {"a", "Integer(5)"},
      {"t.a", "Integer(5)"},
      {"b", "Null"},
      {"zz.a", "Integer(5)"},
      {"u.a", "column 'u.a' not found"},
      {"missing", "column 'missing' not found"},
      {"$1", "Integer(7)"},
      {"$3", "parameter count mismatch: expected 3, got 1"},
      {"name = 'aBC'", "Boolean(true)"},
      {"name = 'aBC' COLLATE BINARY", "Boolean(false)"},
      {"'aBC' IN ('x', name)", "Boolean(true)"},
      {"name BETWEEN 'abb' AND 'abd'", "Boolean(true)"},
  });
}

TEST(Eval, FollowsTheOperators) {
  check({
      {"1 + 2 * 3", "Integer(7)"},
      {"7 / -2", "Integer(-3)"},
      {"-7 % 2", "Integer(-1)"},
      {"1 / 2.0", "Real(0.5)"},
      {"9223372036854775807 + 1", "integer overflow"},
      {"(-9223372036854775807 - 1) / -1", "integer overflow"},
      {"1 / 0", "division by zero"},
      {"'abc' / 0.0", "division by zero"},
      {"'a' + 1", "type mismatch: expected numeric, got TEXT and INTEGER"},
      {"'abc' || 1", "Text(\"abc1\")"},
      {"NULL || 'a'", "Null"},
      {"1 = 1.0", "Boolean(true)"},
      {"'10' > 5", "Boolean(true)"},
      {"NULL AND FALSE", "Boolean(false)"},
      {"NULL OR 1", "Boolean(true)"},
      {"NULL AND TRUE", "Null"},
      {"FALSE AND 'x'", "type mismatch: expected BOOLEAN, got TEXT"},
      {"NOT 0", "Boolean(true)"},
      {"NOT 'x'", "type mismatch: expected BOOLEAN, got TEXT"},
      {"-'x'", "type mismatch: expected numeric or INTERVAL, got TEXT"},
      {"ARRAY[1, 2] < ARRAY[1, 3]", "Boolean(true)"},
      {"CAST('[3,4]' AS VECTOR(2)) <-> CAST('[0,0]' AS VECTOR(2))", "Real(5.0)"},
      {"CAST('[0,0]' AS VECTOR(2)) <=> CAST('[1,1]' AS VECTOR(2))", "Null"},
      {"CAST('[1]' AS VECTOR(1)) <-> 'x'", "type mismatch: expected VECTOR, got VECTOR(1) vs TEXT"},
  });
}

// The bits of a NaN tell where it sorts, and so where an index keeps it.
TEST(Eval, LeavesTheSameNaNOnEveryProcessor) {
  constexpr uint64_t kOne = 0x3FF0000000000000, kInfinity = 0x7FF0000000000000;
  constexpr uint64_t kSignalling = 0x7FF0000000000001, kNegative = 0xFFF8000000000002;
  const struct {
    uint64_t a, b, difference;
  } cases[] = {
      {kInfinity, kInfinity, 0xFFF8000000000000},   {kSignalling, kOne, 0x7FF8000000000001},
      {kOne, kSignalling, 0x7FF8000000000001},      {kNegative, kSignalling, kNegative},
      {kSignalling, kNegative, 0x7FF8000000000001},
  };
  for (const auto& [a, b, difference] : cases) {
    const double result = Subtraction::apply(std::bit_cast<double>(a), std::bit_cast<double>(b));
    EXPECT_EQ(std::bit_cast<uint64_t>(result), difference) << std::hex << a << ' ' << b;
  }
}

TEST(Eval, CalculatesWithDates) {
  check({
      {"DATE '2024-01-31' + INTERVAL '1 month'", "Timestamp(1709164800000000)"},
      {"DATE '2024-03-01' - DATE '2024-02-01'", "Integer(29)"},
      {"2 + DATE '1970-01-01'", "Date(2)"},
      {"2 - DATE '1970-01-01'", "type mismatch: expected numeric, got INTEGER and DATE"},
      {"TIME '01:00' - INTERVAL '2 hours'", "Time(82800000000)"},
      {"DATE '2024-01-01' + 1.5",
       "type mismatch: expected INTEGER or INTERVAL for date/time arithmetic (use CAST for REAL), got DATE "
       "and REAL"},
      {"TIMESTAMP '1970-01-01 00:00' + 1",
       "type mismatch: expected INTERVAL (use CAST or explicit unit), got TIMESTAMP and INTEGER"},
      {"INTERVAL '1 month' = INTERVAL '30 days'", "Boolean(true)"},
      {"INTERVAL '1 month' / 3", "Interval { months: 0, days: 10, micros: 0 }"},
      {"1.5 * INTERVAL '1 day'", "Interval { months: 0, days: 1, micros: 43200000000 }"},
      {"DATE '2024-01-01' = '2024-01-01'", "Boolean(true)"},
      {"DATE '2024-01-01' = 'garbage'", "Boolean(false)"},
      {"DATE '2024-01-01' < TIMESTAMP '2024-01-01 00:01'", "Boolean(true)"},
      {"INTERVAL '1 day' = 1", "Boolean(true)"},
  });
}

TEST(Eval, FollowsTheRulesOfNull) {
  check({
      {"NULL IS NULL", "Boolean(true)"},
      {"NULL IS DISTINCT FROM NULL", "Boolean(false)"},
      {"1 IS DISTINCT FROM NULL", "Boolean(true)"},
      {"5 BETWEEN 1 AND NULL", "Null"},
      {"0 BETWEEN 1 AND NULL", "Boolean(false)"},
      {"0 NOT BETWEEN 1 AND NULL", "Boolean(true)"},
      {"CASE WHEN 0 THEN 'a' ELSE 'b' END", "Text(\"b\")"},
      {"CASE WHEN 'x' THEN 'a' END", "Text(\"a\")"},
      {"CASE NULL WHEN NULL THEN 1 ELSE 2 END", "Integer(2)"},
      {"COALESCE(NULL, 1, 1/0)", "Integer(1)"},
      {"1 IN (2, NULL)", "Null"},
      {"2 IN (2, NULL)", "Boolean(true)"},
      {"1 NOT IN (2, 3)", "Boolean(true)"},
      {"NULL IN ()", "Boolean(false)"},
      {"1 NOT IN ()", "Boolean(true)"},
      {"1 = ANY(ARRAY[2, NULL])", "Null"},
      {"3 < ALL(ARRAY[2, NULL])", "Boolean(false)"},
      {"NULL = ALL(ARRAY[])", "Boolean(true)"},
      {"1 = ANY(5)", "type mismatch: expected ARRAY, got INTEGER"},
  });
}

TEST(Eval, MatchesPatterns) {
  check({
      {"'ABC' LIKE 'a_c'", "Boolean(true)"},
      {"'É' LIKE 'é'", "Boolean(false)"},
      {"'aéb' LIKE 'a_b'", "Boolean(true)"},
      {"'' LIKE '_'", "Boolean(false)"},
      {"'aab' LIKE '%ab'", "Boolean(true)"},
      {"'ab' LIKE '%b_'", "Boolean(false)"},
      {"'a_c' LIKE 'a!_c' ESCAPE '!'", "Boolean(true)"},
      {"'abc' LIKE 'a!_c' ESCAPE '!'", "Boolean(false)"},
      {"'a!' LIKE 'a!' ESCAPE '!'", "Boolean(true)"},
      {"5 LIKE '5'", "type mismatch: expected TEXT, got INTEGER"},
      {"'x' LIKE 'x' ESCAPE 'ab'", "invalid value: ESCAPE must be a single character"},
  });
}

TEST(Eval, CallsFunctions) {
  check({
      {"UPPER('straße')", "Text(\"STRAßE\")"},
      {"LENGTH('héllo') + LENGTH(CAST('é' AS BLOB))", "Integer(7)"},
      {"SUBSTR('hello', -3)", "Text(\"llo\")"},
      {"SUBSTR('hello', 0, 2)", "Text(\"h\")"},
      {"SUBSTR('hello', -7, 3)", "Text(\"h\")"},
      {"SUBSTR('hello', 3, -2)", "Text(\"he\")"},
      {"SUBSTR('héllo', 2, 2)", "Text(\"él\")"},
      {"SUBSTR(CAST('abc' AS BLOB), 2)", "Blob([98, 99])"},
      {"SUBSTR('hello', 2.0)", "type mismatch: expected INTEGER, got REAL"},
      {"TRIM('xxaxx', 'x') || LTRIM('  b ') || RTRIM('cé', 'é')", "Text(\"ab c\")"},
      {"INSTR('aébc', 'b')", "Integer(3)"},
      {"REPLACE('aaa', 'aa', 'b') || REPLACE('abc', '', NULL)", "Text(\"baabc\")"},
      {"CONCAT('a', NULL, 1)", "Text(\"a1\")"},
      {"HEX('A') || HEX(CAST('é' AS BLOB)) || HEX(255)", "Text(\"41C3A9255\")"},
      {"TYPEOF(NULL)", "Text(\"null\")"},
      {"ABS(-9223372036854775807 - 1)", "integer overflow"},
      {"CEIL(1.2) + FLOOR(-1.2) + SIGN(-3.5)", "Integer(-1)"},
      {"SQRT(-1)", "Null"},
      {"ROUND(-2.5)", "Real(-3.0)"},
      {"ROUND(1234.5678, 2)", "Real(1234.57)"},
      {"ROUND(1234.5, -2)", "Real(1200.0)"},
      {"ROUND(1e308, 2) = 1e308", "Boolean(true)"},
      {"AGE(1, 2, 3)", "invalid value: AGE requires 2 argument(s), got 3"},
      {R"('{"a":1,"c":2,"e":3}'::JSONB ?& '["e","a","a"]'::JSON)", "Boolean(true)"},
      {R"('{"a":1,"c":2,"e":3}'::JSONB ?| '["f","b","d"]'::JSON)", "Boolean(false)"},
      {"GREATEST(1, NULL, 3)", "Integer(3)"},
      {"COALESCE(DATE('now', NULL), TIME('now', NULL), DATETIME('now', NULL), STRFTIME('%F', NOW(), NULL),"
       " JULIANDAY(NOW(), NULL), UNIXEPOCH(NOW(), NULL))",
       "Null"},
      {"MAX(2, 2.0)", "Integer(2)"},
      {"MIN(2, 2.0)", "Real(2.0)"},
      {"MAX(1, NULL)", "Null"},
      {"GREATEST(name, 'aba')", "Text(\"Abc\")"},
      {"ABS()", "invalid value: ABS requires 1 argument(s), got 0"},
      {"SUBSTR('x')", "invalid value: SUBSTR requires 2 or 3 arguments"},
      {"MIN(1)", "invalid value: MIN requires at least 2 argument(s), got 1"},
      {"RAND()", "unsupported: scalar function: RAND"},
      {"MAKE_DATE(2024, 2, 29)", "Date(19782)"},
      {"JSONB_TYPEOF(CAST('[1]' AS JSONB))", "Text(\"array\")"},
  });
}

}  // namespace
}  // namespace vorlane
