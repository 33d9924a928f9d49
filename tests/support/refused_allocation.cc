#include "support/refused_allocation.h"

#include <cstdint>
#include <cstdlib>
#include <new>

namespace vorlane {
namespace {

thread_local size_t refused_size = SIZE_MAX;

}  // namespace

RefusedAllocation::RefusedAllocation(size_t size) noexcept { refused_size = size; }
RefusedAllocation::~RefusedAllocation() { refused_size = SIZE_MAX; }

}  // namespace vorlane

void* operator new(size_t size, const std::nothrow_t&) noexcept {
  return size == vorlane::refused_size ? nullptr : std::malloc(size);
}
void* operator new(size_t size) {
  void* const memory = operator new(size, std::nothrow);
  return memory != nullptr ? memory : throw std::bad_alloc();
}
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, size_t) noexcept { std::free(memory); }
