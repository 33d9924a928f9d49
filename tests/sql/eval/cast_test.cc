#include "sql/eval/cast.h"

#include <gtest/gtest.h>

#include <limits>

#include "sql/value/sql_error.h"
#include "support/failure.h"

namespace vorlane {
namespace {

constexpr int64_t kMost = std::numeric_limits<int64_t>::max();

std::string debug(const std::optional<Value>& value) { return value ? value->debug_text() : "none"; }

std::string cast(const Value& value, DataType target) {
  try {
    return eval_cast(value, target).debug_text();
  } catch (const SqlError& error) {
    return error.what();
  }
}

// What CAST, the implicit conversion and the lossless one make of a value.
TEST(Cast, ConvertsByEachRule) {
  const Value noon = Value::timestamp(kMicrosPerDay / 2);
  const struct {
    Value value;
    DataType target;
    const char *cast, *implicit, *lossless;
  } cases[] = {
      {Value(), ValueTag::Date, "Null", "Null", "Null"},
      {Value::text(" 42 "), ValueTag::Integer, "Integer(42)", "none", "none"},
      {Value::text("42"), ValueTag::Integer, "Integer(42)", "none", "Integer(42)"},
      {Value::text("+42"), ValueTag::Integer, "Integer(42)", "none", "none"},
      {Value::text("-4.7"), ValueTag::Integer, "Integer(-4)", "none", "none"},
      {Value::text("1e30"), ValueTag::Integer, "Integer(9223372036854775807)", "none", "none"},
      {Value::text("nan"), ValueTag::Integer, "Integer(0)", "none", "none"},
      {Value::text("abc"), ValueTag::Integer, "invalid value: cannot cast 'abc' to INTEGER", "none", "none"},
      {Value::text("1e999"), ValueTag::Real, "Real(inf)", "none", "none"},
      {Value::text("-.5"), ValueTag::Real, "Real(-0.5)", "none", "Real(-0.5)"},
      {Value::text("1e"), ValueTag::Real, "invalid value: cannot cast '1e' to REAL", "none", "none"},
      {Value::real(1e300), ValueTag::Integer, "Integer(9223372036854775807)", "Integer(9223372036854775807)",
       "none"},
      {Value::real(-3.9), ValueTag::Integer, "Integer(-3)", "Integer(-3)", "none"},
      {Value::integer(kMost), ValueTag::Real, "Real(9.223372036854776e+18)", "Real(9.223372036854776e+18)",
       "none"},
      {Value::text(" Yes "), ValueTag::Boolean, "Boolean(true)", "none", "none"},
      {Value::text("t"), ValueTag::Boolean, "invalid value: cannot cast 't' to BOOLEAN", "none", "none"},
      {Value::integer(2), ValueTag::Boolean, "Boolean(true)", "Boolean(true)", "none"},
      {Value::real(0), ValueTag::Boolean, "invalid value: cannot cast REAL to BOOLEAN", "none", "none"},
      {Value::blob("A"), ValueTag::Text, "Text(\"41\")", "none", "none"},
      {Value::text("A"), ValueTag::Blob, "Blob([65])", "none", "none"},
      {Value::integer(5), ValueTag::Text, "Text(\"5\")", "none", "none"},
      {Value::date(18'262), ValueTag::Integer, "invalid value: cannot cast DATE to INTEGER", "Integer(18262)",
       "none"},
      {Value::timestamp(-1), ValueTag::Date, "Date(-1)", "Date(-1)", "none"},
      {noon, ValueTag::Date, "Date(0)", "Date(0)", "none"},
      {Value::date(1), ValueTag::Timestamp, "Timestamp(86400000000)", "Timestamp(86400000000)",
       "Timestamp(86400000000)"},
      {Value::date(kDateInfinity), ValueTag::Integer, "invalid value: cannot cast DATE to INTEGER", "none",
       "none"},
      {Value::integer(3), ValueTag::Interval, "Interval { months: 0, days: 3, micros: 0 }",
       "Interval { months: 0, days: 3, micros: 0 }", "none"},
      {Value::integer(-1), ValueTag::Time, "invalid value: cannot cast INTEGER to TIME", "none", "none"},
      {Value::text("{\"a\": 1}"), ValueTag::Json, "Json(\"{\\\"a\\\": 1}\")", "Json(\"{\\\"a\\\": 1}\")",
       "Json(\"{\\\"a\\\": 1}\")"},
      {Value::text("{"), ValueTag::Jsonb, "invalid value: cannot cast TEXT to JSONB", "none", "none"},
      {Value::text("[1, 2,,3]"), {ValueTag::Vector, 3}, "Vector([1.0, 2.0, 3.0])", "none", "none"},
      {Value::text("[1,2"),
       {ValueTag::Vector, 2},
       "invalid value: invalid vector element: '[1'",
       "none",
       "none"},
      {Value::text("[1,2]"),
       {ValueTag::Vector, 3},
       "invalid value: vector literal has 2 elements, expected 3",
       "none",
       "none"},
      {Value::vector(std::vector<float>{1, 2}),
       {ValueTag::Vector, 3},
       "invalid value: cannot cast VECTOR(2) to VECTOR(3) (dim mismatch)",
       "none",
       "none"},
  };
  for (const auto& [value, target, expected, implicit, lossless] : cases) {
    const std::string what = value.debug_text() + " as " + target.to_string();
    EXPECT_EQ(cast(value, target), expected) << what;
    EXPECT_EQ(debug(coerce_to(value, target)), implicit) << what;
    EXPECT_EQ(debug(coerce_lossless(value, target)), lossless) << what;
  }
  EXPECT_EQ(failure_of([] { coerce_for_column(Value::text("x"), ValueTag::Integer, "n", false); }),
            "type mismatch: expected INTEGER, got TEXT for column 'n'");
  EXPECT_EQ(failure_of([] { coerce_for_column(Value::text("[1e999]"), ValueTag::Jsonb, "doc", false); }),
            "type mismatch: expected JSONB, got TEXT for column 'doc': unsupported number: 1e999");
}

}  // namespace
}  // namespace vorlane
