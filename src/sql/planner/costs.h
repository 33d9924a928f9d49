#pragma once

#include <cstdint>

#include "base/eager.h"

namespace vorlane {

// What work takes, in rows of a table that are read in order. By this the ways to the same rows are compared.

inline constexpr uint64_t kRowsPerEntry = unless_eager(2, 1);   // read an index that has all that is wanted
inline constexpr uint64_t kRowsPerLookup = unless_eager(8, 2);  // find a row by its key
inline constexpr uint64_t kRowsPerLookupOfFew = unless_eager(32, 2);  // the same among a few others
inline constexpr uint64_t kRowsPerSearch = unless_eager(64, 2);       // plan and begin a read for one row
inline constexpr uint64_t kRowsPerQuery = unless_eager(256, 2);       // that of a view or a derived table
inline constexpr uint64_t kRowsPerSortedKey = 2;                      // keep a key, and sort it
inline constexpr uint64_t kRowsPerText = unless_eager(100, 2);        // cut a text into words to search
inline constexpr uint64_t kRowsPerLongRow = unless_eager(16, 2);      // fetch a row from pages of its own

inline constexpr uint64_t kLittleWork = unless_eager(100, 2);  // less is not worth a look at other ways

// What is read or measured in the time of one look-up: rows with vectors, which are long, and vectors that
// lie in memory.
inline constexpr uint64_t kLongRowsPerLookup = unless_eager(4, 2);
inline constexpr uint64_t kVectorsPerLookup = unless_eager(32, 2);

}  // namespace vorlane
