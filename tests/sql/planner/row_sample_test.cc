#include "sql/planner/row_sample.h"

#include <gtest/gtest.h>

#include <functional>

namespace vorlane {
namespace {

using ValueOfRow = std::function<Value(int64_t)>;

RowSample sample(int64_t count, const ValueOfRow& value_of_row, uint32_t seed) {
  std::vector<Row> rows;
  for (int64_t i = 0; i < count; ++i) rows.push_back({Value(), value_of_row(i), Value::text("same")});
  const Expr keys[] = {InputRefExpr{1}, InputRefExpr{2}};
  return sample_rows(ColumnRows(3, std::move(rows)), keys, {StatementContext(), ColumnScope()}, seed);
}

TEST(RowSample, TellsHowManyRowsOfTwoSidesAreEqual) {
  const auto integer = Value::integer;
  const ValueOfRow id = integer;
  const ValueOfRow tenant = [&](int64_t i) { return integer(i % 8); };
  const ValueOfRow client = [&](int64_t i) { return integer(i % 3 == 0 ? -1 : i / 4); };
  const ValueOfRow nothing = [](int64_t) { return Value(); };
  const struct {
    const char* of;
    int64_t rows;
    ValueOfRow row, other;
    double least, most;  // how many of the rows one of as many others equals
  } cases[] = {
      {"an id by itself", 100'000, id, id, 0.2, 5},
      {"those of a tenant", 100'000, tenant, tenant, 12'000, 13'000},
      {"20 lines of each order", 100'000, [&](int64_t i) { return integer(i / 20); },
       [&](int64_t i) { return integer(i % 5'000); }, 8, 50},
      {"clients, of whom one has a third of all rows on both sides", 100'000, client, client, 9'000, 13'000},
      {"clients, of whom one has a third of all rows on one side", 100'000, client, id, 0.2, 8},
      {"what one row in ten has", 100'000, [&](int64_t i) { return i % 10 == 0 ? integer(i % 7) : Value(); },
       [&](int64_t i) { return integer(i % 7); }, 1'000, 2'000},
      {"nothing", 100'000, nothing, id, 0, 1},
      {"few ids, in other types", 9, id, [](int64_t i) { return Value::real(static_cast<double>(i)); }, 1, 1},
      {"few names, in other letters", 12, [](int64_t i) { return Value::text(i % 2 == 0 ? "Ann" : "Bob"); },
       [](int64_t i) { return Value::text(i % 3 == 0 ? "ANN " : "eve"); }, 2, 2},
      {"no rows", 0, id, id, 0, 0},
  };
  for (const auto& [of, rows, row, other, least, most] : cases) {
    const double partners = share_of_equals(sample(rows, row, 0), sample(rows, other, 1)) * rows;
    EXPECT_GE(partners, least - 1e-9) << of;
    EXPECT_LE(partners, most + 1e-9) << of;
  }
}

}  // namespace
}  // namespace vorlane
