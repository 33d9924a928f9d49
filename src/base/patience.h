#pragma once

#include <chrono>
#include <optional>
#include <thread>

#include "base/cancel.h"

namespace vorlane {

// How long somebody waits for others who will soon be done: a second. It counts from the first question,
// since what came before may have taken much longer.
class Patience {
 public:
  bool lasts() {
    const auto now = std::chrono::steady_clock::now();
    if (!end_) end_ = now + std::chrono::seconds(1);
    return now < *end_;
  }

 private:
  std::optional<std::chrono::steady_clock::time_point> end_;
};

// Between two looks. The caller has no lock that the others need to get done.
inline void wait_a_moment(const CancelFlag* cancel) {
  poll_cancel(cancel);
  std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

}  // namespace vorlane
