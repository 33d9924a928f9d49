#include "sql_json_path/eval.h"

#include <gtest/gtest.h>

#include "base/storage_error.h"
#include "sql/value/sql_error.h"
#include "sql_json_path/evaluate.h"

namespace vorlane {
namespace {

struct Case {
  const char* document;
  const char* path;
  const char* result;
};

void check(std::span<const Case> cases) {
  for (const auto& [document, path, result] : cases)
    EXPECT_EQ(evaluate(document, path), result) << document << "  " << path;
}

TEST(PathEvaluation, FollowsAccessors) {
  check(std::vector<Case>{
      {R"([{"a":1},{"a":2}])", "$.a", "1 2"},
      {R"([{"a":1},{"b":2}])", "$.a", ""},
      {R"([{"a":1},{"a":2}])", "strict $.a", "jsonpath member accessor can only be applied to an object"},
      {R"({"a":1})", "strict $.b", R"(JSON object does not contain key "b")"},
      {R"([{"b":1,"a":2},{"c":3}])", "$.*", "2 1 3"},
      {R"([{"b":1},2])", "$.*", ""},
      {"[1]", "strict $.*", "jsonpath wildcard member accessor can only be applied to an object"},
      {"1", "$[*]", "1"},
      {"1", "strict $[*]", "jsonpath wildcard array accessor can only be applied to an array"},
      {"5", "$[0]", "5"},
      {"5", "$[1]", ""},
      {"5", "strict $[0]", "jsonpath array accessor can only be applied to an array"},
      {"[1,2,3]", "$[1 to 10]", "2 3"},
      {"[1,2,3]", "$[-5 to 0, 0, 1.9]", "1 1 2"},
      {"[1,2,3]", "strict $[1 to 10]", "jsonpath array subscript is out of bounds"},
      {"[1,2,3]", "strict $[2 to 1]", "jsonpath array subscript is out of bounds"},
      {"[1,2,3]", "$[2147483648]", "jsonpath array subscript is out of integer range"},
      {"[1,2,3]", "$[1e99999]", "jsonpath array subscript is out of integer range"},
      {"[1,2,3]", R"($["1"])", "jsonpath array subscript is not a single numeric value"},
      {"[1,2,3]", "$[$.x]", "jsonpath array subscript is not a single numeric value"},
      {R"({"a":[10,20],"i":1})", "$ ? (@.a[@.i] == 20).i", "1"},
      {R"({"a":{"b":1},"c":[2]})", "$.**", R"({"a":{"b":1},"c":[2]} {"b":1} [2] 1)"},
      {R"({"a":{"b":1},"c":[2]})", "$.**{1}", R"({"b":1} [2])"},
      {R"({"a":{"b":1},"c":[2]})", "$.**{1 to last}", R"({"b":1} [2] 1)"},
      {R"({"a":{"b":1},"c":[2]})", "$.**{last}", "1"},
      {R"({"a":{"b":1},"c":[2]})", "$.**{5}", ""},
      {"[]", "$.**{last}", ""},
      {"[]", "strict $.**{last}", "[]"},
      {"[1,2,3]", "$ ? (@ > 1)", "2 3"},
      {"[1,2,3]", "strict $ ? (@ > 1)", ""},
      {"1", "$list[0] + $one", "2"},
      {"1", "$two", R"(could not find jsonpath variable "two")"},
  });
  EXPECT_EQ(evaluate("[1,2,3]", "$[*]", {}, true), "1");
  EXPECT_EQ(evaluate("[1,2,3]", "$ ? (@ > 1)", {}, true), "2");
  EXPECT_EQ(evaluate("[[],[1,2],[3]]", "$[*][*]", {}, true), "1");
}

TEST(PathEvaluation, KnowsThreeTruths) {
  check(std::vector<Case>{
      {R"({"a":"x"})", "$.a == 1", "null"},
      {"{}", "$.a == 1", "false"},
      {"{}", "!($.x == 1)", "true"},
      {R"({"a":"x"})", "($.a == 1) is unknown", "true"},
      {"1", "1 == 1.0 && 1e2 == 100 && -0 == 0 && -2 < -1 && 0.5 < 5 && 0.05 > 0", "true"},
      {"1", R"("a" < "b" && "10" < "9" && "ab" > "a" && true > false)", "true"},
      {"1", "null == null && null != 1 && !(null < 1) && !(null < null) && null <= null", "true"},
      {"1", R"(1 == "1")", "null"},
      {R"({"a":[1,2]})", "$.a == $.a", "null"},
      {R"([1,"a",2])", "$[*] == 2", "true"},
      {R"([2,"a"])", "strict $[*] == 2", "null"},
      {R"(["a",2])", "$[*] > 5", "null"},
      {"1e-20000", "$ == 1", "value overflows numeric format"},
      {R"({"a":"abc"})", R"($.a starts with "ab")", "true"},
      {R"({"a":1})", R"($.a starts with "ab")", "null"},
      {R"({"a":"abc"})", "$.a starts with $one", "null"},
      {R"({"a":"abc"})", "$.a starts with $two", R"(could not find jsonpath variable "two")"},
      {R"(["a\nc",1])", R"($[*] like_regex "a.c")", "null"},
      {R"(["a\nc",1])", R"($[*] like_regex "a.c" flag "s")", "true"},
      {R"("xay")", R"($ like_regex "A" flag "i")", "true"},
      {R"("a\nb")", R"($ like_regex "^b$" flag "m")", "true"},
      {R"("abc")", R"($ like_regex "a.c" flag "q")", "false"},
      {R"("a\bc")", R"($ like_regex "a\\bc")", "true"},
      {R"("a\\bc")", R"($ like_regex "a\\\\bc")", "true"},
      {R"("a<b")", R"($ like_regex "(?P<x>a)[(?<]b")", "true"},
      {"{}", "(1 / 0 == 1) is unknown", "true"},
      {"{}", "strict exists($.a)", "null"},
      {"{}", "exists($.a)", "false"},
      {"{}", "$ ? (@.a == $two)", R"(could not find jsonpath variable "two")"},
  });
}

TEST(PathEvaluation, CalculatesExactly) {
  check(std::vector<Case>{
      {"1", "0.1 + 0.2", "0.3"},
      {"1", "1.10 + 2.2", "3.30"},
      {"1", "1 - 1.00", "0.00"},
      {"1", "1.5 * 2.0", "3.00"},
      {"1", "1 / 3", "0.33333333333333333333"},
      {"1", "2 / 3", "0.66666666666666666667"},
      {"1", "1000000 / 3", "333333.333333333333"},
      {"1", "0.05 / 1", "0.05000000000000000000"},
      {"1", "1 / 0.003", "333.3333333333333333"},
      {"1", "0 / 5", "0.00000000000000000000"},
      {"1", "-7 % 3", "-1"},
      {"1", "5.5 % -2", "1.5"},
      {"1", "123456789012345678901234567890 * 987654321098765432109876543210",
       "121932631137021795226185032733622923332237463801111263526900"},
      {"1", "99999999999999999999999999999999999999 + 0.1", "99999999999999999999999999999999999999.1"},
      {"1", "100000000000000000000000000000000000000 / 3", "33333333333333333333333333333333333333"},
      {"1", "1e131071 * 10", "value overflows numeric format"},
      {"1", "1e-16383 * 0.5 == 1e-16383", "true"},
      {"1", "1 / 0", "division by zero"},
      {"1", "1 % 0.0", "division by zero"},
      {R"({"a":[1,-2]})", "-$.a", "-1 2"},
      {"1e2", "-$", "-100"},
      {"1e2", "+$", "1e2"},
      {"-0.0", "-$", "0.0"},
      {"1e-20000", "-$", "value overflows numeric format"},
      {R"({"a":[[1]]})", "-$.a", "operand of unary jsonpath operator - is not a numeric value"},
      {R"({"a":"1"})", "+$.a", "operand of unary jsonpath operator + is not a numeric value"},
      {R"({"a":[5]})", "$.a + 1", "6"},
      {R"({"a":[5]})", "strict $.a + 1", "left operand of jsonpath operator + is not a single numeric value"},
      {R"({"a":[5,6]})", "$.a * 1", "left operand of jsonpath operator * is not a single numeric value"},
      {"{}", "1 % $.b", "right operand of jsonpath operator % is not a single numeric value"},
  });
}

TEST(PathEvaluation, AppliesMethods) {
  check(std::vector<Case>{
      {R"([1,"a",null,{},[],true])", "$[*].type()", R"("number" "string" "null" "object" "array" "boolean")"},
      {R"({"a":{"x":1}})", "$.a.size()", "1"},
      {R"({"a":{"x":1}})", "strict $.a.size()",
       "jsonpath item method .size() can only be applied to an array"},
      {"[[1,-2],[-3.50]]", "$.abs()", "1 2 3.50"},
      {"[1]", "strict $.abs()", "jsonpath item method .abs() can only be applied to a numeric value"},
      {"[-0.5,1.5,-1.5,2.000,1e3]", "$.ceiling()", "0 2 -1 2 1000"},
      {"[-0.5,1.5,-1.5,0.01,1e3]", "$.floor()", "-1 1 -2 0 1000"},
      {"9.99", "$.ceiling()", "10"},
      {"1e-20000", "$.floor()", "value overflows numeric format"},
      {R"(["1.2345678901234567",1.2345678901234567," -0x1.8p1 ","1e2","0"])", "$.double()",
       "1.23456789012346 1.2345678901234567 -3 100 0"},
      {R"(" NaN(x_1) ")", "$.double()", "NaN or Infinity is not allowed for jsonpath item method .double()"},
      {R"("1e-400")", "$.double()",
       R"(argument "1e-400" of jsonpath item method .double() is invalid for type double precision)"},
      {"1e400", "$.double() == 1 || 1e3.double() == 1000", "true"},
      {"true", "$.double()",
       "jsonpath item method .double() can only be applied to a string or numeric value"},
      {R"([2.5,-2.5,-0.4,"0x10"," -7 "])", "$.integer()", "3 -3 0 16 -7"},
      {"2147483647.5", "$.integer()",
       R"(argument "2147483647.5" of jsonpath item method .integer() is invalid for type integer)"},
      {R"("2.5")", "$.integer()",
       R"(argument "2.5" of jsonpath item method .integer() is invalid for type integer)"},
      {R"([9223372036854775807.4,"-9223372036854775808"])", "$.bigint()",
       "9223372036854775807 -9223372036854775808"},
      {"9223372036854775807.5", "$.bigint()",
       R"(argument "9223372036854775807.5" of jsonpath item method .bigint() is invalid for type bigint)"},
      {R"(["1e2"," +1_000.50 ",0.1e1])", "$.number()", "100 1000.50 1"},
      {R"("-inf")", "$.number()", "NaN or Infinity is not allowed for jsonpath item method .number()"},
      {R"("+nan")", "$.number()",
       R"(argument "+nan" of jsonpath item method .number() is invalid for type numeric)"},
      {"12.345", "$.decimal(4, 2)", "12.35"},
      {"[1234,-9.96]", "$.decimal(5, -2)", "1200 0"},
      {"99.96", "$.decimal(3, 1)",
       R"(argument "99.96" of jsonpath item method .decimal() is invalid for type numeric)"},
      {"1", "$.decimal(0)", "NUMERIC precision 0 must be between 1 and 1000"},
      {"1", "$.decimal(5, -1001)", "NUMERIC scale -1001 must be between -1000 and 1000"},
      {"1", "$.decimal(3000000000)",
       "precision of jsonpath item method .decimal() is out of range for type integer"},
      {"1", "$.decimal(1, 3000000000)",
       "scale of jsonpath item method .decimal() is out of range for type integer"},
      {R"(["YES","t","on",7,1e2,"1","off","of","n","0",0])", "$.boolean()",
       "true true true true true true false false false false false"},
      {R"(" yes")", "$.boolean()",
       R"(argument " yes" of jsonpath item method .boolean() is invalid for type boolean)"},
      {"1.0", "$.boolean()",
       R"(argument "1.0" of jsonpath item method .boolean() is invalid for type boolean)"},
      {"null", "$.boolean()",
       "jsonpath item method .boolean() can only be applied to a boolean, string, or numeric value"},
      {R"([1e2,false,"x"])", "$.string()", R"("100" "false" "x")"},
      {"[1]", "strict $.string()",
       "jsonpath item method .string() can only be applied to a boolean, string, numeric, or datetime value"},
      {R"({"b":1,"a":[2]})", "$.keyvalue()",
       R"({"id":1,"key":"a","value":[2]} {"id":1,"key":"b","value":1})"},
      {R"([{"x":1},{"x":1}])", "$ ? (@.keyvalue().id > 1).keyvalue().id", "2"},
      {R"({"x":{"y":{}}})", "$.keyvalue().value.keyvalue().id", "2"},
      {"[1]", "strict $.keyvalue()", "jsonpath item method .keyvalue() can only be applied to an object"},
  });
}

// A few bytes ask for more than any machine has.
TEST(PathEvaluation, EndsBeforeTheMemoryDoes) {
  std::string doubling = "$";
  for (int i = 0; i < 60; ++i) doubling += "[0,0]";
  EXPECT_THROW(evaluate("1", doubling), SqlError);
  EXPECT_EQ(evaluate("[1]", "exists(" + doubling.substr(0, 51) + ")"), "true");
}

TEST(PathEvaluation, StopsWhenCancelled) {
  const JsonValue document = JsonArray(100'000, JsonValue(1));
  CancelFlag flag;
  flag.trip();
  for (const char* path : {"$[*] ? (@ == $[*] + 1)", "$[*] == 2", "$[*].type()", R"($[*] like_regex "a")"}) {
    const auto tree = parse_json_path(path);
    EXPECT_THROW(static_cast<void>(jsonpath_eval({*tree, document, nullptr, {}, false, &flag})),
                 StorageError);
  }
}

}  // namespace
}  // namespace vorlane
