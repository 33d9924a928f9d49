#include "sql/json/compare.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "sql/json/jsonb.h"

namespace vorlane {
namespace {

TEST(CompareJsonb, GoesByTheValuesOfDocuments) {
  const char* const ascending[] = {
      "null",
      R"("")",
      R"("10")",
      R"("9")",
      R"("a text that is longer than a header")",
      R"("b")",
      "-9223372036854775808",
      "-1.5",
      "0",
      "9",
      "9.5",
      "10",
      "300",
      "9007199254740992.0",
      "9007199254740993",
      "9223372036854775807",
      "9223372036854775808",
      "false",
      "true",
      "[]",
      "[9]",
      "[10]",
      "[[]]",
      R"([1,"b"])",
      "[1,[2,[3]]]",
      "[1,[2,[4]]]",
      "[1.0,[3,[]]]",
      "[2,1]",
      "{}",
      R"({"a":10})",
      R"({"b":9})",
      R"({"a":1,"b":1})",
  };
  std::vector<std::string> documents;
  for (const char* text : ascending) documents.push_back(*jsonb_from_text(text));
  for (size_t i = 0; i < documents.size(); ++i)
    for (size_t j = 0; j < documents.size(); ++j)
      EXPECT_EQ(compare_jsonb(documents[i], documents[j]), std::weak_ordering(i <=> j))
          << ascending[i] << " and " << ascending[j];
}

// A peer may have made the bytes up, and a sort of them must come to an end.
TEST(CompareJsonb, OrdersAllBytes) {
  std::mt19937 random(5);
  const std::string documents[] = {*jsonb_from_text(R"([1,[9.5,"b",{}],{"a":[300,null],"b":1.0}])"),
                                   *jsonb_from_text(R"([1,[9.5,"b",{}],{"a":[300.0,null],"b":1}])"),
                                   *jsonb_from_text(R"([1,[9.5,[],"a"],9])")};
  std::vector<std::string> values;
  for (int i = 0; i < 120; ++i) {
    std::string& bytes = values.emplace_back(documents[i % 3]);
    for (int change = 0; change < i % 4; ++change)
      bytes[random() % bytes.size()] = static_cast<char>(random() % 8 << 4 | random() % 16);
    if (i % 5 == 0) bytes.resize(random() % bytes.size());
  }
  const size_t size = values.size();
  std::vector<std::weak_ordering> orders;
  for (const std::string& a : values)
    for (const std::string& b : values) orders.push_back(compare_jsonb(a, b));
  const auto order = [&](size_t a, size_t b) { return orders[a * size + b]; };
  for (size_t a = 0; a < size; ++a)
    for (size_t b = 0; b < size; ++b) {
      ASSERT_EQ(order(b, a), 0 <=> order(a, b));
      for (size_t c = 0; c < size; ++c) {
        const bool ascends = order(a, b) <= 0 && order(b, c) <= 0;
        ASSERT_TRUE(!ascends || (order(a, c) < 0) == (order(a, b) < 0 || order(b, c) < 0));
      }
    }
}

}  // namespace
}  // namespace vorlane
