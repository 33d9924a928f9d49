#include "sql/json/jsonb.h"

#include <gtest/gtest.h>

#include "json/write.h"
#include "sql/json/jsonb_builder.h"
#include "sql/value/sql_error.h"
#include "support/hex.h"
#include "support/random_json.h"

namespace vorlane {
namespace {

TEST(Jsonb, HasOneFormForEachDocument) {
  const struct {
    std::string text;
    std::string bytes;
    std::string text_again;
  } cases[] = {
      {"null", "00", "null"},
      {"true", "10", "true"},
      {"false", "20", "false"},
      {"1", "300100000000000000", "1"},
      {"-0", "300000000000000000", "0"},
      {"-9223372036854775808", "300000000000000080", "-9223372036854775808"},
      {"9223372036854775808", "40000000000000e043", "9.223372036854776e+18"},
      {"1.0", "40000000000000f03f", "1.0"},
      {"1e2", "400000000000005940", "100.0"},
      {"1e-400", "400000000000000000", "0.0"},
      {R"("aaaaaaaaaaa")", "5b6161616161616161616161", R"("aaaaaaaaaaa")"},
      {R"("aaaaaaaaaaaa")", "5c0c616161616161616161616161", R"("aaaaaaaaaaaa")"},
      {"[]", "60", "[]"},
      {"{}", "70", "{}"},
      {"[1,true]", "6a30010000000000000010", "[1,true]"},
      {R"({"b":[null],"a":true})", "77516110516261 00", R"({"a":true,"b":[null]})"},
      {R"({"a":1e400,"b":{},"a":"\u0000","a":false,"b":true})", "76516120516210", R"({"a":false,"b":true})"},
  };
  for (const auto& [text, hex, text_again] : cases) {
    const auto bytes = jsonb_from_text(text);
    ASSERT_TRUE(bytes) << text;
    EXPECT_EQ(*bytes, from_hex(hex)) << text;
    EXPECT_EQ(jsonb_to_text(*bytes), text_again);
  }
}

TEST(Jsonb, RefusesTextsAndBytes) {
  const struct {
    const char* text;
    const char* why;
  } texts[] = {
      {"[1,", "invalid JSON: EOF while parsing a value at line 1 column 3"},
      {"[1e400,x]", "invalid JSON: expected value at line 1 column 8"},
      {"[1e400]", "unsupported number: 1e400"},
      {R"({"\u0000":1})", "unsupported Unicode escape sequence \\u0000"},
  };
  for (const auto& [text, expected] : texts) {
    std::string why;
    EXPECT_EQ(jsonb_from_text(text, nullptr, &why), std::nullopt);
    EXPECT_EQ(why, expected);
  }

  const struct {
    const char* bytes;
    const char* message;
  } values[] = {
      {"", "empty JSONB"},
      {"725161", "empty JSONB"},
      {"80", "invalid JSONB type tag"},
      {"5c", "truncated JSONB header"},
      {"5f01020304050607", "truncated JSONB header"},
      {"536161", "JSONB payload truncated"},
      {"723030", "JSONB payload truncated"},
      {"5fffffffffffffffff", "JSONB payload truncated"},
      {"7110", "JSONB object key not string"},
      {"51ff", "JSONB string not UTF-8"},
      {"40000000000000f07f", "non-finite JSONB number"},
      {"0000", "trailing bytes in JSONB"},
  };
  for (const auto& [bytes, message] : values) {
    try {
      jsonb_to_json_value(from_hex(bytes));
      ADD_FAILURE() << bytes;
    } catch (const SqlError& error) {
      EXPECT_EQ(error.what(), "invalid value: " + std::string(message)) << bytes;
    }
  }
  const auto nested = [](int levels) {
    std::string bytes;
    JsonbBuilder builder(bytes);
    for (int i = 0; i < levels; ++i) builder.begin_array();
    for (int i = 0; i < levels; ++i) builder.end_array(i > 0);
    return bytes;
  };
  EXPECT_EQ(jsonb_to_text(nested(1024)).size(), 2048);
  EXPECT_THROW(jsonb_to_json_value(nested(1025)), SqlError);
  // Foreign bytes may have longer headers than needed, and members in any order.
  EXPECT_EQ(jsonb_to_text(from_hex("0c07")), "null");
  EXPECT_EQ(jsonb_to_text(from_hex("79 516200 516100 516110")), R"({"a":true,"b":null})");
  EXPECT_EQ(jsonb_to_text(from_hex("350100000000000000")), "1");
}

// Numbers are integers here, which come back as they were.
TEST(Jsonb, ComesBackAsItWas) {
  std::mt19937 random(5);
  for (int i = 0; i < 300; ++i) {
    const JsonValue document = random_document(random, 4);
    std::string bytes;
    jsonb_encode_node(document, bytes);
    ASSERT_EQ(jsonb_to_json_value(bytes), document);
    ASSERT_EQ(jsonb_from_text(render_json_text(document)), bytes);
  }
}

}  // namespace
}  // namespace vorlane
