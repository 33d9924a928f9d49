#include "base/parse_float.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

namespace vorlane {
namespace {

// Whether a number that no float can hold is too large, not too small. Its exponent alone does not tell:
// zeros on either side of the point count too.
bool is_large(std::string_view text) {
  const size_t mark = std::min(text.find_first_of("eE"), text.size());
  const std::string_view digits = text.substr(0, mark);
  const auto first = static_cast<int64_t>(digits.find_first_of("123456789"));
  const auto point = static_cast<int64_t>(std::min(digits.find('.'), digits.size()));

  int64_t exponent = 0;
  if (mark < text.size()) {
    const char* begin = text.data() + mark + 1;
    if (*begin == '+') ++begin;
    if (std::from_chars(begin, text.data() + text.size(), exponent).ec == std::errc::result_out_of_range)
      return *begin != '-';
  }
  return exponent > first - point;
}

}  // namespace

template <class Float>
std::optional<Float> parse_decimal_float(std::string_view text) noexcept {
  Float value = 0;
  const char* end = text.data() + text.size();
  const auto [stop, error] = std::from_chars(text.data(), end, value);
  if (stop != end || error == std::errc::invalid_argument) return std::nullopt;
  if (error == std::errc::result_out_of_range)
    value = std::copysign(is_large(text) ? std::numeric_limits<Float>::infinity() : Float{0},
                          text.front() == '-' ? Float{-1} : Float{1});
  return value;
}

template std::optional<float> parse_decimal_float<float>(std::string_view text) noexcept;
template std::optional<double> parse_decimal_float<double>(std::string_view text) noexcept;

}  // namespace vorlane
