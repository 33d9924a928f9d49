#include "sql/json/contains.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "json/read.h"
#include "json/write.h"
#include "sql/json/gin.h"
#include "sql/json/jsonb.h"
#include "support/hex.h"
#include "support/random_json.h"

namespace vorlane {
namespace {

std::string encode(const JsonValue& document) {
  std::string bytes;
  jsonb_encode_node(document, bytes);
  return bytes;
}

TEST(Containment, ComparesPartByPart) {
  const struct {
    const char* a;
    const char* b;
    bool contains;
  } cases[] = {
      {R"({"a":[1,2,3]})", R"({"a":[3,1]})", true},
      {R"({"a":[1,2,3]})", R"({"a":4})", false},
      {R"({"a":{"b":1,"c":2},"d":0})", R"({"a":{"c":2}})", true},
      {R"({"a":1,"c":3})", R"({"a":1,"b":2})", false},
      {R"({"t":["x","y"]})", R"({"t":"x"})", false},
      {"[1,2]", "2", true},
      {"[1,2]", "[1,1,1]", true},
      {"2", "[2]", false},
      {"[1]", "[1.0]", false},
      {"[[1,2]]", "[1]", false},
      {"[[1,2]]", "[[2]]", true},
      {R"({"a":1})", "{}", true},
      {"[1]", "[]", true},
      {"[]", "[1]", false},
      {"[]", "{}", false},
      {"{}", "[]", false},
      {"null", "null", true},
  };
  for (const auto& [a, b, expected] : cases) {
    EXPECT_EQ(jsonb_contains(*jsonb_from_text(a), *jsonb_from_text(b)), expected) << a << " @> " << b;
    EXPECT_EQ(json_contains_tree(*read_json(a), *read_json(b)), expected) << a << " @> " << b;
  }
}

// Drops parts at random, so that what is left is contained.
JsonValue random_part(const JsonValue& whole, std::mt19937& random) {
  if (whole.kind() == JsonValue::Array) {
    JsonArray part;
    for (const JsonValue& element : whole.array())
      if (random() % 2 == 0) part.push_back(random_part(element, random));
    return part;
  }
  if (whole.kind() == JsonValue::Object) {
    JsonObject part;
    for (const auto& [key, value] : whole.object())
      if (random() % 2 == 0) part.set(key, random_part(value, random));
    return part;
  }
  return whole;
}

TEST(Containment, IsTheSameOnBytesAndDocuments) {
  std::mt19937 random(11);
  for (int i = 0; i < 300; ++i) {
    const JsonValue a = random_document(random, 3), b = random_document(random, 2);
    const JsonValue part = random_part(a, random);
    ASSERT_TRUE(json_contains_tree(a, part)) << render_json_text(a) << " @> " << render_json_text(part);
    ASSERT_TRUE(jsonb_contains(encode(a), encode(part)));
    ASSERT_EQ(jsonb_contains(encode(a), encode(b)), json_contains_tree(a, b));
  }
}

std::string sorted_terms(void (*collect)(const JsonValue&, std::vector<std::string>&, const CancelFlag*),
                         const char* document) {
  std::vector<std::string> terms;
  collect(*read_json(document), terms, nullptr);
  std::sort(terms.begin(), terms.end());
  std::string all;
  for (const std::string& term : terms) all += (all.empty() ? "" : " ") + to_hex(term);
  return all;
}

TEST(IndexTerms, StayAsTheyAreStored) {
  EXPECT_EQ(gin_hash_bytes("abc"), 0x0668B23A9352FE06);
  EXPECT_EQ(sorted_terms(gin_terms_path_ops, R"({"a":1})"), "d581371d");
  EXPECT_EQ(sorted_terms(gin_terms_path_ops, R"({"a":[1.0,{}]})"), "d581371d");
  EXPECT_EQ(sorted_terms(gin_terms_path_ops, "null"), "01000000");
  EXPECT_EQ(sorted_terms(gin_terms_ops, "1"), "");
  EXPECT_EQ(sorted_terms(gin_terms_ops, R"({"a":1.0,"b":[null,{"c":"x"}]})"),
            "0161 0162 0163 026100312e30 02630078 036e756c6c");
}

}  // namespace
}  // namespace vorlane
