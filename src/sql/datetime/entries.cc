#include "sql/datetime/entries.h"

#include <fmt/format.h>

#include <cmath>
#include <cstdlib>
#include <optional>
#include <string_view>

#include "base/ascii.h"
#include "base/clock.h"
#include "base/floor_divide.h"
#include "base/utf8.h"
#include "sql/datetime/arithmetic.h"
#include "sql/datetime/calendar.h"
#include "sql/datetime/format.h"
#include "sql/datetime/functions.h"
#include "sql/datetime/literals.h"
#include "sql/value/sql_error.h"
#include "sql/value/type_mismatch.h"
#include "sql/value/value_text.h"

namespace vorlane {
namespace {

std::string_view text_arg(const Value& value, const char* expected) {
  if (value.tag() != ValueTag::Text) throw type_mismatch(expected, value);
  return value.as_text();
}

const Interval& interval_arg(const Value& value, const char* expected) {
  if (value.tag() != ValueTag::Interval) throw type_mismatch(expected, value);
  return value.as_interval();
}

int64_t integer_arg(const Value& value, const char* label) {
  if (value.tag() != ValueTag::Integer) throw type_mismatch(fmt::format("INTEGER ({})", label), value);
  return value.as_integer();
}

bool is_text(const Value& value, std::string_view text) {
  return value.tag() == ValueTag::Text && equals_ignore_case(value.as_text(), text);
}

bool asks_for_clock(Arguments arguments, const StatementContext& context) {
  return arguments.empty() || (context.reads_now && is_text(arguments[0], "now"));
}

// Whether SQLite moves a date by it, or somebody means it to.
bool moves_a_date(const Value& modifier) {
  if (modifier.tag() != ValueTag::Text)
    return is_number(modifier.tag()) || modifier.tag() == ValueTag::Interval;
  const std::string_view text = trim_white_space(modifier.as_text());
  if (text.empty()) return false;
  return text[0] == '+' || text[0] == '-' || is_ascii_digit(text[0]) ||
         starts_with_ignore_case(text, "start of ") || starts_with_ignore_case(text, "weekday ");
}

// From the first modifier on, arguments mean nothing here. But who deletes what is older than
// DATE('now', '-30 days') must hear that this would be today.
void refuse_moves(const char* function, Arguments arguments, size_t first_modifier) {
  for (size_t i = first_modifier; i < arguments.size(); ++i)
    if (moves_a_date(arguments[i]))
      throw invalid_value(fmt::format("{} does not know the modifier '{}': add an INTERVAL or use DATE_TRUNC",
                                      function, value_to_display(arguments[i])));
}

// The digits behind the second that CURRENT_TIME(3) and its kin ask for; all six without an argument.
int64_t precision_arg(const char* function, Arguments arguments) {
  if (arguments.empty()) return 6;
  if (arguments.size() > 1)
    throw invalid_value(fmt::format("{} requires zero or one argument, got {}", function, arguments.size()));
  const Value& precision = arguments[0];
  if (precision.tag() != ValueTag::Integer) throw type_mismatch("INTEGER precision", precision);
  if (precision.as_integer() < 0 || precision.as_integer() > 6)
    throw invalid_value(
        fmt::format("{} precision {} must be between 0 and 6", function, precision.as_integer()));
  return precision.as_integer();
}

int64_t timestamp_from_unix_seconds(int64_t seconds) {
  int64_t micros;
  if (__builtin_mul_overflow(seconds, kMicrosPerSecond, &micros))
    throw invalid_value("timestamp out of range");
  return micros;
}

// MAKE_INTERVAL sums its arguments in these.
struct Amounts {
  int64_t months = 0, days = 0, micros = 0;
};

// What one unit of an argument adds, and where.
struct IntervalField {
  int64_t Amounts::* target;
  int64_t factor;
};

constexpr IntervalField kIntervalFields[] = {
    {&Amounts::months, 12},
    {&Amounts::months, 1},
    {&Amounts::days, 7},
    {&Amounts::days, 1},
    {&Amounts::micros, 3600 * kMicrosPerSecond},
    {&Amounts::micros, 60 * kMicrosPerSecond},
    {&Amounts::micros, kMicrosPerSecond},
};

SqlError interval_out_of_range() { return invalid_value("interval out of range"); }

int64_t to_integer(double whole) {
  if (!(whole >= -0x1p63 && whole < 0x1p63)) throw interval_out_of_range();
  return static_cast<int64_t>(whole);
}

// Only seconds keep their fraction.
int64_t amount_of(const Value& value, int64_t factor) {
  if (value.tag() == ValueTag::Real && factor == kMicrosPerSecond)
    return to_integer(std::nearbyint(value.as_real() * 1e6));
  if (!is_number(value.tag())) throw type_mismatch("numeric", value);
  const int64_t whole =
      value.tag() == ValueTag::Real ? to_integer(std::trunc(value.as_real())) : value.as_integer();
  int64_t amount;
  if (__builtin_mul_overflow(whole, factor, &amount)) throw interval_out_of_range();
  return amount;
}

int32_t to_field(int64_t amount) {
  const auto field = static_cast<int32_t>(amount);
  if (field != amount) throw interval_out_of_range();
  return field;
}

}  // namespace

Value sql_now(Arguments, const StatementContext& context) { return Value::timestamp(context.clock); }

Value sql_statement_timestamp(Arguments, const StatementContext& context) {
  return Value::timestamp(context.start);
}

Value sql_clock_timestamp(Arguments, const StatementContext&) {
  return Value::timestamp(wall_clock_micros());
}

Value sql_current_date(Arguments, const StatementContext& context) {
  return Value::date(eval_current_date(context));
}

Value sql_current_time(Arguments arguments, const StatementContext& context) {
  const int64_t precision = precision_arg("CURRENT_TIME", arguments);
  return Value::time(apply_time_precision(eval_current_time(context), precision));
}

Value sql_current_timestamp(Arguments arguments, const StatementContext& context) {
  const int64_t precision = precision_arg("CURRENT_TIMESTAMP", arguments);
  return Value::timestamp(apply_time_precision(context.clock, precision));
}

Value sql_localtime(Arguments arguments, const StatementContext& context) {
  const int64_t precision = precision_arg("LOCALTIME", arguments);
  return Value::time(apply_time_precision(eval_current_time(context), precision));
}

Value sql_localtimestamp(Arguments arguments, const StatementContext& context) {
  const int64_t precision = precision_arg("LOCALTIMESTAMP", arguments);
  return Value::timestamp(apply_time_precision(current_local_timestamp(context), precision));
}

Value sql_date(Arguments arguments, const StatementContext& context) {
  refuse_moves("DATE", arguments, 1);
  if (asks_for_clock(arguments, context)) return Value::date(eval_current_date(context));
  const Value& value = arguments[0];
  switch (value.tag()) {
    case ValueTag::Text:
      return Value::date(parse_date_literal(value.as_text()));
    case ValueTag::Integer:
      return Value::date(timestamp_to_date(timestamp_from_unix_seconds(value.as_integer())));
    case ValueTag::Date:
      return value;
    case ValueTag::Timestamp:
      return Value::date(timestamp_to_date(value.as_timestamp()));
    default:
      throw type_mismatch("TIMESTAMP, DATE, TEXT, or INTEGER", value);
  }
}

Value sql_time(Arguments arguments, const StatementContext& context) {
  refuse_moves("TIME", arguments, 1);
  if (asks_for_clock(arguments, context)) return Value::time(eval_current_time(context));
  const Value& value = arguments[0];
  switch (value.tag()) {
    case ValueTag::Text:
      return Value::time(parse_time_literal(value.as_text()));
    case ValueTag::Time:
      return value;
    case ValueTag::Timestamp:
      if (is_infinite_timestamp(value.as_timestamp())) return Value();
      return Value::time(split_timestamp(value.as_timestamp()).micros);
    default:
      throw type_mismatch("TIMESTAMP, TIME, or TEXT", value);
  }
}

Value sql_datetime(Arguments arguments, const StatementContext& context) {
  refuse_moves("DATETIME", arguments, 1);
  if (asks_for_clock(arguments, context)) return Value::timestamp(current_local_timestamp(context));
  const Value& value = arguments[0];
  switch (value.tag()) {
    case ValueTag::Text:
      return Value::timestamp(parse_timestamp_literal(value.as_text()));
    case ValueTag::Integer:
      return Value::timestamp(timestamp_from_unix_seconds(value.as_integer()));
    case ValueTag::Date:
      return Value::timestamp(date_to_timestamp(value.as_date()));
    case ValueTag::Timestamp:
      return value;
    default:
      throw type_mismatch("TIMESTAMP, DATE, TEXT, or INTEGER", value);
  }
}

Value sql_julianday(Arguments arguments, const StatementContext&) {
  refuse_moves("JULIANDAY", arguments, 1);
  return Value::real(julian_day(finite_timestamp_arg(arguments[0], "JULIANDAY")));
}

Value sql_unixepoch(Arguments arguments, const StatementContext&) {
  refuse_moves("UNIXEPOCH", arguments, 1);
  const int64_t micros = finite_timestamp_arg(arguments[0], "UNIXEPOCH");
  const bool with_fraction =
      arguments.size() > 1 && (is_text(arguments[1], "subsec") || is_text(arguments[1], "subsecond"));
  if (with_fraction) return Value::real(static_cast<double>(micros) / 1e6);
  return Value::integer(micros / kMicrosPerSecond);
}

Value sql_at_timezone(Arguments arguments, const StatementContext&) {
  const int64_t timestamp = timestamp_arg(arguments[0]);
  const std::string_view zone = text_arg(arguments[1], "TEXT time zone");
  if (starts_with_ignore_case(zone, "UTC+") || starts_with_ignore_case(zone, "UTC-"))
    throw SqlError(SqlError::InvalidTimezone,
                   fmt::format("'{}' is ambiguous — use ISO-8601 offset like '+05:00' or named zone like "
                               "'Etc/GMT-5'",
                               zone));
  return Value::text(timestamp_in_zone_text(timestamp, zone));
}

Value sql_strftime(Arguments arguments, const StatementContext&) {
  refuse_moves("STRFTIME", arguments, 2);
  return Value::text(strftime_format(text_arg(arguments[0], "TEXT format"), arguments[1]));
}

Value sql_extract(Arguments arguments, const StatementContext&) {
  return eval_extract(text_arg(arguments[0], "TEXT field name"), arguments[1]);
}

Value sql_date_trunc(Arguments arguments, const StatementContext&) {
  const std::string_view unit = text_arg(arguments[0], "TEXT unit name");
  const Value& value = arguments[1];
  const bool in_zone = arguments.size() > 2 && arguments[2].tag() == ValueTag::Text &&
                       !is_text(arguments[2], "utc") && value.tag() == ValueTag::Timestamp;
  if (!in_zone) return date_trunc_value(unit, value);
  return Value::timestamp(date_trunc_in_zone(unit, value.as_timestamp(), arguments[2].as_text()));
}

Value sql_date_bin(Arguments arguments, const StatementContext&) {
  const Interval& stride = interval_arg(arguments[0], "INTERVAL stride");
  if (stride.months != 0)
    throw SqlError(SqlError::Unsupported, "DATE_BIN stride cannot contain months or years");
  if (stride.length() < 1) throw invalid_value("DATE_BIN stride must be positive");
  const Value& source = arguments[1];
  const Value& origin = arguments[2];
  if (source.tag() != ValueTag::Timestamp || origin.tag() != ValueTag::Timestamp)
    throw SqlError(SqlError::TypeMismatch, "TIMESTAMP, TIMESTAMP",
                   fmt::format("{}, {}", source.data_type().to_string(), origin.data_type().to_string()));

  if (is_infinite_timestamp(source.as_timestamp())) return source;
  if (is_infinite_timestamp(origin.as_timestamp())) throw invalid_value("DATE_BIN origin must be finite");
  const __int128 since_origin = static_cast<__int128>(source.as_timestamp()) - origin.as_timestamp();
  const __int128 begin = source.as_timestamp() - floor_remainder(since_origin, stride.length());
  if (begin <= kTimestampMinusInfinity) throw invalid_value("DATE_BIN result is out of timestamp range");
  return Value::timestamp(static_cast<int64_t>(begin));
}

Value sql_isfinite(Arguments arguments, const StatementContext&) {
  const Value& value = arguments[0];
  if (value.tag() == ValueTag::Date) return Value::boolean(!is_infinite_date(value.as_date()));
  if (value.tag() == ValueTag::Timestamp) return Value::boolean(!is_infinite_timestamp(value.as_timestamp()));
  return Value::boolean(true);
}

Value sql_age(Arguments arguments, const StatementContext& context) {
  const int64_t last = timestamp_arg(arguments.back());
  const int64_t first =
      arguments.size() > 1 ? timestamp_arg(arguments[0]) : date_to_timestamp(eval_current_date(context));
  return Value::interval(timestamp_age(first, last));
}

Value sql_timediff(Arguments arguments, const StatementContext&) {
  const int64_t a = timestamp_arg(arguments[0]);
  const int64_t b = timestamp_arg(arguments[1]);
  const Interval difference = timestamp_diff(a, b);
  const char sign = difference.days < 0 || difference.micros < 0 ? '-' : '+';
  const auto [hour, minute, second, micros] = split_time_of_day(std::abs(difference.micros));
  return Value::text(fmt::format("{}{:04}-00-00 {:02}:{:02}:{:02}.{:06}", sign, std::abs(difference.days),
                                 hour, minute, second, micros));
}

Value sql_justify_days(Arguments arguments, const StatementContext&) {
  return Value::interval(eval_justify_days(interval_arg(arguments[0], "INTERVAL")));
}

Value sql_justify_hours(Arguments arguments, const StatementContext&) {
  return Value::interval(eval_justify_hours(interval_arg(arguments[0], "INTERVAL")));
}

Value sql_justify_interval(Arguments arguments, const StatementContext&) {
  return Value::interval(eval_justify_interval(interval_arg(arguments[0], "INTERVAL")));
}

Value sql_make_date(Arguments arguments, const StatementContext&) {
  const int64_t year = integer_arg(arguments[0], "MAKE_DATE year");
  const int64_t month = integer_arg(arguments[1], "MAKE_DATE month");
  const int64_t day = integer_arg(arguments[2], "MAKE_DATE day");
  return Value::date(make_date_from_fields("make_date", year, month, day));
}

Value sql_make_time(Arguments arguments, const StatementContext&) {
  const int64_t hour = integer_arg(arguments[0], "MAKE_TIME hour");
  const int64_t minute = integer_arg(arguments[1], "MAKE_TIME minute");
  return Value::time(make_time_from_fields("make_time", hour, minute, arguments[2]));
}

Value sql_make_timestamp(Arguments arguments, const StatementContext&) {
  const int64_t year = integer_arg(arguments[0], "MAKE_TIMESTAMP year");
  const int64_t month = integer_arg(arguments[1], "MAKE_TIMESTAMP month");
  const int64_t day = integer_arg(arguments[2], "MAKE_TIMESTAMP day");
  const int64_t hour = integer_arg(arguments[3], "MAKE_TIMESTAMP hour");
  const int64_t minute = integer_arg(arguments[4], "MAKE_TIMESTAMP min");
  const int32_t date = make_date_from_fields("make_timestamp", year, month, day);
  const int64_t time = make_time_from_fields("make_timestamp", hour, minute, arguments[5]);
  return Value::timestamp(timestamp_from_parts(date, time));
}

Value sql_make_interval(Arguments arguments, const StatementContext&) {
  if (arguments.size() > std::size(kIntervalFields))
    throw invalid_value("MAKE_INTERVAL accepts at most 7 arguments");
  Amounts amounts;
  for (size_t i = 0; i < arguments.size(); ++i) {
    if (arguments[i].is_null()) continue;
    const auto& [target, factor] = kIntervalFields[i];
    if (__builtin_add_overflow(amounts.*target, amount_of(arguments[i], factor), &(amounts.*target)))
      throw interval_out_of_range();
  }
  return Value::interval({to_field(amounts.months), to_field(amounts.days), amounts.micros});
}

}  // namespace vorlane
