#include "sql/value/column_rows.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

#include "sql/value/compare.h"

namespace vorlane {
namespace {

const Value kValues[] = {Value(),         Value::integer(-7),   Value::real(-0.0),
                         Value::text(""), Value::text("short"), Value::text(std::string(700, 'x')),
                         Value::date(-3), Value::boolean(true), Value::blob("bytes")};

void expect_rows(const ColumnRows& found, const std::vector<Value>& expected) {
  ASSERT_EQ(found.size(), expected.size());
  for (size_t row = 0; row < expected.size(); ++row) {
    ASSERT_TRUE(values_identical(found.at(row, 0), expected[row])) << row;
    ASSERT_EQ(found.column(0).is_null(row), expected[row].is_null()) << row;
  }
}

// Columns of one, two or three kinds of values meet each other, whatever their forms are by then.
TEST(ColumnRows, GiveBackWhatTheyGotThroughEveryChangeOfForm) {
  std::mt19937 random(1);
  ColumnRows all(1);
  std::vector<Value> expected;
  for (int round = 0; round < 2000; ++round) {
    const size_t sizes[] = {0, 1, 1, 2, 70, 1100};
    std::vector<Value> kinds(1 + random() % 3), values(sizes[random() % std::size(sizes)]);
    for (Value& kind : kinds) kind = kValues[random() % std::size(kValues)];
    ColumnRows some(1);
    for (Value& value : values) {
      Value copy = value = kinds[random() % kinds.size()];
      some.append_row({&copy, 1});
    }
    expect_rows(ColumnRows(some), values);

    if (random() % 2 == 0) {
      if (random() % 2 == 0) all = ColumnRows(1);
      all.clear();
      expected.clear();
    }
    if (random() % 2 == 0) {
      some.hand_to([&, first = size_t{0}](Batch& batch) mutable {
        std::erase_if(batch.rows, [](uint16_t row) { return row % 3 == 1; });
        for (const uint16_t row : batch.rows) expected.push_back(values[first + row]);
        first += batch.size;
        return append_to(all)(batch);
      });
    } else {
      std::vector<uint32_t> numbers(values.size());
      for (uint32_t& number : numbers) {
        number = random() % 9 == 0 ? kNoRow : static_cast<uint32_t>(random() % values.size());
        expected.push_back(number == kNoRow ? Value() : values[number]);
      }
      some.hand_to(append_to(all), numbers);
    }
    some = ColumnRows();
    expect_rows(all, expected);
  }
}

TEST(ColumnRows, KeepATextOnceForThePartnersOfItsRow) {
  ColumnRows texts(1), joined(1);
  for (const char letter : {'a', 'b'}) {
    Value text = Value::text(std::string(10'000, letter));
    texts.append_row({&text, 1});
  }
  std::vector<uint32_t> numbers(1000);
  std::fill(numbers.begin() + 500, numbers.end(), 1);
  texts.hand_to(append_to(joined), numbers);
  EXPECT_LT(joined.bytes(), 100'000u);
}

}  // namespace
}  // namespace vorlane
