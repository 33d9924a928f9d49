#include "sql_json_path/parser.h"

#include <gtest/gtest.h>

#include "sql_json_path/evaluate.h"
#include "support/repeat.h"

namespace vorlane {
namespace {

TEST(PathParser, TellsWhatItCannotRead) {
  const struct {
    const char* path;
    const char* message;
  } cases[] = {
      {"", "at position 0, empty jsonpath"},
      {" \u00a0 ", "at position 0, empty jsonpath"},
      {"strict", "at position 6, syntax error at end of jsonpath input"},
      {"- ", "at position 2, syntax error at end of jsonpath input"},
      {"$.a + ", R"(at position 4, syntax error at or near "+" of jsonpath input)"},
      {"$.a == ", R"(at position 4, syntax error at or near "=" of jsonpath input)"},
      {"$.a[1", R"(at position 3, syntax error at or near "[" of jsonpath input)"},
      {"1.type()", R"(at position 2, syntax error at or near "type" of jsonpath input)"},
      {"1e", R"(at position 0, syntax error at or near "1e" of jsonpath input)"},
      {"2ex", R"(at position 0, syntax error at or near "2ex" of jsonpath input)"},
      {"- 1e+x", R"(at position 2, syntax error at or near "1e+x" of jsonpath input)"},
      {"1__0", R"(at position 1, syntax error at or near "__0" of jsonpath input)"},
      {"0x", R"(at position 0, syntax error at or near "0x" of jsonpath input)"},
      {"1_0.5.", R"(at position 5, syntax error at or near "5." of jsonpath input)"},
      {"@", "at position 0, @ is not allowed in root expressions"},
      {"$[last] + last * @", "at position 0, LAST is allowed only in array subscripts"},
      {"(@ == last)", "at position 0, @ is not allowed in root expressions"},
      {"$ ? (last > 1)", "at position 0, LAST is allowed only in array subscripts"},
      {R"($.a like_regex "(")", R"(at position 0, syntax error at or near "$" of jsonpath input)"},
      {R"($.a like_regex "(?<b>a)+")", R"(at position 0, syntax error at or near "$" of jsonpath input)"},
      {R"($.a like_regex "a" flag "x")",
       R"(at position 0, XQuery "x" flag (expanded regular expressions) is not implemented)"},
      {R"($ ? ( @ like_regex "a" flag "iä"))",
       R"(at position 6, Unrecognized flag character "ä" in LIKE_REGEX predicate.)"},
      {R"($."\u0041")", R"(at position 1, syntax error at or near "." of jsonpath input)"},
      {"$.\"a\tb\"", R"(at position 1, syntax error at or near "." of jsonpath input)"},
      {"$.** {2}", R"(at position 5, syntax error at or near "{" of jsonpath input)"},
      {"$.**{4294967296}", R"(at position 4, syntax error at or near "{" of jsonpath input)"},
      {"$ ä1", R"(at position 2, syntax error at or near "ä1" of jsonpath input)"},
      {"TRUE", R"(at position 0, syntax error at or near "TRUE" of jsonpath input)"},
      {"!$.a", R"(at position 0, syntax error at or near "!" of jsonpath input)"},
      {"$.a starts with $.b", R"(at position 4, syntax error at or near "starts" of jsonpath input)"},
      {"1 < 2 < 3", R"(at position 2, syntax error at or near "<" of jsonpath input)"},
      {"((1 == 1) + 1)", R"(at position 0, syntax error at or near "(" of jsonpath input)"},
      {"$.decimal(1,)", R"(at position 9, syntax error at or near "(" of jsonpath input)"},
  };
  for (const auto& [path, message] : cases) {
    const auto tree = parse_json_path(path);
    ASSERT_FALSE(tree) << path;
    EXPECT_EQ(tree.failure().to_string(), message) << path;
  }
}

// How a text is understood shows in what it gives.
TEST(PathParser, UnderstandsWhatIsWritten) {
  const struct {
    const char* path;
    const char* items;
  } cases[] = {
      {"StRiCt $.a", "[10,20]"},
      {"lax$.type", "7"},
      {"$.type()", R"("object")"},
      {"$ . TYPE ( )", R"("object")"},
      {"$.\"a b\"", "1"},
      {"$.null", "2"},
      {"null", "null"},
      {"$a\u00e9", "could not find jsonpath variable \"a\u00e9\""},
      {"1 + 2 * 3", "7"},
      {"1 - 2 - 3", "-4"},
      {"- - $.type", "7"},
      {"-1.5.abs()", "-1.5"},
      {"(-1.5).abs()", "1.5"},
      {"1_000", "1000"},
      {"0x1F", "31"},
      {"0b101", "5"},
      {"0o17", "15"},
      {".5", "0.5"},
      {"1.", "1"},
      {"1.5e2", "150"},
      {"1e-2", "0.01"},
      {"1.2.3", ""},
      {"1 == 1 || 1 == 1 && 1 == 2", "true"},
      {"(1 == 1 || 1 == 1) && 1 == 2", "false"},
      {"((1 == 1)) is unknown", "false"},
      {"!exists($.x) && !(1 == 2)", "true"},
      {"($.type > 1).type()", R"("boolean")"},
      {"(1).type()", R"("number")"},
      {"$.a[last]", "20"},
      {"$.a[last - 1 to last, 0]", "10 20 10"},
      {"$.a ? (@ > 10 && @ < $.a[last] + 1)", "20"},
      {"$.a.**{0 to LAST}", "10 20"},
      {"1.4.decimal(+ 0x10, - 0)", "1"},
      {R"($.s like_regex"B" flag"i")", "true"},
      {R"($.s starts with "ab" && $.s starts with $word)", "true"},
  };
  constexpr const char* kDocument = R"({"a":[10,20],"a b":1,"null":2,"type":7,"s":"abc"})";
  for (const auto& [path, items] : cases) EXPECT_EQ(evaluate(kDocument, path), items) << path;
}

// What would take longer than the universe, or more than the stack, ends at once.
TEST(PathParser, SurvivesHostileTexts) {
  EXPECT_EQ(evaluate("1", repeat("(", 400) + "1" + repeat(")", 400)), "1");
  EXPECT_EQ(evaluate("1", repeat("(", 300) + "1 == 1" + repeat(") is unknown", 300)), "false");
  const std::string too_deep[] = {
      repeat("(", 100'000),
      repeat("(", 2000) + "1" + repeat(")", 2000),
      repeat("-", 100'000) + "1",
      "$" + repeat(".a", 100'000),
      "1" + repeat("+1", 100'000),
      "1 == 1" + repeat(" && 1 == 1", 100'000),
      "$[" + repeat("1e100000,", 100'000) + "0]",
      repeat("!(", 100'000),
      repeat("$[", 100'000),
      repeat("$?(", 100'000),
      repeat(repeat("(", 5) + "$", 1) + repeat(".a", 990) + repeat(")" + repeat(".a", 990), 5),
  };
  for (const std::string& path : too_deep) {
    const auto tree = parse_json_path(path);
    ASSERT_FALSE(tree) << path.substr(0, 20);
    EXPECT_TRUE(tree.failure().message.starts_with("syntax error at")) << tree.failure().message;
  }
}

TEST(PathParser, KnowsWhatDependsOnTheTimeZone) {
  for (const char* path : {"$.a.time_tz()", "$ ? (@.t.time_tz(3) > $one)", "$[$.i.time_tz().size()]",
                           "($.x.time_tz()) + 1", "$.s starts with $word && $.t.time_tz() == $one"})
    EXPECT_TRUE(depends_on_time_zone(*parse_json_path(path))) << path;
  for (const char* path : {"$.a.timestamp_tz()", "$.a.datetime()", "$.time_tz"})
    EXPECT_FALSE(depends_on_time_zone(*parse_json_path(path))) << path;
}

}  // namespace
}  // namespace vorlane
