#include "sql/json/path_functions.h"

#include <gtest/gtest.h>

#include "sql/datetime/zone_text.h"
#include "sql/json/operators.h"
#include "sql/json/outcome.h"

namespace vorlane {
namespace {

// A statement of 2024-07-01 in Berlin.
StatementContext berlin() {
  StatementContext context;
  context.zone = parse_time_zone("Europe/Berlin");
  context.date = 19'905;
  return context;
}

TEST(PathFunctions, GiveWhatPeopleAskFor) {
  const Value null, yes = Value::boolean(true), no = Value::boolean(false);
  const Value one = jsonb(R"({"a":[1,2],"s":"x\"y","n":1.50,"z":null})"), vars = jsonb(R"({"x":1})");
  const Value noon = json(R"(["2024-07-01 12:00:00","2024-07-01 10:00:00Z"])");
  const Value tests_zone = text("$[0].datetime() == $[1].datetime()");
  const struct {
    PathFunction* function;
    std::vector<Value> arguments;
    const char* expected;
  } cases[] = {
      {eval_jsonb_path_exists, {one, text("$.a[*] ? (@ > $x)"), vars}, "BOOLEAN TRUE"},
      {eval_jsonb_path_exists, {one, text("$.b")}, "BOOLEAN FALSE"},
      {eval_jsonb_path_exists, {one, text("$.b == 1")}, "BOOLEAN TRUE"},
      {eval_jsonb_path_exists, {one, json("\"x\"")}, "BOOLEAN TRUE"},
      {eval_jsonb_path_exists, {one, text("strict $.b"), null, yes}, "NULL"},
      {eval_jsonb_path_exists,
       {one, text("strict $.b"), null, null},
       R"(invalid value: JSON path eval: JSON object does not contain key "b")"},
      {eval_jsonb_path_exists,
       {one, text("$x"), null, yes},
       R"(invalid value: JSON path eval: could not find jsonpath variable "x")"},
      {eval_jsonb_path_exists,
       {one, text("$."), vars, yes},
       R"(invalid value: invalid JSON path: at position 1, syntax error at or near "." of jsonpath input)"},
      {eval_jsonb_path_exists,
       {one, text("$"), json("[1]"), yes},
       "invalid value: jsonpath vars argument must be a JSONB object"},
      {eval_jsonb_path_exists,
       {one, text("$"), vars, number(1)},
       "type mismatch: expected BOOLEAN, got INTEGER"},
      {eval_jsonb_path_exists, {one, jsonb("\"$\"")}, "type mismatch: expected TEXT path, got JSONB"},
      {eval_jsonb_path_exists, {text("{}"), text("$")}, "type mismatch: expected JSON or JSONB, got TEXT"},
      {eval_jsonb_path_exists_tz,
       {one, text("$"), null, null, null},
       "invalid value: jsonb_path_exists_tz: expected 2..=4 arguments"},
      {eval_jsonb_path_match, {one, text("$.a[*] == 2")}, "BOOLEAN TRUE"},
      {eval_jsonb_path_match, {one, text("$.z")}, "invalid value: jsonb_path_match: result is not a boolean"},
      {eval_jsonb_path_match, {one, text("$.z"), null, yes}, "NULL"},
      {eval_jsonb_path_match, {one, text("1 / 0"), null, yes}, "NULL"},
      {eval_jsonb_path_match,
       {one, text("$.a[*]")},
       "invalid value: jsonb_path_match: expected exactly one boolean result"},
      {eval_jsonb_path_match,
       {noon, tests_zone, null, yes},
       "invalid value: JSON path eval: cannot convert value from timestamp to timestamptz without time zone "
       "usage"},
      {eval_jsonb_path_match_tz, {noon, tests_zone}, "BOOLEAN TRUE"},
      {eval_jsonb_path_query_array, {one, text("$.a[*]")}, "JSONB [1,2]"},
      {eval_jsonb_path_query_array, {one, text("$.b")}, "JSONB []"},
      {eval_jsonb_path_query_array, {one, text("strict $.b"), null, yes}, "JSONB []"},
      {eval_jsonb_path_query_array_tz,
       {noon, text("$[0].timestamp_tz()")},
       R"(JSONB ["2024-07-01T12:00:00+02:00"])"},
      {eval_jsonb_path_query_first, {one, text("$.a[*]")}, "JSONB 1"},
      {eval_jsonb_path_query_first, {one, text("$.b")}, "NULL"},
      {eval_jsonb_path_query_first_tz, {noon, text("$[1].time()")}, R"(JSONB "12:00:00")"},
      {eval_json_query, {one, text("$.a[*]")}, "JSONB [1,2]"},
      {eval_json_query, {one, text("$.a[0]")}, "JSONB 1"},
      {eval_json_query, {one, text("$.b")}, "NULL"},
      {eval_json_value, {one, text("$.s")}, "TEXT x\"y"},
      {eval_json_value, {json("[1.50]"), text("$[0]")}, "TEXT 1.50"},
      {eval_json_value, {one, text("$.a")}, "TEXT [1,2]"},
      {eval_json_value, {one, text("$.z")}, "NULL"},
      {eval_json_exists, {one, text("$.z")}, "BOOLEAN TRUE"},
  };
  for (const auto& [function, arguments, expected] : cases)
    EXPECT_EQ(outcome([&] { return function(arguments, berlin()); }), expected)
        << value_to_display(arguments[1]);
}

TEST(PathFunctions, StandBehindOperators) {
  const Value mixed = jsonb(R"([1,"true",true,"2024-07-01"])");
  const struct {
    BinOp op;
    const char* path;
    const char* expected;
  } cases[] = {
      {BinOp::JsonPathExists, "$[*] ? (@ == 1)", "BOOLEAN TRUE"},
      {BinOp::JsonPathMatch, "$[*]", "BOOLEAN TRUE"},
      {BinOp::JsonPathMatch, "$[0, 1]", "BOOLEAN FALSE"},
      {BinOp::JsonPathMatch, "$[9]", "BOOLEAN FALSE"},
      {BinOp::JsonPathExistsTz, "$[3].timestamp_tz()", "BOOLEAN TRUE"},
      {BinOp::JsonPathMatchTz, "$[9]",
       "invalid value: jsonb_path_match_tz: expected exactly one boolean result"},
  };
  for (const auto& [op, path, expected] : cases)
    EXPECT_EQ(outcome([&] { return eval_json_op(mixed, op, text(path), berlin()); }), expected) << path;
}

}  // namespace
}  // namespace vorlane
