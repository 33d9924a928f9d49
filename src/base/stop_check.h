#pragma once

#include <chrono>
#include <functional>

namespace vorlane {

// Throws when the caller wants to stop. What waits for the world outside calls it a few times a second, on
// the caller's thread and with no lock held.
using StopCheck = std::function<void()>;

inline void never_stop() {}

// Calls a StopCheck from a loop that waits, but not in every round: it may have to wait for a lock itself.
class StopTimer {
 public:
  // No round of the loop may wait longer.
  static constexpr std::chrono::milliseconds kInterval{50};

  explicit StopTimer(const StopCheck& check) noexcept : check_(check) {}

  void tick() {
    if (Clock::now() - last_ < kInterval) return;
    check_();
    last_ = Clock::now();
  }

 private:
  using Clock = std::chrono::steady_clock;

  const StopCheck& check_;
  Clock::time_point last_ = Clock::now();
};

}  // namespace vorlane
