#pragma once

#include <chrono>
#include <cstdint>

namespace vorlane {

// The system's clock: microseconds since 1970 in UTC.
inline int64_t wall_clock_micros() noexcept {
  const auto since_1970 = std::chrono::system_clock::now().time_since_epoch();
  return std::chrono::duration_cast<std::chrono::microseconds>(since_1970).count();
}

}  // namespace vorlane
