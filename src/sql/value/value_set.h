#pragma once

#include <tsl/robin_set.h>

#include "sql/value/compare.h"

namespace vorlane {

struct ValueHash {
  uint64_t operator()(const Value& value) const noexcept { return hash_value(value); }
};
struct ValueEqual {
  bool operator()(const Value& a, const Value& b) const noexcept { return values_equal(a, b); }
};

// Distinct values under the equality of grouping.
using ValueSet = tsl::robin_set<Value, ValueHash, ValueEqual>;

}  // namespace vorlane
