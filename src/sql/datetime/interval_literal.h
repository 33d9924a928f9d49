#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "sql/value/interval.h"

namespace vorlane {

// The text of an INTERVAL: numbers with units and clock times ("1 day 02:30", "2 hours ago"), or an ISO 8601
// duration ("P1Y2M3DT4H"). None for any other text; `why`, when given, then says what is wrong with it.
std::optional<Interval> try_parse_interval_literal(std::string_view text, std::string* why = nullptr);

// Fails with `InvalidIntervalLiteral`.
Interval parse_interval_literal(std::string_view text);

}  // namespace vorlane
