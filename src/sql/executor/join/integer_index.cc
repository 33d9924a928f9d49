#include "sql/executor/join/integer_index.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace vorlane {
namespace {

// How many places a dense list may have for each row.
constexpr uint64_t kPlacesPerRow = 8;

bool has_only_integers(const PackedRows& rows, uint32_t column, const CancelFlag* cancel) {
  CancelTicker ticker(cancel);
  for (size_t row = 0; row < rows.size(); ++row) {
    ticker.tick();
    const ValueTag type = rows[row][column].tag();
    if (type != ValueTag::Null && type != ValueTag::Integer) return false;
  }
  return true;
}

}  // namespace

IntegerNumbers::IntegerNumbers(const PackedRows& rows, uint32_t column, const CancelFlag* cancel) {
  int64_t smallest = std::numeric_limits<int64_t>::max(), largest = std::numeric_limits<int64_t>::min();
  for (size_t row = 0; row < rows.size(); ++row) {
    const Value& value = rows[row][column];
    if (value.is_null()) continue;
    smallest = std::min(smallest, value.as_integer());
    largest = std::max(largest, value.as_integer());
  }
  if (smallest > largest) return;
  smallest_ = smallest;
  is_dense_ = distance(largest) < rows.size() * kPlacesPerRow;
  if (is_dense_) dense_.resize(distance(largest) + 1, kNone);

  CancelTicker ticker(cancel);
  for (size_t row = 0; row < rows.size(); ++row) {
    ticker.tick();
    if (rows[row][column].is_null()) continue;
    const int64_t value = rows[row][column].as_integer();
    uint32_t& number = is_dense_ ? dense_[distance(value)] : sparse_.try_emplace(value, kNone).first.value();
    if (number == kNone) number = count_++;
  }
}

std::optional<IntegerIndex> IntegerIndex::make(const PackedRows& left, const PackedRows& right,
                                               const JoinKey& key, const CancelFlag* cancel) {
  if (!has_only_integers(left, key.left, cancel) || !has_only_integers(right, key.right, cancel))
    return std::nullopt;
  IntegerNumbers numbers = left.size() < right.size() ? IntegerNumbers(left, key.left, cancel)
                                                      : IntegerNumbers(right, key.right, cancel);
  return IntegerIndex(std::move(numbers), right, key, cancel);
}

IntegerIndex::IntegerIndex(IntegerNumbers numbers, const PackedRows& right, const JoinKey& key,
                           const CancelFlag* cancel)
    : numbers_(std::move(numbers)), left_column_(key.left), begins_(numbers_.size() + 1) {
  CancelTicker ticker(cancel);
  for (size_t row = 0; row < right.size(); ++row) {
    ticker.tick();
    const uint32_t number = numbers_.find(right[row][key.right]);
    if (number != IntegerNumbers::kNone) ++begins_[number + 1];
  }
  for (size_t number = 1; number < begins_.size(); ++number) begins_[number] += begins_[number - 1];
  rows_.resize(begins_.back());
  std::vector<uint32_t> next(begins_.begin(), begins_.end() - 1);
  for (uint32_t row = 0; row < right.size(); ++row) {
    ticker.tick();
    const uint32_t number = numbers_.find(right[row][key.right]);
    if (number != IntegerNumbers::kNone) rows_[next[number]++] = row;
  }
}

}  // namespace vorlane
