#include "txn/spilled_pages.h"

#include <algorithm>
#include <exception>

#include "base/error.h"
#include "base/storage_error.h"
#include "txn/commit/commit.h"
#include "txn/commit/commit_io.h"

namespace vorlane {

PagePtr SpilledView::load(PageId id) const {
  VORLANE_CHECK(!is_over_, "a reader goes on when its write transaction is over");
  return contains(id) ? pages_.read(id) : PagePtr();
}

SpilledPages::~SpilledPages() { abandon(pages_.allocator().allocated(), 0); }

void SpilledPages::spill() {
  const std::vector<PageId> written = pages_.written_since(start_.txn_id);
  const Views views = living_views();
  const TxnId next = start_.lock->take_txn_id();
  pages_.note_spill(next);
  renew_hashes_ahead(manager_, start_, pages_.table(), written);

  if (!ids_) {
    ids_ = std::make_shared<PageIdSet>();
    file_size_before_ = start_.lock->file_size;
  }
  if (!views.empty()) ids_ = std::make_shared<PageIdSet>(*ids_);  // these keep theirs
  std::vector<PageId> going;
  PageTable staying;
  PageIdSet changed;
  for (const PageId id : written) {
    const PagePtr& page = *pages_.find(id);
    if (!is_seen(views, id)) {
      going.push_back(id);
      ids_->insert(id);
      changed_.insert(id);  // as long as it is not written
    } else if (page->txn_id() >= steady_until_ || changed_.contains(id)) {
      staying.add(id, page);
      changed.insert(id);
    }
  }
  write_ahead(manager_, start_, pages_.table(), going);

  if (!memory_) memory_.emplace(written.size());
  waiting_ = staying.size();
  pages_.table() = std::move(staying);
  changed_ = std::move(changed);
  if (std::exchange(has_new_view_, false) && !views.empty()) {
    steady_until_ = next;
    pages_.keep_spilled();
  }
}

PagePtr SpilledPages::load(PageId id) const { return contains(id) ? read(id) : PagePtr(); }

// On any thread.
PagePtr SpilledPages::read(PageId id) const {
  try {
    PagePtr page = manager_.pages().load_page(id);
    // An earlier version has a good seal too. It would get new hashes above it, and pass every later check.
    if (page->txn_id() >= start_.txn_id && page->merkle_hash() == start_.lock.page_digest(id)) return page;
  } catch (const StorageError& error) {
    if (error.kind() != StorageError::PageTampered)
      throw;  // the file is cut short, or the disk does not read
  }
  throw_disturbed();
}

std::shared_ptr<const SpilledView> SpilledPages::view() {
  if (!ids_) return nullptr;
  auto view = std::make_shared<const SpilledView>(*this, ids_);
  std::erase_if(views_, [](const auto& known) { return known.expired(); });
  views_.push_back(view);
  has_new_view_ = true;
  return view;
}

bool SpilledPages::give_up(PageId id) {
  if (!contains(id)) return true;
  if (is_seen(living_views(), id)) return false;
  ids_->erase(id);
  return true;
}

template <class IsOver>
void SpilledPages::end_views(const IsOver& is_over) noexcept {
  for (const auto& known : views_)
    if (const auto view = known.lock(); view && is_over(*view)) view->is_over_ = true;
}

SpilledPages::Views SpilledPages::living_views() const {
  Views living;
  for (const auto& view : views_)
    if (auto held = view.lock()) living.push_back(std::move(held));
  return living;
}

bool SpilledPages::is_seen(const Views& views, PageId id) {
  return std::ranges::any_of(views, [id](const auto& view) { return view->contains(id); });
}

void SpilledPages::abandon(std::span<const PageId> ids, PageId end) noexcept {
  if (!ids_) return;
  // None of them was in a view when the savepoint was set: whoever has one began later.
  end_views([&](const SpilledView& view) {
    return std::ranges::any_of(ids, [&](PageId id) { return view.ids_->contains(id); });
  });
  for (const PageId id : ids) {
    ids_->erase(id);
    if (!start_.written.forget(id) || !manager_.options().secure_delete) continue;
    try {
      check_undisturbed(manager_, *start_.lock, start_.base);
      wipe_pages(manager_.io(), start_.lock->file_size, {&id, 1});
    } catch (const std::exception&) {
      // What stays is what a commit leaves that fails.
    }
  }
  shorten_file(std::max(file_size_before_, page_offset(end)));
}

void SpilledPages::shorten_file(uint64_t length) noexcept {
  if (start_.lock->file_size <= length) return;
  try {
    check_undisturbed(manager_, *start_.lock, start_.base);
    start_.lock->file_size = length;  // the disk may say that it has failed to do it
    manager_.io().set_len(length);
  } catch (const std::exception&) {
    // What it has taken is there for later commits.
  }
}

void SpilledPages::leave_to_commit() noexcept {
  end_views([](const SpilledView&) { return true; });
  ids_.reset();
}

}  // namespace vorlane
