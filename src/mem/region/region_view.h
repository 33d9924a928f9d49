#pragma once

#include <memory>

#include "core/database.h"
#include "mem/region/region.h"
#include "mem/tables/reembed_mark.h"
#include "sql/connection/connection.h"

namespace vorlane {

// Throws `Interrupted` when the flag in force is tripped, and `DatabaseLocked` in a forked child.
inline void check_cancelled(const DatabaseCore& database) {
  poll_cancel(database.effective_cancel_token().get());
}

// A region and a connection within a transaction, in which the region is what its handle says. All that reads
// atoms takes it, and so works in both frames, RegionRead and RegionWrite. It serves one thread.
class RegionView {
 public:
  DatabaseCore& database() const noexcept { return database_; }
  const Region& region() const noexcept { return region_; }
  Connection& connection() const noexcept { return connection_; }

  // Null when nothing can cancel the operation.
  const CancelFlag* cancel() const noexcept { return cancel_.get(); }
  void check_cancelled() const { poll_cancel(cancel()); }

  // Within a write one state stands for all that the transaction does to the table.
  TreeState atom_table_state() const;

 protected:
  RegionView(DatabaseCore& database, const Region& region);
  ~RegionView() = default;

  // Reads the region's row again. When that or its key is gone, every engine forgets the region and this
  // throws `RegionNotFound`.
  void revalidate(AcceptedMark accepted);

 private:
  [[noreturn]] void throw_region_gone();

  DatabaseCore& database_;
  const Region& region_;
  const std::shared_ptr<CancelFlag> cancel_;
  std::vector<Deferred> forgotten_;  // outlives the locks of the frame
  mutable Connection connection_;
};

}  // namespace vorlane
