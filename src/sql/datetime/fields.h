#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "sql/value/value.h"

namespace vorlane {

// What EXTRACT takes out of a date or time. DATE_TRUNC cuts at the units, which come first.
enum class TimeField : uint8_t {
  Microseconds,
  Milliseconds,
  Second,
  Minute,
  Hour,
  Day,
  Week,
  Month,
  Quarter,
  Year,
  Decade,
  Century,
  Millennium,
  Dow,  // day of the week, Sunday 0
  Doy,  // day of the year
  Epoch,
  Isodow,  // day of the week, Monday 1
  Isoyear,
  Julian,
};

// Letter case does not matter.
std::optional<TimeField> find_time_field(std::string_view name) noexcept;
std::optional<TimeField> find_truncation_unit(std::string_view name) noexcept;

constexpr bool is_within_day(TimeField field) noexcept { return field <= TimeField::Hour; }

// A field of a time of day, INTEGER or REAL, or of a finite date. None when the type has no such field.
std::optional<Value> extract_time_field(TimeField field, int64_t micros) noexcept;
std::optional<int64_t> extract_date_field(TimeField field, int64_t days) noexcept;

// The length in microseconds of a unit that is_within_day.
int64_t micros_of_unit(TimeField unit) noexcept;

// The first day, or the first microsecond, of the unit that holds the value. Infinite values stay as they
// are. They fail with `InvalidValue` when the result is out of range.
int32_t date_trunc_date(TimeField unit, int32_t days);
int64_t date_trunc_timestamp(TimeField unit, int64_t micros);

}  // namespace vorlane
