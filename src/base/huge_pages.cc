#include "base/huge_pages.h"

namespace vorlane {

void* map_huge_pages(size_t size) noexcept {
  void* const area =
      mmap(nullptr, size + kHugePage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (area == MAP_FAILED) return nullptr;
  const size_t before = kHugePage - reinterpret_cast<uintptr_t>(area) % kHugePage;
  std::byte* const memory = static_cast<std::byte*>(area) + before;
  munmap(area, before);
  if (before < kHugePage) munmap(memory + size, kHugePage - before);
  advise_huge_pages(memory, size);
  return memory;
}

}  // namespace vorlane
