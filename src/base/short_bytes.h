#pragma once

#include <algorithm>
#include <cstddef>
#include <string_view>

namespace vorlane {

// As `a.compare(b)`, for inner loops over a few bytes, where the call of memcmp costs more than its work.
inline int compare_short(std::string_view a, std::string_view b) noexcept {
  const size_t common = std::min(a.size(), b.size());
  for (size_t i = 0; i < common; ++i)
    if (a[i] != b[i]) return static_cast<unsigned char>(a[i]) - static_cast<unsigned char>(b[i]);
  return (a.size() > common) - (b.size() > common);
}

inline bool starts_with_short(std::string_view bytes, std::string_view prefix) noexcept {
  return bytes.size() >= prefix.size() && compare_short({bytes.data(), prefix.size()}, prefix) == 0;
}

}  // namespace vorlane
