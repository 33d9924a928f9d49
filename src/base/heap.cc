#include "base/heap.h"

#include <malloc.h>

#include <cstdlib>

namespace vorlane {

// glibc adapts to the largest block that was freed, and lets twice as much lie at the end. A limit that is
// set by name would end that for the whole process. No page of this block is touched.
void keep_end_of_heap() noexcept {
  constexpr size_t kLargestOfQueries = 4 << 20;
  void* volatile block = std::malloc(kLargestOfQueries);  // volatile: or the compiler leaves out both calls
  std::free(block);
}

void trim_heap() noexcept {
#ifdef __GLIBC__
  malloc_trim(0);
#endif
}

}  // namespace vorlane
