#pragma once

#include <fmt/format.h>

#include <cstdint>
#include <string_view>
#include <utility>

#include "base/error.h"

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

// Why no index can be made of some rows.
class AnnBuildError : public Error {
 public:
  using Error::Error;
};

}  // namespace vorlane
