#include "txn/pending_free/update.h"

#include <algorithm>
#include <iterator>
#include <span>
#include <utility>

#include "base/storage_error.h"
#include "txn/page_id_set.h"

namespace vorlane {
namespace {

using chain_page::kCapacity;

void append(std::vector<FreePage>& entries, const std::vector<FreePage>& more) {
  entries.insert(entries.end(), more.begin(), more.end());
}

}  // namespace

PendingFreeUpdate::PendingFreeUpdate(CommittedPendingFree& committed, PageAllocator& allocator, TxnId txn,
                                     TxnId oldest_reader)
    : committed_(committed),
      allocator_(allocator),
      txn_(txn),
      oldest_reader_(oldest_reader),
      kept_(committed.chain_.size()) {
  for (const PageId id : allocator.allocated())
    if (id < committed.high_water_mark_) taken_.insert(id);

  if (!taken_.empty() || !allocator.freed().empty()) {
    if (kept_ > 0) replace_chain_page();  // the head has room, or will have some
    while (!taken_.empty()) replace_chain_page();
    take_page_ids();
    write_chain_pages();
  }
  renew_free_list();
  if (const size_t size = kept_ + tail_.size(); size > committed.chain_.capacity())
    committed.chain_.reserve(2 * size);
}

bool PendingFreeUpdate::can_release(const FreePage& entry) const noexcept {
  if (entry.freed == txn_)
    return false;  // the commit before still reaches it, and a crash may lead back there
  return entry.released || entry.was_chain_page || entry.freed <= oldest_reader_;
}

void PendingFreeUpdate::replace_chain_page() {
  // A page was handed out that is not listed as free.
  if (kept_ == 0) throw StorageError(StorageError::DatabaseCorrupted);

  const ChainPage& page = committed_.chain_[--kept_];
  replaced_.push_back({.freed = txn_, .page = page.id, .was_chain_page = true});
  for (const FreePage& entry : page.entries) {
    if (taken_.erase(entry.page) > 0) continue;
    (can_release(entry) ? free_ : waiting_).push_back(entry);
  }
}

// A page taken for the chain is one entry less to list, and may lead to more pages to replace.
void PendingFreeUpdate::take_page_ids() {
  const auto entries = [&] {
    return replaced_.size() + free_.size() + allocator_.freed().size() + waiting_.size();
  };
  while (new_ids_.size() * kCapacity < entries()) {
    new_ids_.push_back(allocator_.allocate());
    if (new_ids_.back() < committed_.high_water_mark_) take_off(new_ids_.back());
  }
}

void PendingFreeUpdate::take_off(PageId id) {
  const auto entry =
      std::find_if(free_.begin(), free_.end(), [&](const FreePage& free) { return free.page == id; });
  if (entry != free_.end()) {
    free_.erase(entry);
    return;
  }
  taken_.insert(id);
  while (!taken_.empty()) replace_chain_page();
}

// What can be used soon comes first, so that the next transactions find it in the head. Where there is more
// than one page, the head stays half empty: it takes in what the next commits free.
void PendingFreeUpdate::write_chain_pages() {
  std::vector<FreePage> entries = replaced_;
  append(entries, free_);
  const size_t usable = entries.size();
  PageIdSet freed;
  for (const PageId id : allocator_.freed()) {
    // Two references led to it. With two entries it would be used twice.
    if (!freed.insert(id)) throw StorageError(StorageError::DatabaseCorrupted);
    entries.push_back({.freed = txn_, .page = id});
  }
  append(entries, waiting_);

  const size_t behind_head = std::min(entries.size(), (new_ids_.size() - 1) * kCapacity);
  size_t count = std::max(entries.size() - behind_head, std::min(usable, kCapacity / 2));
  std::span<const FreePage> rest = entries;
  for (size_t i = 0; i < new_ids_.size(); ++i) {
    const PageId last = kept_ > 0 ? committed_.chain_[kept_ - 1].id : kNoPage;
    const PageId next = i + 1 < new_ids_.size() ? new_ids_[i + 1] : last;
    const auto listed = rest.first(count);
    new_pages_.push_back(chain_page::make(new_ids_[i], txn_, next, listed));
    tail_.push_back({.id = new_ids_[i], .entries = {listed.begin(), listed.end()}});
    rest = rest.subspan(count);
    count = std::min(rest.size(), kCapacity);
  }
  std::reverse(tail_.begin(), tail_.end());
}

// The ids of the pages in tail_ leave the allocator's list, and come back in front of it with those that can
// be released now.
void PendingFreeUpdate::renew_free_list() {
  const auto& chain = committed_.chain_;
  const size_t first = find_first_to_list();
  tail_.insert(tail_.begin(), chain.begin() + first, chain.begin() + kept_);
  kept_ = first;

  FreeList& list = allocator_.recycled();
  size_t listed = kept_ > 0 ? chain[kept_ - 1].listed : 0;
  while (list.size() > listed) list.pop();

  for (ChainPage& page : tail_) page.listed = listed += release_entries(page);
  std::vector<PageId> ids;
  for (auto page = tail_.rbegin(); page != tail_.rend(); ++page)
    for (const FreePage& entry : page->entries)
      if (entry.released) ids.push_back(entry.page);
  list.push_chunk(std::move(ids));
}

// Some pages that stay may have entries that only now can be released. All from there to the head are then
// listed anew, so this waits until it is worth it, or for a commit that has nothing else to do.
size_t PendingFreeUpdate::find_first_to_list() const noexcept {
  constexpr size_t kWorth = 8;  // pages to look through for each that can be released
  size_t first = kept_;
  size_t count = 0;
  for (size_t i = committed_.first_unlisted_; i < kept_; ++i) {
    const TxnId unlisted = committed_.chain_[i].unlisted_until;
    if (unlisted == 0 || unlisted > oldest_reader_) continue;
    first = std::min(first, i);
    ++count;
  }
  return tail_.empty() || count * kWorth >= kept_ - first ? first : kept_;
}

// Gives the number of entries for the allocator's list.
size_t PendingFreeUpdate::release_entries(ChainPage& page) {
  size_t count = 0;
  page.unlisted_until = 0;
  for (FreePage& entry : page.entries) {
    if (!can_release(entry)) {
      page.unlisted_until = std::max(page.unlisted_until, entry.freed);
      continue;
    }
    if (!std::exchange(entry.released, true)) released_.push_back(entry.page);
    ++count;
  }
  return count;
}

void PendingFreeUpdate::apply() noexcept {
  auto& chain = committed_.chain_;
  chain.erase(chain.begin() + kept_, chain.end());
  std::move(tail_.begin(), tail_.end(), std::back_inserter(chain));  // there is room
  committed_.txn_id_ = txn_;
  committed_.high_water_mark_ = allocator_.high_water_mark();

  size_t& first = committed_.first_unlisted_;
  first = std::min(first, kept_);
  while (first < chain.size() && chain[first].unlisted_until == 0) ++first;
}

}  // namespace vorlane
