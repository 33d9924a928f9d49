#pragma once

#include <atomic>
#include <mutex>

namespace vorlane {

// Lets the first of any number of threads make something for all. `std::call_once` does the same, but each
// time calls the system to wake those who wait, be there any or not. That takes as long as to read some rows.
class Once {
 public:
  // If `make` fails, the next one tries again.
  template <class Make>
  void run(const Make& make) {
    if (is_done_.load(std::memory_order_acquire)) return;
    const std::lock_guard lock(mutex_);
    if (is_done_.load(std::memory_order_relaxed)) return;
    make();
    is_done_.store(true, std::memory_order_release);
  }

 private:
  std::mutex mutex_;
  std::atomic<bool> is_done_{false};
};

}  // namespace vorlane
