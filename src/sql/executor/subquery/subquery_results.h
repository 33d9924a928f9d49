#pragma once

#include <deque>
#include <optional>
#include <span>

#include "sql/executor/keys/key_table.h"
#include "sql/tree/expr.h"

namespace vorlane {

// The results of one subquery, by the values that it has read of the rows around it.
class SubqueryResults {
 public:
  using Place = std::optional<Expr>;

  explicit SubqueryResults(size_t values);

  // Empty until somebody fills it, and good until `make_room`. Null: it is taken by values that are equal to
  // these but not the same, and a subquery may treat 1 and 1.0 differently.
  Place* place_of(std::span<const Value> values);
  // The same, but null for all values that have been asked about before.
  Place* add_place(std::span<const Value> values);

  // Forgets all results if they are many.
  void make_room();

 private:
  KeyTable values_;
  std::deque<Place> places_;  // by the number of the key
  Batch key_;                 // scratch
};

}  // namespace vorlane
