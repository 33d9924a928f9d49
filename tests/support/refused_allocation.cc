#include "support/refused_allocation.h"

#include <cstdint>
#include <cstdlib>
#include <new>

namespace vorlane {
namespace {

thread_local size_t refused_size = SIZE_MAX;
thread_local int allocations_left = -1;  // until the one that fails; negative when none will

bool is_refused(size_t size) {
  return size == refused_size || (allocations_left >= 0 && allocations_left-- == 0);
}

}  // namespace

RefusedAllocation::RefusedAllocation(size_t size) noexcept { refused_size = size; }
RefusedAllocation::~RefusedAllocation() { refused_size = SIZE_MAX; }

FailingAllocation::FailingAllocation(int n) noexcept { allocations_left = n; }
FailingAllocation::~FailingAllocation() { allocations_left = -1; }
bool FailingAllocation::happened() noexcept { return allocations_left < 0; }

}  // namespace vorlane

void* operator new(size_t size, const std::nothrow_t&) noexcept {
  return vorlane::is_refused(size) ? nullptr : std::malloc(size);
}
void* operator new(size_t size) {
  void* const memory = operator new(size, std::nothrow);
  return memory != nullptr ? memory : throw std::bad_alloc();
}
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, size_t) noexcept { std::free(memory); }
