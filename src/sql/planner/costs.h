#pragma once

#include <cstdint>

namespace vorlane {

// What work takes, in rows of a table that are read in order. By this the ways to the same rows are compared.

// To look up a row by a key: among many others, among a few, where the read is planned and begun for one
// alone, and where a view or a derived table is.
inline constexpr uint64_t kRowsPerLookup = 8;
inline constexpr uint64_t kRowsPerLookupOfFew = 32;
inline constexpr uint64_t kRowsPerSearch = 64;
inline constexpr uint64_t kRowsPerQuery = 256;

// To keep a key and to sort it among others.
inline constexpr uint64_t kRowsPerSortedKey = 2;

// To find the words of a text, and to compare them with a search.
inline constexpr uint64_t kRowsPerText = 100;

// Work that is less than this is not worth a look at other ways.
inline constexpr uint64_t kLittleWork = 100;

// Rows with vectors are long, so fewer of them are read while one is looked up. Vectors that lie in memory
// are measured sooner.
inline constexpr uint64_t kLongRowsPerLookup = 4;
inline constexpr uint64_t kVectorsPerLookup = 32;

}  // namespace vorlane
