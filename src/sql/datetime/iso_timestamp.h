#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace vorlane {

// The instant, in microseconds since 1970, that an ISO 8601 text names by an offset, by a time zone in
// brackets or by both: "2024-02-29T10:30:00+05:30", "20240229[Europe/Paris]". None for any other text, a
// date and time without either included.
std::optional<int64_t> read_iso_instant(std::string_view text);

}  // namespace vorlane
