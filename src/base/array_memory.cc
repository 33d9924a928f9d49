#include "base/array_memory.h"

#include <cstdlib>
#include <cstring>
#include <new>

#include "base/huge_pages.h"

namespace vorlane {
namespace {

constexpr size_t kMostOnHeap = kHugePage / 2;

void* checked(void* memory) {
  if (memory == nullptr || memory == MAP_FAILED) throw std::bad_alloc();
  return memory;
}

}  // namespace

size_t array_capacity(size_t size) noexcept {
  return size <= kMostOnHeap ? size : (size + kHugePage - 1) & ~(kHugePage - 1);
}

void* allocate_array(size_t size) {
  return checked(size <= kMostOnHeap ? std::malloc(size) : map_huge_pages(array_capacity(size)));
}

void free_array(void* memory, size_t size) noexcept {
  if (size <= kMostOnHeap)
    std::free(memory);
  else
    munmap(memory, array_capacity(size));
}

void* grow_array(void* memory, size_t size, size_t new_size) {
  if (new_size <= kMostOnHeap) return checked(std::realloc(memory, new_size));
  if (size > kMostOnHeap)
    return checked(mremap(memory, array_capacity(size), array_capacity(new_size), MREMAP_MAYMOVE));
  void* const larger = allocate_array(new_size);
  if (size > 0) std::memcpy(larger, memory, size);
  free_array(memory, size);
  return larger;
}

}  // namespace vorlane
