#include "sql/value/number_text.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

#include "base/ascii.h"
#include "base/parse_float.h"

namespace vorlane {
namespace {

// Takes the digits at the front and says how many there were.
size_t skip_digits(std::string_view& text) noexcept {
  const size_t count = std::find_if_not(text.begin(), text.end(), is_ascii_digit) - text.begin();
  text.remove_prefix(count);
  return count;
}

bool skip_sign(std::string_view& text) noexcept {
  const bool negative = text.starts_with('-');
  if (negative || text.starts_with('+')) text.remove_prefix(1);
  return negative;
}

// Digits with at most one point and an exponent.
bool is_decimal(std::string_view text) noexcept {
  size_t digits = skip_digits(text);
  if (text.starts_with('.')) {
    text.remove_prefix(1);
    digits += skip_digits(text);
  }
  if (digits == 0) return false;
  if (!text.starts_with('e') && !text.starts_with('E')) return text.empty();
  text.remove_prefix(1);
  skip_sign(text);
  return skip_digits(text) > 0 && text.empty();
}

}  // namespace

std::optional<int64_t> read_integer(std::string_view text) noexcept {
  if (text.starts_with('+')) {
    text.remove_prefix(1);
    if (text.starts_with('-')) return std::nullopt;
  }
  int64_t value;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
  return value;
}

template <class Float>
std::optional<Float> read_float(std::string_view text) noexcept {
  constexpr Float kInfinity = std::numeric_limits<Float>::infinity();
  const bool negative = skip_sign(text);
  const auto signed_value = [negative](Float value) { return negative ? -value : value; };
  if (equals_ignore_case(text, "inf") || equals_ignore_case(text, "infinity")) return signed_value(kInfinity);
  if (equals_ignore_case(text, "nan")) return signed_value(std::numeric_limits<Float>::quiet_NaN());
  if (!is_decimal(text)) return std::nullopt;
  return signed_value(*parse_decimal_float<Float>(text));
}

template std::optional<float> read_float<float>(std::string_view text) noexcept;
template std::optional<double> read_float<double>(std::string_view text) noexcept;

int64_t saturating_integer(double value) noexcept {
  if (std::isnan(value)) return 0;
  if (value >= 0x1p63) return std::numeric_limits<int64_t>::max();
  if (value <= -0x1p63) return std::numeric_limits<int64_t>::min();
  return static_cast<int64_t>(value);
}

}  // namespace vorlane
