#pragma once

#include <cstdint>

namespace vorlane {

// What it takes to look up a row by a key, in rows of a table that are read in order: among many others,
// among a few, and where the read is planned and begun for one alone.
inline constexpr uint64_t kRowsPerLookup = 8;
inline constexpr uint64_t kRowsPerLookupOfFew = 32;
inline constexpr uint64_t kRowsPerSearch = 64;

}  // namespace vorlane
