#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "base/cancel.h"
#include "sql/executor/join/dense_keys.h"
#include "sql/planner/join_keys.h"
#include "sql/value/key_table.h"

namespace vorlane {

// For each number of a key, the numbers of the entries that have it, ascending.
class EntriesByKey {
 public:
  EntriesByKey() = default;  // each entry has the number of its key
  EntriesByKey(std::span<const uint32_t> key_of_entry, size_t keys, const CancelFlag* cancel);

  // `key` may be kNoRow. The answer may refer to it.
  std::span<const uint32_t> operator[](const uint32_t& key) const noexcept {
    if (key == kNoRow) return {};
    if (begins_.empty()) return {&key, 1};
    return {entries_.data() + begins_[key], begins_[key + 1] - begins_[key]};
  }

  size_t bytes() const noexcept { return (begins_.size() + entries_.size()) * sizeof(uint32_t); }

 private:
  LargeVector<uint32_t> begins_;  // of each key, and the end of the last one
  LargeVector<uint32_t> entries_;
};

// Finds the partners of left rows: the rows of the right side for whose keys `=` is true. Their numbers
// ascend, and are good until the next call. Values of different types can be equal: a TEXT may be a date, a
// DATE is a TIMESTAMP. Where that can happen, the index is extended by what the values become. It serves one
// thread at a time.
class JoinIndex {
 public:
  // There is at least one key. `right` is asked again for the same rows when values must be converted.
  JoinIndex(BatchProducer right, std::vector<JoinKey> keys, const CancelFlag* cancel);

  // Looks up all rows of a batch, which stays as it is while `partners` is asked about the nth of its `rows`.
  void look_up(const Batch& left);
  // The same for a single row.
  void look_up(std::span<const Value> left);
  std::span<const uint32_t> partners(size_t nth) {
    return converts_ ? find_converted(nth) : rows_[found_[nth]];
  }
  // Whether any two left rows have the same partners, or none in common.
  bool keeps_partners_apart() const noexcept { return !converts_; }

  size_t bytes() const noexcept { return table_.bytes() + rows_.bytes(); }

 private:
  // The first key of each right row, as it is and as all that it can become.
  struct Conversions {
    ColumnRows keys;  // of the rows: the table has one for 1 and 1.0, of which only the first is a date
    KeyTable forms;
    EntriesByKey entries = {};
    std::vector<uint32_t> row_of_entry = {};
  };

  void take_keys(const Batch& batch, uint32_t JoinKey::* side, Batch& keys) const;
  std::span<const uint32_t> number_right_keys(const Batch& keys);
  void look_up_keys();
  std::span<const uint32_t> find_converted(size_t nth);
  void index_conversions();
  bool equals(uint32_t row, size_t place) const;

  BatchProducer right_;
  std::vector<JoinKey> keys_;
  const CancelFlag* cancel_;
  std::optional<DenseKeys> dense_;  // gives the keys their numbers,
  KeyTable table_;                  // or else this does
  EntriesByKey rows_;
  std::vector<uint16_t> kinds_;  // for each key, the kinds of values that the right side has
  std::optional<Conversions> conversions_;

  // Of the last look-up.
  Batch left_;                    // its keys
  std::vector<int64_t> numbers_;  // those of a single row
  bool converts_ = false;
  std::vector<uint32_t> found_;  // the numbers of the keys; where it converts, the last answer
};

// The same by several look-ups: partners are the rows that any of them finds.
class JoinIndexes {
 public:
  JoinIndexes(const BatchProducer& right, std::vector<std::vector<JoinKey>> look_ups,
              const CancelFlag* cancel);

  void look_up(const Batch& left);
  std::span<const uint32_t> partners(size_t nth) {
    return indexes_.size() == 1 ? indexes_.front().partners(nth) : unite_partners(nth);
  }
  bool keeps_partners_apart() const noexcept {
    return indexes_.size() == 1 && indexes_.front().keeps_partners_apart();
  }
  std::span<const uint32_t> find(std::span<const Value> left);

  size_t bytes() const noexcept;

 private:
  std::span<const uint32_t> unite_partners(size_t nth);

  std::vector<JoinIndex> indexes_;
  std::vector<uint32_t> united_, scratch_;
};

}  // namespace vorlane
