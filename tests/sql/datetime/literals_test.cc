#include "sql/datetime/literals.h"

#include <gtest/gtest.h>

#include "sql/datetime/interval_literal.h"
#include "sql/datetime/outcome.h"
#include "sql/datetime/text.h"

namespace vorlane {
namespace {

TEST(Literals, Times) {
  const TextCase cases[] = {
      {" 12:30 ", "12:30:00"},
      {"7:5", "07:05:00"},
      {"12:30:15.5", "12:30:15.500000"},
      {"24:00:00", "24:00:00"},
      {"24:00:00.000000", "24:00:00"},
      {"00:00:00.0000005", "00:00:00"},
      {"00:00:00.0000015", "00:00:00.000002"},
      {"23:59:59.9999995", "24:00:00"},
      {"12:34:60", "12:34:59"},
      {"24:00", "invalid TIME literal: 24:00: expected a time such as 23:59:59.5"},
      {"24:00:00.0", "invalid TIME literal: 24:00:00.0: expected a time such as 23:59:59.5"},
      {"1:2:3.", "invalid TIME literal: 1:2:3.: expected a time such as 23:59:59.5"},
      {"1:2:3.1234567891", "invalid TIME literal: 1:2:3.1234567891: expected a time such as 23:59:59.5"},
  };
  for (const auto& [input, expected] : cases)
    EXPECT_EQ(outcome([&] { return format_time_of_day(parse_time_literal(input)); }), expected) << input;
}

TEST(Literals, Dates) {
  const TextCase cases[] = {
      {"2024-1-5", "2024-01-05"},
      {"1969-12-31", "1969-12-31"},
      {"INFINITY", "infinity"},
      {"-Infinity", "-infinity"},
      {"0001-01-01 BC", "0001-01-01 BC"},
      {"0001-02-29 BC", "0001-02-29 BC"},
      {"-0001-01-01", "0002-01-01 BC"},
      {"9999-12-31", "9999-12-31"},
      {"0000-01-01", "invalid DATE literal: year 0 is not supported; use '0001-01-01 BC' for 1 BC"},
      {"2023-02-29", "invalid DATE literal: 2023-02-29: there is no such day"},
      {" 2024-02-29 bc ", "invalid DATE literal: 2024-02-29: there is no such day"},
      {"0001-01-01 Bc", "invalid DATE literal: 0001-01-01 Bc: expected a date such as 2024-12-31"},
      {"12024-01-01", "invalid DATE literal: 12024-01-01: expected a date such as 2024-12-31"},
  };
  for (const auto& [input, expected] : cases)
    EXPECT_EQ(outcome([&] { return format_date(parse_date_literal(input)); }), expected) << input;
}

TEST(Literals, Timestamps) {
  const TextCase cases[] = {
      {"2024-01-15", "2024-01-15 00:00:00"},
      {"2024-01-15   10:30", "2024-01-15 10:30:00"},
      {"2024-01-1510:30", "2024-01-15 10:30:00"},
      {"2024-01-15T10:30:00.25", "2024-01-15 10:30:00.250000"},
      {"1969-12-31 23:59:59.999999", "1969-12-31 23:59:59.999999"},
      {"0044-03-15 12:00 BC", "0044-03-15 12:00:00 BC"},
      {"infinity", "infinity"},
      // with an offset
      {"2024-01-15T10:30:00Z", "2024-01-15 10:30:00"},
      {"2024-01-15 15:30:00+05:00", "2024-01-15 10:30:00"},
      {"20240115T103000,5-0030", "2024-01-15 11:00:00.500000"},
      {"+002024-01-15T10+25:59:59", "2024-01-14 08:00:01"},
      {"2024-01-15T00:00:00-00:00:30.5", "2024-01-15 00:00:31"},
      // with a zone in brackets, which counts only where there is no offset
      {"2024-01-15T10:30:00[Europe/Paris]", "2024-01-15 09:30:00"},
      {"2024-01-15[europe/paris]", "2024-01-14 23:00:00"},
      {"2024-01-15T10:30[+05:30][u-ca=gregory]", "2024-01-15 05:00:00"},
      {"2024-01-15T10:30:00+05:00[Europe/Paris]", "2024-01-15 05:30:00"},
      {"2024-01-15T10:30:00+05:00[Mars/Olympus]", "2024-01-15 05:30:00"},
      {"1900-01-01T00:00:00+00:09[Europe/Paris]", "1899-12-31 23:50:39"},
      // with the name of a zone; a skipped time moves on, of a repeated one the first counts
      {"2024-01-15 10:30:00 Europe/Paris", "2024-01-15 09:30:00"},
      {"2024-03-10 02:30:00 America/New_York", "2024-03-10 07:30:00"},
      {"2024-11-03 01:30:00 America/New_York", "2024-11-03 05:30:00"},
      // refused
      {"0001-01-01T00:30:00+01:00",
       "invalid TIMESTAMP literal: year 0 is not supported; use 'YYYY-MM-DD HH:MM:SS BC' for 1 BC"},
      {"0000-01-01 10:00",
       "invalid TIMESTAMP literal: year 0 is not supported; use 'YYYY-MM-DD HH:MM:SS BC' for 1 BC"},
      {"2024-02-29 10:00 BC", "invalid TIMESTAMP literal: 2024-02-29 10:00: there is no such day"},
  };
  for (const auto& [input, expected] : cases)
    EXPECT_EQ(outcome([&] { return format_timestamp(parse_timestamp_literal(input)); }), expected) << input;

  for (const std::string input :
       {"2023-02-29 10:00", "2024-01-15 10:30:00 +01:00", "2024-01-15T10:30:00 Mars/Olympus", "2024-0115T10Z",
        "2024-01-15T10:3000Z", "2024-01-15T10:30:00+26", "-000000-01-01T00Z", "2024-01-15T10:30[!x=y]",
        "2024-01-15T10:30[Mars/Olympus]", "2024-01-15T10:30Z[", "2024-01-15T10:30Zulu", "noon", ""})
    EXPECT_EQ(outcome([&] { return format_timestamp(parse_timestamp_literal(input)); }),
              "invalid TIMESTAMP literal: " + input + ": unrecognized timestamp format");
}

TEST(Literals, Intervals) {
  const TextCase cases[] = {
      {"1 year 2 mons 3 days 04:05:06.789", "1 year 2 mons 3 days 04:05:06.789000"},
      {"1.5 years", "1 year 6 mons"},
      {"0.04 years", "00:00:00"},
      {"-1.5 months", "-1 mon -15 days"},
      {"1.5 weeks", "10 days 12:00:00"},
      {".5 day", "12:00:00"},
      {"1.7 us", "00:00:00.000002"},
      {"0.5 us", "00:00:00"},
      {"@ 1 day ago", "-1 day"},
      {"2 HOURS AGO", "-02:00:00"},
      {"1 day, 2\thours", "1 day 02:00:00"},
      {"-1:30", "-01:30:00"},
      {"100:0:60.5", "100:01:00.500000"},
      {"9223372036854775807 us", "2562047788:00:54.775807"},
      {"-9223372036854775808 us", "-2562047788:00:54.775808"},
      {"@", "00:00:00"},
      {"P1Y2M3DT4H5M6.5S", "1 year 2 mons 3 days 04:05:06.500000"},
      {"-P1D", "-1 day"},
      {"PT36H", "36:00:00"},
      {"P1W", "7 days"},
      {"P", "00:00:00"},
      {" ", "invalid INTERVAL literal: empty interval"},
      {"5", "invalid INTERVAL literal: missing unit after '5'"},
      {"1 FORTNIGHT,", "invalid INTERVAL literal: unknown unit: fortnight"},
      {"1 ,", "invalid INTERVAL literal: unknown unit: "},
      {"1e3 days", "invalid INTERVAL literal: invalid number: 1e3"},
      {"1.5.2 days", "invalid INTERVAL literal: invalid number: 1.5.2"},
      {". days", "invalid INTERVAL literal: invalid number: ."},
      {"0:60", "invalid INTERVAL literal: field value out of range: 0:60"},
      {"0:0:61", "invalid INTERVAL literal: field value out of range: 0:0:61"},
      {"1:30.5", "invalid INTERVAL literal: invalid time field: 1:30.5"},
      {"1:2:3:4", "invalid INTERVAL literal: invalid time field: 1:2:3:4"},
      {"99999999999 Days Ago", "invalid INTERVAL literal: field value out of range: 99999999999 days"},
      {"2147483647 months 1 year",
       "invalid INTERVAL literal: field value out of range: 2147483647 months 1 year"},
      {"-2147483648 days ago", "invalid INTERVAL literal: field value out of range: -2147483648 days"},
      {"99999999999999999999 s", "invalid INTERVAL literal: field value out of range: 99999999999999999999"},
      {"P1H", "invalid INTERVAL literal: unknown unit 'H' (in_time=false)"},
      {"PT1D", "invalid INTERVAL literal: unknown unit 'D' (in_time=true)"},
      {"P5", "invalid INTERVAL literal: trailing number without unit: 5"},
      {"P1T2H", "invalid INTERVAL literal: trailing number without unit: 1"},
      {"PD", "invalid INTERVAL literal: expected number before 'D'"},
      {"P9999999999Y", "invalid INTERVAL literal: field value out of range: 9999999999Y"},
      {"p1d", "invalid INTERVAL literal: invalid number: p1d"},
  };
  for (const auto& [input, expected] : cases)
    EXPECT_EQ(outcome([&] { return format_interval(parse_interval_literal(input)); }), expected) << input;
}

}  // namespace
}  // namespace vorlane
