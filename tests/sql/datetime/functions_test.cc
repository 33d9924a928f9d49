#include <fmt/format.h>
#include <gtest/gtest.h>

#include <limits>
#include <string>
#include <vector>

#include "sql/datetime/entries.h"
#include "sql/datetime/interval_literal.h"
#include "sql/datetime/literals.h"
#include "sql/datetime/outcome.h"
#include "sql/datetime/text.h"
#include "sql/datetime/zone_text.h"
#include "sql/value/real_text.h"

namespace vorlane {
namespace {

Value num(int64_t value) { return Value::integer(value); }
Value real(double value) { return Value::real(value); }
Value text(const char* value) { return Value::text(value); }
Value time(std::string_view value) { return Value::time(parse_time_literal(value)); }
Value date(std::string_view value) { return Value::date(parse_date_literal(value)); }
Value at(std::string_view value) { return Value::timestamp(parse_timestamp_literal(value)); }
Value span(std::string_view value) { return Value::interval(parse_interval_literal(value)); }

std::string show(const Value& value) {
  switch (value.tag()) {
    case ValueTag::Real:
      return format_real(value.as_real());
    case ValueTag::Text:
      return value.as_text().str();
    case ValueTag::Time:
      return format_time_of_day(value.as_time());
    case ValueTag::Date:
      return format_date(value.as_date());
    case ValueTag::Timestamp:
      return format_timestamp(value.as_timestamp());
    case ValueTag::Interval:
      return format_interval(value.as_interval());
    case ValueTag::Integer:
      return std::to_string(value.as_integer());
    default:
      return value.debug_text();
  }
}

struct Call {
  Value (*function)(Arguments, const StatementContext&);
  std::vector<Value> arguments;
  std::string expected;
};

// The statement runs in Berlin, half an hour after its day began there.
StatementContext berlin_context() {
  StatementContext context;
  context.clock = parse_timestamp_literal("2024-06-30 22:30:00.5555555");
  context.start = context.clock + kMicrosPerSecond;
  context.zone = parse_time_zone("Europe/Berlin");
  context.date = parse_date_literal("2024-07-01");
  return context;
}

void check(std::initializer_list<Call> calls) {
  const StatementContext context = berlin_context();
  for (const auto& [function, arguments, expected] : calls) {
    std::string trace;
    for (const Value& argument : arguments) trace += show(argument) + " | ";
    EXPECT_EQ(outcome([&] { return show(function(arguments, context)); }), expected) << trace;
  }
}

TEST(Functions, ReadTheClock) {
  check({
      {sql_now, {}, "2024-06-30 22:30:00.555556"},
      {sql_statement_timestamp, {}, "2024-06-30 22:30:01.555556"},
      {sql_current_date, {}, "2024-07-01"},
      {sql_current_time, {}, "00:30:00.555556"},
      {sql_localtime, {num(0)}, "00:30:01"},
      {sql_current_timestamp, {num(2)}, "2024-06-30 22:30:00.560000"},
      {sql_localtimestamp, {num(6)}, "2024-07-01 00:30:00.555556"},
      {sql_current_time, {num(7)}, "invalid value: CURRENT_TIME precision 7 must be between 0 and 6"},
      {sql_localtime, {Value()}, "type mismatch: expected INTEGER precision, got NULL"},
      {sql_localtime, {num(1), num(1)}, "invalid value: LOCALTIME requires zero or one argument, got 2"},
      {sql_date, {text("NOW")}, "2024-07-01"},
      {sql_time, {}, "00:30:00.555556"},
      {sql_datetime, {text("now")}, "2024-07-01 00:30:00.555556"},
      {sql_age, {date("2024-06-29")}, "2 days"},
  });
}

TEST(Functions, Convert) {
  check({
      {sql_date, {num(86'400)}, "1970-01-02"},
      {sql_date, {num(std::numeric_limits<int64_t>::max())}, "invalid value: timestamp out of range"},
      {sql_date, {at("1969-12-31 23:59:59")}, "1969-12-31"},
      {sql_date, {at("-infinity")}, "-infinity"},
      {sql_date, {text(" now")}, "invalid DATE literal: now: expected a date such as 2024-12-31"},
      {sql_date, {real(1.5)}, "type mismatch: expected TIMESTAMP, DATE, TEXT, or INTEGER, got REAL"},
      {sql_time, {at("1969-12-31 23:59:59")}, "23:59:59"},
      {sql_time, {at("infinity")}, "Null"},
      {sql_time, {num(5)}, "type mismatch: expected TIMESTAMP, TIME, or TEXT, got INTEGER"},
      {sql_datetime, {num(-1)}, "1969-12-31 23:59:59"},
      {sql_datetime, {date("2024-02-29")}, "2024-02-29 00:00:00"},
      {sql_julianday, {date("1970-01-01")}, "2440587.5"},
      {sql_julianday, {text("2024-01-01")}, "type mismatch: expected TIMESTAMP or DATE, got TEXT"},
      {sql_julianday, {date("infinity")}, "invalid value: JULIANDAY is not defined for infinite timestamps"},
      {sql_unixepoch, {at("1969-12-31 23:59:58.5")}, "-1"},
      {sql_unixepoch, {at("1969-12-31 23:59:58.5"), text("SubSecond")}, "-1.5"},
      {sql_isfinite, {date("infinity")}, "Boolean(false)"},
      {sql_isfinite, {num(42)}, "Boolean(true)"},
  });
}

TEST(Functions, MakeValuesOfFields) {
  check({
      {sql_make_date, {num(-1), num(1), num(1)}, "0001-01-01 BC"},
      {sql_make_date,
       {num(0), num(1), num(1)},
       "invalid DATE literal: make_date: date field value out of range: 0-1-1"},
      {sql_make_date,
       {num(2023), num(2), num(29)},
       "invalid DATE literal: make_date: date field value out of range: 2023-2-29"},
      {sql_make_date,
       {num(2024), num(300), num(1)},
       "invalid DATE literal: make_date: date field value out of range: 2024-300-1"},
      {sql_make_date,
       {num(1), real(1), num(1)},
       "type mismatch: expected INTEGER (MAKE_DATE month), got REAL"},
      {sql_make_time, {num(24), num(0), num(0)}, "24:00:00"},
      {sql_make_time, {num(23), num(59), num(60)}, "24:00:00"},
      {sql_make_time, {num(1), num(2), real(3.25)}, "01:02:03.250000"},
      {sql_make_time,
       {num(24), num(0), num(1)},
       "invalid TIME literal: make_time: time field value out of range: 24:0:1"},
      {sql_make_time,
       {num(10), num(0), real(60.5)},
       "invalid TIME literal: make_time: time field value out of range: 10:0:60.5"},
      {sql_make_time, {num(1), num(2), text("x")}, "type mismatch: expected numeric seconds, got TEXT"},
      {sql_make_timestamp, {num(2024), num(2), num(29), num(24), num(0), num(0)}, "2024-03-01 00:00:00"},
      {sql_make_interval, {}, "00:00:00"},
      {sql_make_interval, {Value(), num(1), num(1), real(1.9)}, "1 mon 8 days"},
      {sql_make_interval,
       {num(1), num(0), num(0), num(0), num(1), num(1), real(1.5)},
       "1 year 01:01:01.500000"},
      {sql_make_interval, {num(1LL << 62)}, "invalid value: interval out of range"},
      {sql_make_interval, {num(1LL << 31)}, "invalid value: interval out of range"},
      {sql_make_interval, {text("1")}, "type mismatch: expected numeric, got TEXT"},
  });
}

TEST(Functions, ExtractFields) {
  check({
      {sql_extract, {text("epoch"), date("1970-01-02")}, "86400"},
      {sql_extract, {text("hour"), date("1970-01-02")}, "0"},
      {sql_extract, {text("epoch"), at("1970-01-01 00:00:01.5")}, "1.5"},
      {sql_extract, {text("epoch"), at("1970-01-01 00:00:01")}, "1"},
      {sql_extract, {text("julian"), at("1970-01-01 12:00")}, "2440588.5"},
      {sql_extract, {text("julian"), at("1970-01-01")}, "2440588"},
      {sql_extract, {text("second"), time("12:30:15.5")}, "15.5"},
      {sql_extract, {text("milliseconds"), time("12:30:15")}, "15000.0"},
      {sql_extract, {text("YEAR"), span("14 mons 3 days 01:02:03.5")}, "1"},
      {sql_extract, {text("month"), span("14 mons 3 days 01:02:03.5")}, "2"},
      {sql_extract, {text("second"), span("14 mons 3 days 01:02:03.5")}, "3.5"},
      {sql_extract, {text("minute"), span("-01:02:03.5")}, "-2"},
      {sql_extract, {text("epoch"), span("1 year 1 mon 1 day")}, "34236000.0"},
      {sql_extract,
       {text("Milliseconds"), span("1 day")},
       "invalid EXTRACT field: milliseconds from INTERVAL"},
      {sql_extract, {text("year"), date("-infinity")}, "-inf"},
      {sql_extract, {text("month"), date("infinity")}, "Null"},
      {sql_extract, {text("foo"), date("infinity")}, "invalid EXTRACT field: foo from DATE"},
      {sql_extract, {text("year"), time("12:00")}, "invalid EXTRACT field: year from TIME"},
      {sql_extract, {text("year"), num(1)}, "type mismatch: expected temporal type, got INTEGER"},
      {sql_extract, {num(1), date("2024-01-01")}, "type mismatch: expected TEXT field name, got INTEGER"},
  });
}

TEST(Functions, Truncate) {
  check({
      {sql_date_trunc, {text("Minute"), time("12:34:56")}, "12:34:00"},
      {sql_date_trunc, {text("week"), time("12:00")}, "invalid DATE_TRUNC unit: week is invalid for TIME"},
      {sql_date_trunc, {text("month"), date("2024-05-15")}, "2024-05-01"},
      {sql_date_trunc, {text("fortnight"), date("2024-05-15")}, "invalid DATE_TRUNC unit: fortnight"},
      {sql_date_trunc, {text("year"), span("1 year 5 mons 3 days")}, "1 year"},
      {sql_date_trunc, {text("hour"), span("1 day 02:30")}, "1 day 02:00:00"},
      {sql_date_trunc, {text("Week"), span("1 day")}, "invalid DATE_TRUNC unit: week"},
      {sql_date_trunc, {text("day"), at("2024-05-15 23:00"), Value()}, "2024-05-15 00:00:00"},
      {sql_date_trunc, {text("day"), at("2024-05-15 23:00"), text("Utc")}, "2024-05-15 00:00:00"},
      {sql_date_trunc, {text("day"), at("2024-05-15 23:00"), text("Europe/Paris")}, "2024-05-15 22:00:00"},
      {sql_date_trunc, {text("day"), at("2024-03-31 12:00"), text("Europe/Paris")}, "2024-03-30 23:00:00"},
      {sql_date_trunc, {text("hour"), at("2024-10-27 01:30"), text("Europe/Paris")}, "2024-10-27 01:00:00"},
      {sql_date_trunc, {text("hour"), at("2024-01-01 12:00"), text("Asia/Kolkata")}, "2024-01-01 11:30:00"},
      {sql_date_trunc, {text("day"), at("9999-12-31 23:59:59"), text("Europe/Paris")}, "9999-12-31 23:00:00"},
      {sql_date_bin, {span("15 min"), at("2024-01-01 10:17"), at("2024-01-01 10:05")}, "2024-01-01 10:05:00"},
      {sql_date_bin, {span("15 min"), at("2024-01-01 10:00"), at("2024-01-01 10:05")}, "2024-01-01 09:50:00"},
      {sql_date_bin,
       {span("1 mon"), at("2024-01-01"), at("2024-01-01")},
       "unsupported: DATE_BIN stride cannot contain months or years"},
      {sql_date_bin,
       {span("0 days"), at("2024-01-01"), at("2024-01-01")},
       "invalid value: DATE_BIN stride must be positive"},
      {sql_date_bin,
       {span("1 day"), date("2024-01-01"), at("2024-01-01")},
       "type mismatch: expected TIMESTAMP, TIMESTAMP, got DATE, TIMESTAMP"},
      {sql_date_bin,
       {span("1 day"), Value::timestamp(kTimestampMinusInfinity + 1), at("2024-01-01")},
       "invalid value: DATE_BIN result is out of timestamp range"},
  });
}

TEST(Functions, ReckonWithIntervals) {
  check({
      {sql_justify_days, {span("35 days")}, "1 mon 5 days"},
      {sql_justify_days, {span("1 mon -5 days")}, "25 days"},
      {sql_justify_hours, {span("-1 day 30 hours")}, "06:00:00"},
      {sql_justify_interval, {span("1 mon -1 hour")}, "29 days 23:00:00"},
      {sql_justify_interval, {span("2147483647 days 25 hours")}, "5965232 years 4 mons 8 days 01:00:00"},
      {sql_justify_days, {span("2147483647 mons 30 days")}, "invalid value: interval out of range"},
      {sql_justify_days, {num(1)}, "type mismatch: expected INTERVAL, got INTEGER"},
      {sql_age, {date("2024-03-01"), date("2024-01-31")}, "1 mon 1 day"},
      {sql_age, {date("2024-01-31"), date("2024-03-01")}, "-1 mon -1 day"},
      {sql_age, {at("2024-03-01 10:00"), at("2022-12-31 12:00")}, "1 year 2 mons 22:00:00"},
      {sql_age, {date("infinity"), date("2024-03-01")}, "invalid value: cannot subtract infinite timestamps"},
      {sql_timediff, {at("2024-01-02 03:00"), date("2024-01-01")}, "+0001-00-00 03:00:00.000000"},
      {sql_timediff, {date("2024-01-01"), at("2024-01-01 00:00:00.5")}, "-0000-00-00 00:00:00.500000"},
  });
}

// Were '-30 days' ignored, a DELETE of what is older than that would take all but today.
TEST(Functions, RefuseModifiersThatWouldMoveADate) {
  const Value day = date("2024-02-29");
  const auto refusal = [](const char* function, const char* modifier) {
    return fmt::format("invalid value: {} does not know the modifier '{}': add an INTERVAL or use DATE_TRUNC",
                       function, modifier);
  };
  check({
      {sql_date, {text("now"), text("-30 days")}, refusal("DATE", "-30 days")},
      {sql_date, {day, text("utc"), text("Start of month")}, refusal("DATE", "Start of month")},
      {sql_time, {text("now"), text("+1 hour")}, refusal("TIME", "+1 hour")},
      {sql_datetime, {text("now"), text("7 days")}, refusal("DATETIME", "7 days")},
      {sql_strftime, {text("%F"), day, text("weekday 0")}, refusal("STRFTIME", "weekday 0")},
      {sql_julianday, {day, text("-1 day")}, refusal("JULIANDAY", "-1 day")},
      {sql_unixepoch, {day, text("-1 day")}, refusal("UNIXEPOCH", "-1 day")},
      {sql_date, {text("now"), num(-30)}, refusal("DATE", "-30")},
      {sql_date, {text("now"), text(" -30 days")}, refusal("DATE", " -30 days")},
      {sql_date, {text("now"), Value::interval({0, 30, 0})}, refusal("DATE", "30 days")},
      {sql_datetime, {text("now"), text("localtime")}, "2024-07-01 00:30:00.555556"},
  });
}

TEST(Functions, Format) {
  const Value leap_day = at("2024-02-29 15:04:05.25");
  check({
      {sql_at_timezone, {at("2024-01-01"), text("Asia/Kolkata")}, "2024-01-01 05:30:00+05:30"},
      {sql_at_timezone, {at("2024-06-01 12:00:00.000001"), text("utc")}, "2024-06-01 12:00:00.000001+00:00"},
      {sql_at_timezone, {at("infinity"), text("Mars/Olympus")}, "infinity"},
      {sql_at_timezone,
       {at("2024-01-01"), text("utc+5")},
       "invalid timezone: 'utc+5' is ambiguous — use ISO-8601 offset like '+05:00' or named zone like "
       "'Etc/GMT-5'"},
      {sql_strftime,
       {text("%Y-%m-%d %H:%M:%S.%f %z %:z %Z"), leap_day},
       "2024-02-29 15:04:05.250000 +0000 +00:00 UTC"},
      {sql_strftime,
       {text("%a %A %b %B|%e|%k|%l|%I %p|%j|%y|%C"), leap_day},
       "Thu Thursday Feb February|29|15| 3|03 PM|060|24|20"},
      {sql_strftime, {text("%F %T %R %D %n%%"), leap_day}, "2024-02-29 15:04:05 15:04 02/29/24 \n%"},
      {sql_strftime, {text("%G-W%V-%u %g %U %W %w"), date("2021-01-03")}, "2020-W53-7 20 01 00 0"},
      {sql_strftime, {text("%J"), date("2024-01-01")}, "2460310.5"},
      {sql_strftime, {text("%s %Y"), at("1969-12-31 23:59:59.5")}, "0 1969"},
      {sql_strftime, {text("%Y %f"), time("12:00:00.25")}, "1970 250000"},
      {sql_strftime, {text("%Y"), date("0044-03-15 BC")}, "-0043"},
      {sql_strftime, {text("%d.%m.%Y"), date("9999-12-31")}, "31.12.9999"},
      {sql_at_timezone, {at("9999-12-31"), text("Asia/Tokyo")}, "9999-12-31 09:00:00+09:00"},
      {sql_strftime, {text("é 100%"), leap_day}, "é 100%"},
      {sql_strftime, {text(""), leap_day}, ""},
      {sql_strftime,
       {text("%Y %é"), leap_day},
       "invalid value: strftime: invalid format '%Y %é': there is no %é"},
      {sql_strftime,
       {text("%Y"), Value::boolean(true)},
       "type mismatch: expected temporal value, got BOOLEAN"},
      {sql_strftime,
       {text("%Y"), at("infinity")},
       "invalid value: ts: the instant is not within the years -9999 to 9999"},
  });
}

}  // namespace
}  // namespace vorlane
