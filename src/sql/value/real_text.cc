#include "sql/value/real_text.h"

#include <fmt/format.h>

#include <charconv>
#include <cmath>

namespace vorlane {

std::string format_real(double value) {
  if (std::isnan(value)) return "NaN";
  if (std::isinf(value)) return value > 0 ? "inf" : "-inf";
  if (value == std::trunc(value)) return fmt::format("{:.1f}", value);
  char text[400];  // the smallest numbers begin with 323 zeros
  const auto [end, error] = std::to_chars(text, text + sizeof text, value, std::chars_format::fixed);
  return std::string(text, end);
}

}  // namespace vorlane
