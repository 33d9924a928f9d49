#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "base/storage_error.h"
#include "json/number.h"
#include "json/read.h"
#include "json/write.h"
#include "support/random_json.h"

namespace vorlane {
namespace {

TEST(JsonText, IsWrittenInOneForm) {
  const struct {
    const char* text;
    const char* compact;
  } cases[] = {
      {" 42 ", "42"},
      {"[1.50, -0 ,1E+2,1e400,\t123456789012345678901234567890]",
       "[1.50,-0,1E+2,1e400,123456789012345678901234567890]"},
      {R"({"b": 1, "a": 2})", R"({"a":2,"b":1})"},
      {R"({"a":1,"b":0,"a":2,"":3,"aa":4,"a":5})", R"({"":3,"a":5,"aa":4,"b":0})"},
      {R"({"member-10":1,"member-1":2,"member-2":3})", R"({"member-1":2,"member-10":1,"member-2":3})"},
      {R"(["\u0001\u001f\b\t\n\f\r\"\\\/","\u0000"])", R"(["\u0001\u001f\b\t\n\f\r\"\\/","\u0000"])"},
      {R"("\u00e9\u20AC\uD83D\ude00")", "\"é€\U0001F600\""},
      {"\"\x7Fé\"", "\"\x7Fé\""},
      {"[ ]", "[]"},
      {"{\n}", "{}"},
      {"[true,false,null]", "[true,false,null]"},
  };
  for (const auto& [text, compact] : cases) {
    const auto document = read_json(text);
    ASSERT_TRUE(document) << text << document.failure().message();
    EXPECT_EQ(render_json_text(*document), compact);
    EXPECT_EQ(*read_secret_json(compact), *document);
  }
  EXPECT_EQ(render_json_pretty(*read_json(R"({"b":[1,2],"a":1,"c":{},"d":[[]]})")),
            "{\n  \"a\": 1,\n  \"b\": [\n    1,\n    2\n  ],\n  \"c\": {},\n  \"d\": [\n    []\n  ]\n}");
}

TEST(JsonText, IsRefusedWithReasonAndPlace) {
  const struct {
    std::string text;
    const char* message;
  } cases[] = {
      {"", "EOF while parsing a value at line 1 column 0"},
      {"x", "expected value at line 1 column 1"},
      {"\"a\" y", "trailing characters at line 1 column 5"},
      {"[1,2,]", "trailing comma at line 1 column 6"},
      {"{\"a\":1,}", "trailing comma at line 1 column 8"},
      {"[1 2]", "expected `,` or `]` at line 1 column 4"},
      {"{\"a\":1 2}", "expected `,` or `}` at line 1 column 8"},
      {"{\"a\" 1}", "expected `:` at line 1 column 6"},
      {"{a:1}", "key must be a string at line 1 column 2"},
      {"[\n\n 1", "EOF while parsing a list at line 3 column 2"},
      {"{\"a\"", "EOF while parsing an object at line 1 column 4"},
      {"{\"a\":1,", "EOF while parsing a value at line 1 column 7"},
      {"\"ab", "EOF while parsing a string at line 1 column 3"},
      {"[1,\n trux]", "expected ident at line 2 column 5"},
      {"01", "invalid number at line 1 column 2"},
      {"-00", "invalid number at line 1 column 3"},
      {"1.e", "invalid number at line 1 column 3"},
      {"1e+", "EOF while parsing a value at line 1 column 3"},
      {".5", "expected value at line 1 column 1"},
      {"+1", "expected value at line 1 column 1"},
      {"NaN", "expected value at line 1 column 1"},
      {"'a'", "expected value at line 1 column 1"},
      {"\"\\x\"", "invalid escape at line 1 column 3"},
      {"\"\\u12g4\"", "invalid escape at line 1 column 6"},
      {"\"\\uD800x\"", "unexpected end of hex escape at line 1 column 8"},
      {"\"\\uDC00\"", "lone leading surrogate in hex escape at line 1 column 7"},
      {"\"\\uD800\\u0041\"", "lone leading surrogate in hex escape at line 1 column 13"},
      {"\"a\nb\"", "control character (\\u0000-\\u001F) found while parsing a string at line 1 column 3"},
      {"\"\xC3(\"", "invalid unicode code point at line 1 column 4"},
      {std::string(128, '['), "recursion limit exceeded at line 1 column 128"},
  };
  for (const auto& [text, message] : cases) {
    const auto error = find_json_error(text);
    ASSERT_TRUE(error) << text;
    EXPECT_EQ(error->message(), message);
    EXPECT_EQ(read_json(text).failure().message(), message);
  }
  EXPECT_TRUE(read_json(std::string(127, '[') + std::string(127, ']')));
}

TEST(JsonNumber, OfFloats) {
  const struct {
    double value;
    const char* text;
  } cases[] = {{1, "1.0"},
               {0.1, "0.1"},
               {12.5, "12.5"},
               {100, "100.0"},
               {1e15, "1000000000000000.0"},
               {1e16, "1e+16"},
               {1.2345678901234568e17, "1.2345678901234568e+17"},
               {0.00001, "0.00001"},
               {0.000001, "1e-6"},
               {-2.5e-7, "-2.5e-7"},
               {0, "0.0"},
               {-0.0, "-0.0"}};
  for (const auto& [value, text] : cases) EXPECT_EQ(json_number_from_f64(value)->number(), text);
  EXPECT_EQ(json_number_from_f64(NAN), std::nullopt);
}

TEST(JsonText, ReadsBackWhatItWrote) {
  std::mt19937 random(3);
  const CancelFlag flag;
  for (int i = 0; i < 300; ++i) {
    const JsonValue document = random_document(random, 4);
    const std::string text = render_json_text(document);
    ASSERT_EQ(*read_json(text), document);
    ASSERT_EQ(*read_json(render_json_pretty(document, &flag), &flag), document);
    ASSERT_EQ(render_json_text(document, &flag), text);
    ASSERT_EQ(render_json_within(document, text.size()), text);
    ASSERT_EQ(render_json_within(document, text.size() - 1), std::nullopt);
  }
}

TEST(JsonText, StopsWhenCancelled) {
  CancelFlag flag;
  flag.trip();
  const std::string text = '"' + std::string(100000, 'x');  // an error, but the flag comes first
  EXPECT_THROW(static_cast<void>(read_json(text, &flag)), StorageError);
  EXPECT_THROW(render_json_text(JsonValue(text), &flag), StorageError);
}

TEST(JsonObject, KeepsItsKeysInOrder) {
  JsonObject object{{"b", 1}, {"a", "first"}, {"c", JsonArray{1, "x", nullptr}}, {"a", "last"}};
  object.set("bb", true);
  object.set("c", -5);
  EXPECT_TRUE(object.erase("b"));
  EXPECT_FALSE(object.erase("b"));
  const JsonValue value = std::move(object);
  EXPECT_EQ(render_json_text(value), R"({"a":"last","bb":true,"c":-5})");
  EXPECT_EQ(value.find("c")->integer<int8_t>(), -5);
  EXPECT_EQ(value.find("c")->integer<uint8_t>(), std::nullopt);
  EXPECT_EQ(value.find("b"), nullptr);
  EXPECT_THROW(value.array(), InternalError);
}

}  // namespace
}  // namespace vorlane
