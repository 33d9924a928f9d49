#include "page/page_memory.h"

#include <malloc.h>

#include <cstring>
#include <new>

namespace vorlane {
namespace {

#ifdef __SANITIZE_ADDRESS__
constexpr size_t kMostSpares = 0;  // so that the sanitizer sees who uses a page after its end
#else
constexpr size_t kMostSpares = 64;
#endif

// Plain data, good until the thread is gone: pages may end later than every object with a destructor.
struct Spares {
  void* first = nullptr;  // each spare begins with a pointer to the next
  size_t count = 0;
  bool closed = false;
};
constinit thread_local Spares spares;

void* pop_spare() noexcept {
  void* const memory = spares.first;
  spares.first = *static_cast<void**>(memory);
  --spares.count;
  return memory;
}

struct ThreadEnd {
  ~ThreadEnd() {
    spares.closed = true;
    while (spares.count > 0) ::operator delete(pop_spare());
  }
};

}  // namespace

void* take_page_memory() { return spares.count > 0 ? pop_spare() : ::operator new(kPageMemorySize); }

void give_page_memory(void* memory) noexcept {
  explicit_bzero(memory, kPageMemorySize);
  if (spares.closed || spares.count >= kMostSpares) {
    ::operator delete(memory);
    return;
  }
  thread_local const ThreadEnd end;
  *static_cast<void**>(memory) = spares.first;
  spares.first = memory;
  ++spares.count;
}

void return_free_memory() noexcept {
#ifdef __GLIBC__
  malloc_trim(0);
#endif
}

}  // namespace vorlane
