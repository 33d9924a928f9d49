#include "sql/datetime/literals.h"

#include <algorithm>

#include "base/ascii.h"
#include "base/utf8.h"
#include "sql/datetime/iso_timestamp.h"
#include "sql/datetime/local_time.h"
#include "sql/datetime/refuse.h"
#include "sql/datetime/scanner.h"
#include "sql/value/sql_error.h"
#include "sql/value/value.h"

namespace vorlane {
namespace {

constexpr std::string_view kNoSuchDay = "there is no such day";
constexpr std::string_view kYearZeroTimestamp =
    "year 0 is not supported; use 'YYYY-MM-DD HH:MM:SS BC' for 1 BC";

// A date as it is written; whether that day exists depends on the era too.
struct WrittenDate {
  int year, month, day;
};

struct WrittenTimestamp {
  WrittenDate date;
  int64_t time;  // microseconds since midnight
  TimeZone zone;
};

// 1 or -1 for the texts of the two infinities.
std::optional<int> read_infinity(std::string_view text) {
  if (equals_ignore_case(text, "infinity") || equals_ignore_case(text, "+infinity")) return 1;
  if (equals_ignore_case(text, "-infinity")) return -1;
  return std::nullopt;
}

// Removes the suffix of the years before Christ.
bool take_bc(std::string_view& text) {
  if (!text.ends_with(" BC") && !text.ends_with(" bc")) return false;
  text = trim_white_space(text.substr(0, text.size() - 3));
  return true;
}

std::optional<int> take_field(Scanner& text, size_t digits, int least, int most) {
  text.skip_spaces();
  const auto field = text.take_number(1, digits);
  if (!field || *field < least || *field > most) return std::nullopt;
  return field;
}

// YYYY-MM-DD with any number of digits up to those.
std::optional<WrittenDate> take_date(Scanner& text) {
  text.skip_spaces();
  const int sign = text.take_sign().value_or(1);
  const auto year = text.take_number(1, 4);
  if (!year || !text.take('-')) return std::nullopt;
  const auto month = take_field(text, 2, 1, 12);
  if (!month || !text.take('-')) return std::nullopt;
  const auto day = take_field(text, 2, 1, 31);
  if (!day) return std::nullopt;
  return WrittenDate{sign * *year, *month, *day};
}

// HH:MM, HH:MM:SS or HH:MM:SS.fraction, in microseconds.
std::optional<int64_t> take_time(Scanner& text) {
  const auto hour = take_field(text, 2, 0, 23);
  if (!hour || !text.take(':')) return std::nullopt;
  const auto minute = take_field(text, 2, 0, 59);
  if (!minute) return std::nullopt;
  const int64_t minutes = *hour * 60 + *minute;
  if (!text.take(':')) return minutes * 60 * kMicrosPerSecond;
  const auto second = take_field(text, 2, 0, 60);
  if (!second) return std::nullopt;
  const int64_t seconds = minutes * 60 + std::min(*second, 59);  // a leap second is the one before it
  if (!text.take('.')) return seconds * kMicrosPerSecond;
  const auto fraction = text.take_fraction();
  if (!fraction) return std::nullopt;
  return seconds * kMicrosPerSecond + micros_of_fraction(*fraction);
}

std::optional<WrittenDate> read_date(std::string_view text) {
  Scanner scanner(text);
  const auto date = take_date(scanner);
  return scanner.at_end() ? date : std::nullopt;
}

// A date, alone or followed by a time of day behind a T or white space.
std::optional<WrittenTimestamp> read_civil(std::string_view text) {
  Scanner scanner(text);
  const auto date = take_date(scanner);
  if (!date) return std::nullopt;
  if (scanner.at_end()) return WrittenTimestamp{*date, 0, {}};
  scanner.take('T');
  const auto time = take_time(scanner);
  if (!time || !scanner.at_end()) return std::nullopt;
  return WrittenTimestamp{*date, *time, {}};
}

// The same with the name of a zone at the end.
std::optional<WrittenTimestamp> read_civil_and_zone(std::string_view text) {
  const size_t space = text.rfind(' ');
  if (space == std::string_view::npos) return std::nullopt;
  const auto zone = TimeZone::named(trim_white_space(text.substr(space)));
  auto written = zone ? read_civil(trim_white_space(text.substr(0, space))) : std::nullopt;
  if (written) written->zone = *zone;
  return written;
}

std::optional<int32_t> to_days(const WrittenDate& date, bool bc) {
  const int year = bc ? 1 - date.year : date.year;
  if (year > 9999) return std::nullopt;
  return civil_to_days(year, date.month, date.day);
}

std::optional<int64_t> to_instant(const WrittenTimestamp& written, bool bc) {
  const auto days = to_days(written.date, bc);
  if (!days) return std::nullopt;
  return local_to_instant(*days * kMicrosPerDay + written.time, written.zone);
}

}  // namespace

std::optional<int64_t> try_parse_time_literal(std::string_view text, std::string* why) {
  text = trim_white_space(text);
  if (text == "24:00:00" || text == "24:00:00.000000") return kMicrosPerDay;
  Scanner scanner(text);
  const auto time = take_time(scanner);
  if (!time || !scanner.at_end()) return refuse(why, "{}: expected a time such as 23:59:59.5", text);
  return time;
}

std::optional<int32_t> try_parse_date_literal(std::string_view text, std::string* why) {
  text = trim_white_space(text);
  if (const auto infinity = read_infinity(text)) return *infinity > 0 ? kDateInfinity : kDateMinusInfinity;
  const bool bc = take_bc(text);
  const auto date = read_date(text);
  if (!date) return refuse(why, "{}: expected a date such as 2024-12-31", text);
  if (date->year == 0) return refuse(why, "year 0 is not supported; use '0001-01-01 BC' for 1 BC");
  const auto days = to_days(*date, bc);
  if (!days) return refuse(why, "{}: {}", text, kNoSuchDay);
  return days;
}

std::optional<int64_t> try_parse_timestamp_literal(std::string_view text, std::string* why) {
  text = trim_white_space(text);
  if (const auto infinity = read_infinity(text))
    return *infinity > 0 ? kTimestampInfinity : kTimestampMinusInfinity;

  std::string_view civil = text;
  const bool bc = take_bc(civil);
  auto written = read_civil(civil);
  if (!written && !bc) {
    if (const auto instant = read_iso_instant(text)) {
      if (civil_from_days(split_timestamp(*instant).day).year == 0) return refuse(why, kYearZeroTimestamp);
      return instant;
    }
    written = read_civil_and_zone(text);
  }
  if (written) {
    if (written->date.year == 0) return refuse(why, kYearZeroTimestamp);
    if (const auto instant = to_instant(*written, bc)) return instant;
    if (bc) return refuse(why, "{}: {}", civil, kNoSuchDay);
  }
  return refuse(why, "{}: unrecognized timestamp format", text);
}

int64_t parse_time_literal(std::string_view text) {
  std::string why;
  if (const auto time = try_parse_time_literal(text, &why)) return *time;
  throw SqlError(SqlError::InvalidTimeLiteral, why);
}

int32_t parse_date_literal(std::string_view text) {
  std::string why;
  if (const auto days = try_parse_date_literal(text, &why)) return *days;
  throw SqlError(SqlError::InvalidDateLiteral, why);
}

int64_t parse_timestamp_literal(std::string_view text) {
  std::string why;
  if (const auto micros = try_parse_timestamp_literal(text, &why)) return *micros;
  throw SqlError(SqlError::InvalidTimestampLiteral, why);
}

}  // namespace vorlane
