#pragma once

#include <atomic>

namespace vorlane {

// Switches one of the `Shortcuts` off as long as it lives.
class Without {
 public:
  explicit Without(std::atomic<bool>& shortcut) : shortcut_(shortcut), was_on_(shortcut.exchange(false)) {}
  ~Without() { shortcut_ = was_on_; }
  Without(const Without&) = delete;
  Without& operator=(const Without&) = delete;

 private:
  std::atomic<bool>& shortcut_;
  const bool was_on_;
};

}  // namespace vorlane
