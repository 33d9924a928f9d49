#include "txn/pending_free/committed.h"

#include <algorithm>
#include <utility>

#include "base/storage_error.h"
#include "txn/page_id_set.h"

namespace vorlane {
namespace {

[[noreturn]] void throw_corrupted() { throw StorageError(StorageError::DatabaseCorrupted); }

std::vector<FreePage> read_entries(const Page& page, const CommitSlot& slot, PageIdSet& listed) {
  const size_t count = chain_page::entry_count(page);
  if (count > chain_page::kCapacity) throw_corrupted();
  std::vector<FreePage> entries;
  entries.reserve(count);
  for (size_t i = 0; i < count; ++i) {
    const FreePage entry = chain_page::entry_at(page, i);
    const bool is_committed = entry.freed >= 1 && entry.freed <= slot.txn_id;
    if (entry.page >= slot.high_water_mark || !is_committed || !listed.insert(entry.page)) throw_corrupted();
    entries.push_back(entry);
  }
  return entries;
}

TxnId last_freed(const std::vector<FreePage>& entries) {
  TxnId last = 0;
  for (const FreePage& entry : entries) last = std::max(last, entry.freed);
  return last;
}

}  // namespace

CommittedPendingFree CommittedPendingFree::load(const CommitSlot& slot,
                                                const std::function<PagePtr(PageId)>& page_source) {
  CommittedPendingFree loaded;
  loaded.txn_id_ = slot.txn_id;
  loaded.high_water_mark_ = slot.high_water_mark;

  PageIdSet chain, listed;
  for (PageId id = slot.pending_free_head; id != kNoPage;) {
    if (!chain.insert(id)) throw_corrupted();
    if (id >= slot.high_water_mark) throw StorageError(StorageError::PageOutOfBounds, id);
    const PagePtr page = page_source(id);
    if (page->txn_id() > slot.txn_id || page->page_id() != id) throw_corrupted();
    if (page->page_type() != PageType::PendingFree) throw_invalid_page_type(*page);

    std::vector<FreePage> entries = read_entries(*page, slot, listed);
    const TxnId last = last_freed(entries);
    loaded.chain_.push_back({.id = id, .entries = std::move(entries), .unlisted_until = last});
    id = page->right_child();
  }
  for (const ChainPage& page : loaded.chain_)
    if (listed.contains(page.id)) throw_corrupted();
  std::reverse(loaded.chain_.begin(), loaded.chain_.end());
  return loaded;
}

bool CommittedPendingFree::describes(const CommitSlot& slot) const noexcept {
  return txn_id_ == slot.txn_id && high_water_mark_ == slot.high_water_mark &&
         head() == slot.pending_free_head;
}

FreeList CommittedPendingFree::list_reusable(TxnId oldest_reader) const {
  std::vector<PageId> ids;
  for (auto page = chain_.rbegin(); page != chain_.rend(); ++page)
    for (const FreePage& entry : page->entries)
      if (entry.freed < txn_id_ && entry.freed <= oldest_reader) ids.push_back(entry.page);
  return FreeList(std::move(ids));
}

}  // namespace vorlane
