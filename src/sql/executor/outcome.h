#pragma once

#include <cstdint>
#include <optional>

#include "sql/planner/relation.h"

namespace vorlane {

// What comes of a query or of a change of rows, as long as it is inside the engine.
struct Outcome {
  uint64_t count = 0;                               // of the rows that the statement itself has changed
  std::optional<Relation> relation = std::nullopt;  // of a query, or of RETURNING
};

}  // namespace vorlane
