#pragma once

#include <atomic>
#include <cstdint>

namespace vorlane {

// How many bytes of values a piece of work may hold at once, and how long a single one may be. Shared by its
// transactions and cursors on all threads. What does not fit is the error `ReadBudgetExceeded`.
class ReadBudget {
 public:
  ReadBudget(uint64_t remaining, uint64_t max_value) noexcept
      : remaining_(remaining), max_value_(max_value) {}

  // For a value that stays in its page: it must fit, but takes nothing.
  void test(uint64_t size) const {
    const uint64_t left = remaining();
    if (size > max_value_ || size > left) [[unlikely]]
      throw_exceeded(size, left);
  }

  uint64_t remaining() const noexcept { return remaining_.load(std::memory_order_relaxed); }
  uint64_t max_value() const noexcept { return max_value_; }

  void charge(uint64_t size);
  void give_back(uint64_t size) noexcept { remaining_.fetch_add(size, std::memory_order_relaxed); }

 private:
  [[noreturn]] void throw_exceeded(uint64_t size, uint64_t remaining) const;

  std::atomic<uint64_t> remaining_;
  const uint64_t max_value_;
};

}  // namespace vorlane
