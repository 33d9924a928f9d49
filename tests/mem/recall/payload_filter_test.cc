#include "mem/search/payload_filter.h"

#include <gtest/gtest.h>

#include "json/read.h"
#include "support/failure.h"

namespace vorlane {
namespace {

TEST(PayloadFilterTest, ParsesOnlyWhatMayHoldAllThatItNames) {
  const struct {
    const char* wanted;
    const char* payload;
    bool passes;
  } cases[] = {
      {R"({"n": 1})", R"({"a":0,"n":1})", true},
      {R"({"n": 1})", R"({"n":1.0})", false},
      {R"({"n": 1})", R"({"n":[1]})", false},
      {R"({"n": {"a": [true, "x"]}})", R"({"n":{"a":["x",true,2]}})", true},
      {R"({"é": "a/b"})", R"({"\u00e9":"a\/b"})", true},
      {R"({"é": "a/b"})", R"({"\u00e9":"a\/c"})", false},
      {"null", "null", true},
      {"{}", "[]", false},
      {R"({"n": 1})", R"({"n":2,)", false},
      {R"({"n": 1})", R"({"m":1,)", false},
      {R"({"n": "x"})", R"({"n":"y",)", false},
  };
  for (const auto& [wanted, payload, passes] : cases) {
    const std::optional<JsonValue> filter = *read_json(wanted);
    EXPECT_EQ(PayloadFilter(filter).passes(payload, nullptr), passes) << wanted << " in " << payload;
  }
  const std::optional<JsonValue> filter = *read_json(R"({"n": 1})");
  EXPECT_EQ(failure_of([&] { PayloadFilter(filter).passes(R"({"n":1,)", nullptr); }).substr(0, 30),
            "stored payload is invalid JSON");
}

}  // namespace
}  // namespace vorlane
