#include "sql/value/key_table.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <random>

#include "sql/value/compare.h"

namespace vorlane {
namespace {

using Nan = KeyTable::Nan;
using Maker = std::function<Value(int64_t)>;

const Maker kIntegers = [](int64_t n) { return Value::integer(n - 20); };
const Maker kFarApart = [](int64_t n) { return Value::integer((n - 20) * 1'000'000'007); };
const Maker kHuge = [](int64_t n) { return Value::integer(n % 2 == 0 ? INT64_MAX - n : INT64_MIN + n); };
const Maker kDates = [](int64_t n) { return Value::date(static_cast<int32_t>(n - 20)); };
const Maker kNulls = [](int64_t) { return Value(); };
const Maker kSomeNulls = [](int64_t n) { return n % 5 == 0 ? Value() : kIntegers(n); };
const Maker kReals = [](int64_t n) {
  return Value::real(n < 2 ? std::copysign(NAN, n - 0.5) : n == 2 ? -0.0 : static_cast<double>(n - 40) / 2);
};
const Maker kTexts = [](int64_t n) {
  return Value::text(std::string(n / 6 % 12, n % 2 == 0 ? 'a' : 'A') + std::string(n % 3, ' '));
};
const Maker kIntervals = [](int64_t n) {
  return Value::interval({static_cast<int32_t>(n % 3), static_cast<int32_t>(n % 4 * 30), 0});
};
const Maker kMixed = [](int64_t n) {
  return std::array{kSomeNulls, kReals, kTexts, kIntervals, kDates}[n % 5](n / 5);
};

// Looks at every key that it has.
struct PlainTable {
  std::vector<Collation> collations;
  Nan nan;
  std::vector<Row> keys = {};

  uint32_t find(const Row& row) const {
    for (uint32_t number = 0; number < keys.size(); ++number)
      if (equal(row, keys[number])) return number;
    return kNoRow;
  }
  uint32_t add(const Row& row) {
    if (const uint32_t number = find(row); number != kNoRow) return number;
    keys.push_back(row);
    return static_cast<uint32_t>(keys.size() - 1);
  }
  bool equal(const Row& a, const Row& b) const {
    for (size_t i = 0; i < collations.size(); ++i) {
      if (compare_values_collated(collations[i], a[i], b[i]) != 0) return false;
      if (nan == Nan::EqualsNothing && !values_equal(a[i], a[i])) return false;
    }
    return true;
  }
};

void expect_same_numbers(KeyTable& table, PlainTable& plain, Batch& batch) {
  std::erase_if(batch.rows, [](uint16_t place) { return place % 7 == 3; });
  std::vector<Row> rows(batch.rows.size());
  std::vector<uint32_t> expected, found;
  for (size_t i = 0; i < rows.size(); ++i) batch.read_row(batch.rows[i], rows[i]);
  for (const Row& row : rows) expected.push_back(plain.find(row));
  table.find(batch, found);
  EXPECT_EQ(found, expected);
  for (size_t i = 0; i < rows.size() && plain.collations.size() == 1; ++i)
    EXPECT_EQ(table.contains(rows[i][0]), expected[i] != kNoRow);
  for (size_t i = 0; i < rows.size(); ++i) expected[i] = plain.add(rows[i]);
  EXPECT_TRUE(std::ranges::equal(table.add(batch, nullptr), expected));
}

TEST(KeyTable, NumbersKeysAlikeInWhateverFormsTheyCome) {
  const std::vector<Maker> makers = {kIntegers, kIntegers, kSomeNulls, kFarApart,  kHuge, kDates,
                                     kNulls,    kReals,    kTexts,     kIntervals, kMixed};
  std::mt19937 random(1);
  for (int round = 0; round < 600 && !HasFailure(); ++round) {
    SCOPED_TRACE(round);
    PlainTable plain{std::vector(round % 3 == 0 ? 2 : 1, static_cast<Collation>(random() % 3)),
                     round % 2 == 0 ? Nan::EqualsNothing : Nan::EqualsItsSign};
    KeyTable table(plain.collations, plain.nan);
    const std::array<size_t, 2> kinds = {random() % makers.size(), random() % makers.size()};
    for (size_t step = 0; step < 6; ++step) {
      const Maker& make = makers[kinds[step / 2 % 2]];
      ColumnRows rows(plain.collations.size());
      for (size_t count = 1 + random() % (random() % 2 == 0 ? 2 : 70); count > 0; --count) {
        Row row = {make(random() % (30 << step)), make(random() % 3)};
        rows.append_row(row);
      }
      rows.hand_to([&](Batch& batch) {
        expect_same_numbers(table, plain, batch);
        return true;
      });
    }
    const std::vector<Row> keys = table.take_keys().to_rows();
    ASSERT_EQ(keys.size(), plain.keys.size());
    for (size_t i = 0; i < keys.size(); ++i) EXPECT_TRUE(values_identical(keys[i][0], plain.keys[i][0]));
  }
}

}  // namespace
}  // namespace vorlane
