#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "sql/datetime/calendar.h"

namespace vorlane {

// The offset from UTC in seconds that people mean by a name such as "EST" or "msk" behind a local time. None
// for a name that nobody uses so.
std::optional<int32_t> find_abbreviated_offset(std::string_view name, const DayAndTime& local);

}  // namespace vorlane
