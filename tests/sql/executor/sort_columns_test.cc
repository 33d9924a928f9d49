#include "sql/executor/sort/sort_columns.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <map>
#include <random>

#include "base/sort.h"
#include "sql/value/column_buffer.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

Value integer(uint64_t bits) { return Value::integer(static_cast<int64_t>(bits)); }

// Each makes a value of a random number.
const std::map<std::string, std::function<Value(uint64_t)>> kKinds = {
    {"few", [](uint64_t n) { return integer(n % 3 - 1); }},
    {"many", [](uint64_t n) { return n % 9 == 0 ? Value() : integer(n % 30'000); }},
    {"far apart", [](uint64_t n) { return integer((n & 0xc000000000000000) | n % 5000); }},
    {"null", [](uint64_t) { return Value(); }},
    {"real",
     [](uint64_t n) {
       constexpr double kOdd[] = {0.0, -0.0, NAN, -NAN, INFINITY, -INFINITY};
       return Value::real(n % 50 < 6 ? kOdd[n % 50] : static_cast<double>(n % 100'003) / 7 - 5000);
     }},
    {"text",
     [](uint64_t n) { return n % 11 == 0 ? Value() : Value::text("name " + std::to_string(n % 99'991)); }},
    {"short text",  // often equal in the bytes that are looked at first
     [](uint64_t n) {
       std::string text;
       for (uint64_t bits = n % 2048; bits > 1; bits /= 2) text += bits % 2 == 0 ? 'a' : 'b';
       return Value::text(text);
     }},
    {"long text",
     [](uint64_t n) {
       std::string text;
       while (text.size() < n % 600) text += n % 7 == 0 ? std::string(1, '\0') : "ä";
       return Value::text(text);
     }},
    {"nocase", [](uint64_t n) { return Value::text(std::string(1, "aAbB_"[n % 5])); }},
    {"mixed", [](uint64_t n) { return n % 2 == 0 ? integer(n % 50) : Value::real(n % 100 / 2.0); }},
};

std::weak_ordering compare_by_values(const SortColumn& column, size_t row_a, size_t row_b) {
  const Value a = column.values.at(row_a), b = column.values.at(row_b);
  if (a.is_null() || b.is_null())
    return column.key.nulls_first ? b.is_null() <=> a.is_null() : a.is_null() <=> b.is_null();
  const auto order = compare_values_collated(column.key.collation, a, b);
  return column.key.descending ? 0 <=> order : order;
}

TEST(SortColumns, GivesTheStableOrderOfTheValues) {
  const struct {
    std::vector<std::string> kinds;
    size_t rows;
  } cases[] = {
      {{"few", "many"}, 140'000},
      {{"text", "few"}, 70'000},
      {{"short text", "many"}, 40'000},
      {{"real", "few"}, 70'000},
      {{"far apart", "text"}, 40'000},
      {{"long text", "many"}, 3000},
      {{"null", "nocase", "real"}, 500},
      {{"few", "mixed", "few"}, 500},
      {{"few", "few", "text"}, 20},
      {{"many"}, 1},
      {{"many"}, 0},
  };
  std::mt19937_64 random(1);
  for (const auto& [kinds, rows] : cases)
    for (int round = 0; round < 3; ++round) {
      std::vector<ColumnBuffer> buffers(kinds.size());
      std::vector<SortColumn> keys;
      for (size_t i = 0; i < kinds.size(); ++i) {
        const auto& make = kKinds.at(kinds[i]);
        for (size_t row = 0; row < rows; ++row) buffers[i].push_back(make(random()));
        const OrderByItem item{.descending = (round + i) % 2 == 0, .nulls_first = random() % 2 == 0};
        keys.push_back(
            {buffers[i].view(), {item, kinds[i] == "nocase" ? Collation::NoCase : Collation::Binary}});
      }
      const auto less = [&](uint32_t a, uint32_t b) {
        for (const SortColumn& key : keys)
          if (const auto order = compare_by_values(key, a, b); order != 0) return order < 0;
        return false;
      };
      LargeVector<uint32_t> expected = sorted_order(rows, less, nullptr);
      EXPECT_TRUE(std::ranges::equal(sorted_rows(keys, rows, UINT64_MAX, nullptr), expected)) << kinds[0];
      std::vector<uint8_t> changes(rows);
      mark_changes(keys, expected, changes, nullptr);
      for (size_t i = 1; i < rows; ++i)
        ASSERT_EQ(changes[i] != 0, less(expected[i - 1], expected[i])) << kinds[0] << i;
      expected.resize(rows / 3);
      EXPECT_TRUE(std::ranges::equal(sorted_rows(keys, rows, rows / 3, nullptr), expected)) << kinds[0];
    }
}

}  // namespace
}  // namespace vorlane
