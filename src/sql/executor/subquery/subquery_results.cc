#include "sql/executor/subquery/subquery_results.h"

#include <algorithm>

#include "base/hash.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

// `hash_value` does not tell large integers apart that equal the same REAL.
uint64_t hash_exactly(const Value& value) noexcept {
  if (value.tag() != ValueTag::Integer) return hash_value(value);
  return combine_hash(static_cast<uint64_t>(ValueTag::Integer), value.as_integer());
}

uint64_t hash_exactly(std::span<const Value> values) noexcept {
  uint64_t hash = 0;
  for (const Value& value : values) hash = combine_hash(hash, hash_exactly(value));
  return hash;
}

}  // namespace

SubqueryResults::Place* SubqueryResults::place_of(std::span<const Value> values) {
  const auto [entry, is_new] =
      numbers_.try_emplace(hash_exactly(values), static_cast<uint32_t>(places_.size()));
  if (is_new) {
    for (const Value& value : values) values_.push_back(value);
    return &places_.emplace_back();
  }
  const auto known = values_.begin() + entry->second * std::ssize(values);
  return std::equal(values.begin(), values.end(), known, values_identical) ? &places_[entry->second]
                                                                           : nullptr;
}

SubqueryResults::Place* SubqueryResults::add_place(std::span<const Value> values) {
  const size_t known = places_.size();
  Place* const place = place_of(values);
  return places_.size() > known ? place : nullptr;
}

void SubqueryResults::make_room(size_t most) {
  if (places_.size() < most) return;
  numbers_.clear();
  values_.clear();
  places_.clear();
}

}  // namespace vorlane
