#pragma once

#include <fmt/format.h>

#include <optional>
#include <string>
#include <string_view>
#include <utility>

namespace vorlane {

// How a parser ends that refuses its text: with nothing, and with the reason for a caller who wants one.
template <class... Args>
std::nullopt_t refuse(std::string* why, fmt::format_string<Args...> pattern, Args&&... args) {
  if (why != nullptr) *why = fmt::format(pattern, std::forward<Args>(args)...);
  return std::nullopt;
}

inline std::nullopt_t refuse(std::string* why, std::string_view reason) {
  if (why != nullptr) *why = reason;
  return std::nullopt;
}

}  // namespace vorlane
