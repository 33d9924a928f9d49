#include "io/memory_io.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <mutex>
#include <new>
#include <stdexcept>

#include "base/storage_error.h"

namespace vorlane {
namespace {

// Changes the length as a file would; too much is a failure of the system like a full disk.
void resize(std::string& bytes, uint64_t length) {
  try {
    bytes.resize(length);
  } catch (const std::bad_alloc&) {
    throw StorageError(StorageError::Io, IoError::from_errno(ENOMEM));
  } catch (const std::length_error&) {
    throw StorageError(StorageError::Io, IoError::from_errno(ENOMEM));
  }
}

}  // namespace

void MemoryIo::do_read(uint64_t offset, std::span<char> buffer) {
  const std::shared_lock lock(mutex_);
  if (offset + buffer.size() > bytes_.size()) throw StorageError::io("read past end of memory");
  if (!buffer.empty()) std::memcpy(buffer.data(), bytes_.data() + offset, buffer.size());
}

void MemoryIo::do_write(uint64_t offset, std::string_view bytes) {
  const std::lock_guard lock(mutex_);
  const uint64_t end = offset + bytes.size();
  if (end > bytes_.size()) resize(bytes_, end);
  std::copy(bytes.begin(), bytes.end(), bytes_.begin() + static_cast<ptrdiff_t>(offset));
}

uint64_t MemoryIo::do_file_size() {
  const std::shared_lock lock(mutex_);
  return bytes_.size();
}

void MemoryIo::do_set_len(uint64_t length) {
  const std::lock_guard lock(mutex_);
  resize(bytes_, length);
}

}  // namespace vorlane
