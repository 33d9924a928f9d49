#include "base/growing_memory.h"

#include <sys/mman.h>

#include <cstdlib>
#include <cstring>
#include <new>

#include "base/huge_pages.h"

namespace vorlane {
namespace {

bool is_mapped(size_t size) noexcept { return size >= kHugePage; }

void* checked(void* memory) {
  if (memory == nullptr || memory == MAP_FAILED) throw std::bad_alloc();
  return memory;
}

}  // namespace

void GrowingMemory::grow(size_t size) {
  if (size <= size_) return;
  if (!is_mapped(size)) {
    data_ = checked(std::realloc(data_, size));
    size_ = size;
    return;
  }
  size = (size + kHugePage - 1) & ~(kHugePage - 1);
  if (is_mapped(size_)) {
    data_ = checked(mremap(data_, size_, size, MREMAP_MAYMOVE));
  } else {
    void* const mapped =
        checked(mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    madvise(mapped, size, MADV_HUGEPAGE);  // of all of it: only a mapping in one piece can grow
    if (size_ > 0) std::memcpy(mapped, data_, size_);
    std::free(std::exchange(data_, mapped));
  }
  size_ = size;
}

void GrowingMemory::release() noexcept {
  if (is_mapped(size_))
    munmap(data_, size_);
  else
    std::free(data_);
}

}  // namespace vorlane
