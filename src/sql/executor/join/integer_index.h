#pragma once

#include <tsl/robin_map.h>

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "base/cancel.h"
#include "base/hash.h"
#include "sql/executor/join/join_condition.h"
#include "sql/executor/packed_rows.h"
#include "sql/value/value.h"

namespace vorlane {

// Small numbers for the distinct INTEGERs of one column, dealt out as they are met first.
class IntegerNumbers {
 public:
  static constexpr uint32_t kNone = UINT32_MAX;

  IntegerNumbers(const PackedRows& rows, uint32_t column, const CancelFlag* cancel);

  // kNone for a value that the column does not have, and for NULL.
  uint32_t find(const Value& value) const noexcept {
    if (value.is_null()) return kNone;
    if (!is_dense_) {
      const auto found = sparse_.find(value.as_integer());
      return found != sparse_.end() ? found->second : kNone;
    }
    const uint64_t place = distance(value.as_integer());
    return place < dense_.size() ? dense_[place] : kNone;
  }
  uint32_t size() const noexcept { return count_; }

 private:
  uint64_t distance(int64_t value) const noexcept {
    return static_cast<uint64_t>(value) - static_cast<uint64_t>(smallest_);
  }

  bool is_dense_ = false;  // the values lie close together, and `dense_` has a place for each between them
  int64_t smallest_ = 0;
  std::vector<uint32_t> dense_;
  tsl::robin_map<int64_t, uint32_t, NumberHash> sparse_;
  uint32_t count_ = 0;
};

// Finds the right rows whose key equals that of a left row, where both sides have only INTEGERs and NULLs as
// the one key. It holds little more than a number for each right row, and takes apart the smaller side only.
class IntegerIndex {
 public:
  // Nothing: there is a key of another type.
  static std::optional<IntegerIndex> make(const PackedRows& left, const PackedRows& right, const JoinKey& key,
                                          const CancelFlag* cancel);

  // The numbers ascend.
  std::span<const uint32_t> find(std::span<const Value> left) const noexcept {
    const uint32_t number = numbers_.find(left[left_column_]);
    if (number == IntegerNumbers::kNone) return {};
    return {rows_.data() + begins_[number], begins_[number + 1] - begins_[number]};
  }

 private:
  IntegerIndex(IntegerNumbers numbers, const PackedRows& right, const JoinKey& key, const CancelFlag* cancel);

  IntegerNumbers numbers_;
  uint32_t left_column_;
  std::vector<uint32_t> rows_;    // right rows, ordered by the numbers of their keys
  std::vector<uint32_t> begins_;  // of each number, and the end of the last one
};

}  // namespace vorlane
