#pragma once

#include <tsl/robin_set.h>

#include <cstdint>
#include <mutex>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "base/large_vector.h"
#include "sql/value/compare.h"

namespace vorlane {

// The distinct values among which IN searches, under `values_equal` and without NULL. It never changes, and
// any number of threads may use it.
class ValueSet {
 public:
  // A bit for each distance from the least member. Where the members lie too far apart for that, many
  // distances share one, and it only says which numbers are worth looking up.
  struct IntegerBits {
    int64_t least = 0;
    uint64_t span = 0;  // to the greatest
    uint64_t mask = 0;  // of a distance
    std::vector<uint64_t> words;

    bool is_exact() const noexcept { return span <= mask; }
    bool has(int64_t number) const noexcept {
      const uint64_t distance = static_cast<uint64_t>(number) - least, bit = distance & mask;
      return (distance <= span) & (words[bit / 64] >> bit % 64);
    }
  };

  // In which loops look members up.
  struct Forms {
    std::optional<IntegerBits> integers;      // where all members are INTEGERs
    std::vector<std::string_view> few_texts;  // where all are texts, and few
  };

  explicit ValueSet(std::span<const Value> values);

  bool empty() const noexcept { return members_.empty(); }
  size_t size() const noexcept { return members_.size(); }
  size_t table_bytes() const noexcept { return members_.bucket_count() * sizeof(Value); }
  auto begin() const noexcept { return members_.begin(); }
  auto end() const noexcept { return members_.end(); }

  bool contains(const Value& value) const { return members_.contains(value); }
  bool operator==(const ValueSet& other) const;

  // Made by the first thread that asks.
  const Forms& forms() const;

 private:
  struct Hash {
    uint64_t operator()(const Value& value) const noexcept { return hash_value(value); }
  };
  struct Equal {
    bool operator()(const Value& a, const Value& b) const noexcept { return values_equal(a, b); }
  };

  tsl::robin_set<Value, Hash, Equal, ArrayAllocator<Value>> members_;
  mutable std::once_flag has_forms_;
  mutable Forms forms_;
};

}  // namespace vorlane
