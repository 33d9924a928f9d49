#pragma once

#include <sys/mman.h>

#include <cstddef>
#include <cstdint>
#include <new>

#include "base/secret.h"

namespace vorlane {

// Memory for lists that are read at random, where what counts is how many pages and cache lines that touches.

inline constexpr size_t kCacheLine = 64;
inline constexpr uintptr_t kHugePage = 2 << 20;

// With huge pages, where the system gives them, a search takes half the time. They must be asked for before
// the memory is first written.
inline void advise_huge_pages(const void* memory, size_t size) noexcept {
  const auto begin = (reinterpret_cast<uintptr_t>(memory) + kHugePage - 1) & ~(kHugePage - 1);
  const auto end = (reinterpret_cast<uintptr_t>(memory) + size) & ~(kHugePage - 1);
  if (begin < end) madvise(reinterpret_cast<void*>(begin), end - begin, MADV_HUGEPAGE);
}

// Has the system provide the pages now, on this thread, instead of when they are first written. It is only
// advice: nothing is changed, and the memory may be gone.
inline void populate_pages(uintptr_t begin, size_t size) noexcept {
  madvise(reinterpret_cast<void*>(begin & ~(kHugePage - 1)), size & ~(kHugePage - 1), MADV_POPULATE_WRITE);
}

template <class Vector>
void reserve_huge_pages(Vector& vector, size_t count) {
  vector.reserve(count);
  advise_huge_pages(vector.data(), count * sizeof(typename Vector::value_type));
}

// Wipes as well, and begins with a cache line.
template <class T>
struct AlignedAllocator : WipingAllocator<T> {
  T* allocate(size_t count) {
    void* const memory = ::operator new(count * sizeof(T), std::align_val_t{kCacheLine});
    advise_huge_pages(memory, count * sizeof(T));
    return static_cast<T*>(memory);
  }
  void deallocate(T* memory, size_t count) noexcept {
    OPENSSL_cleanse(memory, count * sizeof(T));
    ::operator delete(memory, std::align_val_t{kCacheLine});
  }
};

}  // namespace vorlane
