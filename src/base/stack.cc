#include "base/stack.h"

#include <pthread.h>

#include <cstddef>
#include <cstdint>
#include <new>
#include <vector>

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

thread_local uintptr_t limit = UINTPTR_MAX;  // nobody has asked yet

// Apart from the question whether it may be, which recursions ask all the time.
[[gnu::noinline]] bool is_below_limit(uintptr_t address) noexcept {
  if (limit == UINTPTR_MAX) limit = lowest_safe_address();
  return address < limit;
}

struct Doomed {
  void* object;
  void (*destroy)(void*) noexcept;
};

// What the outermost call on a low stack has yet to destroy; null when there is no such call.
thread_local std::vector<Doomed>* postponed = nullptr;

// False without memory to note it.
bool postpone(Doomed doomed) noexcept {
  try {
    postponed->push_back(doomed);
    return true;
  } catch (const std::bad_alloc&) {
    return false;
  }
}

void destroy_one_by_one(Doomed first) noexcept {
  std::vector<Doomed> rest;
  postponed = &rest;
  first.destroy(first.object);
  while (!rest.empty()) {
    const Doomed next = rest.back();
    rest.pop_back();
    next.destroy(next.object);
  }
  postponed = nullptr;
}

}  // namespace

bool stack_is_low() noexcept {
  const auto address = reinterpret_cast<uintptr_t>(__builtin_frame_address(0));
  return address < limit && is_below_limit(address);
}

void destroy_within_stack(void* object, void (*destroy)(void*) noexcept) noexcept {
  if (!stack_is_low()) return destroy(object);
  if (postponed == nullptr) return destroy_one_by_one({object, destroy});
  if (!postpone({object, destroy})) destroy(object);
}

}  // namespace vorlane
