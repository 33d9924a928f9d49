#include "mem/region/left_keys.h"

namespace vorlane {

bool LeftKeys::empty() const {
  const std::lock_guard lock(mutex_);
  return keys_.empty();
}

LeftKeys::List::iterator LeftKeys::add(List one) noexcept {
  const std::lock_guard lock(mutex_);
  keys_.splice(keys_.begin(), one);
  return keys_.begin();
}

void LeftKeys::remove(List::iterator erased) noexcept {
  const std::lock_guard lock(mutex_);
  keys_.erase(erased);
}

void LeftKeys::clear() noexcept {
  const std::lock_guard lock(mutex_);
  keys_.clear();
}

}  // namespace vorlane
