#include "core/use_counts.h"

namespace vorlane {

UseCounts::Guard UseCounts::mark(std::vector<int64_t> ids) {
  const std::lock_guard lock(mutex_);
  for (const int64_t id : ids) ++counts_[id];
  return Guard(*this, std::move(ids));
}

void UseCounts::release(std::span<const int64_t> ids) noexcept {
  if (ids.empty()) return;
  const std::lock_guard lock(mutex_);
  for (const int64_t id : ids) {
    const auto found = counts_.find(id);
    if (--found->second == 0) counts_.erase(found);
  }
}

std::optional<int64_t> UseCounts::first_in_use(std::span<const int64_t> ids) const {
  const std::lock_guard lock(mutex_);
  for (const int64_t id : ids)
    if (counts_.contains(id)) return id;
  return std::nullopt;
}

}  // namespace vorlane
