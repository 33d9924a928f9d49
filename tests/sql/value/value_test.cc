#include "sql/value/value.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "sql/json/jsonb.h"
#include "sql/value/compare.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

constexpr double kNan = std::numeric_limits<double>::quiet_NaN();
constexpr double kInfinity = std::numeric_limits<double>::infinity();

Value months(int32_t count) { return Value::interval({count, 0, 0}); }
Value days(int32_t count) { return Value::interval({0, count, 0}); }
Value vector(std::vector<float> elements) { return Value::vector(elements); }

// One value of each kind, in the order in which they sort.
std::vector<Value> one_of_each() {
  return {Value(),
          Value::boolean(false),
          Value::integer(-1),
          Value::time(5),
          Value::date(kDateMinusInfinity),
          Value::timestamp(5),
          months(1),
          Value::json("{\"a\": \"a text that lies outside of the value\"}"),
          Value::jsonb("\x01"),
          Value::tsvector("v"),
          Value::tsquery("q"),
          Value::array({Value::integer(1), Value::array({})}),
          vector({1, 2, 3}),
          Value::text("a"),
          Value::blob("")};
}

TEST(Value, CopiesAndMovesEveryKind) {
  for (const Value& value : one_of_each()) {
    Value copy = value;
    const Value moved = std::move(copy);
    EXPECT_TRUE(copy.is_null());
    EXPECT_TRUE(values_equal(moved, value)) << value.debug_text();
    EXPECT_EQ(hash_value(moved), hash_value(value));
  }
  EXPECT_EQ(vector({1, 2, 3}).data_type().to_string(), "VECTOR(3)");
  EXPECT_EQ(Value::array({Value::real(1), Value::text("é\n")}).debug_text(),
            "Array([Real(1.0), Text(\"é\\n\")])");
}

TEST(Value, BoundsItsSize) {
  Value deep;
  for (uint32_t depth = 0; depth < kMaxArrayDepth; ++depth) deep = Value::array({deep});
  EXPECT_THROW(Value::array({deep}), SqlError);
  EXPECT_EQ(vector(std::vector<float>(kMaxVectorDimension)).data_type().dimension, kMaxVectorDimension);
  EXPECT_THROW(vector(std::vector<float>(kMaxVectorDimension + 1)), SqlError);
}

TEST(Compare, RanksKinds) {
  const std::vector<Value> values = one_of_each();
  for (size_t i = 0; i < values.size(); ++i)
    for (size_t j = 0; j < values.size(); ++j) {
      EXPECT_EQ(compare_operands(values[i], values[j]), std::weak_ordering(i <=> j));
      EXPECT_EQ(compare_values(values[i], values[j]), std::weak_ordering(i <=> j));
    }
}

TEST(Compare, FollowsBothOrders) {
  const struct {
    Value a, b;
    int as_operands, as_sorted;
    bool equal;
  } cases[] = {
      {Value::integer(1), Value::real(1.0), 0, 0, true},
      {Value::integer(9'007'199'254'740'993), Value::real(9'007'199'254'740'992.0), 0, 0, true},
      {Value::real(-0.0), Value::real(0.0), 0, 0, true},
      {Value::real(kNan), Value::integer(5), 0, 1, false},
      {Value::real(kNan), Value::real(kInfinity), 0, 1, false},
      {Value::real(std::copysign(kNan, -1)), Value::real(-kInfinity), 0, -1, false},
      {Value::real(kNan), Value::real(kNan), 0, 0, false},
      {months(1), days(40), 1, -1, false},
      {months(1), days(30), 1, 0, false},
      {Value::array({months(1)}), Value::array({days(30)}), 1, 0, false},
      {Value::array({Value::integer(1)}), Value::array({Value::integer(1), Value()}), -1, -1, false},
      {vector({9}), vector({1, 2}), -1, -1, false},
      {vector({-0.0F}), vector({0.0F}), -1, -1, false},
      {Value::text("a"), Value::text("\xC3\xA9"), -1, -1, false},
      {Value::jsonb(*jsonb_from_text("10")), Value::jsonb(*jsonb_from_text("9")), 1, 1, false},
      {Value::jsonb(*jsonb_from_text("1")), Value::jsonb(*jsonb_from_text("1.0")), 0, -1, false},
  };
  for (const auto& [a, b, as_operands, as_sorted, equal] : cases) {
    const std::string pair = a.debug_text() + " and " + b.debug_text();
    EXPECT_EQ(compare_operands(a, b), std::weak_ordering(as_operands <=> 0)) << pair;
    EXPECT_EQ(compare_operands(b, a), std::weak_ordering(0 <=> as_operands)) << pair;
    EXPECT_EQ(compare_values(a, b), std::weak_ordering(as_sorted <=> 0)) << pair;
    EXPECT_EQ(compare_values(b, a), std::weak_ordering(0 <=> as_sorted)) << pair;
    EXPECT_EQ(values_equal(a, b), equal) << pair;
    if (equal) {
      EXPECT_EQ(hash_value(a), hash_value(b)) << pair;
    }
  }
}

TEST(Collation, ComparesAndMakesKeys) {
  const struct {
    Collation collation;
    const char *a, *b;
    int order;
  } cases[] = {
      {Collation::NoCase, "ABC", "abc", 0}, {Collation::NoCase, "ABC", "abd", -1},
      {Collation::NoCase, "Ä", "ä", -1},    {Collation::NoCase, "Z", "_", 1},
      {Collation::NoCase, "ab", "A", 1},    {Collation::Rtrim, "a  ", "a", 0},
      {Collation::Rtrim, "a\t", "a", 1},    {Collation::Binary, "a ", "a", 1},
  };
  for (const auto& [collation, a, b, order] : cases) {
    EXPECT_EQ(compare_text_collated(collation, a, b), std::weak_ordering(order <=> 0)) << a << " and " << b;
    EXPECT_EQ(collation_key_text(collation, a) == collation_key_text(collation, b), order == 0)
        << a << " and " << b;
  }
}

TEST(Interval, HasOneCanonicalFormForEachLength) {
  constexpr int32_t kMost = std::numeric_limits<int32_t>::max();
  constexpr int64_t kLong = std::numeric_limits<int64_t>::max();
  const struct {
    Interval interval, canonical;
  } cases[] = {
      {{1, 0, 0}, {0, 0, 2'592'000'000'000}},
      {{0, 1, -kMicrosPerDay}, {0, 0, 0}},
      {{kMost, 0, 0}, {2'143'925'247, 9, 9'223'372'022'400'000'000}},
  };
  for (const auto& [interval, canonical] : cases) EXPECT_EQ(canonical_interval(interval), canonical);
  for (const Interval& interval :
       {Interval{-kMost - 1, -kMost - 1, -kLong - 1}, Interval{kMost, kMost, kLong}})
    EXPECT_TRUE(canonical_interval(interval).length() == interval.length());
}

TEST(SqlError, CarriesTheStorageError) {
  const SqlError error{StorageError(StorageError::Interrupted)};
  EXPECT_STREQ(error.what(), "storage error: the operation was cancelled");
  EXPECT_EQ(error.storage()->kind(), StorageError::Interrupted);
  EXPECT_STREQ(SqlError(SqlError::TypeMismatch, "INTEGER", "TEXT").what(),
               "type mismatch: expected INTEGER, got TEXT");
  EXPECT_EQ(SqlError(SqlError::RecursiveCteMaxIterations, "c", 9999).debug_text(),
            "RecursiveCteMaxIterations(\"c\", 9999)");
}

}  // namespace
}  // namespace vorlane
