#include "sql/value/rows_per_value.h"

#include <gtest/gtest.h>

#include <functional>

namespace vorlane {
namespace {

TEST(RowsPerValue, AreToldByASample) {
  const struct {
    const char* of;
    std::function<Value(int64_t)> value_of_row;
    uint64_t least, most;
  } cases[] = {
      {"an id", [](int64_t i) { return Value::integer(i); }, 1, 1},
      {"one of 8 tenants", [](int64_t i) { return Value::integer(i % 8); }, 12'400, 12'600},
      {"an order with 20 lines", [](int64_t i) { return Value::integer(i / 20); }, 10, 40},
      {"a client, of whom one has a third of all rows and the others 3",
       [](int64_t i) { return Value::integer(i % 3 == 0 ? -1 : i / 4); }, 2, 9},
      {"what one row in ten has", [](int64_t i) { return i % 10 == 0 ? Value::integer(i % 7) : Value(); },
       1'000, 2'000},
      {"nothing", [](int64_t) { return Value(); }, 0, 0},
  };
  for (const auto& [of, value_of_row, least, most] : cases) {
    std::vector<Row> rows;
    for (int64_t i = 0; i < 100'000; ++i) rows.push_back({Value(), value_of_row(i), Value::text("same")});
    const uint32_t columns[] = {1, 2};
    const uint64_t count = count_rows_per_value(ColumnRows(3, std::move(rows)), columns);
    EXPECT_GE(count, least) << of;
    EXPECT_LE(count, most) << of;
  }
}

}  // namespace
}  // namespace vorlane
