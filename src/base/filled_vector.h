#pragma once

#include <algorithm>
#include <cstddef>
#include <type_traits>

#include "base/cancel.h"
#include "base/large_vector.h"

namespace vorlane {

// So many copies of one value. The first write to much memory takes long, so the flag is looked at meanwhile.
template <class T>
LargeVector<T> filled_vector(size_t count, const T& value, const CancelFlag* cancel) {
  constexpr size_t kAtOnce = (1 << 20) / sizeof(T);
  LargeVector<T> filled;
  filled.reserve(count);
  while (filled.size() < count) {
    poll_cancel(cancel);
    const size_t next = std::min(count, filled.size() + kAtOnce);
    if constexpr (std::is_integral_v<T>)
      if (value == 0) {  // several times as fast
        filled.resize(next);
        continue;
      }
    filled.resize(next, value);
  }
  return filled;
}

}  // namespace vorlane
