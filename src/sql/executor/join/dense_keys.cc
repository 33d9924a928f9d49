#include "sql/executor/join/dense_keys.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace vorlane {
namespace {

// So many numbers may be spent on each row.
constexpr uint64_t kNumbersPerRow = 4;

uint64_t distance(int64_t from, int64_t to) noexcept {
  return static_cast<uint64_t>(to) - static_cast<uint64_t>(from);
}

}  // namespace

std::optional<DenseKeys> DenseKeys::find(const BatchProducer& rows, uint32_t position,
                                         const CancelFlag* cancel) {
  ValueTag type = ValueTag::Null;
  int64_t lowest = INT64_MAX, highest = INT64_MIN;
  uint64_t count = 0;
  bool are_whole = true;
  rows([&](Batch& batch) {
    poll_cancel(cancel);
    const Column column = batch.columns[position];
    if (std::exchange(count, count + batch.rows.size()) == 0) type = column.type;
    if (column.form != Column::Numbers || column.type != type) return are_whole = false;
    int64_t low = lowest, high = highest;
    for (const uint16_t place : batch.rows) {
      if (column.is_null(place)) continue;
      low = std::min(low, column.numbers()[place]);
      high = std::max(high, column.numbers()[place]);
    }
    lowest = low;
    highest = high;
    return true;
  });
  if (!are_whole || lowest > highest ||
      distance(lowest, highest) >= std::min<uint64_t>(count * kNumbersPerRow, INT32_MAX))
    return std::nullopt;
  return DenseKeys(type, lowest, static_cast<uint32_t>(distance(lowest, highest)) + 1);
}

inline uint32_t DenseKeys::number_of(int64_t key, uint32_t none) const noexcept {
  return distance(lowest_, key) < count_ ? static_cast<uint32_t>(distance(lowest_, key)) : none;
}

uint32_t DenseKeys::number_of(const Value& key, uint32_t none) const noexcept {
  if (key.tag() == type_) return number_of(key.as_integer(), none);
  if (key.tag() != ValueTag::Real || type_ != ValueTag::Integer) return none;
  const double real = key.as_real();
  return real == std::trunc(real) && std::abs(real) < 0x1p63 ? number_of(static_cast<int64_t>(real), none)
                                                             : none;
}

void DenseKeys::number(const Column& column, std::span<const uint16_t> rows, uint32_t none,
                       std::vector<uint32_t>& numbers) const {
  numbers.resize(rows.size());
  if (column.form != Column::Numbers || column.type != type_) {
    for (size_t i = 0; i < rows.size(); ++i) numbers[i] = number_of(column.at(rows[i]), none);
    return;
  }
  // Copies, which the compiler need not read again after each store.
  const DenseKeys keys = *this;
  const Column values = column;
  for (size_t i = 0; i < rows.size(); ++i)
    numbers[i] = values.is_null(rows[i]) ? none : keys.number_of(values.numbers()[rows[i]], none);
}

}  // namespace vorlane
