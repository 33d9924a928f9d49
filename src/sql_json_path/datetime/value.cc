#include "sql_json_path/datetime/value.h"

#include <fmt/format.h>

#include <array>
#include <cstdlib>

#include "sql/datetime/text.h"

namespace vorlane {
namespace {

std::string date_text(int64_t day) {
  const CivilDate date = civil_from_days(day);
  return fmt::format("{}{:04}-{:02}-{:02}", date.year < 0 ? "-" : "", std::abs(date.year), date.month,
                     date.day);
}

// Without zeros at the end of a fraction.
std::string time_text(int64_t micros) {
  const ClockTime clock = split_time_of_day(micros);
  std::string text = fmt::format("{:02}:{:02}:{:02}", clock.hour, clock.minute, clock.second);
  if (clock.micros == 0) return text;
  text += fmt::format(".{:06}", clock.micros);
  return text.substr(0, text.find_last_not_of('0') + 1);
}

}  // namespace

const char* datetime_type_name(DatetimeKind kind) noexcept {
  static constexpr std::array kNames = {"date", "time", "timetz", "timestamp", "timestamptz"};
  return kNames[static_cast<size_t>(kind)];
}

std::string JsonPathDatetime::to_string() const {
  std::string text;
  if (has_date(kind)) text = date_text(day);
  if (has_date(kind) && has_time(kind)) text += 'T';
  if (has_time(kind)) text += time_text(micros);
  if (has_offset(kind)) text += format_utc_offset(offset);
  return text;
}

}  // namespace vorlane
