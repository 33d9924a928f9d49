#include "base/stack.h"

#include <pthread.h>

#include <cstddef>
#include <cstdint>

namespace vorlane {
namespace {

// What the deepest call below a check may need: a comparison, a sort, a message text.
constexpr size_t kReserve = 192 * 1024;

uintptr_t lowest_safe_address() noexcept {
  pthread_attr_t attributes;
  if (pthread_getattr_np(pthread_self(), &attributes) != 0) return 0;
  void* lowest = nullptr;
  size_t size = 0;
  pthread_attr_getstack(&attributes, &lowest, &size);
  pthread_attr_destroy(&attributes);
  return reinterpret_cast<uintptr_t>(lowest) + kReserve;
}

}  // namespace

bool stack_is_low() noexcept {
  thread_local const uintptr_t limit = lowest_safe_address();
  return reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) < limit;
}

}  // namespace vorlane
