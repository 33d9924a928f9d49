#include "mem/region/region_read.h"

namespace vorlane {

RegionRead::RegionRead(DatabaseCore& database, const Region& region, AcceptedMark accepted)
    : RegionView(database, region),
      lifecycle_(region.encrypted() ? std::optional(database.keys().share_lifecycle()) : std::nullopt),
      transaction_(Transaction::read(connection())) {
  revalidate(accepted);
}

RegionInUseGuard pin_region(DatabaseCore& database, const Region& region) {
  database.keys().wait_for_claims(region.id, database.effective_cancel_token().get());
  const RegionRead read(database, region);
  read.check_cancelled();
  return database.keys().mark_region_in_use(region.id);
}

}  // namespace vorlane
