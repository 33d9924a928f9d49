#pragma once

#include <fmt/format.h>

#include <cmath>
#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include "base/error.h"
#include "base/float_digits.h"

namespace vorlane {

// Why the index for vectors, FENNOX, refuses values, parameters or the parts of a stored index.
class FennoxError : public Error {
 public:
  enum Kind : uint8_t { InvalidInput, InvalidFormat, Overflow };

  template <class... Args>
  FennoxError(Kind kind, fmt::format_string<Args...> message, Args&&... args)
      : Error(fmt::format("{}: {}", kPrefixes[kind], fmt::format(message, std::forward<Args>(args)...))),
        kind(kind) {}

  Kind kind;

 private:
  static constexpr std::string_view kPrefixes[] = {"invalid input", "invalid format", "overflow"};
};

// A float as these messages show it.
template <std::floating_point Float>
std::string float_in_message(Float value) {
  if (std::isnan(value)) return "NaN";
  if (std::isinf(value)) return value < 0 ? "-inf" : "inf";
  return FloatDigits(value).plain_text();
}

// Throws `InvalidFormat` unless something holds of a stored index.
template <class... Args>
void require_format(bool holds, fmt::format_string<Args...> message, Args&&... args) {
  if (!holds) [[unlikely]]
    throw FennoxError(FennoxError::InvalidFormat, message, std::forward<Args>(args)...);
}

// Points are numbered with 32 bits.
inline void require_identifiers(uint64_t count, std::string_view name) {
  if (count > UINT32_MAX)
    throw FennoxError(FennoxError::Overflow, "{} exceeds the u32 identifier space", name);
}

// Why no index can be made of some rows.
class AnnBuildError : public Error {
 public:
  using Error::Error;
};

}  // namespace vorlane
