#pragma once

#include <optional>
#include <span>

#include "base/ids.h"
#include "page/page.h"
#include "txn/manager.h"
#include "txn/page_id_set.h"
#include "txn/page_map.h"
#include "txn/write_pages.h"

namespace vorlane {

// The pages that one write transaction has put into the file before its commit, to save memory. They lie
// where the commit would have put them, which nobody else reaches, and never enter the cache.
//
// One that is wanted again comes back among the WritePages, and is written anew under the same number. So are
// the branches above it, with new hashes, since the way to it led through them.
class SpilledPages {
 public:
  // All three outlive this object.
  SpilledPages(TxnManager& manager, WriteStart& start, WritePages& pages) noexcept
      : manager_(manager), start_(start), pages_(pages) {}
  SpilledPages(const SpilledPages&) = delete;
  SpilledPages& operator=(const SpilledPages&) = delete;
  ~SpilledPages();

  // Empties the WritePages, between two changes. After a failure they still have every page.
  void spill();

  bool any() const noexcept { return ids_.has_value(); }

  // Null for a page that was never spilled. One that came back since may have changed there, so the
  // WritePages are asked first.
  PagePtr load(PageId id) const;

  // Adds those that are still in use and not there yet.
  void load_all(PageMap& pages) const;

  // For numbers that a rollback has made free again. With `secure_delete` their places are wiped, unless the
  // file refuses.
  void abandon(std::span<const PageId> ids) noexcept;

  // From here on a commit slot may reach the pages, even if the commit fails.
  void leave_to_commit() noexcept { ids_.reset(); }

 private:
  TxnManager& manager_;
  WriteStart& start_;
  WritePages& pages_;
  std::optional<PageIdSet> ids_;  // of all that may lie in the file; none before the first spill
};

}  // namespace vorlane
