#pragma once

#include <cstddef>

namespace vorlane {

// Memory for arrays whose size the data decides, on any thread. Only small ones come from `malloc`, which
// would keep what a large query has freed, in the heap of each thread that took part. The others lie in huge
// pages, which are many times cheaper to touch first and go back to the system.

// How many bytes an array gets that asks for so many.
size_t array_capacity(size_t size) noexcept;

// `size` is what was asked for, or its capacity.
void* allocate_array(size_t size);
void free_array(void* memory, size_t size) noexcept;
// The bytes stay, but perhaps not where they were. From a megabyte on they are not copied.
void* grow_array(void* memory, size_t size, size_t new_size);

}  // namespace vorlane
