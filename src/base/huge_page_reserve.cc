#include "base/huge_page_reserve.h"

#include <sys/mman.h>

#include <array>
#include <atomic>
#include <cstdint>

#include "base/huge_pages.h"

namespace vorlane {
namespace {

constexpr size_t kMostWaiting = 6;

constinit std::array<std::atomic<void*>, kMostWaiting> waiting = {};

// Null when there is none.
void* take_waiting() noexcept {
  for (auto place = waiting.rbegin(); place != waiting.rend(); ++place)
    if (place->load(std::memory_order_relaxed) != nullptr)
      if (void* const page = place->exchange(nullptr)) return page;
  return nullptr;
}

bool try_wait(void* page) noexcept {
  for (std::atomic<void*>& place : waiting) {
    void* none = nullptr;
    if (place.load(std::memory_order_relaxed) == nullptr && place.compare_exchange_strong(none, page))
      return true;
  }
  return false;
}

void* map_aligned(size_t size) noexcept {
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

}  // namespace

void* take_huge_pages(size_t size) noexcept {
  if (size == kHugePage)
    if (void* const page = take_waiting()) return page;
  release_huge_pages(size);
  return map_aligned(size);
}

void give_huge_pages(void* memory, size_t size) noexcept {
  auto* next = static_cast<std::byte*>(memory);
  std::byte* const end = next + size;
  const bool is_aligned = reinterpret_cast<uintptr_t>(memory) % kHugePage == 0;  // `mremap` may have moved it
  while (is_aligned && next < end && try_wait(next)) next += kHugePage;
  if (next < end) munmap(next, end - next);
}

void release_huge_pages(size_t size) noexcept {
  for (; size >= kHugePage; size -= kHugePage) {
    void* const page = take_waiting();
    if (page == nullptr) return;
    munmap(page, kHugePage);
  }
}

}  // namespace vorlane
