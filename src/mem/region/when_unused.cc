#include "mem/region/when_unused.h"

namespace vorlane {

bool Claimant::outwaits(const StorageError& refusal) {
  KeyRegistry& keys = database_.keys();
  const UseCounts* const uses = keys.uses_behind(refusal);
  if (uses == nullptr || uses->thread_has_one()) return false;
  if (!claim_) claim_.emplace(keys.claim_region(region_id_));
  const auto id = static_cast<int64_t>(refusal.number(0));
  do {
    if (!patience_.lasts()) return false;
    wait_a_moment(database_.effective_cancel_token().get());
  } while (uses->is_in_use(id));
  return true;
}

}  // namespace vorlane
