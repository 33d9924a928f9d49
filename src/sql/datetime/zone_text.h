#pragma once

#include <cstdint>
#include <string_view>

#include "sql/datetime/zone.h"

namespace vorlane {

// The zone that a text names: a name of the database, an offset such as "+05:30", "UTC" or "Z". Fails with
// `InvalidTimezone`.
TimeZone parse_time_zone(std::string_view text);

// Fails with `InvalidTimezone` from 16 hours on.
TimeZone time_zone_from_offset_seconds(int32_t seconds_east);

}  // namespace vorlane
