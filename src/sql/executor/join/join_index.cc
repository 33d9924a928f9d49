#include "sql/executor/join/join_index.h"

#include <algorithm>

#include "sql/eval/cast.h"
#include "sql/eval/membership.h"
#include "sql/executor/sort/row_set.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

constexpr ValueTag kTemporalTypes[] = {ValueTag::Date, ValueTag::Time, ValueTag::Timestamp,
                                       ValueTag::Interval};

uint64_t hash_of(const Value& value, Collation collation) {
  const bool is_plain = collation == Collation::Binary && !contains_interval(value);
  return is_plain ? hash_value(value) : hash_value(collation_key_value(collation, value));
}

bool is_temporal(ValueTag tag) noexcept { return tag >= ValueTag::Time && tag <= ValueTag::Interval; }

// Whether a comparison with a value of type `to` converts this one.
bool converts_to(ValueTag from, ValueTag to) noexcept {
  return from == ValueTag::Integer || from == ValueTag::Text ||
         (from == ValueTag::Date && to == ValueTag::Timestamp);
}

// The hash of a row's keys; nothing when one of them is NULL, which equals nothing.
template <class KeyOf>
std::optional<uint64_t> hash_keys(std::span<const Value> row, std::span<const JoinKey> keys, KeyOf position) {
  uint64_t hash = 0;
  for (const JoinKey& key : keys) {
    const Value& value = row[key.*position];
    if (value.is_null()) return std::nullopt;
    hash = combine_hash(hash, hash_of(value, key.collation));
  }
  return hash;
}

}  // namespace

HashedRows::HashedRows(std::span<const Entry> entries) : rows_(entries.size()) {
  places_.reserve(entries.size());
  for (const Entry& entry : entries) ++places_[entry.hash].count;
  uint32_t begin = 0;
  for (auto place = places_.begin(); place != places_.end(); ++place) {
    place.value().begin = begin;
    begin += place->second.count;
    place.value().count = 0;
  }
  for (const Entry& entry : entries) {
    Place& place = places_.find(entry.hash).value();
    rows_[place.begin + place.count++] = entry.row;
  }
}

JoinIndex::JoinIndex(const PackedRows& right, std::span<const JoinKey> keys, const CancelFlag* cancel)
    : right_(right), keys_(keys), cancel_(cancel), families_(keys.size()) {
  std::vector<HashedRows::Entry> entries;
  entries.reserve(right.size());
  CancelTicker ticker(cancel);
  for (uint32_t row = 0; row < right.size(); ++row) {
    ticker.tick();
    const auto hash = hash_keys(right[row], keys, &JoinKey::right);
    if (!hash) continue;
    entries.push_back({*hash, row});
    for (size_t i = 0; i < keys.size(); ++i) families_[i] |= family_of(right[row][keys[i].right].tag());
  }
  by_key_ = HashedRows(entries);
}

std::span<const uint32_t> JoinIndex::find(std::span<const Value> left) {
  const auto hash = hash_keys(left, keys_, &JoinKey::left);
  if (!hash) return {};
  return can_convert(left) ? find_converted(left[keys_[0].left]) : by_key_.find(*hash);
}

bool JoinIndex::can_convert(std::span<const Value> left) const noexcept {
  for (size_t i = 0; i < keys_.size(); ++i)
    if ((convertible_families(left[keys_[i].left].tag()) & families_[i]) != 0) return true;
  return false;
}

// Converted values are kept apart from plain ones: a TEXT that is a date does not equal an INTEGER that is
// one.
void JoinIndex::index_conversions() {
  std::vector<HashedRows::Entry> plain, converted;
  CancelTicker ticker(cancel_);
  const JoinKey& key = keys_[0];
  for (uint32_t row = 0; row < right_.size(); ++row) {
    ticker.tick();
    const Value& value = right_[row][key.right];
    if (value.is_null()) continue;
    plain.push_back({hash_of(value, key.collation), row});
    for (const ValueTag type : kTemporalTypes) {
      if (!converts_to(value.tag(), type)) continue;
      if (const auto as_type = coerce_to(value, type))
        converted.push_back({hash_of(*as_type, Collation::Binary), row});
    }
  }
  as_they_are_ = HashedRows(plain);
  converted_ = HashedRows(converted);
  has_conversions_ = true;
}

std::span<const uint32_t> JoinIndex::find_converted(const Value& value) {
  if (!has_conversions_) index_conversions();
  merged_.clear();
  const auto add = [&](std::span<const uint32_t> rows) {
    merged_.insert(merged_.end(), rows.begin(), rows.end());
  };
  add(as_they_are_.find(hash_of(value, keys_[0].collation)));
  if (is_temporal(value.tag())) add(converted_.find(hash_of(value, Collation::Binary)));
  for (const ValueTag type : kTemporalTypes) {
    if (!converts_to(value.tag(), type)) continue;
    if (const auto as_type = coerce_to(value, type))
      add(as_they_are_.find(hash_of(*as_type, Collation::Binary)));
  }
  std::sort(merged_.begin(), merged_.end());
  merged_.erase(std::unique(merged_.begin(), merged_.end()), merged_.end());
  return merged_;
}

}  // namespace vorlane
