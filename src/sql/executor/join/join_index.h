#pragma once

#include <tsl/robin_map.h>

#include <cstdint>
#include <span>
#include <vector>

#include "base/cancel.h"
#include "base/hash.h"
#include "sql/executor/join/join_condition.h"
#include "sql/executor/packed_rows.h"
#include "sql/value/value.h"

namespace vorlane {

// Numbers of rows by a hash of 64 bits: one flat list, and for each hash its place in it.
class HashedRows {
 public:
  struct Entry {
    uint64_t hash;
    uint32_t row;
  };

  HashedRows() = default;
  explicit HashedRows(std::span<const Entry> entries);

  // In the order in which they were given.
  std::span<const uint32_t> find(uint64_t hash) const noexcept {
    const auto found = places_.find(hash);
    if (found == places_.end()) return {};
    return {rows_.data() + found->second.begin, found->second.count};
  }

 private:
  struct Place {
    uint32_t begin = 0;
    uint32_t count = 0;
  };

  tsl::robin_map<uint64_t, Place, NumberHash> places_;
  std::vector<uint32_t> rows_;
};

// Finds the rows of the right side whose keys may equal those of a left row. It never misses one; whoever
// asks compares the values. Values of different types can be equal: a TEXT may be a date, a DATE is a
// TIMESTAMP. Where that can happen the index is extended by what the values become.
class JoinIndex {
 public:
  JoinIndex(const PackedRows& right, std::span<const JoinKey> keys, const CancelFlag* cancel);

  // The numbers ascend. They are good until the next call.
  std::span<const uint32_t> find(std::span<const Value> left);

 private:
  bool can_convert(std::span<const Value> left) const noexcept;
  std::span<const uint32_t> find_converted(const Value& value);
  void index_conversions();

  const PackedRows& right_;
  const std::span<const JoinKey> keys_;
  const CancelFlag* cancel_;
  HashedRows by_key_;
  std::vector<uint8_t>
      families_;  // for each key, the kinds of values that the right side has; of ConversionFamilies

  // Of the first key alone, made when a left row can be equal by conversion only.
  bool has_conversions_ = false;
  HashedRows as_they_are_, converted_;
  std::vector<uint32_t> merged_;  // the last answer
};

}  // namespace vorlane
