#pragma once

#include <charconv>
#include <concepts>
#include <optional>
#include <string_view>

namespace vorlane {

// Decimal digits after at most one plus sign, and nothing else.
template <std::unsigned_integral T>
std::optional<T> parse_unsigned(std::string_view text) noexcept {
  if (text.starts_with('+')) text.remove_prefix(1);
  T value;
  const auto [stop, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error != std::errc() || stop != text.data() + text.size()) return std::nullopt;
  return value;
}

}  // namespace vorlane
