#pragma once

#include <sys/mman.h>

#include <cstddef>
#include <cstdint>

namespace vorlane {

// Reserves room in a vector that is read at random. With huge pages, where the system gives them, a search
// spends half the time; they must be asked for before the memory is first written.
template <class Vector>
void reserve_huge_pages(Vector& vector, size_t count) {
  constexpr uintptr_t kHugePage = 2 << 20;
  vector.reserve(count);
  const auto begin = (reinterpret_cast<uintptr_t>(vector.data()) + kHugePage - 1) & ~(kHugePage - 1);
  const auto end = reinterpret_cast<uintptr_t>(vector.data() + count) & ~(kHugePage - 1);
  if (begin < end) madvise(reinterpret_cast<void*>(begin), end - begin, MADV_HUGEPAGE);
}

}  // namespace vorlane
