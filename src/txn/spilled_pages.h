#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/ids.h"
#include "page/page.h"
#include "page/page_memory.h"
#include "txn/manager.h"
#include "txn/page_id_set.h"
#include "txn/write_pages.h"

namespace vorlane {

class SpilledPages;

// Those that a reader() of the transaction finds in the file. They stay there as they are while it lives. It
// must end before the transaction does, or is rolled back to before it. Any thread may call it.
class SpilledView {
 public:
  SpilledView(const SpilledPages& pages, std::shared_ptr<const PageIdSet> ids)
      : pages_(pages), ids_(std::move(ids)) {}

  // Null for all others.
  PagePtr load(PageId id) const;
  bool contains(PageId id) const { return ids_->contains(id); }

 private:
  friend class SpilledPages;

  const SpilledPages& pages_;
  const std::shared_ptr<const PageIdSet> ids_;
  mutable std::atomic<bool> is_over_ = false;
};

// The pages that one write transaction has put into the file before its commit, to save memory. They lie
// where the commit would have put them, which nobody else reaches, and never enter the cache.
//
// One that is wanted again comes back among the WritePages, and is written anew under the same number. So are
// the branches above it, with new hashes, since the way to it led through them. Where a reader() still needs
// what lies there, the page stays in memory, and from then on all that changes gets another number. So no
// more than one spill has to wait for a reader, whatever the transaction does meanwhile.
class SpilledPages {
 public:
  // All three outlive this object.
  SpilledPages(TxnManager& manager, WriteStart& start, WritePages& pages) noexcept
      : manager_(manager), start_(start), pages_(pages) {}
  SpilledPages(const SpilledPages&) = delete;
  SpilledPages& operator=(const SpilledPages&) = delete;
  ~SpilledPages();

  // Empties the WritePages, but for what has to wait, between two changes. After a failure they still have
  // every page.
  void spill();

  // How many pages have to wait.
  size_t waiting() const noexcept { return waiting_; }

  // Null for a page that was never spilled. One that came back since may have changed there, so the
  // WritePages are asked first.
  PagePtr load(PageId id) const;
  bool contains(PageId id) const { return ids_ != nullptr && ids_->contains(id); }

  // For a reader that asks the WritePages of this moment first. Null before the first spill.
  std::shared_ptr<const SpilledView> view();

  // For a page that no tree and no savepoint has any more. False while a reader may look for it in the file:
  // then its number must not serve another page.
  bool give_up(PageId id);

  // For numbers that a rollback has made free again; from `end` on there is no page any more. The file gives
  // back what it has grown for them. With `secure_delete` their places are wiped, unless the file refuses.
  void abandon(std::span<const PageId> ids, PageId end) noexcept;

  // From here on a commit slot may reach the pages, even if the commit fails.
  void leave_to_commit() noexcept;

 private:
  friend class SpilledView;
  using Views = std::vector<std::shared_ptr<const SpilledView>>;

  PagePtr read(PageId id) const;
  Views living_views() const;
  static bool is_seen(const Views& views, PageId id);
  template <class IsOver>
  void end_views(const IsOver& is_over) noexcept;
  void shorten_file(uint64_t length) noexcept;

  TxnManager& manager_;
  WriteStart& start_;
  WritePages& pages_;
  // Of all that may be wanted from the file; null before the first spill. Views share it. A number that waits
  // for its next page is neither here nor in a view that somebody has.
  std::shared_ptr<PageIdSet> ids_;
  uint64_t file_size_before_ = 0;
  std::optional<PageMemoryReserve> memory_;  // from the first spill on, for the pages behind it

  std::vector<std::weak_ptr<const SpilledView>> views_;
  bool has_new_view_ = false;  // since steady_until_ was set
  TxnId steady_until_ = 0;     // pages of earlier ids never change again,
  PageIdSet changed_;          // and lie in the file as they are, but for these
  size_t waiting_ = 0;
};

}  // namespace vorlane
