#include "sql/program/kept_result.h"

#include <algorithm>
#include <utility>

#include "base/eager.h"
#include "core/database.h"
#include "sql/executor/kept_parts.h"
#include "sql/value/compare.h"

namespace vorlane {

namespace {

constexpr uint64_t kLargeResult = unless_eager(256 << 10, 1 << 10);

struct StoredResult {
  Row parameters;
  QueryResult result;
};

}  // namespace

std::shared_ptr<const void> SnapshotPlace::find_any(uint64_t generation) const {
  if (generation_.load(std::memory_order_acquire) != generation) return nullptr;
  const auto stored = place_->use();
  return stored != nullptr && stored->generation == generation ? stored->thing : nullptr;
}

std::optional<QueryResult> KeptResult::find(const ResultKey& key) const {
  const auto stored = place_.find<StoredResult>(key.generation);
  if (stored == nullptr || !std::ranges::equal(stored->parameters, key.parameters, values_identical))
    return std::nullopt;
  return stored->result;
}

void KeptResult::keep(KeptResults& all, const ResultKey& key, const QueryResult& result) {
  const size_t count = result.rows.size() * result.columns.size();
  if (result.columns.empty() || count > KeptSize::kMostValues || !all.takes(key.generation)) return;
  KeptSize size{.bytes = sizeof(StoredResult)};
  size.add(result.rows);
  for (const Value& value : key.parameters) size.add(value);
  if (size.bytes > KeptSize::kMostBytes) return;
  if (size.bytes > kLargeResult && !had_large_one_.exchange(true)) return;
  StoredResult stored{{key.parameters.begin(), key.parameters.end()}, result};
  all.keep(place_, key.generation, std::make_shared<const StoredResult>(std::move(stored)), size.bytes);
}

KeptResults& KeptResults::of(DatabaseCore& database) {
  return database.attachments().get<KeptResults>(kept_memory(database));
}

void KeptResults::keep(SnapshotPlace& kept, uint64_t generation, std::shared_ptr<const void> thing,
                       uint64_t bytes) {
  const std::lock_guard lock(mutex_);
  if (!takes(generation)) return;
  if (kept.place_ == nullptr) kept.place_ = std::make_shared<SnapshotPlace::Place>(memory_);
  if (kept.generation_ != generation) {
    if (filled_.size() == filled_.capacity())
      std::erase_if(filled_, [](const auto& place) { return place.expired(); });
    filled_.push_back(kept.place_);
  }
  kept.place_->keep(
      std::make_shared<const SnapshotPlace::Stored>(SnapshotPlace::Stored{generation, std::move(thing)}),
      bytes);
  kept.generation_.store(generation, std::memory_order_release);
}

void KeptResults::wipe(uint64_t generation) {
  const std::lock_guard lock(mutex_);
  if (generation <= generation_) return;
  generation_ = generation;
  for (const auto& filled : filled_)
    if (const auto place = filled.lock()) place->take();
  filled_.clear();
}

}  // namespace vorlane
