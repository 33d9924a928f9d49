#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "sql/value/value.h"

namespace vorlane {

// A timestamp on the clocks of a zone, which is named as parse_time_zone reads it, with the offset:
// "2024-01-01 05:30:00+05:30". Fails with `InvalidTimezone` and `InvalidTimestampLiteral`.
std::string timestamp_in_zone_text(int64_t timestamp, std::string_view zone);

// A TIME, DATE or TIMESTAMP in UTC, laid out by a template:
//   %Y %y %C year    %m month    %B %b its name    %d %e day    %A %a weekday    %j day of the year
//   %H %k %I %l hour (24, 12)    %M minute    %S second    %f microseconds    %p AM or PM
//   %G %g %V ISO year and week    %U %W week from Sunday, Monday    %u %w number of the weekday
//   %F %D %T %R whole dates and times    %s seconds since 1970    %J Julian day
//   %z %:z %Z offset and name of UTC    %n line feed    %% percent sign
// Fails with `TypeMismatch` for other values and with `InvalidValue` for other templates.
std::string strftime_format(std::string_view format, const Value& value);

}  // namespace vorlane
