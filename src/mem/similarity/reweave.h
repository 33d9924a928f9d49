#pragma once

#include <cstdint>

namespace vorlane {

class DatabaseCore;
struct Region;

struct ReweaveCounts {
  uint64_t rewoven = 0;  // edges that were written, new or not
  uint64_t cleared = 0;  // edges that are gone
};

// The last step of a re-embedding, whose mark the region still has: each similarity policy gets its edges
// anew, or goes with them when its atom has expired. Each is a transaction of its own, and doing one twice
// does no harm.
ReweaveCounts reweave_similarity(DatabaseCore& database, const Region& region);

}  // namespace vorlane
