#pragma once

#include <cstdint>

namespace vorlane {

// For how long something is good that was made for a run of a query: a plan, an open stream, a tree with the
// results of subqueries. From the shortest to the longest, so what is made of several things lasts as long as
// the least of them.
enum class Lasts : uint8_t {
  OneRun,        // for the present rows around the query
  OneStatement,  // it has results of subqueries, or what the clock or $1 gives
  Always,        // under the same definitions
};

}  // namespace vorlane
