#pragma once

#include <cstdint>
#include <string>

#include "sql/value/interval.h"

namespace vorlane {

// Dates, times and intervals as SQL shows them. Years before 1 AD carry " BC" at the end.

std::string format_date(int32_t days);                  // "2024-02-29", "0044-03-15 BC", "infinity"
std::string format_time_of_day(int64_t micros);         // "10:30:00", "10:30:00.250000"
std::string format_timestamp(int64_t micros);           // "0044-03-15 10:30:00 BC"
std::string format_interval(const Interval& interval);  // "1 year 2 mons 3 days 01:02:03"

// An offset from UTC in seconds to the east: "+05:30", with seconds only when there are some.
std::string format_utc_offset(int32_t seconds);

}  // namespace vorlane
