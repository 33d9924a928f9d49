#pragma once

#include <cstddef>

#include "base/eager.h"
#include "base/worker_pool.h"

namespace vorlane {

// Calls f(0) to f(count - 1), where each call hashes or seals one page. Waking workers and waiting for them
// takes as long as the pages of a small commit do, so those stay on the calling thread.
template <class F>
void for_each_page(size_t count, F f) {
  constexpr size_t kFewPages = unless_eager(32, 2);
  constexpr size_t kPagesPerTask = unless_eager(8, 1);
  parallel_for_ranges(count, count <= kFewPages ? kFewPages : kPagesPerTask, [&](size_t begin, size_t end) {
    for (size_t i = begin; i < end; ++i) f(i);
  });
}

}  // namespace vorlane
