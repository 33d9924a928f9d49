#pragma once

namespace vorlane {

// What `malloc` does with memory that lies free in it.

// By itself glibc returns the end of the heap whenever 128 KB of it are free, and a query that frees a
// megabyte gets it again page by page the next time, which can take longer than its work. After this, eight
// megabytes may stay.
void keep_end_of_heap() noexcept;

// Returns all of it to the system. That takes time, and so does getting it again.
void trim_heap() noexcept;

}  // namespace vorlane
