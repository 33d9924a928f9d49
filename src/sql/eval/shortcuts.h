#pragma once

#include <atomic>

namespace vorlane {

// Ways to be fast that must change no result. Tests switch them off for the process, to see that.
struct Shortcuts {
  static inline std::atomic<bool> column_loops{true};  // else expressions are evaluated row by row
  static inline std::atomic<bool> threads{true};       // else a query runs on the thread of its caller alone
  static inline std::atomic<bool> kept_sources{true};  // else rows that can be made anew are too many to keep
  static inline std::atomic<bool> first_rows{true};    // else a query with LIMIT runs over all rows
  static inline std::atomic<bool> ordered_entries{true};  // else each row changes its index entries at once
};

}  // namespace vorlane
