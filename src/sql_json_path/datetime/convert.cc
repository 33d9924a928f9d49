#include "sql_json_path/datetime/convert.h"

#include <utility>

#include "sql/datetime/functions.h"

namespace vorlane {
namespace {

using enum DatetimeKind;

enum class Conversion : uint8_t { No, Plain, Zoned };  // Zoned: the result depends on the session's zone

// From the kind of the row to that of the column.
constexpr Conversion kConversions[5][5] = {
    {Conversion::Plain, Conversion::No, Conversion::No, Conversion::Plain, Conversion::Zoned},
    {Conversion::No, Conversion::Plain, Conversion::Zoned, Conversion::No, Conversion::No},
    {Conversion::No, Conversion::Zoned, Conversion::Plain, Conversion::No, Conversion::No},
    {Conversion::Plain, Conversion::Plain, Conversion::No, Conversion::Plain, Conversion::Zoned},
    {Conversion::Zoned, Conversion::Zoned, Conversion::Plain, Conversion::Zoned, Conversion::Plain},
};

constexpr int64_t kDay2000 = days_from_civil({2000, 1, 1});

// No clock is further from UTC: 25:59:59.
constexpr int32_t kMaxOffset = 26 * 3600 - 1;

int64_t to_seconds(const DayAndTime& time) { return time.day * 86'400 + time.micros / kMicrosPerSecond; }

JsonPathDatetime move_to_zone(const JsonPathDatetime& value, const TimeZone& zone) {
  const DayAndTime instant = to_instant(value);
  const int32_t offset = zone.offset_at(to_seconds(instant));
  const DayAndTime local = add_micros(instant, offset * kMicrosPerSecond);
  return {value.kind, local.day, local.micros, offset};
}

// The same value with the offset that the session's clocks have then. A time is one of today.
JsonPathDatetime with_session_offset(JsonPathDatetime value, const PathSession& session) {
  const int64_t day = has_date(value.kind) ? value.day : session.date;
  value.offset = offset_of_local(session.zone, add_micros({day, 0}, value.micros));
  return value;
}

// Values as pairs that compare like them.
using Key = std::pair<int64_t, int64_t>;

std::optional<Key> date_key(const JsonPathDatetime& value) { return Key(value.day, value.micros); }

std::optional<Key> instant_key(const JsonPathDatetime& value) {
  const DayAndTime instant = to_instant(value);
  if (value.kind != Date && !is_path_timestamp(instant)) return std::nullopt;
  return Key(instant.day, instant.micros);
}

// Of two times at the same instant the one further west is the later.
std::optional<Key> time_key(const JsonPathDatetime& value) {
  if (value.offset < -kMaxOffset || value.offset > kMaxOffset) return std::nullopt;
  return Key(value.micros - value.offset * kMicrosPerSecond, -value.offset);
}

std::optional<std::strong_ordering> compare_keys(const std::optional<Key>& a, const std::optional<Key>& b) {
  if (!a || !b) return std::nullopt;
  return *a <=> *b;
}

bool is_time(DatetimeKind kind) { return !has_date(kind); }

}  // namespace

int32_t offset_of_local(const TimeZone& zone, const DayAndTime& local) {
  const LocalOffsets offsets = zone.offsets_of_local(to_seconds(local));
  return offsets.kind == LocalOffsets::Fold ? offsets.after : offsets.before;
}

Result<std::optional<JsonPathDatetime>, JsonPathEvalError> convert_datetime(const JsonPathDatetime& value,
                                                                            DatetimeKind kind,
                                                                            const PathSession& session) {
  if (kind == value.kind) return std::optional(value);
  const Conversion conversion = kConversions[static_cast<size_t>(value.kind)][static_cast<size_t>(kind)];
  if (conversion == Conversion::No) return std::optional<JsonPathDatetime>();
  if (conversion == Conversion::Zoned && !session.uses_time_zone)
    return JsonPathEvalError(JsonPathEvalError::TimeZoneUsageRequired, datetime_type_name(value.kind),
                             datetime_type_name(kind));

  JsonPathDatetime result = value;
  if (value.kind == TimestampTz) result = move_to_zone(value, session.zone);
  if (!has_offset(value.kind) && has_offset(kind)) result = with_session_offset(value, session);
  result.kind = kind;
  if (!has_date(kind)) result.day = 0;
  if (!has_time(kind)) result.micros = 0;
  if (!has_offset(kind)) result.offset = 0;
  const bool in_range = kind < Timestamp || (is_path_timestamp({result.day, result.micros}) &&
                                             is_path_timestamp(to_instant(result)));
  return in_range ? std::optional(result) : std::nullopt;
}

Result<std::optional<std::strong_ordering>, JsonPathEvalError> compare_datetimes(const JsonPathDatetime& a,
                                                                                 const JsonPathDatetime& b,
                                                                                 const PathSession& session) {
  const bool both_times = is_time(a.kind) && is_time(b.kind);
  if (a.kind != b.kind && (has_offset(a.kind) || has_offset(b.kind))) {
    if (!session.uses_time_zone)
      return JsonPathEvalError(JsonPathEvalError::TimeZoneUsageRequired,
                               datetime_type_name(has_offset(a.kind) ? b.kind : a.kind),
                               both_times ? "timetz" : "timestamptz");
    if (is_time(a.kind) != is_time(b.kind)) return std::optional<std::strong_ordering>();
    const JsonPathDatetime left = has_offset(a.kind) ? a : with_session_offset(a, session);
    const JsonPathDatetime right = has_offset(b.kind) ? b : with_session_offset(b, session);
    return both_times ? compare_keys(time_key(left), time_key(right))
                      : compare_keys(instant_key(left), instant_key(right));
  }
  if (is_time(a.kind) != is_time(b.kind)) return std::optional<std::strong_ordering>();
  if (both_times) return compare_keys(time_key(a), time_key(b));
  if (a.kind == TimestampTz) return compare_keys(instant_key(a), instant_key(b));
  return compare_keys(date_key(a), date_key(b));
}

std::optional<JsonPathDatetime> round_datetime(const JsonPathDatetime& value, int64_t precision) {
  JsonPathDatetime result = value;
  if (is_time(value.kind)) {
    result.micros = apply_time_precision(value.micros, precision);
  } else if (value.kind != Date) {
    // Halves go away from the year 2000.
    const DayAndTime instant = to_instant(value);
    const int64_t since_2000 = (instant.day - kDay2000) * kMicrosPerDay + instant.micros;
    const DayAndTime rounded = add_micros(
        {kDay2000, 0}, apply_time_precision(since_2000, precision) + value.offset * kMicrosPerSecond);
    result.day = rounded.day;
    result.micros = rounded.micros;
    if (!is_path_timestamp(to_instant(result))) return std::nullopt;
  }
  return result;
}

}  // namespace vorlane
