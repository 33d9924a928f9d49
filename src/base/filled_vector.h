#pragma once

#include <algorithm>
#include <cstddef>

#include "base/cancel.h"
#include "base/large_vector.h"

namespace vorlane {

// So many elements as they begin: zeros, for numbers. The first write to much memory takes long, so the flag
// is looked at meanwhile.
template <class T>
LargeVector<T> filled_vector(size_t count, const CancelFlag* cancel) {
  constexpr size_t kAtOnce = (1 << 20) / sizeof(T);
  LargeVector<T> filled;
  filled.reserve(count);
  while (filled.size() < count) {
    poll_cancel(cancel);
    filled.resize(std::min(count, filled.size() + kAtOnce));
  }
  return filled;
}

}  // namespace vorlane
