#pragma once

#include <cstdint>
#include <optional>

#include "sql/value/interval.h"
#include "sql/value/value.h"

namespace vorlane {

// Arithmetic on dates, times and intervals. A day has 24 hours here: no zone takes part. What leaves the
// range of its type fails with `InvalidValue`.

constexpr bool is_infinite_date(int32_t date) noexcept {
  return date == kDateInfinity || date == kDateMinusInfinity;
}
constexpr bool is_infinite_timestamp(int64_t timestamp) noexcept {
  return timestamp == kTimestampInfinity || timestamp == kTimestampMinusInfinity;
}

// The fields of an interval never carry into each other.
Interval interval_add(const Interval& a, const Interval& b);
Interval interval_sub(const Interval& a, const Interval& b);
Interval interval_negate(const Interval& interval);
Interval interval_mul_int(const Interval& interval, int64_t factor);

// An interval whose fields need not be whole, such as the sum behind an average.
struct IntervalAmounts {
  double months, days, micros;

  constexpr IntervalAmounts(double months, double days, double micros)
      : months(months), days(days), micros(micros) {}
  constexpr IntervalAmounts(const Interval& interval)  // NOLINT: every interval is one
      : IntervalAmounts(interval.months, interval.days, static_cast<double>(interval.micros)) {}
};

// Here parts of a month become days, 30 to a month, and parts of a day become time: a month by 3 is 10 days.
// Dividing by zero fails with `DivisionByZero`.
Interval interval_scale(const IntervalAmounts& amounts, double factor);
Interval interval_divide(const IntervalAmounts& amounts, double divisor);

// Midnight of a date; infinite dates become infinite timestamps. The first form has no value, and the second
// fails, for dates that no TIMESTAMP reaches.
std::optional<int64_t> try_date_to_timestamp(int32_t days) noexcept;
int64_t date_to_timestamp(int32_t days);
int32_t timestamp_to_date(int64_t micros) noexcept;
int64_t timestamp_from_parts(int64_t days, int64_t micros);

// Infinite dates and timestamps stay as they are; differences refuse them.
int32_t date_add_days(int32_t date, int64_t days);
int32_t date_sub_days(int32_t date, int64_t days);
int64_t date_diff_days(int32_t a, int32_t b);
int64_t date_add_interval(int32_t date, const Interval& interval);

// Months come first and keep to the length of the month they reach: January 31 and a month is the last day of
// February.
int64_t timestamp_add_interval(int64_t timestamp, const Interval& interval);

// Whole days and the time left over, both with the sign of the difference.
Interval timestamp_diff(int64_t a, int64_t b);

// Past midnight the clock starts anew. Intervals with months or days are refused.
int64_t time_add_interval(int64_t time, const Interval& interval);

}  // namespace vorlane
