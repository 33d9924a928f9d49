#pragma once

#include <tsl/robin_map.h>

#include <cstdint>
#include <deque>
#include <functional>
#include <optional>
#include <span>
#include <utility>

#include "base/large_vector.h"
#include "sql/value/value.h"

namespace vorlane {

// Numbers combinations of values as they come, from 0 on. 1 and 1.0 are different, since a query may treat
// them so.
class NumberedValues {
 public:
  // Nothing for values whose hash is that of many others.
  std::optional<uint32_t> number_of(std::span<const Value> values);
  void clear();

 private:
  using Entry = std::pair<uint64_t, uint32_t>;

  // By the hash of the values.
  tsl::robin_map<uint64_t, uint32_t, std::hash<uint64_t>, std::equal_to<>, ArrayAllocator<Entry>> numbers_;
  LargeVector<Value> values_;  // one combination behind the other
};

// What the runs of one query have given, by the values that it has read of the rows around it.
template <class Result>
class ResultsByValues {
 public:
  using Place = std::optional<Result>;

  // Empty until somebody fills it, and good until `clear`. Null: there is none for these values, and each run
  // is on its own.
  Place* place_of(std::span<const Value> values) {
    const auto number = numbers_.number_of(values);
    if (!number) return nullptr;
    if (*number == places_.size()) places_.emplace_back();
    return &places_[*number];
  }
  // The same, but null for all values that have been asked about before.
  Place* add_place(std::span<const Value> values) {
    const size_t known = size();
    Place* const place = place_of(values);
    return size() > known ? place : nullptr;
  }

  size_t size() const noexcept { return places_.size(); }
  void clear() {
    numbers_.clear();
    places_.clear();
  }

 private:
  NumberedValues numbers_;
  std::deque<Place> places_;
};

}  // namespace vorlane
