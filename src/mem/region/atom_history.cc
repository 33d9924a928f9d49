#include "mem/region/atom_history.h"

#include <algorithm>
#include <utility>

#include "base/ordered_set.h"

namespace vorlane {

void AtomHistory::keep(TreeState state) {
  const std::lock_guard lock(mutex_);
  if (std::ranges::find(steps_, state, &Step::state) == steps_.end()) steps_ = {{state, {}}};
  kept_ = state;
}

void AtomHistory::add(TreeState before, TreeState after, std::span<const int64_t> changed) {
  const std::lock_guard lock(mutex_);
  if (steps_.empty() || before == after) return;
  if (steps_.back().state != before) return steps_.clear();
  steps_.push_back({after, {changed.begin(), changed.end()}});
  if (steps_.size() > kMostSteps) shorten();
}

// What leads from the atoms that are kept to the newest ones must stay, so there two steps become one.
void AtomHistory::shorten() {
  if (steps_.front().state != kept_) {
    steps_.pop_front();
    steps_.front().changed = {};
    return;
  }
  std::vector<int64_t>&first = steps_[1].changed, &second = steps_[2].changed;
  if (first.size() > second.size()) first.swap(second);
  second.insert(second.end(), first.begin(), first.end());
  steps_.erase(steps_.begin() + 1);
}

std::optional<std::vector<int64_t>> AtomHistory::difference(TreeState a, TreeState b) const {
  std::vector<int64_t> changed;
  const std::lock_guard lock(mutex_);
  auto first = std::ranges::find(steps_, a, &Step::state), last = std::ranges::find(steps_, b, &Step::state);
  if (first == steps_.end() || last == steps_.end()) return std::nullopt;
  if (first > last) std::swap(first, last);
  while (first != last) {
    ++first;
    changed.insert(changed.end(), first->changed.begin(), first->changed.end());
  }
  make_ordered_set(changed);
  return changed;
}

}  // namespace vorlane
