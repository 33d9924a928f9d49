#include "sql/datetime/arithmetic.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <limits>

#include "sql/datetime/fields.h"
#include "sql/datetime/interval_literal.h"
#include "sql/datetime/literals.h"
#include "sql/datetime/outcome.h"
#include "sql/datetime/text.h"

namespace vorlane {
namespace {

constexpr double kInfinity = std::numeric_limits<double>::infinity();

Interval span(std::string_view text) { return parse_interval_literal(text); }
int32_t date(std::string_view text) { return parse_date_literal(text); }
int64_t at(std::string_view text) { return parse_timestamp_literal(text); }
int64_t clock(std::string_view text) { return parse_time_literal(text); }

template <class Result>
struct Case {
  std::function<Result()> call;
  const char* expected;
};

TEST(Arithmetic, GivesIntervals) {
  const Case<Interval> cases[] = {
      {[] { return interval_add(span("1 mon -40 days"), span("40 days")); }, "1 mon"},
      {[] { return interval_add(span("2147483647 mons"), span("1 mon")); },
       "invalid value: interval out of range"},
      {[] { return interval_negate({std::numeric_limits<int32_t>::min(), 0, 0}); },
       "invalid value: interval out of range"},
      {[] { return interval_mul_int(span("1 mon 2 days 03:00"), -2); }, "-2 mons -4 days -06:00:00"},
      {[] { return interval_divide(span("1 mon"), 3); }, "10 days"},
      {[] { return interval_divide(span("1 day"), 3); }, "08:00:00"},
      {[] { return interval_scale(span("1 mon"), 1.5); }, "1 mon 15 days"},
      {[] { return interval_scale(span("1 day"), 1.5); }, "1 day 12:00:00"},
      {[] { return interval_scale(span("1 mon 10 days"), 0.05); }, "2 days"},
      {[] { return interval_divide(span("1 day"), -0.0); }, "division by zero"},
      {[] { return interval_divide(span("1 day"), kInfinity); }, "00:00:00"},
      {[] { return interval_scale(span("0 days"), kInfinity); }, "00:00:00"},
      {[] { return interval_scale(span("1 us"), kInfinity); }, "invalid value: interval out of range"},
      {[] { return interval_scale(span("0 days"), NAN); }, "invalid value: interval out of range"},
      {[] { return interval_scale(span("2147483647 days"), 1.5); }, "invalid value: interval out of range"},
      {[] { return timestamp_diff(at("2024-01-01"), at("2024-01-02 12:00")); }, "-1 day -12:00:00"},
      {[] { return timestamp_diff(at("infinity"), at("2024-01-01")); },
       "invalid value: cannot subtract infinite timestamps"},
  };
  for (const auto& [call, expected] : cases)
    EXPECT_EQ(outcome([&] { return format_interval(call()); }), expected);
}

TEST(Arithmetic, GivesTimestamps) {
  const Case<int64_t> cases[] = {
      {[] { return date_add_interval(date("2024-01-31"), span("1 mon")); }, "2024-02-29 00:00:00"},
      {[] { return timestamp_add_interval(at("2023-01-31 10:00"), span("1 mon")); }, "2023-02-28 10:00:00"},
      {[] { return date_add_interval(date("0001-02-01"), span("-14 mons")); }, "0002-12-01 00:00:00 BC"},
      {[] { return timestamp_add_interval(at("2024-03-31"), span("-1 mon")); }, "2024-02-29 00:00:00"},
      {[] { return timestamp_add_interval(at("2024-01-01"), span("1 mon 1 day 1 hour")); },
       "2024-02-02 01:00:00"},
      {[] { return timestamp_add_interval(at("0001-01-31"), span("-11 mons")); }, "0001-02-29 00:00:00 BC"},
      {[] { return timestamp_add_interval(at("-infinity"), span("1 mon")); }, "-infinity"},
      {[] { return timestamp_add_interval(kTimestampInfinity - 1, span("1 us")); },
       "invalid value: timestamp out of range"},
      {[] { return date_to_timestamp(106'751'992); }, "invalid value: date out of range for timestamp"},
      {[] { return date_to_timestamp(kDateInfinity); }, "infinity"},
      {[] { return date_trunc_timestamp(TimeField::Day, -1); }, "1969-12-31 00:00:00"},
      {[] { return date_trunc_timestamp(TimeField::Hour, -1); }, "1969-12-31 23:00:00"},
      {[] { return date_trunc_timestamp(TimeField::Quarter, at("2024-05-15 10:00")); },
       "2024-04-01 00:00:00"},
      {[] { return date_trunc_timestamp(TimeField::Day, kTimestampMinusInfinity + 1); },
       "invalid value: timestamp out of range"},
  };
  for (const auto& [call, expected] : cases)
    EXPECT_EQ(outcome([&] { return format_timestamp(call()); }), expected);
}

TEST(Arithmetic, GivesDates) {
  const Case<int32_t> cases[] = {
      {[] { return date_add_days(date("2024-02-28"), 2); }, "2024-03-01"},
      {[] { return date_sub_days(date("2024-03-01"), 1); }, "2024-02-29"},
      {[] { return date_add_days(kDateInfinity, 1); }, "infinity"},
      {[] { return date_add_days(kDateInfinity - 1, 1); }, "invalid value: date out of range"},
      {[] { return timestamp_to_date(-1); }, "1969-12-31"},
      {[] { return date_trunc_date(TimeField::Week, date("2024-05-15")); }, "2024-05-13"},
      {[] { return date_trunc_date(TimeField::Quarter, date("2024-05-15")); }, "2024-04-01"},
      {[] { return date_trunc_date(TimeField::Decade, date("2024-05-15")); }, "2020-01-01"},
      {[] { return date_trunc_date(TimeField::Century, date("2000-05-15")); }, "1901-01-01"},
      {[] { return date_trunc_date(TimeField::Millennium, date("2024-05-15")); }, "2001-01-01"},
      {[] { return date_trunc_date(TimeField::Century, date("0001-05-15 BC")); }, "0100-01-01 BC"},
      {[] { return date_trunc_date(TimeField::Year, kDateMinusInfinity + 1); },
       "invalid value: date_trunc year"},
  };
  for (const auto& [call, expected] : cases)
    EXPECT_EQ(outcome([&] { return format_date(call()); }), expected);

  EXPECT_EQ(date_diff_days(date("2024-03-01"), date("2024-02-01")), 29);
  EXPECT_EQ(time_add_interval(clock("23:00"), span("2 hours")), clock("01:00"));
  EXPECT_EQ(time_add_interval(clock("01:00"), span("-2 hours")), clock("23:00"));
  EXPECT_THROW(time_add_interval(clock("01:00"), span("1 day")), SqlError);
}

TEST(Fields, OfDates) {
  using enum TimeField;
  const struct {
    const char* date;
    std::vector<std::pair<TimeField, int64_t>> fields;
  } cases[] = {
      {"2024-01-01",
       {{Dow, 1},
        {Isodow, 1},
        {Week, 1},
        {Isoyear, 2024},
        {Doy, 1},
        {Quarter, 1},
        {Century, 21},
        {Decade, 202},
        {Millennium, 3},
        {Julian, 2'460'311}}},
      {"1969-12-31", {{Isoyear, 1970}, {Week, 1}, {Dow, 3}, {Doy, 365}}},
      {"2021-01-03", {{Isoyear, 2020}, {Week, 53}, {Dow, 0}, {Isodow, 7}}},
      {"0001-01-01 BC", {{Year, -1}, {Century, -1}, {Decade, 0}, {Millennium, -1}, {Isoyear, -2}}},
      {"0101-01-01 BC", {{Year, -101}, {Century, -2}, {Decade, -10}}},
  };
  for (const auto& [text, fields] : cases)
    for (const auto& [field, expected] : fields)
      EXPECT_EQ(extract_date_field(field, date(text)), expected) << text << " " << static_cast<int>(field);
  EXPECT_EQ(extract_date_field(Epoch, 0), std::nullopt);
  EXPECT_EQ(find_time_field("ISODOW"), Isodow);
  EXPECT_EQ(find_truncation_unit("dow"), std::nullopt);
}

}  // namespace
}  // namespace vorlane
