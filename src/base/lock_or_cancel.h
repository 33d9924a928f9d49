#pragma once

#include <chrono>
#include <mutex>

#include "base/cancel.h"

namespace vorlane {

// Waits for a timed mutex until it is free or the flag, which may be null, is tripped.
template <class Mutex>
[[nodiscard]] std::unique_lock<Mutex> lock_or_cancel(Mutex& mutex, const CancelFlag* cancel) {
  constexpr std::chrono::milliseconds kPollInterval(5);
  std::unique_lock lock(mutex, std::try_to_lock);
  while (!lock && !lock.try_lock_for(kPollInterval)) poll_cancel(cancel);
  return lock;
}

}  // namespace vorlane
