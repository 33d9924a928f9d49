#pragma once

#include <cstddef>
#include <utility>

namespace vorlane {

// Owns the memory of an array that may become large. Beyond one megabyte it comes straight from the system:
// in huge pages, which are many times cheaper to touch first; it grows without being copied; and it goes back
// when it is freed. Its bytes have no value until they are written.
class GrowingMemory {
 public:
  GrowingMemory() = default;
  explicit GrowingMemory(size_t size) { grow(size); }
  GrowingMemory(GrowingMemory&& other) noexcept { *this = std::move(other); }
  GrowingMemory& operator=(GrowingMemory&& other) noexcept {
    std::swap(data_, other.data_);
    std::swap(size_, other.size_);
    return *this;
  }
  ~GrowingMemory() {
    if (data_ != nullptr) release();
  }

  void* data() const noexcept { return data_; }
  size_t size() const noexcept { return size_; }

  // To at least this size. The bytes stay, but perhaps not where they were.
  void grow(size_t size);

 private:
  void release() noexcept;

  void* data_ = nullptr;
  size_t size_ = 0;
};

}  // namespace vorlane
