#include "page/page_memory.h"

#include <pthread.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdint>
#include <cstring>
#include <mutex>
#include <new>
#include <numeric>
#include <span>
#include <utility>

#include "base/eager.h"
#include "base/heap.h"
#include "base/huge_page_reserve.h"
#include "base/huge_pages.h"

namespace vorlane {
namespace {

#ifdef __SANITIZE_ADDRESS__  // so that the sanitizer sees each page, and who uses it after its end
constexpr size_t kMostSpares = 0;
constexpr size_t kMostOnHeap = SIZE_MAX;
#else
constexpr size_t kMostSpares = 64;
constexpr size_t kMostOnHeap = unless_eager(2048, 16);  // with no more pages, a process never pays for a slab
#endif

struct alignas(void*) Frame {
  std::byte memory[kPageMemorySize];
  bool is_in_slab;
};

// One huge page of the system, cut into frames. It is provided in one fault instead of 512.
struct Slab {
  static constexpr size_t kFrames = 256;

  Slab() noexcept { std::iota(free.rbegin(), free.rend(), uint8_t{0}); }

  // Null when the system refuses.
  static Slab* make() noexcept {
    void* const memory = take_huge_pages(kHugePage);
    return memory != nullptr ? new (memory) Slab : nullptr;
  }

  static void destroy(Slab* slab) noexcept {
    if (slab != nullptr) give_huge_pages(slab, kHugePage);
  }

  static Slab& of(Frame* frame) noexcept {
    return *reinterpret_cast<Slab*>(reinterpret_cast<uintptr_t>(frame) & ~(kHugePage - 1));
  }

  // Gives the system what lies between the frames in use.
  void trim() noexcept {
    madvise(this, kHugePage, MADV_NOHUGEPAGE);  // or the system would fill the holes again
    const auto system_page = static_cast<uintptr_t>(sysconf(_SC_PAGESIZE));
    const std::span numbers(free.data(), free_count);
    std::ranges::sort(numbers);
    for (auto first = numbers.begin(); first != numbers.end();) {
      auto last = first;
      while (last + 1 != numbers.end() && last[1] == *last + 1) ++last;
      const auto begin =
          (reinterpret_cast<uintptr_t>(&frames[*first]) + system_page - 1) & ~(system_page - 1);
      const auto end = reinterpret_cast<uintptr_t>(&frames[*last] + 1) & ~(system_page - 1);
      if (begin < end) madvise(reinterpret_cast<void*>(begin), end - begin, MADV_DONTNEED);
      first = last + 1;
    }
  }

  Slab* previous = nullptr;  // among those that are partly used
  Slab* next = nullptr;
  size_t free_count = kFrames;
  std::array<uint8_t, kFrames> free;  // begins with the numbers of the free frames
  alignas(kCacheLine) Frame frames[kFrames];
};
static_assert(sizeof(Slab) <= kHugePage);

// The slabs of the process, for any thread. A full one is known only to its frames. Whoever has the mutex
// takes no other lock.
class Slabs {
 public:
  // Null when the system has no further slab.
  Frame* take() noexcept {
    std::unique_lock lock(mutex_);
    if (partly_used_ == nullptr) {
      Slab* slab = take_empty();
      if (slab == nullptr) slab = Slab::make();  // with the lock, or each worker of a scan would add one
      if (slab == nullptr) return nullptr;
      link(*slab);
    }
    Slab& slab = *partly_used_;
    if (--slab.free_count == 0) unlink(slab);
    Frame* const frame = &slab.frames[slab.free[slab.free_count]];
    if (++frames_in_use_ < trim_heap_at_) return frame;

    // Slabs cannot use what lies free in the heap, so it goes back while they grow. Work that needs no more
    // pages than earlier work did never pays for that.
    trim_heap_at_ += trim_heap_at_ / 2;
    lock.unlock();
    trim_heap();
    return frame;
  }

  void give(Frame* frame) noexcept {
    Slab& slab = Slab::of(frame);
    std::unique_lock lock(mutex_);
    --frames_in_use_;
    if (slab.free_count == 0) link(slab);
    slab.free[slab.free_count++] = static_cast<uint8_t>(frame - slab.frames);
    if (slab.free_count < Slab::kFrames) return;
    unlink(slab);
    slab.next = std::exchange(empty_, &slab);
    Slab* const surplus = ++empty_count_ > most_empty_ ? take_empty() : nullptr;
    lock.unlock();
    Slab::destroy(surplus);
  }

