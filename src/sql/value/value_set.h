#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "base/once.h"
#include "sql/value/key_table.h"

namespace vorlane {

// The distinct values that IN looks among; NULL is only noted. Once the last has been added, any number of
// threads may search it. What only some searches need is made by the first of them, which looks at its flag.
class ValueSet {
 public:
  // A bit for each distance from the least member. Where the members lie too far apart for that, many
  // distances share one, and it only says which numbers are worth looking up.
  struct IntegerBits {
    int64_t least = 0;
    uint64_t span = 0;  // to the greatest
    uint64_t mask = 0;  // of a distance
    LargeVector<uint64_t> words;

    bool is_exact() const noexcept { return span <= mask; }
    bool has(int64_t number) const noexcept {
      const uint64_t distance = static_cast<uint64_t>(number) - least, bit = distance & mask;
      return (distance <= span) & (words[bit / 64] >> bit % 64);
    }
  };

  ValueSet() = default;
  ValueSet(std::span<const Value> values, const CancelFlag* cancel);

  // Those of the first column. The rows with NULL leave the batch.
  void add(Batch& batch, const CancelFlag* cancel);

  size_t size() const noexcept { return table_.size(); }
  bool has_null() const noexcept { return has_null_; }
  const KeyTable& table() const noexcept { return table_; }
  Column members() const noexcept { return table_.keys().column(0); }  // in the order in which they came

  // The table in which texts are found under a collation.
  const KeyTable& table(Collation collation, const CancelFlag* cancel) const;
  bool contains(const Value& value, Collation collation, const CancelFlag* cancel) const;

  // Null unless all members are INTEGERs.
  const IntegerBits* integer_bits(const CancelFlag* cancel) const;

  // The same members in the same order.
  bool operator==(const ValueSet& other) const;

 private:
  template <class T>
  struct MadeOnce {
    Once once;
    std::optional<T> thing;
  };

  KeyTable table_{{Collation::Binary}, KeyTable::Nan::EqualsNothing, KeyTable::Types::StayApart};
  bool has_null_ = false;
  mutable MadeOnce<KeyTable> without_case_, without_spaces_;
  mutable MadeOnce<IntegerBits> bits_;
};

}  // namespace vorlane
