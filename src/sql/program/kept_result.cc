#include "sql/program/kept_result.h"

#include <algorithm>
#include <string>
#include <utility>

#include "core/database.h"
#include "sql/encoding/row_codec.h"
#include "sql/value/compare.h"

namespace vorlane {

struct StoredResult {
  uint64_t generation;
  Row parameters;
  std::vector<std::string> columns;
  std::vector<Value> values;  // row after row: who asks only once does not pay for a Row each
};

namespace {

constexpr size_t kMostValues = 262'144;
constexpr uint64_t kMostBytes = 16 << 20;

// About what they hold on to.
uint64_t count_bytes(std::span<const Value> values) {
  uint64_t bytes = values.size() * sizeof(Value);
  for (const Value& value : values)
    if (!value.is_null()) bytes += cell_payload_size(value);
  return bytes;
}

}  // namespace

std::optional<QueryResult> KeptResult::find(const ResultKey& key) const {
  if (generation_.load(std::memory_order_acquire) != key.generation) return std::nullopt;
  const auto stored = place_->use();
  if (stored == nullptr || stored->generation != key.generation ||
      !std::ranges::equal(stored->parameters, key.parameters, values_identical))
    return std::nullopt;

  QueryResult result{.columns = stored->columns};
  const auto width = std::ssize(result.columns);
  for (auto row = stored->values.begin(); row != stored->values.end(); row += width)
    result.rows.emplace_back(row, row + width);
  return result;
}

KeptResults& KeptResults::of(DatabaseCore& database) {
  return database.attachments().get<KeptResults>(kept_memory(database));
}

void KeptResults::keep(KeptResult& kept, const ResultKey& key, const QueryResult& result) {
  const size_t count = result.rows.size() * result.columns.size();
  if (result.columns.empty() || count > kMostValues || key.generation != generation_) return;
  StoredResult stored{key.generation, {key.parameters.begin(), key.parameters.end()}, result.columns, {}};
  stored.values.reserve(count);
  for (const Row& row : result.rows) stored.values.insert(stored.values.end(), row.begin(), row.end());
  const uint64_t bytes = sizeof stored + count_bytes(stored.parameters) + count_bytes(stored.values);
  if (bytes > kMostBytes) return;

  const std::lock_guard lock(mutex_);
  if (key.generation != generation_) return;
  if (kept.place_ == nullptr) kept.place_ = std::make_shared<KeptResult::Place>(memory_);
  if (kept.generation_ != key.generation) {
    if (filled_.size() == filled_.capacity())
      std::erase_if(filled_, [](const auto& place) { return place.expired(); });
    filled_.push_back(kept.place_);
  }
  kept.place_->keep(std::make_shared<const StoredResult>(std::move(stored)), bytes);
  kept.generation_.store(key.generation, std::memory_order_release);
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
