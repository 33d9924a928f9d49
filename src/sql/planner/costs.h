#pragma once

#include <cstdint>

namespace vorlane {

// What it takes to look up a row by a key, in rows of a table that are read in order: among many others,
// among a few, where the read is planned and begun for one alone, and where a view or a derived table is.
inline constexpr uint64_t kRowsPerLookup = 8;
inline constexpr uint64_t kRowsPerLookupOfFew = 32;
inline constexpr uint64_t kRowsPerSearch = 64;
inline constexpr uint64_t kRowsPerQuery = 256;

}  // namespace vorlane
