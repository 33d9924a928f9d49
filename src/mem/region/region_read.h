#pragma once

#include <optional>

#include "mem/region/region_view.h"
#include "sql/connection/transaction.h"

namespace vorlane {

// The frame of reads: one read-only transaction. For an encrypted region it shares the life cycle of keys to
// its end, so every key that it finds stays; for a plaintext one it takes no lock. No embedder runs within
// it, and no other frame begins.
class RegionRead : public RegionView {
 public:
  RegionRead(DatabaseCore& database, const Region& region, AcceptedMark accepted = AcceptedMark::None);

 private:
  std::optional<SharedKeyLifecycle> lifecycle_;  // of an encrypted region
  Transaction transaction_;
};

// A read-only transaction for somebody who is covered by a share in the life cycle of keys already, such as a
// worker beside a frame. It takes no lock, and does not read the region's row again.
class CoveredRead : public RegionView {
 public:
  CoveredRead(DatabaseCore& database, const Region& region)
      : RegionView(database, region), transaction_(Transaction::read(connection())) {}

  using RegionView::revalidate;

 private:
  Transaction transaction_;
};

// What `work(RegionRead&)` returns, unless the operation was cancelled meanwhile.
template <class Work>
auto read_region(DatabaseCore& database, const Region& region, Work work,
                 AcceptedMark accepted = AcceptedMark::None) {
  RegionRead read(database, region, accepted);
  auto result = work(read);
  read.check_cancelled();
  return result;
}

// Checks the region as a read does, and keeps it from being dropped without holding a lock: for the time that
// an embedder takes. It first lets those go ahead who wait for the end of other embedders.
[[nodiscard]] RegionInUseGuard pin_region(DatabaseCore& database, const Region& region);

}  // namespace vorlane
