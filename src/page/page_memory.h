#pragma once

#include <cstddef>

namespace vorlane {

// Room for one Page. Each thread keeps a few that it no longer needs for the next time. The first 16 MB
// of a process come from the heap, all further ones from huge pages of the system.
inline constexpr size_t kPageMemorySize = 8164;

void* take_page_memory();
// Overwrites it first: a page is decrypted.
void give_page_memory(void* memory) noexcept;

// For who has let go of many pages. The allocator would keep their memory for the rest of the process.
void return_free_memory() noexcept;

}  // namespace vorlane
