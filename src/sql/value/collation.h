#pragma once

#include <compare>
#include <cstdint>
#include <string_view>

#include "base/text.h"

namespace vorlane {

// How texts compare, and in one case intervals. On a value of another type it has no effect.
enum class Collation : uint8_t {
  Binary,          // the plain order of the type
  NoCase,          // the letters A to Z compare as a to z
  Rtrim,           // trailing spaces do not count
  IntervalLength,  // intervals by total length, a month counting 30 days; has no name in SQL
};

const char* collation_debug_name(Collation collation) noexcept;

std::weak_ordering compare_text_collated(Collation collation, std::string_view a,
                                         std::string_view b) noexcept;

// A text whose bytes are equal exactly when the texts are equal under the collation.
Text collation_key_text(Collation collation, const Text& text);

}  // namespace vorlane
