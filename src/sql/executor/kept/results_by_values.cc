#include "sql/executor/kept/results_by_values.h"

#include <algorithm>

#include "base/hash.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

// The hash of NULL is 0, so no usual number may stand for itself.
constexpr uint64_t kZero = 0xD1B54A32D192ED03;

// 0.0 and -0.0 are equal and have one hash, but are not the same. The second takes the next number.
constexpr uint64_t kMostAttempts = 8;

// `hash_value` does not tell large integers apart that equal the same REAL.
uint64_t hash_exactly(std::span<const Value> values) noexcept {
  uint64_t hash = 0;
  for (const Value& value : values)
    hash =
        combine_hash(hash, value.tag() == ValueTag::Integer ? kZero + value.as_integer() : hash_value(value));
  return hash;
}

}  // namespace

std::optional<uint32_t> NumberedValues::number_of(std::span<const Value> values) {
  const uint64_t hash = hash_exactly(values);
  for (uint64_t attempt = 0; attempt < kMostAttempts; ++attempt) {
    const auto [entry, is_new] = numbers_.try_emplace(hash + attempt, static_cast<uint32_t>(numbers_.size()));
    if (is_new) values_.insert(values_.end(), values.begin(), values.end());
    const auto known = values_.begin() + entry->second * std::ssize(values);
    if (is_new || std::equal(values.begin(), values.end(), known, values_identical)) return entry->second;
  }
  return std::nullopt;
}

void NumberedValues::clear() {
  numbers_.clear();
  values_.clear();
}

}  // namespace vorlane
