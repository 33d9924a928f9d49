#pragma once

#include <cstddef>

namespace vorlane {

// Memory for the pages that a process holds, 8 KB each. A write transaction may hold 800 MB of them, and let
// go of all at once. `malloc` serves that badly. The system provides its memory 4 KB at a time, when each
// piece is first written, which takes longer than reading and decrypting a page. And much of what is freed
// stays with the process. So a page gets the first of these that there is:
//
//   a spare     that the thread has given back before, without any lock
//   the heap    for the first 2,048 pages, 16 MB: a small database needs no more
//   a slab      a huge page of the system: 2 MB, provided at once, for 256 pages. When the last of them has
//               gone, it goes back to the system; one empty slab is kept for the next page.

// Room for one Page.
inline constexpr size_t kPageMemorySize = 8168;

void* take_page_memory();
// Overwrites it first: a page is decrypted.
void give_page_memory(void* memory) noexcept;

// While it lives, so much of the memory that is given back stays with the process: for who fills and empties
// it again and again, and would get each huge page anew from the system.
class PageMemoryReserve {
 public:
  explicit PageMemoryReserve(size_t pages) noexcept;
  PageMemoryReserve(const PageMemoryReserve&) = delete;
  PageMemoryReserve& operator=(const PageMemoryReserve&) = delete;
  ~PageMemoryReserve();

 private:
  const size_t slabs_;
};

// For who has let go of many pages: gives the system what lies free in the heap and in slabs that others use.
void return_free_memory() noexcept;

}  // namespace vorlane
