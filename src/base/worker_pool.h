#pragma once

#include <cstddef>
#include <functional>

namespace vorlane {

// How many threads `parallel_for` can use, the caller's own among them.
size_t worker_count() noexcept;

// Calls f(0) to f(n - 1), in any order and on any thread of the process's worker pool, and returns when all
// have ended. The first exception of the lowest index is thrown here; calls that had not begun by then are
// left out. A call from inside f runs on its own thread.
void parallel_for(size_t n, const std::function<void(size_t)>& f);

// Whether the calling thread is inside such an f.
bool is_inside_parallel_for() noexcept;

// The same as `parallel_for` for f(begin, end) with ranges of `length` numbers that together are 0 to n - 1.
void parallel_for_ranges(size_t n, size_t length, const std::function<void(size_t, size_t)>& f);

}  // namespace vorlane
