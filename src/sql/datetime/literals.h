#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace vorlane {

// The texts of TIME, DATE and TIMESTAMP values. No session zone takes part: a timestamp without a zone of its
// own is UTC. White space around a text does not count.

// None for a text that is no such literal; `why`, when given, then says what is wrong with it.
std::optional<int64_t> try_parse_time_literal(std::string_view text, std::string* why = nullptr);
std::optional<int32_t> try_parse_date_literal(std::string_view text, std::string* why = nullptr);
std::optional<int64_t> try_parse_timestamp_literal(std::string_view text, std::string* why = nullptr);

// These fail with `InvalidTimeLiteral`, `InvalidDateLiteral` and `InvalidTimestampLiteral`.
int64_t parse_time_literal(std::string_view text);
int32_t parse_date_literal(std::string_view text);
int64_t parse_timestamp_literal(std::string_view text);

}  // namespace vorlane
