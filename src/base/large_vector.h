#pragma once

#include <cstddef>
#include <vector>

#include "base/array_memory.h"

namespace vorlane {

template <class T>
struct ArrayAllocator {
  static_assert(alignof(T) <= alignof(std::max_align_t));
  using value_type = T;

  ArrayAllocator() = default;
  template <class Other>
  ArrayAllocator(const ArrayAllocator<Other>&) noexcept {}

  T* allocate(size_t count) { return static_cast<T*>(allocate_array(count * sizeof(T))); }
  void deallocate(T* memory, size_t count) noexcept { free_array(memory, count * sizeof(T)); }
  bool operator==(const ArrayAllocator&) const = default;
};

// For what has an element for each row, key or group of a query.
template <class T>
using LargeVector = std::vector<T, ArrayAllocator<T>>;

}  // namespace vorlane
