#pragma once

#include <cstdint>
#include <optional>

#include "base/patience.h"
#include "base/storage_error.h"
#include "core/database.h"

namespace vorlane {

// Somebody who would erase atoms or change a region, and has to wait for embedders and rerankers that use
// them. It claims the region from the first refusal on, so that no further embedder begins there.
class Claimant {
 public:
  Claimant(DatabaseCore& database, int64_t region_id) : database_(database), region_id_(region_id) {}

  // Returns true when what the refusal names is free, and false when waiting is no use: it was refused for
  // another reason, a second is over, or the thread uses such a thing itself. The caller has no lock.
  bool outwaits(const StorageError& refusal);

 private:
  DatabaseCore& database_;
  const int64_t region_id_;
  Patience patience_;
  std::optional<RegionInUseGuard> claim_;
};

// Returns what `attempt()` returns, which is made again when it was refused with `AtomInUse` or `RegionInUse`
// and that has ended.
template <class Attempt>
auto when_unused(DatabaseCore& database, int64_t region_id, Attempt attempt) {
  for (Claimant claimant(database, region_id);;) {
    try {
      return attempt();
    } catch (const StorageError& refusal) {
      if (!claimant.outwaits(refusal)) throw;
    }
  }
}

}  // namespace vorlane
