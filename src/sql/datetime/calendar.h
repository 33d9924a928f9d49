#pragma once

#include <cmath>
#include <cstdint>
#include <optional>
#include <string_view>

#include "base/floor_divide.h"
#include "sql/value/interval.h"

namespace vorlane {

// The proleptic Gregorian calendar in 64 bits. Years are astronomical: year 0 is 1 BC, year -1 is 2 BC. Days
// count from 1970-01-01.

struct CivilDate {
  int64_t year;
  int month;  // 1 to 12
  int day;    // from 1

  bool operator==(const CivilDate&) const = default;
};

constexpr bool is_leap_year(int64_t year) noexcept {
  return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0);
}

constexpr int days_in_month(int64_t year, int month) noexcept {
  constexpr int kDays[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
  return month == 2 && is_leap_year(year) ? 29 : kDays[month - 1];
}

constexpr bool is_valid_date(int64_t year, int64_t month, int64_t day) noexcept {
  return month >= 1 && month <= 12 && day >= 1 && day <= days_in_month(year, static_cast<int>(month));
}

// Both directions count in years that begin in March, so that a leap day is the last of its year, and in eras
// of 400 years, after which the calendar repeats.
inline constexpr int64_t kDaysPerEra = 146'097;
inline constexpr int64_t kEpochInEras = 719'468;  // days from 0000-03-01 to 1970-01-01

constexpr int64_t days_from_civil(const CivilDate& date) noexcept {
  const int64_t year = date.month <= 2 ? date.year - 1 : date.year;
  const int64_t year_of_era = floor_remainder<int64_t>(year, 400);
  const int month_from_march = (date.month + 9) % 12;
  const int64_t day_of_year = (153 * month_from_march + 2) / 5 + date.day - 1;
  const int64_t day_of_era = year_of_era * 365 + year_of_era / 4 - year_of_era / 100 + day_of_year;
  return floor_divide<int64_t>(year, 400) * kDaysPerEra + day_of_era - kEpochInEras;
}

constexpr CivilDate civil_from_days(int64_t days) noexcept {
  const int64_t since_eras = days + kEpochInEras;
  const int64_t day_of_era = floor_remainder(since_eras, kDaysPerEra);
  const int64_t year_of_era =
      (day_of_era - day_of_era / 1'460 + day_of_era / 36'524 - day_of_era / 146'096) / 365;
  const int64_t day_of_year = day_of_era - (365 * year_of_era + year_of_era / 4 - year_of_era / 100);
  const int month_from_march = static_cast<int>((5 * day_of_year + 2) / 153);
  const int day = static_cast<int>(day_of_year - (153 * month_from_march + 2) / 5 + 1);
  const int month = month_from_march < 10 ? month_from_march + 3 : month_from_march - 9;
  const int64_t year = floor_divide(since_eras, kDaysPerEra) * 400 + year_of_era + (month <= 2);
  return {year, month, day};
}

// The DATE of a year, month and day: none when there is no such day or no finite DATE holds it.
std::optional<int32_t> civil_to_days(int64_t year, int64_t month, int64_t day) noexcept;

// Monday is 0.
constexpr int weekday_of(int64_t days) noexcept {
  return static_cast<int>(floor_remainder<int64_t>(days + 3, 7));
}

inline constexpr std::string_view kMonthNames[] = {"January",   "February", "March",    "April",
                                                   "May",       "June",     "July",     "August",
                                                   "September", "October",  "November", "December"};
inline constexpr std::string_view kWeekdayNames[] = {"Monday", "Tuesday",  "Wednesday", "Thursday",
                                                     "Friday", "Saturday", "Sunday"};

// A count of microseconds since 1970 as a day and the time in it.
struct DayAndTime {
  int64_t day;
  int64_t micros;  // 0 to one less than a day has
};

constexpr DayAndTime split_timestamp(int64_t micros) noexcept {
  return {floor_divide(micros, kMicrosPerDay), floor_remainder(micros, kMicrosPerDay)};
}

// Days since noon of 4714-11-24 BC, as astronomers count them.
constexpr double julian_day(int64_t micros) noexcept {
  const auto [day, time] = split_timestamp(micros);
  return static_cast<double>(day) + 2'440'587.5 + static_cast<double>(time) / kMicrosPerDay;
}

// A fraction of a second. It rounds half to even in floating point, so the largest ones give a whole second.
inline int64_t micros_of_fraction(int64_t nanos) noexcept {
  return std::llrint(static_cast<double>(nanos) / 1e9 * 1e6);
}

// What a clock shows for a time of day.
struct ClockTime {
  int64_t hour;  // 24 in 24:00:00
  int minute;
  int second;
  int micros;
};

constexpr ClockTime split_time_of_day(int64_t micros) noexcept {
  const int64_t seconds = micros / kMicrosPerSecond;
  return {seconds / 3600, static_cast<int>(seconds / 60 % 60), static_cast<int>(seconds % 60),
          static_cast<int>(micros % kMicrosPerSecond)};
}

}  // namespace vorlane
