#pragma once

#include <atomic>
#include <cstdint>

namespace vorlane {

// Stops work from outside. Shared between threads; once tripped, it stays tripped.
class CancelFlag {
 public:
  void trip() noexcept { tripped_.store(true, std::memory_order_relaxed); }
  bool tripped() const noexcept { return tripped_.load(std::memory_order_relaxed); }

 private:
  std::atomic<bool> tripped_{false};
};

[[noreturn]] void throw_interrupted();

// Throws `Interrupted` when there is a flag and it is tripped.
inline void poll_cancel(const CancelFlag* flag) {
  if (flag != nullptr && flag->tripped()) [[unlikely]]
    throw_interrupted();
}

// Polls a flag from a long loop at small cost: every 256th tick looks.
class CancelTicker {
 public:
  explicit CancelTicker(const CancelFlag* flag) noexcept : flag_(flag) {}

  void tick() {
    if (--left_ == 0) [[unlikely]]
      poll();
  }

  void poll() {
    left_ = kInterval;
    poll_cancel(flag_);
  }

  const CancelFlag* flag() const noexcept { return flag_; }

 private:
  static constexpr uint32_t kInterval = 256;

  const CancelFlag* flag_;  // may be null: then nothing ever stops the loop
  uint32_t left_ = kInterval;
};

}  // namespace vorlane
