#include "sql/executor/join/integer_index.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace vorlane {
namespace {

// How many places a dense list may have for each row.
constexpr uint64_t kPlacesPerRow = 8;

bool has_only_integers(const std::vector<Row>& rows, uint32_t column, const CancelFlag* cancel) {
  CancelTicker ticker(cancel);
  return std::ranges::all_of(rows, [&](const Row& row) {
    ticker.tick();
    return row[column].is_null() || row[column].tag() == ValueTag::Integer;
  });
}

}  // namespace

IntegerNumbers::IntegerNumbers(const std::vector<Row>& rows, uint32_t column, const CancelFlag* cancel) {
  int64_t smallest = std::numeric_limits<int64_t>::max(), largest = std::numeric_limits<int64_t>::min();
  for (const Row& row : rows) {
    if (row[column].is_null()) continue;
    smallest = std::min(smallest, row[column].as_integer());
    largest = std::max(largest, row[column].as_integer());
  }
  if (smallest > largest) return;
  smallest_ = smallest;
  is_dense_ = distance(largest) < rows.size() * kPlacesPerRow;
  if (is_dense_) dense_.resize(distance(largest) + 1, kNone);

  CancelTicker ticker(cancel);
  for (const Row& row : rows) {
    ticker.tick();
    if (row[column].is_null()) continue;
    const int64_t value = row[column].as_integer();
    uint32_t& number = is_dense_ ? dense_[distance(value)] : sparse_.try_emplace(value, kNone).first.value();
    if (number == kNone) number = count_++;
  }
}

std::optional<IntegerIndex> IntegerIndex::make(const std::vector<Row>& left, const std::vector<Row>& right,
                                               const JoinKey& key, const CancelFlag* cancel) {
  if (!has_only_integers(left, key.left, cancel) || !has_only_integers(right, key.right, cancel))
    return std::nullopt;
  IntegerNumbers numbers = left.size() < right.size() ? IntegerNumbers(left, key.left, cancel)
                                                      : IntegerNumbers(right, key.right, cancel);
  return IntegerIndex(std::move(numbers), right, key, cancel);
}

IntegerIndex::IntegerIndex(IntegerNumbers numbers, const std::vector<Row>& right, const JoinKey& key,
                           const CancelFlag* cancel)
    : numbers_(std::move(numbers)), left_column_(key.left), begins_(numbers_.size() + 1) {
  CancelTicker ticker(cancel);
  for (const Row& row : right) {
    ticker.tick();
    const uint32_t number = numbers_.find(row[key.right]);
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
