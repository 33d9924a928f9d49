#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace vorlane {

// Immutable bytes with a count of their holders: what a value points to when it does not fit inside itself.
// The bytes follow the header and are aligned for any number.
struct Block {
  std::atomic<uint32_t> holders{1};
  size_t size;
  void (*destroy)(Block*) noexcept;  // called by the last holder

  // The block of a copy of `bytes`; a secret one is overwritten when its last holder lets go.
  static Block* make(std::string_view bytes);
  static Block* make_secret(std::string_view bytes);

  // A block whose `size` bytes the caller fills before anybody else sees them.
  static Block* make_empty(size_t size);

  char* data() noexcept { return reinterpret_cast<char*>(this + 1); }
  const char* data() const noexcept { return reinterpret_cast<const char*>(this + 1); }
  std::string_view view() const noexcept { return {data(), size}; }

  void hold() noexcept { holders.fetch_add(1, std::memory_order_relaxed); }
  void let_go() noexcept {
    if (holders.fetch_sub(1, std::memory_order_acq_rel) == 1) destroy(this);
  }
};

}  // namespace vorlane
