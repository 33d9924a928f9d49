#pragma once

#include <cstddef>

namespace vorlane {

// Huge pages of the system, for any thread and without a lock. Some that were given back wait for their next
// user, since fresh memory can take longer than the work that is done in it. The system takes all but a few
// whenever it is short of memory, and no others are mapped while they wait. Sizes are multiples of a huge
// page.

inline constexpr size_t kFewHugePages = 6;  // offering them would stop all threads, in query after query
inline constexpr size_t kMostWaitingHugePages = 26;

// So is the address. The bytes have no value. Null: the system refuses.
void* take_huge_pages(size_t size) noexcept;
// They wait until there are so many that do.
void give_huge_pages(void* memory, size_t size, size_t most_waiting) noexcept;

// Unmaps up to so many bytes of those that wait.
void release_huge_pages(size_t size) noexcept;

}  // namespace vorlane
