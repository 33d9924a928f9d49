#include "core/use_counts.h"

#include <algorithm>
#include <utility>

namespace vorlane {
namespace {

thread_local std::vector<const UseCounts*> uses_of_this_thread;

}  // namespace

UseCounts::Guard::Guard(UseCounts& counts, std::vector<int64_t> ids) noexcept
    : counts_(&counts), ids_(std::move(ids)) {}
UseCounts::Guard::Guard(Guard&& other) noexcept
    : counts_(other.counts_), ids_(std::exchange(other.ids_, {})) {}
UseCounts::Guard::~Guard() { counts_->release(ids_); }

UseCounts::Guard UseCounts::mark(std::vector<int64_t> ids) {
  if (!ids.empty()) uses_of_this_thread.push_back(this);
  const std::lock_guard lock(mutex_);
  for (const int64_t id : ids) ++counts_[id];
  return Guard(*this, std::move(ids));
}

void UseCounts::release(std::span<const int64_t> ids) noexcept {
  if (ids.empty()) return;
  uses_of_this_thread.erase(std::ranges::find(uses_of_this_thread, this));
  const std::lock_guard lock(mutex_);
  for (const int64_t id : ids) {
    const auto found = counts_.find(id);
    if (--found->second == 0) counts_.erase(found);
  }
}

bool UseCounts::has_below(int64_t id) const {
  const std::lock_guard lock(mutex_);
  return std::ranges::any_of(counts_, [&](const auto& use) { return use.first < id; });
}

bool UseCounts::thread_has_one() const noexcept {
  return std::ranges::find(uses_of_this_thread, this) != uses_of_this_thread.end();
}

std::optional<int64_t> UseCounts::first_in_use(std::span<const int64_t> ids) const {
  const std::lock_guard lock(mutex_);
  for (const int64_t id : ids)
    if (counts_.contains(id)) return id;
  return std::nullopt;
}

}  // namespace vorlane
