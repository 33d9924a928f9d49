#pragma once

#include <cstdint>

namespace vorlane {

// What work takes, in rows of a table that are read in order. By this the ways to the same rows are compared.

inline constexpr uint64_t kRowsPerLookup = 8;        // a row is found by its key, among many others
inline constexpr uint64_t kRowsPerLookupOfFew = 32;  // the same among a few others
inline constexpr uint64_t kRowsPerSearch = 64;       // a read is planned and begun for one row
inline constexpr uint64_t kRowsPerQuery = 256;       // the same of a view or a derived table
inline constexpr uint64_t kRowsPerSortedKey = 2;     // a key is kept, and sorted among others
inline constexpr uint64_t kRowsPerText = 100;        // a text is cut into words, and these are searched
inline constexpr uint64_t kRowsPerLongRow = 16;      // a row is fetched from pages of its own

inline constexpr uint64_t kLittleWork = 100;  // less is not worth a look at other ways

// What is read or measured in the time of one look-up: rows with vectors, which are long, and vectors that
// lie in memory.
inline constexpr uint64_t kLongRowsPerLookup = 4;
inline constexpr uint64_t kVectorsPerLookup = 32;

}  // namespace vorlane
