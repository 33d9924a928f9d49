#include <gtest/gtest.h>

#include <cmath>
#include <functional>

#include "sql/json/build.h"
#include "sql/json/convert.h"
#include "sql/json/edit.h"
#include "sql/json/inspect.h"
#include "sql/json/jsonb.h"
#include "sql/json/operators.h"
#include "sql/json/outcome.h"
#include "sql/value/sql_error.h"
#include "sql/value/value_text.h"

namespace vorlane {
namespace {

TEST(JsonOperators, GiveWhatPeopleAskFor) {
  const Value people = jsonb(R"({"a":[1,{"b":"say \"hi\""},null],"n":1.50,"z":null})");
  const Value written = json(R"({"a": [1, {"b": "x"}], "n": 1.50, "0": "zero"})");
  const struct {
    Value left;
    BinOp op;
    Value right;
    const char* expected;
  } cases[] = {
      {jsonb("[10,20,30]"), BinOp::JsonGet, number(-1), "JSONB 30"},
      {jsonb("[10,20,30]"), BinOp::JsonGet, number(3), "NULL"},
      {jsonb("[10,20,30]"), BinOp::JsonGet, number(-4), "NULL"},
      {jsonb("[10,20,30]"), BinOp::JsonGet, text("0"), "NULL"},
      {people, BinOp::JsonGet, number(0), "NULL"},
      {people, BinOp::JsonGet, Value::real(1), "NULL"},
      {people, BinOp::JsonGet, text("z"), "JSONB null"},
      {people, BinOp::JsonGetText, text("z"), "NULL"},
      {people, BinOp::JsonGetText, text("n"), "TEXT 1.5"},
      {written, BinOp::JsonGet, text("a"), R"(JSON [1,{"b":"x"}])"},
      {written, BinOp::JsonGetText, text("n"), "TEXT 1.50"},
      {text("{}"), BinOp::JsonGet, text("a"), "type mismatch: expected JSON or JSONB, got TEXT"},
      {people, BinOp::JsonPath, text("{a,1}"), R"(JSONB {"b":"say \"hi\""})"},
      {people, BinOp::JsonPathText, text("$.a[1].b"), R"(TEXT say "hi")"},
      {people, BinOp::JsonPathText, text("$.a[1]"), R"(TEXT {"b":"say \"hi\""})"},
      {written, BinOp::JsonPath, text("{}"), R"(JSON {"0":"zero","a":[1,{"b":"x"}],"n":1.50})"},
      {jsonb("[[1,2],3]"), BinOp::JsonContains, json("[[2]]"), "BOOLEAN TRUE"},
      {number(1), BinOp::JsonContainedBy, people, "type mismatch: expected JSON or JSONB, got INTEGER"},
      {people, BinOp::JsonHasKey, text("a"), "BOOLEAN TRUE"},
      {people, BinOp::JsonHasKey, text("b"), "BOOLEAN FALSE"},
      {people, BinOp::JsonHasKey, number(1), "type mismatch: expected TEXT key, got INTEGER"},
      {jsonb(R"(["a",1])"), BinOp::JsonHasKey, text("a"), "BOOLEAN TRUE"},
      {jsonb(R"(["a",1])"), BinOp::JsonHasAnyKey, text("a"), "BOOLEAN FALSE"},
      {people, BinOp::JsonHasAnyKey, json(R"(["x","n"])"), "BOOLEAN TRUE"},
      {people, BinOp::JsonHasAllKeys, json(R"(["x","n"])"), "BOOLEAN FALSE"},
      {jsonb("[1]"), BinOp::JsonHasAllKeys, json("[]"), "BOOLEAN TRUE"},
      {people, BinOp::JsonHasAnyKey, json("[1]"), "invalid value: array elements must be strings"},
      {jsonb(R"({"a":[1,2]})"), BinOp::JsonDeletePath, text("{a,0}"), R"(JSONB {"a":[2]})"},
      {jsonb(R"({"a":[1,2]})"), BinOp::JsonDeletePath, text("$.a.0"), R"(JSONB {"a":[1,2]})"},
      {jsonb("[1,2]"), BinOp::JsonDeletePath, text("{-1}"), "JSONB [1]"},
      {jsonb(R"(["a","b","a"])"), BinOp::Sub, text("a"), R"(JSONB ["b"])"},
      {jsonb("[1,2,3]"), BinOp::Sub, number(-1), "JSONB [1,2]"},
      {jsonb("[1,2,3]"), BinOp::Sub, number(5), "JSONB [1,2,3]"},
      {json(R"({ "b": 1, "a": 2 })"), BinOp::Sub, text("b"), R"(JSON {"a":2})"},
      {jsonb("[1,2]"), BinOp::Concat, json("[3]"), "JSONB [1,2,3]"},
      {json("[1]"), BinOp::Concat, json(R"({"a":1})"), R"(JSON [1,{"a":1}])"},
      {json(R"({"a":1})"), BinOp::Concat, json(R"({"b":3,"a":2})"), R"(JSON {"a":2,"b":3})"},
      {json(R"({"a":1})"), BinOp::Concat, json("[2]"), R"(JSON [{"a":1},2])"},
      {json("1"), BinOp::Concat, json("2"), "JSON [1,2]"},
      {text("fat cats"), BinOp::JsonPathMatch, text("cat"), "BOOLEAN TRUE"},
      {number(1), BinOp::JsonPathMatch, text("a"),
       "type mismatch: expected JSONB @@ text, tsvector @@ tsquery, got INTEGER @@ TEXT"},
  };
  for (const auto& [left, op, right, expected] : cases) {
    EXPECT_EQ(outcome([&] {
                if (op == BinOp::Sub) return eval_json_minus(left, right, nullptr);
                if (op == BinOp::Concat) return eval_json_concat(left, right, nullptr);
                return eval_json_op(left, op, right, StatementContext());
              }),
              expected)
        << value_to_display(left) << ' ' << operator_sql(op) << ' ' << value_to_display(right);
  }
}

