#include "sql/datetime/arithmetic.h"

#include <algorithm>
#include <cmath>

#include "sql/datetime/calendar.h"
#include "sql/value/sql_error.h"
#include "sql/value/value.h"

namespace vorlane {
namespace {

[[noreturn]] void interval_out_of_range() { throw invalid_value("interval out of range"); }

template <class Field>
Field checked_add(Field a, int64_t b) {
  Field sum;
  if (__builtin_add_overflow(a, b, &sum)) interval_out_of_range();
  return sum;
}

template <class Field>
Field checked_sub(Field a, int64_t b) {
  Field difference;
  if (__builtin_sub_overflow(a, b, &difference)) interval_out_of_range();
  return difference;
}

template <class Field>
Field checked_mul(Field a, int64_t b) {
  Field product;
  if (__builtin_mul_overflow(a, b, &product)) interval_out_of_range();
  return product;
}

int32_t finite_date(int64_t days) {
  if (days <= kDateMinusInfinity || days >= kDateInfinity) throw invalid_value("date out of range");
  return static_cast<int32_t>(days);
}

int64_t finite_timestamp(__int128 micros) {
  if (micros <= kTimestampMinusInfinity || micros >= kTimestampInfinity)
    throw invalid_value("timestamp out of range");
  return static_cast<int64_t>(micros);
}

double round_to_millionths(double value) { return std::nearbyint(value * 1e6) / 1e6; }

int32_t whole_part(double amount) {
  if (!(amount >= -0x1p31 && amount < 0x1p31)) interval_out_of_range();
  return static_cast<int32_t>(amount);
}

// Makes an interval of amounts that are no longer whole by passing the fractions down.
Interval settle(const IntervalAmounts& amounts) {
  const int32_t months = whole_part(amounts.months);
  int32_t days = whole_part(amounts.days);
  const double days_of_months = round_to_millionths((amounts.months - months) * kDaysPerMonth);
  const double rest_of_days = (days_of_months - std::trunc(days_of_months)) + (amounts.days - days);
  double seconds = round_to_millionths(rest_of_days * 86'400);
  if (std::fabs(seconds) >= 86'400) {
    const double carried = std::trunc(seconds / 86'400);
    days = checked_add(days, static_cast<int64_t>(carried));
    seconds -= carried * 86'400;
  }
  days = checked_add(days, static_cast<int64_t>(days_of_months));
  const double micros = std::nearbyint(seconds * 1e6 + amounts.micros);
  if (!(micros >= -0x1p63 && micros < 0x1p63)) interval_out_of_range();
  return {months, days, static_cast<int64_t>(micros)};
}

}  // namespace

Interval interval_add(const Interval& a, const Interval& b) {
  return {checked_add(a.months, b.months), checked_add(a.days, b.days), checked_add(a.micros, b.micros)};
}

Interval interval_sub(const Interval& a, const Interval& b) {
  return {checked_sub(a.months, b.months), checked_sub(a.days, b.days), checked_sub(a.micros, b.micros)};
}

Interval interval_negate(const Interval& interval) { return interval_sub({}, interval); }

Interval interval_mul_int(const Interval& interval, int64_t factor) {
  return {checked_mul(interval.months, factor), checked_mul(interval.days, factor),
          checked_mul(interval.micros, factor)};
}

Interval interval_scale(const IntervalAmounts& amounts, double factor) {
  const bool is_zero = amounts.months == 0 && amounts.days == 0 && amounts.micros == 0;
  if (std::isinf(factor) && is_zero) return {};
  return settle({amounts.months * factor, amounts.days * factor, amounts.micros * factor});
}

Interval interval_divide(const IntervalAmounts& amounts, double divisor) {
  if (divisor == 0) throw SqlError(SqlError::DivisionByZero);
  return settle({amounts.months / divisor, amounts.days / divisor, amounts.micros / divisor});
}

std::optional<int64_t> try_date_to_timestamp(int32_t days) noexcept {
  if (days == kDateInfinity) return kTimestampInfinity;
  if (days == kDateMinusInfinity) return kTimestampMinusInfinity;
  int64_t micros;
  if (__builtin_mul_overflow(days, kMicrosPerDay, &micros)) return std::nullopt;
  return micros;
}

int64_t date_to_timestamp(int32_t days) {
  const auto micros = try_date_to_timestamp(days);
  if (!micros) throw invalid_value("date out of range for timestamp");
  return *micros;
}

int64_t timestamp_from_parts(int64_t days, int64_t micros) {
  return finite_timestamp(static_cast<__int128>(days) * kMicrosPerDay + micros);
}

int32_t timestamp_to_date(int64_t micros) noexcept {
  if (micros == kTimestampInfinity) return kDateInfinity;
  if (micros == kTimestampMinusInfinity) return kDateMinusInfinity;
  return static_cast<int32_t>(split_timestamp(micros).day);
}

int32_t date_add_days(int32_t date, int64_t days) {
  if (is_infinite_date(date)) return date;
  int64_t sum;
  if (__builtin_add_overflow(date, days, &sum)) throw invalid_value("date out of range");
  return finite_date(sum);
}

int32_t date_sub_days(int32_t date, int64_t days) {
  if (is_infinite_date(date)) return date;
  int64_t difference;
  if (__builtin_sub_overflow(date, days, &difference)) throw invalid_value("date out of range");
  return finite_date(difference);
}

int64_t date_diff_days(int32_t a, int32_t b) {
  if (is_infinite_date(a) || is_infinite_date(b)) throw invalid_value("cannot subtract infinite dates");
  return int64_t{a} - b;
}

int64_t date_add_interval(int32_t date, const Interval& interval) {
  return timestamp_add_interval(date_to_timestamp(date), interval);
}

int64_t timestamp_add_interval(int64_t timestamp, const Interval& interval) {
  if (is_infinite_timestamp(timestamp)) return timestamp;
  auto [day, time] = split_timestamp(timestamp);
  if (interval.months != 0) {
    const CivilDate date = civil_from_days(day);
    const int64_t months = date.year * 12 + (date.month - 1) + interval.months;
    const int64_t year = floor_divide<int64_t>(months, 12);
    const int month = static_cast<int>(floor_remainder<int64_t>(months, 12)) + 1;
    day = days_from_civil({year, month, std::min(date.day, days_in_month(year, month))});
  }
  return finite_timestamp(static_cast<__int128>(day + interval.days) * kMicrosPerDay + interval.micros +
                          time);
}

Interval timestamp_diff(int64_t a, int64_t b) {
  if (is_infinite_timestamp(a) || is_infinite_timestamp(b))
    throw invalid_value("cannot subtract infinite timestamps");
  const int64_t difference = checked_sub(a, b);
  return {0, static_cast<int32_t>(difference / kMicrosPerDay), difference % kMicrosPerDay};
}

int64_t time_add_interval(int64_t time, const Interval& interval) {
  if (interval.months != 0 || interval.days != 0)
    throw invalid_value("cannot add month/day interval to TIME");
  return floor_remainder<int64_t>(time + interval.micros % kMicrosPerDay, kMicrosPerDay);
}

}  // namespace vorlane
