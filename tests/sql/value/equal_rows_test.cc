#include "sql/value/equal_rows.h"

#include <gtest/gtest.h>

#include <functional>

namespace vorlane {
namespace {

using ValueOfRow = std::function<Value(int64_t)>;

ColumnRows make_rows(int64_t count, const ValueOfRow& value_of_row) {
  std::vector<Row> rows;
  for (int64_t i = 0; i < count; ++i) rows.push_back({Value(), value_of_row(i), Value::text("same")});
  return ColumnRows(3, std::move(rows));
}

TEST(EqualRows, AreToldBySamplesOfBothSides) {
  const ValueOfRow id = [](int64_t i) { return Value::integer(i); };
  const ValueOfRow tenant = [](int64_t i) { return Value::integer(i % 8); };
  const ValueOfRow client = [](int64_t i) { return Value::integer(i % 3 == 0 ? -1 : i / 4); };
  const struct {
    const char* of;
    ValueOfRow row, other;
    double least, most;
  } cases[] = {
      {"an id by itself", id, id, 0.2, 5},
      {"those of a tenant", tenant, tenant, 12'000, 13'000},
      {"20 lines of each order", [](int64_t i) { return Value::integer(i / 20); },
       [](int64_t i) { return Value::integer(i % 5'000); }, 8, 50},
      {"clients, of whom one has a third of all rows on both sides", client, client, 9'000, 13'000},
      {"clients, of whom one has a third of all rows on one side", client, id, 0.2, 8},
      {"what one row in ten has", [](int64_t i) { return i % 10 == 0 ? Value::integer(i % 7) : Value(); },
       [](int64_t i) { return Value::integer(i % 7); }, 1'000, 2'000},
      {"nothing", [](int64_t) { return Value(); }, id, 0, 1},
  };
  for (const auto& [of, row, other, least, most] : cases) {
    const uint32_t columns[] = {1, 2};
    const double count = count_equal_rows(make_rows(100'000, row), columns, make_rows(100'000, other), columns);
    EXPECT_GE(count, least) << of;
    EXPECT_LE(count, most) << of;
  }
}

}  // namespace
}  // namespace vorlane