  void reserve(size_t slabs) noexcept {
    const std::lock_guard lock(mutex_);
    most_empty_ += slabs;
  }

  void end_reserve(size_t slabs) noexcept {
    const std::lock_guard lock(mutex_);
    most_empty_ -= slabs;
    while (empty_count_ > most_empty_) Slab::destroy(take_empty());
  }

  void trim() noexcept {
    const std::lock_guard lock(mutex_);
    while (empty_ != nullptr) Slab::destroy(take_empty());
    release_huge_pages(SIZE_MAX);
    for (Slab* slab = partly_used_; slab != nullptr; slab = slab->next) slab->trim();
  }

  // Held across a fork: the child frees the pages of its parent, and may open databases of its own.
  std::mutex& mutex() noexcept { return mutex_; }

 private:
  // Null when there is none.
  Slab* take_empty() noexcept {
    Slab* const slab = empty_;
    if (slab == nullptr) return nullptr;
    empty_ = slab->next;
    --empty_count_;
    return slab;
  }

  void link(Slab& slab) noexcept {
    slab.previous = nullptr;
    slab.next = std::exchange(partly_used_, &slab);
    if (slab.next != nullptr) slab.next->previous = &slab;
  }

  void unlink(Slab& slab) noexcept {
    (slab.previous != nullptr ? slab.previous->next : partly_used_) = slab.next;
    if (slab.next != nullptr) slab.next->previous = slab.previous;
  }

  std::mutex mutex_;
  Slab* partly_used_ = nullptr;
  Slab* empty_ = nullptr;  // the first of them; `next` leads on
  size_t empty_count_ = 0;
  size_t most_empty_ = 1;  // so that a page that comes and goes does not map a slab each time
  size_t frames_in_use_ = 0;
  size_t trim_heap_at_ = 32 * Slab::kFrames;  // more than have ever been in use
};
constinit Slabs slabs;

void before_fork() { slabs.mutex().lock(); }
void after_fork() { slabs.mutex().unlock(); }
[[maybe_unused]] const int watched = pthread_atfork(before_fork, after_fork, after_fork);

constinit std::atomic<size_t> frames_on_heap = 0;

Frame* take_from_heap() {
  Frame* const frame = new Frame;
  frame->is_in_slab = false;
  frames_on_heap.fetch_add(1, std::memory_order_relaxed);
  return frame;
}

void release(Frame* frame) noexcept {
  if (frame->is_in_slab) return slabs.give(frame);
  frames_on_heap.fetch_sub(1, std::memory_order_relaxed);
  delete frame;
}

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
    while (spares.count > 0) release(static_cast<Frame*>(pop_spare()));
  }
};

}  // namespace

void* take_page_memory() {
  if (spares.count > 0) return pop_spare();
  if (frames_on_heap.load(std::memory_order_relaxed) < kMostOnHeap) return take_from_heap();
  Frame* const frame = slabs.take();
  if (frame == nullptr) return take_from_heap();
  frame->is_in_slab = true;
  return frame;
}

void give_page_memory(void* memory) noexcept {
  explicit_bzero(memory, kPageMemorySize);
  Frame* const frame = static_cast<Frame*>(memory);
  // A spare keeps its whole slab from the system. One is enough to read page after page without the lock.
  if (spares.closed || spares.count >= (frame->is_in_slab ? 1 : kMostSpares)) return release(frame);
  thread_local const ThreadEnd end;
  *static_cast<void**>(memory) = spares.first;
  spares.first = memory;
  ++spares.count;
}

PageMemoryReserve::PageMemoryReserve(size_t pages) noexcept : slabs_(pages / Slab::kFrames) {
  slabs.reserve(slabs_);
}
PageMemoryReserve::~PageMemoryReserve() { slabs.end_reserve(slabs_); }

void return_free_memory() noexcept {
  slabs.trim();
  trim_heap();
}

}  // namespace vorlane
