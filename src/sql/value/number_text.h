#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace vorlane {

// Numbers as SQL texts hold them: an optional sign, and digits, with at most one point and an exponent in a
// float, or "inf", "infinity" and "nan" in any case. Nothing for every other text, white space included.

std::optional<int64_t> read_integer(std::string_view text) noexcept;  // nothing when it does not fit, too
template <class Float>
std::optional<Float> read_float(std::string_view text) noexcept;  // infinity or zero when it does not fit

// Without its fraction; the nearest end of the range when it does not fit, 0 for a NaN.
int64_t saturating_integer(double value) noexcept;

}  // namespace vorlane
