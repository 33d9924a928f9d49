#include "io/page_io.h"

#include <algorithm>
#include <cstddef>
#include <limits>

#include "base/storage_error.h"

namespace vorlane {
namespace {

// Files are addressed with signed numbers.
void check_range(uint64_t offset, uint64_t length) {
  constexpr uint64_t kLargest = std::numeric_limits<int64_t>::max();
  if (length > kLargest || offset > kLargest - length)
    throw StorageError::io("I/O range exceeds the addressable byte range");
}

uint64_t growth_step(uint64_t length) {
  constexpr uint64_t kMiB = 1 << 20;
  if (length < 4 * kMiB) return kMiB;
  if (length < 64 * kMiB) return 4 * kMiB;
  return std::max(16 * kMiB, length / 100);
}

bool are_neighbours(const FileWrite& first, const FileWrite& second) {
  return second.offset == first.offset + first.bytes.size() &&
         second.bytes.data() == first.bytes.data() + first.bytes.size();
}

}  // namespace

void PageIo::read_at(uint64_t offset, std::span<char> buffer) {
  fork_guard_.check();
  check_range(offset, buffer.size());
  do_read(offset, buffer);
}

void PageIo::write_at(uint64_t offset, std::string_view bytes) {
  fork_guard_.check();
  check_range(offset, bytes.size());
  do_write(offset, bytes);
}

void PageIo::write_all(std::span<const FileWrite> writes) {
  for (size_t i = 0; i < writes.size();) {
    FileWrite run = writes[i++];
    while (i < writes.size() && are_neighbours(run, writes[i]))
      run.bytes = {run.bytes.data(), run.bytes.size() + writes[i++].bytes.size()};
    write_at(run.offset, run.bytes);
  }
}

void PageIo::sync() {
  fork_guard_.check();
  try {
    do_sync();
  } catch (...) {
    forget_unwritten();
    throw;
  }
}

// The system tells of a page that it could not write once, goes on to show it, and on some file systems loses
// whatever is written there later. So the page must be gone before anybody writes again.
void PageIo::forget_unwritten() noexcept {
  try {
    do_forget_unwritten();
  } catch (...) {  // the failure of the flush is the one to report
  }
}

uint64_t PageIo::file_size() {
  fork_guard_.check();
  return do_file_size();
}

void PageIo::set_len(uint64_t length) {
  fork_guard_.check();
  check_range(0, length);
  do_set_len(length);
}

bool PageIo::is_in_place() {
  fork_guard_.check();
  return do_is_in_place();
}

void ensure_file_len(PageIo& io, uint64_t offset) {
  const uint64_t needed = offset + kSealedPageSize;
  const uint64_t length = io.file_size();
  if (length < needed) io.set_len(std::max(needed, length + growth_step(length)));
}

}  // namespace vorlane
