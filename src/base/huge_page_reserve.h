#pragma once

#include <cstddef>

namespace vorlane {

// Huge pages of the system, for any thread and without a lock. A few that were given back wait for their next
// user: every query over many rows wants some for a millisecond, and to get fresh ones from the system would
// take it as long again. No others are mapped while they wait. Sizes are multiples of a huge page.

// So is the address. The bytes have no value. Null: the system refuses.
void* take_huge_pages(size_t size) noexcept;
void give_huge_pages(void* memory, size_t size) noexcept;

// Unmaps up to so many bytes of those that wait.
void release_huge_pages(size_t size) noexcept;

}  // namespace vorlane