using Arguments = std::vector<Value>;
using Function = Value (*)(std::span<const Value>, const CancelFlag*);
template <auto kFunction>
Value as_jsonb(std::span<const Value> arguments, const CancelFlag* cancel) {
  return kFunction(arguments, ValueTag::Jsonb, cancel);
}
template <auto kFunction>
Value as_json(std::span<const Value> arguments, const CancelFlag* cancel) {
  return kFunction(arguments, ValueTag::Json, cancel);
}

TEST(JsonFunctions, GiveWhatPeopleAskFor) {
  constexpr Function kSet = as_jsonb<eval_json_set>, kInsert = as_jsonb<eval_json_insert>;
  constexpr Function kBuildObject = as_json<eval_json_build_object>, kToJson = as_json<eval_to_json>;
  constexpr Function kExtractPath = as_json<eval_json_extract_path>;
  const Value no = Value::boolean(false), yes = Value::boolean(true);
  const Value one = jsonb(R"({"a":1})"), pair = jsonb("[10,20]");
  const struct {
    Function function;
    Arguments arguments;
    const char* expected;
  } cases[] = {
      {kSet, {one, text("{a}"), number(2)}, R"(JSONB {"a":2})"},
      {kSet, {one, text("{b}"), Value()}, R"(JSONB {"a":1,"b":null})"},
      {kSet, {one, text("{b}"), number(2), no}, R"(JSONB {"a":1})"},
      {kSet, {one, text("{x,y}"), number(2)}, R"(JSONB {"a":1})"},
      {kSet, {one, text("{a}"), text("{\"c\": [ ]}")}, R"(JSONB {"a":{"c":[]}})"},
      {kSet,
       {one, text("{a}"), text("abc")},
       "invalid value: invalid JSON: expected value at line 1 column 1"},
      {kSet, {one, Value(), number(1)}, "type mismatch: expected TEXT or path array, got NULL"},
      {kSet, {one, json("[1.0]"), number(1)}, "invalid value: path index out of range"},
      {kSet, {one, json("[true]"), number(1)}, "invalid value: path segments must be strings or integers"},
      {kSet, {one, json("{}"), number(1)}, "invalid value: path must be a JSON array"},
      {kSet, {one, text("$.a[0"), number(1)}, "invalid value: unterminated index"},
      {kSet, {pair, text("{5}"), number(30)}, "JSONB [10,20,30]"},
      {kSet, {pair, text("{5}"), number(30), no}, "JSONB [10,20]"},
      {kSet, {pair, text("{-3}"), number(30)}, "JSONB [30,10,20]"},
      {kSet, {pair, text("{-1}"), number(30), no}, "JSONB [10,30]"},
      {kInsert, {pair, number(0), number(30)}, "JSONB [30,10,20]"},
      {kInsert, {pair, number(0), number(30), yes}, "JSONB [10,30,20]"},
      {kInsert, {pair, number(-1), number(30), yes}, "JSONB [10,20,30]"},
      {kInsert, {pair, number(5), number(30), number(1)}, "JSONB [10,20,30]"},
      {kInsert,
       {one, text("{a}"), number(2)},
       "invalid value: cannot replace existing key; jsonb_set replaces a key's value"},
      {as_jsonb<eval_json_strip_nulls>,
       {json(R"({"a":null,"b":[null,{"c":null}]})")},
       R"(JSONB {"b":[null,{}]})"},

      {kBuildObject, {text("b"), number(1), text("a"), text("[1]")}, R"(JSON {"a":"[1]","b":1})"},
      {kBuildObject, {number(1), yes, Value(), yes, yes, Value()}, R"(JSON {"1":true,"TRUE":null})"},
      {kBuildObject, {one}, "invalid value: jsonb_build_object requires an even number of arguments"},
      {as_json<eval_json_build_array>, {}, "JSON []"},
      {as_json<eval_json_build_array>,
       {one, Value::blob("\xDE\x01"), Value::real(2), Value::date(0), Value::array({number(1), pair}),
        Value::vector(std::vector<float>{0.1F, NAN})},
       R"(JSON [{"a":1},"de01",2.0,"1970-01-01",[1,[10,20]],[0.10000000149011612,null]])"},
      {kToJson, {Value::real(NAN)}, "invalid value: non-finite number"},
      {kToJson, {Value()}, "JSON null"},
      {eval_json_object, {json(R"(["a",[1],"b"])")}, R"(JSON {"a":[1]})"},
      {eval_json_object, {json(R"(["a","b"])"), json(R"(["1","2"])")}, R"(JSON {"a":"1","b":"2"})"},
      {eval_json_object, {text("k"), text("v")}, R"(JSON {"k":"v"})"},
      {eval_json_object, {json("[1,2]")}, "invalid value: json_object key must be string"},
      {eval_json_object, {json("1")}, "invalid value: json_object expects text array"},
      {eval_json_object, {}, "invalid value: json_object requires 1 or 2 arguments"},
      {eval_json_object,
       {text("k"), json("[]")},
       "invalid value: json_object: keys and values must be same length"},

      {eval_json_valid, {text("{}")}, "BOOLEAN TRUE"},
      {eval_json_valid, {text("")}, "BOOLEAN FALSE"},
      {eval_json_valid, {one}, "BOOLEAN FALSE"},
      {eval_json_typeof, {jsonb("1.5")}, "TEXT number"},
      {eval_json_typeof, {json("null")}, "TEXT null"},
      {eval_json_array_length, {pair}, "INTEGER 2"},
      {eval_json_array_length, {one}, "invalid value: jsonb_array_length called on non-array"},
      {eval_json_object_length, {one}, "INTEGER 1"},
      {eval_json_object_length, {json("1")}, "invalid value: jsonb_object_length called on non-object"},
      {eval_json_pretty, {one}, "TEXT {\n  \"a\": 1\n}"},
      {eval_json_extract, {one, text("$.a")}, "TEXT 1"},
      {eval_json_extract, {pair, text("$.-1")}, "TEXT 20"},
      {eval_json_extract, {pair, text("$[*]")}, "NULL"},
      {eval_json_extract, {one, number(1)}, "type mismatch: expected TEXT path, got INTEGER"},
      {kExtractPath, {one}, R"(JSON {"a":1})"},
      {kExtractPath, {pair, number(-1)}, "JSON 20"},
      {kExtractPath, {pair, number(10)}, "NULL"},
      {kExtractPath, {pair, Value()}, "NULL"},
      {kExtractPath, {pair, text("x")}, "invalid value: array path key not integer: x"},
      {eval_json_extract_path_text, {json(R"({"a":[null,"x"]})"), text("a"), text("+1")}, "TEXT x"},
      {eval_json_extract_path_text, {json(R"({"a":[null,"x"]})"), text("a"), text("0")}, "NULL"},
  };
  for (const auto& each : cases)
    EXPECT_EQ(outcome([&] { return each.function(each.arguments, nullptr); }), each.expected)
        << "case " << &each - cases;
}

// Each step adds a level to a document that SQL made itself.
TEST(JsonFunctions, RefuseToNestWithoutLimit) {
  Value document = jsonb("[]");
  for (int depth = 1; depth < 127; ++depth)
    document = eval_json_build_array(Arguments{document}, ValueTag::Jsonb, nullptr);
  EXPECT_EQ(outcome([&] { return eval_json_build_array(Arguments{document}, ValueTag::Jsonb, nullptr); }),
            "invalid value: recursion limit exceeded");
}

}  // namespace
}  // namespace vorlane
