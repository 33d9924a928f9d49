#pragma once

#include <optional>
#include <string_view>

namespace vorlane {

// The float nearest to the whole text, a decimal number such as -1.5e3. One beyond every float gives an
// infinity, one too small a zero. There are two: for float and for double.
template <class Float = double>
std::optional<Float> parse_decimal_float(std::string_view text) noexcept;

}  // namespace vorlane
