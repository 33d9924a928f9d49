#pragma once

#include <compare>
#include <cstdint>
#include <optional>

#include "base/result.h"
#include "sql/datetime/zone.h"
#include "sql_json_path/datetime/value.h"
#include "sql_json_path/error.h"

namespace vorlane {

// What dates and times without an offset mean to the one who asks.
struct PathSession {
  TimeZone zone;
  int64_t date;         // today, as days since 1970
  bool uses_time_zone;  // only the functions with _TZ do; the others refuse what depends on the zone
};

// The value as another kind. None when the two have too little in common or the result is out of range.
Result<std::optional<JsonPathDatetime>, JsonPathEvalError> convert_datetime(const JsonPathDatetime& value,
                                                                            DatetimeKind kind,
                                                                            const PathSession& session);

// The order of two values, which may be of different kinds. None when they cannot be compared.
Result<std::optional<std::strong_ordering>, JsonPathEvalError> compare_datetimes(const JsonPathDatetime& a,
                                                                                 const JsonPathDatetime& b,
                                                                                 const PathSession& session);

// Rounds the time to 0 to 6 digits behind the second. None when the result is out of range.
std::optional<JsonPathDatetime> round_datetime(const JsonPathDatetime& value, int64_t precision);

// The offset of a zone when its clocks show this time. One that they skip has the offset before the change,
// one that occurs twice the offset after it.
int32_t offset_of_local(const TimeZone& zone, const DayAndTime& local);

}  // namespace vorlane
