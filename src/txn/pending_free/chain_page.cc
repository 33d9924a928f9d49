#include "txn/pending_free/chain_page.h"

#include "base/byte_order.h"
#include "base/error.h"

namespace vorlane::chain_page {
namespace {

constexpr size_t kCount = PageHeader::kSize;
constexpr size_t kEntries = kCount + 4;
constexpr size_t kEntrySize = 12;
static_assert(kCapacity == (kPageSize - kEntries) / kEntrySize);

}  // namespace

PagePtr make(PageId id, TxnId txn, PageId next, std::span<const FreePage> entries) {
  VORLANE_CHECK(entries.size() <= kCapacity, "too many free pages for one page of their chain");
  PagePtr pointer = Page::make(id, PageType::PendingFree, txn);
  Page& page = page_make_mut(pointer);
  page.set_right_child(next);
  store_le<uint32_t>(page.body().data() + kCount, static_cast<uint32_t>(entries.size()));
  uint8_t* place = page.body().data() + kEntries;
  for (const FreePage& entry : entries) {
    store_le<PageId>(place, entry.page);
    store_le<TxnId>(place + 4, entry.freed);
    place += kEntrySize;
  }
  return pointer;
}

size_t entry_count(const Page& page) noexcept { return load_le<uint32_t>(page.body().data() + kCount); }

FreePage entry_at(const Page& page, size_t index) {
  VORLANE_CHECK(index < kCapacity, "a page of the chain of free pages has no such entry");
  const uint8_t* const place = page.body().data() + kEntries + kEntrySize * index;
  return {.freed = load_le<TxnId>(place + 4), .page = load_le<PageId>(place)};
}

}  // namespace vorlane::chain_page
