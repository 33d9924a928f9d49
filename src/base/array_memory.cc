#include "base/array_memory.h"

#include <pthread.h>
#include <sys/mman.h>

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <new>
#include <vector>

#include "base/huge_page_reserve.h"
#include "base/huge_pages.h"

namespace vorlane {
namespace {

// Arrays of a middle size share huge pages, in whole units. Larger ones have a mapping of their own.
constexpr size_t kUnit = kHugePage / 64;
constexpr size_t kMostShared = kHugePage / 2;

#ifdef __SANITIZE_ADDRESS__  // so that the sanitizer sees their bounds
constexpr size_t kMostOnHeap = kMostShared;
#else
constexpr size_t kMostOnHeap = kUnit - 1;
#endif

void* checked(void* memory) {
  if (memory == nullptr || memory == MAP_FAILED) throw std::bad_alloc();
  return memory;
}

// The huge pages that arrays share. Whoever has the mutex takes no other lock but that of `malloc`.
class SharedPages {
 public:
  void* take(size_t units) {
    const std::lock_guard lock(mutex_);
    for (Shared& page : pages_)
      if (void* const memory = page.take(units)) return memory;
    pages_.reserve(std::bit_ceil(pages_.size() + 1));
    pages_.push_back({static_cast<std::byte*>(checked(take_huge_pages(kHugePage)))});
    return pages_.back().take(units);
  }

  void give(void* memory, size_t units) noexcept {
    std::unique_lock lock(mutex_);
    const size_t offset = reinterpret_cast<uintptr_t>(memory) % kHugePage;
    std::byte* const begin = static_cast<std::byte*>(memory) - offset;
    const auto page = std::ranges::find(pages_, begin, &Shared::begin);
    page->free |= bits_of(offset / kUnit, units);
    if (!page->is_empty() || pages_.size() == 1) return;
    pages_.erase(page);
    lock.unlock();
    give_huge_pages(begin, kHugePage);
  }

  std::mutex& mutex() noexcept { return mutex_; }  // held across a fork

 private:
  static uint64_t bits_of(size_t first, size_t units) noexcept {
    return ((uint64_t{1} << units) - 1) << first;
  }

  struct Shared {
    std::byte* begin;
    uint64_t free = UINT64_MAX;  // a bit for each unit

    bool is_empty() const noexcept { return free == UINT64_MAX; }

    // Null when it has not so many in a row.
    void* take(size_t units) noexcept {
      uint64_t starts = free;
      for (size_t i = 1; i < units && starts != 0; ++i) starts &= free >> i;
      if (starts == 0) return nullptr;
      const size_t first = std::countr_zero(starts);
      free &= ~bits_of(first, units);
      return begin + first * kUnit;
    }
  };

  std::mutex mutex_;
  std::vector<Shared> pages_;  // the first that has room is taken, so that the last ones become empty
};
SharedPages& shared_pages = *new SharedPages;  // arrays may end later than every object with a destructor

void before_fork() { shared_pages.mutex().lock(); }
void after_fork() { shared_pages.mutex().unlock(); }
[[maybe_unused]] const int watched = pthread_atfork(before_fork, after_fork, after_fork);

}  // namespace

size_t array_capacity(size_t size) noexcept {
  if (size <= kMostOnHeap) return size;
  const size_t step = size <= kMostShared ? kUnit : kHugePage;
  return (size + step - 1) & ~(step - 1);
}

void* allocate_array(size_t size) {
  if (size <= kMostOnHeap) return checked(std::malloc(size));
  if (size <= kMostShared) return shared_pages.take(array_capacity(size) / kUnit);
  return checked(take_huge_pages(array_capacity(size)));
}

void free_array(void* memory, size_t size) noexcept {
  if (size <= kMostOnHeap) return std::free(memory);
  if (size <= kMostShared) return shared_pages.give(memory, array_capacity(size) / kUnit);
  give_huge_pages(memory, array_capacity(size));
}

void* grow_array(void* memory, size_t size, size_t new_size) {
  if (new_size <= kMostOnHeap) return checked(std::realloc(memory, new_size));
  if (size > kMostShared) {
    release_huge_pages(array_capacity(new_size) - array_capacity(size));
    return checked(mremap(memory, array_capacity(size), array_capacity(new_size), MREMAP_MAYMOVE));
  }
  void* const larger = allocate_array(new_size);
  if (size > 0) std::memcpy(larger, memory, size);
  free_array(memory, size);
  return larger;
}

}  // namespace vorlane
