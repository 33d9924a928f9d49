#pragma once

#include <tsl/robin_map.h>

#include <cstdint>
#include <deque>
#include <optional>
#include <span>

#include "sql/tree/expr.h"

namespace vorlane {

// The results of one subquery, by the values that it has read of the rows around it.
class SubqueryResults {
 public:
  using Place = std::optional<Expr>;

  // Empty until somebody fills it, and good until `make_room`. Null: it is taken by other values with the
  // same hash. 1 and 1.0 are different, since a subquery may treat them so.
  Place* place_of(std::span<const Value> values);
  // The same, but null for all values that have been asked about before.
  Place* add_place(std::span<const Value> values);

  // Forgets all results if there are so many.
  void make_room(size_t most);

 private:
  tsl::robin_map<uint64_t, uint32_t> numbers_;  // of the places, by the hash of their values
  std::deque<Place> places_;
  Row values_;  // those of all places, one behind the other
};

}  // namespace vorlane
